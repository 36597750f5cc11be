// Makes a Cartovault in a temporary folder, loads cities with their positions, finds them by
// rectangle and by attribute, changes and deletes one, and reads the table again after reopening.
#include <stdlib.h>
#include <tabrinxapi.h>

#include <clocale>
#include <filesystem>
#include <iomanip>
#include <iostream>

using namespace TabrinxAPI;

namespace {

constexpr int kWgs84 = 4326;  // x is the longitude and y the latitude, in degrees

struct City {
  const wchar_t* name;
  int population;
  double longitude, latitude;
};

constexpr City kCities[] = {
    {L"Lisbon", 545000, -9.1393, 38.7223}, {L"Nairobi", 4397000, 36.8219, -1.2921},
    {L"Oslo", 709000, 10.7522, 59.9139},   {L"Quito", 2011000, -78.4678, -0.1807},
    {L"Rome", 2749000, 12.4964, 41.9028},  {L"Atlantis", 0, -30, 35},
};

// Returns a result that is no failure; explains any other and ends the program. The records of
// failures that the program has coped with, such as "open it, else create it", are cleared, or the
// next failure would be explained by them.
int Check(int result) {
  if (result == kOk || result == kNothing) {
    ErrorInfo::ClearErrors();
    return result;
  }
  std::wstring text;
  ErrorInfo::GetErrorDescription(result, text);
  std::wcerr << L"Failed with 0x" << std::hex << result << L": " << text << L'\n';
  for (int i = 0, code = 0; ErrorInfo::GetErrorRecord(i, code, text) == kOk; ++i) {
    std::wcerr << L"  " << text << L'\n';
  }
  exit(1);
}

// Use this for your own paths: path.wstring() throws at the first letter beyond ASCII.
std::wstring WidePath(const std::filesystem::path& path) {
  const std::u32string letters = path.u32string();
  return {letters.begin(), letters.end()};
}

FieldDef MakeField(const wchar_t* name, FieldType type) {
  FieldDef field;
  field.SetName(name);
  field.SetType(type);
  return field;
}

void CreateCities(Cartovault& vault, Table& cities) {
  SpatialReferenceInfo system;
  if (!SpatialReferences::FindSpatialReferenceBySRID(kWgs84, system)) {
    Check(kSpatialReferenceInvalid);
  }
  SpatialReference reference;
  reference.SetSpatialReferenceID(system.wkid);

  GeometryDef points;
  points.SetGeometryType(kGeometryPoint);
  points.SetSpatialReference(reference);
  FieldDef shape = MakeField(L"Shape", kFieldGeometry);
  shape.SetGeometryDef(points);
  FieldDef name = MakeField(L"Name", kFieldString);
  name.SetLength(40);

  const std::vector<FieldDef> fields = {MakeField(L"ID", kFieldOID), shape, name,
                                        MakeField(L"Population", kFieldInteger)};
  Check(vault.CreateTable(L"Cities", fields, L"", cities));
  std::wcout << L"Created the feature class Cities: points in " << system.name << L'\n';
}

void InsertCity(Table& cities, const City& city) {
  PointShapeBuffer shape;
  Point* point = nullptr;
  Check(shape.Setup(kShapePoint));
  Check(shape.GetPoint(point));
  *point = {city.longitude, city.latitude};

  Row row;
  Check(cities.CreateRowObject(row));
  Check(row.SetString(L"Name", city.name));
  Check(row.SetInteger(L"Population", city.population));
  Check(row.SetGeometry(shape));
  Check(cities.Insert(row));
}

void LoadCities(Table& cities) {
  Check(cities.SetWriteLock());  // not needed, but much faster for many rows
  Check(cities.LoadOnlyMode(true));
  for (const City& city : kCities) InsertCity(cities, city);
  Check(cities.LoadOnlyMode(false));  // this is what gives the table its spatial index
  Check(cities.FreeWriteLock());

  int count = 0;
  Check(cities.GetRowCount(count));
  std::wcout << L"Loaded " << count << L" cities and built the spatial index\n";
}

void PrintCity(const Row& row) {
  std::wstring name;
  int population = 0;
  PointShapeBuffer shape;
  Point* point = nullptr;
  Check(row.GetString(L"Name", name));
  Check(row.GetInteger(L"Population", population));
  Check(row.GetGeometry(shape));
  Check(shape.GetPoint(point));
  std::wcout << L"    " << std::left << std::setw(10) << name << std::right << std::setw(8)
             << population << L" people at " << std::fixed << std::setprecision(4) << std::setw(8)
             << point->x << L", " << std::setw(7) << point->y << L'\n';
}

void FindCities(Table& cities) {
  std::wcout << L"\nCities from 10 W to 30 E and from 35 N to 70 N:\n";
  const Envelope europe(-10, 30, 35, 70);  // both x values come first
  EnumRows rows;
  Row row;
  Check(cities.Search(L"*", L"", europe, true, rows));
  while (Check(rows.Next(row)) == kOk) PrintCity(row);

  std::wcout << L"\nCities of more than a million people, the largest first:\n";
  Check(cities.Search(L"*", L"Population > 1000000 ORDER BY Population DESC", true, rows));
  while (Check(rows.Next(row)) == kOk) PrintCity(row);
}

void ChangeCities(Table& cities) {
  // Before the search: the open cursors of two programs would keep both from changing anything.
  Check(cities.SetWriteLock());
  EnumRows rows;
  Row row;
  // Update and Delete need the object id, so the search selects it.
  Check(cities.Search(L"ID, Population", L"Name = 'Oslo'", true, rows));
  while (Check(rows.Next(row)) == kOk) {
    Check(row.SetInteger(L"Population", 717000));
    Check(cities.Update(row));
    std::wcout << L"\nOslo has grown to 717000\n";
  }
  Check(cities.Search(L"ID", L"Name = 'Atlantis'", true, rows));
  while (Check(rows.Next(row)) == kOk) {
    Check(cities.Delete(row));
    std::wcout << L"Atlantis is deleted\n";
  }
  Check(cities.FreeWriteLock());
}

void Write(const std::wstring& path) {
  Cartovault vault;
  Check(CreateCartovault(path, vault));
  std::wcout << L"Created " << path << L'\n';

  Table cities;
  CreateCities(vault, cities);
  LoadCities(cities);
  FindCities(cities);
  ChangeCities(cities);
  Check(CloseCartovault(vault));
}

void Read(const std::wstring& path) {
  Cartovault vault;
  Check(OpenCartovault(path, vault));
  std::wcout << L"\nClosed and opened again, SQL finds:\n";
  EnumRows rows;
  Row row;
  Check(vault.ExecuteSQL(L"SELECT * FROM Cities ORDER BY Name", true, rows));
  while (Check(rows.Next(row)) == kOk) PrintCity(row);
}

}  // namespace

int main() {
  std::setlocale(LC_CTYPE, "");  // so that wcout can print letters beyond ASCII
  std::string folder = std::filesystem::temp_directory_path() / "tabrinx-XXXXXX";
  if (mkdtemp(folder.data()) == nullptr) Check(kAccessDenied);
  const std::wstring path = WidePath(folder + "/world.kvt");

  Write(path);
  Read(path);

  Check(DeleteCartovault(path));
  std::filesystem::remove(folder);
  std::wcout << L"\nDeleted " << path << L'\n';
}
