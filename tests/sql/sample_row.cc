/*
 * Holds one fixed row under lower-case column names and runs parsed fragments against it. A
 * condition or an expression is parsed, its column list gets types from the row, the tree is
 * resolved, and it is then evaluated with pointers to the row's values. Those pointers follow the
 * order of the tree's column list, which ties TypeColumns and ValuesFor to the same list. Failures
 * at the various stages become short words, so a test compares a single string.
 */
#include "tests/sql/sample_row.h"

#include "platform/number_text.h"
#include "platform/ole_date.h"

namespace tabrinx {

SampleRow::SampleRow() {
  Variant single;
  // Stored as a single on purpose of type: 0.1f widened to double differs from the double 0.1.
  single.SetFloat(0.1f);
  Variant bytes;
  bytes.SetBytes(std::vector<uint8_t>{'<', 'a', '/', '>'});
  m_fields = {
      {u"i", {qarvFieldTypeInteger, Variant(3)}},
      {u"d", {qarvFieldTypeDouble, Variant(2.5)}},
      {u"f", {qarvFieldTypeSingle, single}},
      {u"s", {qarvFieldTypeString, Variant(u"abc")}},
      {u"dt", {qarvFieldTypeDate, Variant(*ParseDate(u"2010-05-06 07:08:09"), VT_DATE)}},
      {u"g", {qarvFieldTypeGUID, Variant(u"{ABCDEF01-0000-0000-0000-00000000000F}")}},
      {u"shape", {qarvFieldTypeGeometry, Variant(1)}},
      {u"xml", {qarvFieldTypeXML, bytes}},
      {u"n", {qarvFieldTypeInteger, Variant::Null()}},
      {u"ns", {qarvFieldTypeString, Variant::Null()}},
      {u"noshape", {qarvFieldTypeGeometry, Variant::Null()}},
  };
}

void SampleRow::TypeColumns(SqlColumnRefs& refs) const {
  for (size_t i = 0; i < refs.columns.size(); ++i) {
    const auto field = m_fields.find(ToLower(refs.columns[i]->columnName));
    // A name that is not in the row stays without a type; the list is still marked bound below, so
    // Resolve can refuse it.
    if (field != m_fields.end()) refs.SetColumnType(i, field->second.type);
  }
  refs.MarkBound();
}

std::vector<const VARIANT*> SampleRow::ValuesFor(const SqlColumnRefs& refs) const {
  std::vector<const VARIANT*> values;
  for (const auto& column : refs.columns) {
    // Throws for a column the row lacks, so resolve first. The pointers lead into the map and show
    // values assigned later through operator[].
    values.push_back(&m_fields.at(ToLower(column->columnName)).value);
  }
  return values;
}

std::unique_ptr<SqlNodeWhere> SampleRow::Prepare(std::string_view condition) const {
  std::unique_ptr<SqlNodeWhere> where;
  if (SqlParser::ParseFragment(FromUtf8(condition), &where) != SqlStatus::kOk) return nullptr;
  TypeColumns(*where->columnRefs);
  // Commands resolve a bound tree more than once.
  if (where->Resolve() != SqlStatus::kOk || where->Resolve() != SqlStatus::kOk) return nullptr;
  return where;
}

bool SampleRow::Satisfies(SqlNodeWhere& where) const {
  return where.Test(ValuesFor(*where.columnRefs)) == S_OK;
}

std::string SampleRow::Test(std::string_view condition) const {
  const std::unique_ptr<SqlNodeWhere> where = Prepare(condition);
  if (!where) return "refused";
  if (Satisfies(*where)) return "true";
  // Satisfies reports only whether the condition held, so a second evaluation tells failure, NULL
  // and false apart.
  if (!where->condition->Evaluate(where->columnRefs.get())) return "failed";
  return where->condition->isNull ? "NULL" : "false";
}

std::string SampleRow::Compute(std::string_view expression) const {
  std::unique_ptr<SqlExpression> node;
  if (SqlParser::ParseFragment(FromUtf8(expression), &node) != SqlStatus::kOk) return "refused";
  TypeColumns(*node->columnRefs);
  if (node->Resolve() != SqlStatus::kOk) return "refused";
  Variant result;
  if (!node->EvaluateRow(ValuesFor(*node->columnRefs)) || !node->GetValue(&result)) return "failed";
  // Numeric results are expected as doubles; a type without a case of its own falls through to
  // "NULL".
  switch (result.vt) {
    case VT_R8:
      return ToUtf8(DoubleToText(result.dblVal));
    case VT_DATE:
      return ToUtf8(u"#" + DateToText(result.date).value_or(u"?"));
    case VT_BSTR:
      return ToUtf8(SqlParser::QuoteString(result.Text()));
    default:
      return "NULL";
  }
}

std::string Repeat(std::string_view text, int count) {
  std::string repeated;
  for (int i = 0; i < count; ++i) repeated += text;
  return repeated;
}

}  // namespace tabrinx
