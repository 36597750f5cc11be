// Makes a feature class of parks in a temporary folder, fills it with polygons, and after reopening
// finds them by rectangle and by attribute.
#include <stdlib.h>
#include <tabrinxapi.h>

#include <algorithm>
#include <filesystem>
#include <iostream>

using namespace TabrinxAPI;

namespace {

constexpr int kUtmZone33North = 32633;  // in metres; 4326 would be longitude and latitude

// Ends the program at a failure. quickstart.cc shows how to explain one in full.
int Check(int result) {
  if (result >= 0) return result;
  std::wcerr << L"Failed with 0x" << std::hex << result << L'\n';
  exit(1);
}

FieldDef MakeField(const wchar_t* name, FieldType type) {
  FieldDef field;
  field.SetName(name);
  field.SetType(type);
  return field;
}

std::vector<FieldDef> ParkFields() {
  SpatialReference reference;
  reference.SetSpatialReferenceID(kUtmZone33North);
  GeometryDef geometry;
  geometry.SetGeometryType(kGeometryPolygon);
  geometry.SetSpatialReference(reference);
  FieldDef shape = MakeField(L"Shape", kFieldGeometry);
  shape.SetGeometryDef(geometry);
  FieldDef name = MakeField(L"Name", kFieldString);
  name.SetLength(40);
  // A field that is named after the geometry field like this gets the area of each shape.
  return {MakeField(L"ID", kFieldOID), shape, MakeField(L"Shape_Area", kFieldDouble), name};
}

void InsertPark(Table& parks, const wchar_t* name, const std::vector<Point>& ring) {
  MultiPartShapeBuffer polygon;
  Point* points = nullptr;
  Check(polygon.Setup(kShapePolygon, 1, static_cast<int>(ring.size())));
  Check(polygon.GetPoints(points));
  std::copy(ring.begin(), ring.end(), points);

  Row row;
  Check(parks.CreateRowObject(row));
  Check(row.SetString(L"Name", name));
  Check(row.SetGeometry(polygon));
  Check(parks.Insert(row));
}

void Write(const std::wstring& path) {
  Cartovault vault;
  Table parks;
  Check(CreateCartovault(path, vault));
  Check(vault.CreateTable(L"\\Parks", ParkFields(), L"", parks));

  Check(parks.SetWriteLock());
  Check(parks.LoadOnlyMode(true));
  // Rings are closed and run clockwise.
  InsertPark(parks, L"Meadow",
             {{390000, 5819000}, {390000, 5819400}, {390500, 5819400}, {390000, 5819000}});
  InsertPark(parks, L"Old Wood",
             {{393000, 5821000},
              {393000, 5822000},
              {394200, 5822000},
              {394200, 5821000},
              {393000, 5821000}});
  Check(parks.LoadOnlyMode(false));  // builds the spatial index
  Check(parks.FreeWriteLock());
}

void PrintParks(EnumRows& rows) {
  Row row;
  MultiPartShapeBuffer polygon;
  while (Check(rows.Next(row)) == kOk) {
    std::wstring name;
    double area = 0;
    int pointCount = 0;
    Check(row.GetString(L"Name", name));
    Check(row.GetDouble(L"Shape_Area", area));
    Check(row.GetGeometry(polygon));
    Check(polygon.GetNumPoints(pointCount));
    std::wcout << L"    " << name << L": " << pointCount - 1 << L" corners, " << area / 10000
               << L" hectares\n";
  }
}

void Read(const std::wstring& path) {
  Cartovault vault;
  Table parks;
  EnumRows rows;
  Check(OpenCartovault(path, vault));
  Check(vault.OpenTable(L"\\Parks", parks));

  std::wcout << L"Parks in a rectangle:\n";
  Check(parks.Search(L"*", L"", Envelope(389000, 391000, 5818000, 5820000), true, rows));
  PrintParks(rows);
  std::wcout << L"Parks of more than 100 hectares:\n";
  Check(parks.Search(L"*", L"Shape_Area > 1000000", true, rows));
  PrintParks(rows);
}

}  // namespace

int main() {
  std::string folder = std::filesystem::temp_directory_path() / "tabrinx-XXXXXX";
  if (mkdtemp(folder.data()) == nullptr) Check(kAccessDenied);
  const std::wstring path = (std::filesystem::path(folder) / "city.kvt").wstring();

  Write(path);
  Read(path);

  Check(DeleteCartovault(path));
  std::filesystem::remove(folder);
}
