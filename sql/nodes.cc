/*
 * Moves values between VARIANTs and the nodes of the SQL tree, and builds and destroys those
 * nodes. A bound value lands in the node's number or text, where the text is only a view, so each
 * owner of characters must keep them in place. Subquery results take another path: they become
 * literal nodes, and the first one that is not NULL fixes the type that the later ones must have.
 */
#include "sql/nodes.h"

#include <optional>
#include <utility>

#include "sql/evaluation/match.h"
#include "sql/statements.h"
#include "sql/subclauses.h"

namespace tabrinx {
namespace {

bool IsNullVariant(const VARIANT& variant) {
  return variant.vt == VT_EMPTY || variant.vt == VT_NULL;
}

// Inline, because returning the optional through memory costs a tenth of a scan.
inline std::optional<double> NumberOf(const VARIANT& variant) {
  // Types not listed here, among them VT_BOOL and VT_DECIMAL, count as having no number:
  // BindVariant() then reports a misfit and MakeLiteral() gives no literal.
  switch (variant.vt) {
    case VT_I2:
      return variant.iVal;
    case VT_I4:
      return variant.lVal;
    case VT_R4:
      return variant.fltVal;
    case VT_R8:
      return variant.dblVal;
    case VT_DATE:
      return variant.date;
    default:
      return std::nullopt;
  }
}

SqlNodePtr MakeLiteral(const VARIANT& variant) {
  if (IsNullVariant(variant)) return std::make_unique<SqlNodeNull>();
  if (variant.vt == VT_BSTR) {
    return std::make_unique<SqlNodeString>(std::u16string(BstrView(variant.bstrVal)));
  }
  // Must come before the call of NumberOf(), which accepts dates too and would turn this one into
  // a plain number.
  if (variant.vt == VT_DATE) {
    return std::make_unique<SqlNodeDatetime>(variant.date, SqlDatetimeType::kDate);
  }
  const std::optional<double> number = NumberOf(variant);
  return number ? std::make_unique<SqlNodeNumeric>(*number) : nullptr;
}

// The literal for one value of a subquery; null when the type is not that of `holder`. A holder
// without a type takes the literal's.
SqlNodePtr MakeResultLiteral(const VARIANT& variant, SqlNode& holder) {
  SqlNodePtr literal = MakeLiteral(variant);
  // A NULL fits every type and settles none. After NULL and then 5 the holder is numeric, and a
  // text that follows is refused.
  if (!literal || literal->isNull) return literal;
  if (holder.dataType == dataTypeUnknown) holder.dataType = literal->dataType;
  return holder.dataType == literal->dataType ? std::move(literal) : nullptr;
}

}  // namespace

bool SqlNode::GetResultFieldType(qarvFieldType& resultType, int32_t& length) const {
  switch (dataType) {
    case dataTypeNumeric:
      resultType = qarvFieldTypeDouble;
      break;
    case dataTypeDatetime:
      resultType = qarvFieldTypeDate;
      break;
    case dataTypeCharacter:
      resultType = qarvFieldTypeString;
      break;
    default:
      return false;
  }
  length = dataType == dataTypeCharacter ? kSqlComputedTextLength : 0;
  return true;
}

bool SqlNode::BindVariant(const VARIANT& variant) {
  if (IsNullVariant(variant)) {
    SetNull();
    return true;
  }
  if (dataType == dataTypeCharacter && variant.vt == VT_BSTR) {
    SetText(BstrView(variant.bstrVal));
  } else if (dataType == dataTypeBinary) {
    // Precedes the numeric case so that the content of a binary value is never looked at, whatever
    // its VARIANT type.
    SetNumber(1);
  } else if (const auto number = NumberOf(variant); number && dataType != dataTypeCharacter) {
    SetNumber(*number);
  } else {
    SetNull();
  }
  // A real NULL has already returned true above, so a NULL here can only mean that the value did
  // not fit.
  return !isNull;
}

bool SqlNode::GetValue(VARIANT* variant) const {
  if (!isNull && dataType == dataTypeCharacter) {
    if (variant->vt != VT_BSTR) {
      VariantClear(variant);
      variant->vt = VT_BSTR;
    }
    // A VARIANT that already holds a text keeps its string, which is resized, so a caller can pass
    // the same one for row after row.
    const BSTR characters = SysResizeString(&variant->bstrVal, static_cast<uint32_t>(text.size()));
    if (characters != nullptr) text.copy(characters, text.size());
    return characters != nullptr;
  }
  VariantClear(variant);
  variant->vt = VT_NULL;
  // Conditions, binary values and untyped nodes stay VT_NULL even when they hold a value. One
  // store serves both types, because `date` and `dblVal` are doubles that share the same place in
  // the union.
  if (!isNull && (dataType == dataTypeNumeric || dataType == dataTypeDatetime)) {
    variant->vt = dataType == dataTypeNumeric ? VT_R8 : VT_DATE;
    variant->dblVal = value;
  }
  return true;
}

SqlNodeString::SqlNodeString(std::u16string literal, bool isNational)
    : SqlNodeOfType(dataTypeCharacter, qarvFieldTypeString),
      isNationalString(isNational),
      m_literal(std::move(literal)) {
  // Views the member, as the parameter has been moved from. The view stays valid because the
  // member is const and nodes cannot be copied.
  SetText(m_literal);
}

SqlNodeNumeric::SqlNodeNumeric(double number)
    : SqlNodeOfType(dataTypeNumeric, qarvFieldTypeDouble) {
  SetNumber(number);
}

SqlNodeDatetime::SqlNodeDatetime(double date, SqlDatetimeType type)
    : SqlNodeOfType(dataTypeDatetime, qarvFieldTypeDate), datetimeType(type) {
  SetNumber(date);
}

bool SqlNodeParameter::BindCopy(const VARIANT& variant) {
  isBound = BindVariant(variant);
  // BindVariant() leaves `text` pointing into the caller's string. The characters are copied first
  // and the view is then turned to the copy, so the parameter outlives the VARIANT. Binding NULL
  // counts as bound.
  m_boundText = text;
  text = m_boundText;
  return isBound;
}

std::u16string SqlNodeColumn::GetQualifiedName() const {
  return qualifier.empty() ? columnName : qualifier + u'.' + columnName;
}

SqlNodeExpression::SqlNodeExpression(SqlOperator op, SqlNodePtr left, SqlNodePtr right)
    : opCode(op), expressionLeft(std::move(left)), expressionRight(std::move(right)) {}

// The index is not checked, so a -1 from FindSqlFunction() must be sorted out before. The
// reference to the row stays valid because the table is static.
SqlNodeFunction::SqlNodeFunction(int index)
    : functionIndex(index), m_function(SqlNodeFunctionTable()[index]) {}

bool SqlNodeFunction::IsAggregate() const {
  using enum SqlFunctionId;
  const SqlFunctionId id = GetFunctionId();
  // Depends on the numbering of the ids: 1 to 7 and 54 to 57 are aggregates, and kNullIf, 53, lies
  // just outside. A new id inside either range would become one.
  return (id >= kMin && id <= kStddev) || (id >= kVarSamp && id <= kStddevPop);
}

// Defined here because the header only declares SqlSelectStatement, and destroying a unique_ptr
// needs the complete type.
SqlNodeValues::SqlNodeValues() = default;
SqlNodeValues::~SqlNodeValues() = default;

void SqlNodeValues::BeginResult() {
  values.clear();
  // Set before any value arrives, so that a subquery without rows counts as run. The list's type
  // is kept from an earlier result.
  m_hasResult = true;
  m_lookup = {};
}

bool SqlNodeValues::AppendVariant(const VARIANT& variant) {
  SqlNodePtr literal = MakeResultLiteral(variant, *this);
  if (!literal) return false;
  values.push_back(std::move(literal));
  m_hasResult = true;
  // The sorted copies in the lookup would miss the new element.
  m_lookup = {};
  return true;
}

SqlNodeScalarSubquery::SqlNodeScalarSubquery(std::unique_ptr<SqlSelectStatement> statement)
    : subquery(std::move(statement)) {}

SqlNodeScalarSubquery::~SqlNodeScalarSubquery() = default;

bool SqlNodeScalarSubquery::SetResult(const VARIANT& variant) {
  SqlNodePtr literal = MakeResultLiteral(variant, *this);
  if (!literal) return false;
  // Replaced only after the check, so a refused value leaves the previous result standing.
  result = std::move(literal);
  return true;
}

SqlNodeExists::SqlNodeExists(std::unique_ptr<SqlSelectStatement> statement)
    : subquery(std::move(statement)) {}

SqlNodeExists::~SqlNodeExists() = default;

void SqlNodeExists::SetResult(bool hasRows) {
  SetNumber(hasRows);
  // The number alone cannot tell "no rows" from "not run yet"; both would be 0.
  m_hasResult = true;
}

SqlNodeComparison::SqlNodeComparison(SqlOperator op, SqlNodePtr left, SqlNodePtr right,
                                     char16_t escape)
    : opCode(op),
      expressionLeft(std::move(left)),
      expressionRight(std::move(right)),
      escapeCharacter(escape) {}

SqlNodeComparison::~SqlNodeComparison() = default;

SqlNodeBoolean::SqlNodeBoolean(SqlOperator op, SqlNodePtr left, SqlNodePtr right)
    : opCode(op), expressionLeft(std::move(left)), expressionRight(std::move(right)) {}

SqlNodeBoolean::~SqlNodeBoolean() {
  // Each link is taken out of the chain before it is destroyed.
  while (SqlNodeBoolean* next = NextLink()) expressionRight = std::move(next->expressionRight);
}

SqlNodeWhere::SqlNodeWhere(SqlNodePtr searchCondition) : condition(std::move(searchCondition)) {}

SqlNodeWhere::~SqlNodeWhere() = default;

bool SqlNodeWhere::BindParameter(int32_t number, const VARIANT& variant) {
  // Before the first Resolve() there is no column list, and so no parameter to bind: the answer is
  // false.
  return columnRefs && columnRefs->BindParameter(number, variant);
}

}  // namespace tabrinx
