// Data types and column definitions: how they are read, and how they are written.

#include <algorithm>

#include "platform/number_text.h"
#include "sql/parser/grammar.h"

namespace tabrinx {
namespace {

using enum SqlTypeCode;

// Each row ties one spelling to its types and is used in both directions. ParseDataType searches
// by word and copies the other three columns into the node, while ToString searches by type code
// and writes the word back. Words may share a type code, so a column read as INT is written as
// INTEGER, the first row with that code.
struct SqlDataTypeRow {
  std::u16string_view word;
  SqlTypeCode typeCode;
  SqlDataType dataType;
  qarvFieldType columnFieldType;
};

// The first row of a type code has the word that is written for it.
constexpr SqlDataTypeRow kSqlDataTypeTable[] = {
    {u"INTEGER", kInteger, dataTypeNumeric, qarvFieldTypeInteger},
    {u"SMALLINT", kSmallint, dataTypeNumeric, qarvFieldTypeSmallInteger},
    {u"REAL", kReal, dataTypeNumeric, qarvFieldTypeSingle},
    {u"DOUBLE", kDoublePrecision, dataTypeNumeric, qarvFieldTypeDouble},
    {u"FLOAT", kFloat, dataTypeNumeric, qarvFieldTypeSingle},
    {u"CHAR", kChar, dataTypeCharacter, qarvFieldTypeString},
    {u"VARCHAR", kVarchar, dataTypeCharacter, qarvFieldTypeString},
    {u"DATE", kDate, dataTypeDatetime, qarvFieldTypeDate},
    {u"TIME", kTime, dataTypeDatetime, qarvFieldTypeDate},
    {u"TIMESTAMP", kTimestamp, dataTypeDatetime, qarvFieldTypeDate},
    {u"NUMERIC", kNumeric, dataTypeNumeric, qarvFieldTypeDouble},
    {u"DECIMAL", kDecimal, dataTypeNumeric, qarvFieldTypeDouble},
    {u"INT", kInteger, dataTypeNumeric, qarvFieldTypeInteger},
    {u"CHARACTER", kChar, dataTypeCharacter, qarvFieldTypeString},
    {u"OBJECTID", kObjectId, dataTypeNumeric, qarvFieldTypeOID},
    {u"VARBINARY", kVarbinary, dataTypeBinary, qarvFieldTypeBlob},
    {u"BINARY", kVarbinary, dataTypeBinary, qarvFieldTypeBlob},
    {u"GUID", kGuid, dataTypeCharacter, qarvFieldTypeGUID},
    {u"GLOBALID", kGlobalId, dataTypeCharacter, qarvFieldTypeGlobalID},
    {u"XML", kXml, dataTypeCharacter, qarvFieldTypeXML},
};

// The largest precision for which each field type is chosen.
constexpr int32_t kSmallIntegerDigits = 5;
constexpr int32_t kIntegerDigits = 9;
// Also the precision a FLOAT gets when none is given, and the one ToString leaves out. Both uses
// need the same value, or a plain FLOAT would come back with another precision.
constexpr int32_t kSingleDigits = 7;

// Chooses by digit count alone, and a fraction rules out the integer types. NUMERIC(5) gives a
// small integer, NUMERIC(9) an integer and NUMERIC(10) a double, while NUMERIC(7, 2) gives a
// single and NUMERIC(8, 2) a double.
qarvFieldType FieldTypeForDigits(int32_t precision, bool hasFraction) {
  if (hasFraction) return precision <= kSingleDigits ? qarvFieldTypeSingle : qarvFieldTypeDouble;
  if (precision <= kSmallIntegerDigits) return qarvFieldTypeSmallInteger;
  return precision <= kIntegerDigits ? qarvFieldTypeInteger : qarvFieldTypeDouble;
}

}  // namespace

std::unique_ptr<SqlNodeDataType> SqlGrammar::ParseDataType() {
  const SqlToken& token = Take();
  const auto row = std::ranges::find_if(
      kSqlDataTypeTable, [&token](const SqlDataTypeRow& row) { return token.IsWord(row.word); });
  if (row == std::end(kSqlDataTypeTable)) throw Error();

  auto type = std::make_unique<SqlNodeDataType>();
  type->typeCode = row->typeCode;
  type->dataType = row->dataType;
  // Only a starting value for NUMERIC, DECIMAL and FLOAT, which replace it below once their
  // precision is known.
  type->columnFieldType = row->columnFieldType;
  switch (row->typeCode) {
    case kDoublePrecision:
      ExpectKeyword(u"PRECISION");
      break;
    case kChar:
    case kVarchar:
      ExpectOperator(u"(");
      type->length = ExpectUnsignedInteger();
      ExpectOperator(u")");
      break;
    case kNumeric:
    case kDecimal:
      ExpectOperator(u"(");
      type->precision = ExpectUnsignedInteger();
      if (AcceptOperator(u",")) type->scale = ExpectUnsignedInteger();
      ExpectOperator(u")");
      // A scale of zero counts as no fraction, so NUMERIC(9, 0) gives an integer field and
      // NUMERIC(9, 2) a double.
      type->columnFieldType = FieldTypeForDigits(type->precision, type->scale != 0);
      break;
    case kFloat:
      type->precision = kSingleDigits;
      if (AcceptOperator(u"(")) {
        type->precision = ExpectUnsignedInteger();
        ExpectOperator(u")");
      }
      // The fixed flag keeps a short FLOAT(4) from becoming an integer field; up to 7 digits give
      // a single, 8 or more a double.
      type->columnFieldType = FieldTypeForDigits(type->precision, /*hasFraction=*/true);
      break;
    default:
      break;
  }
  return type;
}

std::unique_ptr<SqlNodeColumnDefinition> SqlGrammar::ParseColumnDefinition() {
  auto definition = std::make_unique<SqlNodeColumnDefinition>();
  definition->columnName = ExpectIdentifier();
  definition->columnType = ParseDataType();
  definition->nullable = !AcceptKeyword(u"NOT");
  // NULL is optional on its own but required after NOT. The line above has already taken NOT, so a
  // NOT followed by anything else ends here as an error.
  if (!AcceptKeyword(u"NULL") && !definition->nullable) throw Error();
  if (AcceptKeyword(u"DEFAULT")) {
    definition->defaultValue = ParseLiteral();
    // ParseLiteral returns a null pointer when no literal follows. DEFAULT NULL passes, because it
    // yields a SqlNodeNull.
    if (!definition->defaultValue) throw Error();
  }
  return definition;
}

std::unique_ptr<SqlNodeColumnDefinitions> SqlGrammar::ParseColumnDefinitions() {
  auto list = std::make_unique<SqlNodeColumnDefinitions>();
  ParseCommaList(list->definitions, &SqlGrammar::ParseColumnDefinition);
  return list;
}

// Appends the type with a leading space, for example " NUMERIC (10, 2)" or " DOUBLE PRECISION". A
// type code without a row appends nothing and still returns true.
bool SqlNodeDataType::ToString(std::u16string& out, bool, const SqlFormatHelper*) const {
  const auto row = std::ranges::find(kSqlDataTypeTable, typeCode, &SqlDataTypeRow::typeCode);
  if (row == std::end(kSqlDataTypeTable)) return true;
  out.append(u" ").append(row->word);

  std::u16string parameters;
  if (typeCode == kDoublePrecision) {
    out += u" PRECISION";
  } else if (typeCode == kChar || typeCode == kVarchar) {
    parameters = IntegerToText(length);
  } else if (typeCode == kNumeric || typeCode == kDecimal) {
    // A zero scale is dropped, so NUMERIC(10, 0) is written as NUMERIC (10).
    parameters = IntegerToText(precision) + (scale != 0 ? u", " + IntegerToText(scale) : u"");
  } else if (typeCode == kFloat && precision != kSingleDigits) {
    parameters = IntegerToText(precision);
  }
  if (!parameters.empty()) out += u" (" + parameters + u")";
  return true;
}

}  // namespace tabrinx
