// One row of a made-up table, and what a command does to run a tree against it.

#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "sql/parser/parser.h"
#include "sql/statements.h"
#include "system/objects/variant.h"

namespace tabrinx {

class SampleRow {
 public:
  // i = 3 (Integer), d = 2.5 (Double), f = 0.1 (Single), s = 'abc', dt = 2010-05-06 07:08:09,
  // g (a GUID), shape and xml (present); n (Integer), ns (text) and noshape are NULL.
  SampleRow();

  Variant& operator[](const std::u16string& name) { return m_fields.at(name).value; }

  // Types the columns that the row has, and marks the list bound.
  void TypeColumns(SqlColumnRefs& refs) const;
  std::vector<const VARIANT*> ValuesFor(const SqlColumnRefs& refs) const;

  // Parses a condition and resolves it against the row's fields; null when either fails.
  std::unique_ptr<SqlNodeWhere> Prepare(std::string_view condition) const;
  bool Satisfies(SqlNodeWhere& where) const;

  // "true", "false" or "NULL"; "failed" when evaluation fails, "refused" when preparation does.
  std::string Test(std::string_view condition) const;
  // A number, a 'text', a date as "#M/D/YYYY h:mm:ss AM", or "NULL", "failed" or "refused".
  std::string Compute(std::string_view expression) const;

 private:
  struct Field {
    qarvFieldType type;
    Variant value;
  };
  std::map<std::u16string, Field> m_fields;
};

std::string Repeat(std::string_view text, int count);

}  // namespace tabrinx
