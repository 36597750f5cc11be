// Makes a Cartovault in a temporary folder, fills a table, searches and changes it, and finds
// everything again after reopening.
#include <stdlib.h>
#include <tabrinxapi.h>

#include <filesystem>
#include <iomanip>
#include <iostream>

using namespace TabrinxAPI;

namespace {

// Returns a result that is no failure; explains any other and ends the program.
int Check(int result) {
  if (result >= 0) return result;
  std::wstring text;
  ErrorInfo::GetErrorDescription(result, text);
  std::wcerr << L"Failed with 0x" << std::hex << result << L": " << text << L'\n';
  for (int i = 0, code = 0; ErrorInfo::GetErrorRecord(i, code, text) == kOk; ++i) {
    std::wcerr << L"  " << text << L'\n';
  }
  exit(1);
}

void Run(Cartovault& vault, const std::wstring& sql) {
  std::wcout << sql << L'\n';
  EnumRows none;
  Check(vault.ExecuteSQL(sql, true, none));
}

void PrintCities(EnumRows& rows) {
  Row row;
  while (Check(rows.Next(row)) == kOk) {
    std::wstring name;
    int population = 0;
    Check(row.GetString(L"Name", name));
    Check(row.GetInteger(L"Population", population));
    std::wcout << L"    " << std::left << std::setw(12) << name << std::right << std::setw(9)
               << population << L'\n';
  }
}

void InsertCities(Table& cities) {
  const std::pair<const wchar_t*, int> data[] = {
      {L"Lisbon", 545000}, {L"Nairobi", 4397000}, {L"Oslo", 709000}, {L"Atlantis", 0}};

  Check(cities.SetWriteLock());  // not needed, but much faster for many rows
  Row row;
  Check(cities.CreateRowObject(row));
  for (const auto& [name, population] : data) {
    Check(row.SetString(L"Name", name));
    Check(row.SetInteger(L"Population", population));
    Check(cities.Insert(row));
    int id = 0;
    Check(row.GetOID(id));
    std::wcout << L"Inserted " << name << L" as row " << id << L'\n';
  }
  Check(cities.FreeWriteLock());
}

void Write(const std::wstring& path) {
  Cartovault vault;
  Check(CreateCartovault(path, vault));
  std::wcout << L"Created " << path << L"\n\n";

  Run(vault, L"CREATE TABLE Cities (ID OBJECTID, Name VARCHAR(40) NOT NULL, Population INTEGER)");
  Run(vault, L"CREATE INDEX ByPopulation ON Cities (Population)");
  Table cities;
  Check(vault.OpenTable(L"Cities", cities));
  InsertCities(cities);
  Run(vault, L"INSERT INTO Cities (Name, Population) VALUES ('Quito', 2011000)");

  std::wcout << L"\nCities of more than 600,000 people, the largest first:\n";
  EnumRows rows;
  Check(cities.Search(L"*", L"Population > 600000 ORDER BY Population DESC", true, rows));
  PrintCities(rows);

  std::wcout << L"\nOslo has grown to 717000\n";
  Row row;
  Check(cities.Search(L"ID, Population", L"Name = 'Oslo'", true, rows));
  while (Check(rows.Next(row)) == kOk) {
    Check(row.SetInteger(L"Population", 717000));
    Check(cities.Update(row));
  }
  Run(vault, L"DELETE FROM Cities WHERE Population = 0");
  Check(CloseCartovault(vault));
}

void Read(const std::wstring& path) {
  Cartovault vault;
  Check(OpenCartovault(path, vault));
  std::wcout << L"\nClosed and opened again, the table holds:\n";
  EnumRows rows;
  Check(vault.ExecuteSQL(L"SELECT Name, Population FROM Cities ORDER BY Name", true, rows));
  PrintCities(rows);
}

}  // namespace

int main() {
  std::string folder = std::filesystem::temp_directory_path() / "tabrinx-XXXXXX";
  if (mkdtemp(folder.data()) == nullptr) Check(kAccessDenied);
  const std::wstring path = (std::filesystem::path(folder) / "world.kvt").wstring();

  Write(path);
  Read(path);

  Check(DeleteCartovault(path));
  std::filesystem::remove(folder);
  std::wcout << L"\nDeleted " << path << L'\n';
}
