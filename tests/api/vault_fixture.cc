/*
 * Runs SQL on a Cartovault and turns the resulting cursor into lines of text that a test can
 * compare. Select executes a statement and hands its cursor to ReadAll, which asks once for the
 * fields and then prints each row value by value according to the field type. Failures are
 * recorded as expectations, so reading goes on after one.
 */
#include "tests/api/vault_fixture.h"

#include <sstream>

namespace TabrinxAPI {
namespace {

template <class T>
void Print(const Row& row, int (Row::*get)(int, T&) const, int position, std::wostream& out) {
  T value{};
  EXPECT_EQ((row.*get)(position, value), kOk);
  out << value;
}

void PrintValue(const Row& row, int position, FieldType type, std::wostream& out) {
  bool isNull = false;
  EXPECT_EQ(row.IsNull(position, isNull), kOk);
  // Nulls are settled here, before a typed getter runs, so a null number cannot pass for 0.
  if (isNull) {
    out << L"NULL";
    return;
  }
  int id = 0;
  switch (type) {
    case kFieldSmallInteger:
      return Print(row, &Row::GetShort, position, out);
    case kFieldInteger:
      return Print(row, &Row::GetInteger, position, out);
    case kFieldSingle:
      return Print(row, &Row::GetFloat, position, out);
    case kFieldDouble:
      return Print(row, &Row::GetDouble, position, out);
    case kFieldString:
      return Print(row, &Row::GetString, position, out);
    case kFieldOID:
      EXPECT_EQ(row.GetOID(id), kOk);
      out << id;
      return;
    default:
      out << L'?';
  }
}

}  // namespace

int Execute(Cartovault& vault, const std::wstring& sql) {
  EnumRows rows;
  return vault.ExecuteSQL(sql, true, rows);
}

Lines ReadAll(EnumRows& rows) {
  Lines lines;
  FieldInfo fields;
  int count = 0;
  rows.GetFieldInformation(fields);
  fields.GetFieldCount(count);
  Row row;
  int result = kOk;
  while ((result = rows.Next(row)) == kOk) {
    std::wostringstream line;
    for (int i = 0; i < count; ++i) {
      FieldType type{};
      fields.GetFieldType(i, type);
      PrintValue(row, i, type, line << (i > 0 ? L"|" : L""));
    }
    lines.push_back(line.str());
  }
  // The loop ends on any code but kOk. Only kNothing is the regular end, so an error midway fails
  // the test instead of passing for a short result.
  EXPECT_EQ(result, kNothing);
  return lines;
}

Lines Select(Cartovault& vault, const std::wstring& sql) {
  EnumRows rows;
  EXPECT_EQ(vault.ExecuteSQL(sql, true, rows), kOk) << sql;
  return ReadAll(rows);
}

}  // namespace TabrinxAPI
