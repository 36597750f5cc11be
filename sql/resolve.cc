// Name resolution and typing. A tree is resolved several times, and each pass derives every type
// afresh: what a NULL or an untyped column took from its neighbour in one pass must not count in
// the next.

#include <algorithm>
#include <limits>
#include <optional>

#include "sql/evaluation/match.h"
#include "sql/select_labels.h"
#include "sql/statements.h"
#include "sql/walk.h"

// Evaluates the call once and leaves the enclosing function with its status unless that is kOk.
// The do-while makes it one statement, so it can follow an if or for without braces. The call must
// not mention a variable named status, because the inner one would hide it.
#define RETURN_IF_UNRESOLVED(call)                                                \
  do {                                                                            \
    if (const SqlStatus status = (call); status != SqlStatus::kOk) return status; \
  } while (false)

namespace tabrinx {
namespace {

using enum SqlStatus;

// Gives an untyped operand the type of the other. Two binary values can never be compared.
SqlStatus MakeTypesAgree(SqlNode& a, SqlNode& b) {
  // Two untyped operands pass and both stay unknown.
  if (a.dataType == dataTypeUnknown) {
    a.dataType = b.dataType;
  } else if (b.dataType == dataTypeUnknown) {
    b.dataType = a.dataType;
  } else if (a.dataType != b.dataType || a.dataType == dataTypeBinary) {
    return kTypeError;
  }
  return kOk;
}

// Joins the type of one more branch of a CASE to those before it.
SqlStatus MergeType(SqlDataType branch, SqlDataType& merged) {
  // The order of the tests matters. An unknown branch changes nothing, and a binary one fails even
  // when it comes first. For NULL, 1, 'a' the merged type stays unknown, becomes numeric, and then
  // the string gives kTypeError. SqlNodeFunction::Resolve() passes the wanted type as the branch,
  // which writes it into an untyped argument.
  if (branch == dataTypeUnknown) return kOk;
  if (branch == dataTypeBinary) return kTypeError;
  if (merged == dataTypeUnknown) merged = branch;
  return merged == branch ? kOk : kTypeError;
}

// Nothing when the operator does not take such operands.
std::optional<SqlDataType> ResultOfOperator(SqlOperator opCode, SqlDataType left,
                                            SqlDataType right) {
  struct Rule {
    SqlOperator opCode;
    SqlDataType left, right, result;
  };
  static constexpr Rule kRules[] = {
      {OP_ADD, dataTypeNumeric, dataTypeNumeric, dataTypeNumeric},
      {OP_ADD, dataTypeNumeric, dataTypeDatetime, dataTypeDatetime},
      {OP_ADD, dataTypeDatetime, dataTypeNumeric, dataTypeDatetime},
      {OP_SUB, dataTypeNumeric, dataTypeNumeric, dataTypeNumeric},
      {OP_SUB, dataTypeDatetime, dataTypeNumeric, dataTypeDatetime},
      {OP_SUB, dataTypeDatetime, dataTypeDatetime, dataTypeNumeric},
      {OP_MUL, dataTypeNumeric, dataTypeNumeric, dataTypeNumeric},
      {OP_DIV, dataTypeNumeric, dataTypeNumeric, dataTypeNumeric},
      {OP_NEG, dataTypeNumeric, dataTypeNumeric, dataTypeNumeric},
      {OP_CONCAT, dataTypeCharacter, dataTypeCharacter, dataTypeCharacter},
  };
  const bool isUntyped = left == dataTypeUnknown || right == dataTypeUnknown;
  // An unknown operand fits any rule on its side, so a match only proves that some typing would
  // work. NULL + datetime fits the second rule yet yields unknown, while NULL - 'a' fits none and
  // yields nothing.
  for (const Rule& rule : kRules) {
    if (rule.opCode == opCode && (left == rule.left || left == dataTypeUnknown) &&
        (right == rule.right || right == dataTypeUnknown)) {
      return isUntyped ? dataTypeUnknown : rule.result;
    }
  }
  return std::nullopt;
}

// The list is in order of precedence, and the first type that either side has wins: small integer
// with single gives single. The fallback serves a pair with no type in the list.
qarvFieldType WiderFieldType(qarvFieldType left, qarvFieldType right, qarvFieldType fallback) {
  if (left == qarvFieldTypeDate) return qarvFieldTypeDouble;
  for (qarvFieldType type : {qarvFieldTypeDouble, qarvFieldTypeSingle, qarvFieldTypeInteger,
                             qarvFieldTypeSmallInteger, qarvFieldTypeString}) {
    if (left == type || right == type) return type;
  }
  return fallback;
}

// Types other than single, double and date get 0, which adds no tolerance to a comparison.
double EpsilonOf(qarvFieldType type) {
  if (type == qarvFieldTypeSingle) return std::numeric_limits<float>::epsilon();
  const bool isDouble = type == qarvFieldTypeDouble || type == qarvFieldTypeDate;
  return isDouble ? std::numeric_limits<double>::epsilon() : 0;
}

bool IsGuid(const SqlNode& node) {
  return node.fieldType == qarvFieldTypeGUID || node.fieldType == qarvFieldTypeGlobalID;
}

// Resolves a subquery that must deliver one column, and gives `holder` that column's type as far as
// it is known: from the select item, else from a value that has arrived.
SqlStatus ResolveOneColumn(SqlSelectStatement& subquery, SqlStatus tooManyColumns,
                           std::span<const SqlNodePtr> results, SqlNode& holder) {
  // The subquery resolves against its own column references, so its columns do not mix with those
  // of the outer tree. The caller chooses the status for too many columns. A "*" is refused
  // because its column count is not known from the text.
  RETURN_IF_UNRESOLVED(subquery.Resolve());
  if (subquery.selectList->sublists.size() > 1) return tooManyColumns;
  if (subquery.selectList->FindSelectAllColumn()) return kSyntaxError;
  // The list must have an item. A plain column is not typed by resolution, so for it the first
  // result that is present and not null supplies the type. If item and value are both typed, they
  // must match.
  holder.dataType = subquery.selectList->sublists.front()->dataType;
  const auto typed =
      std::ranges::find_if(results, [](auto& node) { return node && !node->isNull; });
  return typed == results.end() ? kOk : MergeType((*typed)->dataType, holder.dataType);
}

// The root itself does not count: SUM(a) gives false, SUM(a) + 1 and SUM(MAX(a)) give true.
bool HasInnerAggregate(SqlNodePtr& root) {
  bool found = false;
  SqlWalk(root, [&](SqlNodePtr& node) {
    const auto* call = node->As<SqlNodeFunction>();
    found |= call && call->IsAggregate() && node != root;
    return true;
  });
  return found;
}

// Later passes must get the same object back. Parameters that already have a number do not
// register again, so a fresh object would lack them.
SqlColumnRefs* CreateOnce(std::unique_ptr<SqlColumnRefs>& columnRefs) {
  if (!columnRefs) columnRefs = std::make_unique<SqlColumnRefs>();
  return columnRefs.get();
}

}  // namespace

SqlStatus SqlNode::Resolve(SqlColumnRefs*, bool) { return kOk; }

double SqlNode::GetEpsilon() const { return 0; }

double SqlNodeNumeric::GetEpsilon() const { return EpsilonOf(fieldType); }

double SqlNodeColumn::GetEpsilon() const { return EpsilonOf(fieldType); }

// The less exact side decides: a single column times an integer column has the epsilon of single.
// A unary expression has no right side.
double SqlNodeExpression::GetEpsilon() const {
  return std::max(expressionLeft->GetEpsilon(),
                  expressionRight ? expressionRight->GetEpsilon() : 0);
}

SqlStatus SqlNodeNull::Resolve(SqlColumnRefs*, bool) {
  dataType = dataTypeUnknown;
  return kOk;
}

SqlStatus SqlNodeParameter::Resolve(SqlColumnRefs* columnRefs, bool) {
  // A negative number means not yet registered. The push comes before the size is read, so
  // numbering starts at 1, and a later pass skips the block and neither renumbers nor adds the
  // parameter twice.
  if (parameterNumber < 0) {
    columnRefs->parameters.push_back(this);
    parameterNumber = static_cast<int32_t>(columnRefs->parameters.size());
  }
  if (isNull) dataType = dataTypeUnknown;
  return kOk;
}

SqlStatus SqlNodeColumn::Resolve(SqlColumnRefs* columnRefs, bool inSelectList) {
  // Nodes that name the same column can share one entry, whose type is copied to each of them
  // below. The selected flags are only ever raised, so a use outside the select list does not undo
  // one inside it.
  columnIndex = columnRefs->FindOrAdd(*this);
  SqlNodeColumn& entry = *columnRefs->columns[columnIndex];
  isSelected |= inSelectList;
  entry.isSelected |= inSelectList;
  dataType = dataTypeUnknown;
  // Before binding there are no column types yet, so an unknown type is no error. Once bound, it
  // means that the column was not found, except for "*", which has no type of its own.
  if (!columnRefs->isBound) return kOk;

  dataType = entry.dataType;
  fieldType = entry.fieldType;
  return dataType != dataTypeUnknown || IsSelectAll() ? kOk : kUnknownColumn;
}

SqlStatus SqlNodeExpression::Resolve(SqlColumnRefs* columnRefs, bool inSelectList) {
  RETURN_IF_UNRESOLVED(expressionLeft->Resolve(columnRefs, inSelectList));
  if (expressionRight) RETURN_IF_UNRESOLVED(expressionRight->Resolve(columnRefs, inSelectList));

  const SqlNode& left = *expressionLeft;
  // A unary operator stands in as its own right operand, which is why the rule for OP_NEG lists
  // numeric twice.
  const SqlNode& right = expressionRight ? *expressionRight : left;
  const std::optional<SqlDataType> result = ResultOfOperator(opCode, left.dataType, right.dataType);
  if (!result) return kTypeError;
  dataType = *result;
  // With an untyped operand the result stays open. The flag records this for the whole tree, and
  // the field type keeps its earlier value.
  if (dataType == dataTypeUnknown) {
    columnRefs->hasUntypedOperand = true;
  } else {
    fieldType = expressionRight ? WiderFieldType(left.fieldType, right.fieldType, fieldType)
                                : left.fieldType;
  }
  return kOk;
}

SqlStatus SqlNodeFunction::Resolve(SqlColumnRefs* columnRefs, bool inSelectList) {
  // WHERE passes false here, so WHERE SUM(a) > 1 ends with kSyntaxError before its arguments are
  // looked at.
  if (IsAggregate() && !inSelectList) return kSyntaxError;
  for (int i = 0; i < m_function.argumentCount; ++i) {
    SqlNode& argument = *arguments[i];
    RETURN_IF_UNRESOLVED(argument.Resolve(columnRefs, inSelectList));
    const SqlDataType wanted = m_function.argumentTypes[i];
    if (wanted == dataTypeUnknown) continue;
    // This must read the argument's type before the next line does its merge, which replaces
    // unknown with the wanted type.
    columnRefs->hasUntypedOperand |= argument.dataType == dataTypeUnknown;
    RETURN_IF_UNRESOLVED(MergeType(wanted, argument.dataType));
  }

  dataType = m_function.resultType;
  if (dataType != dataTypeUnknown) return kOk;
  // The types must agree before the result is read from the first argument: NULLIF(NULL, 5) first
  // makes the NULL numeric and is then numeric itself.
  if (GetFunctionId() == SqlFunctionId::kNullIf) {
    RETURN_IF_UNRESOLVED(MakeTypesAgree(*arguments[0], *arguments[1]));
  }
  // CAST takes its type from the target in the second argument, other functions from the first
  // argument. The first argument is tested for binary as well, since a CAST of a binary value to
  // text would otherwise pass with a character result.
  dataType = arguments[GetFunctionId() == SqlFunctionId::kCast ? 1 : 0]->dataType;
  const bool isBinary = dataType == dataTypeBinary || arguments[0]->dataType == dataTypeBinary;
  return isBinary ? kTypeError : kOk;
}

SqlStatus SqlNodeCase::Resolve(SqlColumnRefs* columnRefs, bool inSelectList) {
  if (isSimpleCase) {
    if (!simpleCaseOperand) return kSyntaxError;
    RETURN_IF_UNRESOLVED(simpleCaseOperand->Resolve(columnRefs, inSelectList));
  }
  dataType = dataTypeUnknown;
  // Both lists must be equally long, and elseValue must be set. A simple CASE matches its operand
  // against each WHEN, and an untyped operand takes the type of the first typed WHEN. The THEN and
  // ELSE values are merged separately, so CASE a WHEN 1 THEN 'x' is numeric inside and character
  // outside. If all results are untyped, so is the CASE.
  for (size_t i = 0; i < whenList.size(); ++i) {
    RETURN_IF_UNRESOLVED(whenList[i]->Resolve(columnRefs, inSelectList));
    if (isSimpleCase) {
      RETURN_IF_UNRESOLVED(MergeType(whenList[i]->dataType, simpleCaseOperand->dataType));
    }
    RETURN_IF_UNRESOLVED(thenList[i]->Resolve(columnRefs, inSelectList));
    RETURN_IF_UNRESOLVED(MergeType(thenList[i]->dataType, dataType));
  }
  RETURN_IF_UNRESOLVED(elseValue->Resolve(columnRefs, inSelectList));
  return MergeType(elseValue->dataType, dataType);
}

SqlStatus SqlNodeValues::Resolve(SqlColumnRefs* columnRefs, bool inSelectList) {
  // Cleared first, so that nothing kept from an earlier pass outlives a change of types or values.
  m_lookup = {};
  if (subquery) return ResolveOneColumn(*subquery, kUnknownColumn, values, *this);
  dataType = dataTypeUnknown;
  for (const SqlNodePtr& element : values) {
    RETURN_IF_UNRESOLVED(element->Resolve(columnRefs, inSelectList));
    // The list node gathers the common type. In (NULL, 1, NULL) it becomes numeric at the 1, and
    // the last NULL takes that type while the first stays unknown. A second binary element fails.
    RETURN_IF_UNRESOLVED(MakeTypesAgree(*this, *element));
  }
  return kOk;
}

SqlStatus SqlNodeScalarSubquery::Resolve(SqlColumnRefs*, bool) {
  RETURN_IF_UNRESOLVED(ResolveOneColumn(*subquery, kSyntaxError, {&result, 1}, *this));
  subquery->columnRefs->hasUntypedOperand |= dataType == dataTypeUnknown;
  return kOk;
}

SqlStatus SqlNodeExists::Resolve(SqlColumnRefs*, bool) {
  // The rows only have to exist, so the number and types of the columns are not checked, and "*"
  // is allowed.
  dataType = dataTypeNumeric;
  return subquery->Resolve();
}

SqlStatus SqlNodeComparison::Resolve(SqlColumnRefs* columnRefs, bool inSelectList) {
  SqlNode& left = *expressionLeft;
  SqlNode& right = *expressionRight;
  RETURN_IF_UNRESOLVED(left.Resolve(columnRefs, inSelectList));
  RETURN_IF_UNRESOLVED(right.Resolve(columnRefs, inSelectList));
  RETURN_IF_UNRESOLVED(MakeTypesAgree(left, right));
  dataType = dataTypeNumeric;
  // Both sides must be resolved by now, since a column gets its field type only then. If either
  // side is a GUID, case is ignored.
  m_tolerance = std::max(left.GetEpsilon(), right.GetEpsilon());
  m_ignoresCase = IsGuid(left) || IsGuid(right);

  const bool isSimilarTo = opCode == OP_SIMILAR || opCode == OP_NOT_SIMILAR;
  if (isSimilarTo || opCode == OP_LIKE || opCode == OP_NOT_LIKE) {
    columnRefs->hasUntypedOperand |= left.dataType == dataTypeUnknown;
    RETURN_IF_UNRESOLVED(MergeType(dataTypeCharacter, left.dataType));
    // The types agreed above and the left is now character, so the right can only be character or
    // unknown. This fills in the unknown.
    right.dataType = dataTypeCharacter;
  }
  // The pattern is compiled once and kept for later passes. It must be a string literal: a
  // parameter or a computed pattern gives kTypeError, as does a literal that does not compile.
  if (isSimilarTo && !m_pattern) {
    if (right.As<SqlNodeString>()) m_pattern = SqlSimilarToPattern::Compile(right.text);
    if (!m_pattern) return kTypeError;
  }
  return kOk;
}

SqlStatus SqlNodeBoolean::Resolve(SqlColumnRefs* columnRefs, bool inSelectList) {
  if (opCode != OP_NOT && opCode != OP_AND && opCode != OP_OR) return kTypeError;
  dataType = dataTypeNumeric;
  SqlStatus status = kOk;
  ForEachOperand([&](SqlNode& operand) {
    status = operand.Resolve(columnRefs, inSelectList);
    // Stops at the first failure, so that a later operand cannot overwrite its status.
    return status == kOk;
  });
  return status;
}

SqlStatus SqlNodeWhere::Resolve() {
  if (!condition) return resolveStatus = kOk;
  resolveStatus = condition->Resolve(CreateOnce(columnRefs), /*inSelectList=*/false);
  // The columns are collected by the resolution above, so this test has to follow it. A "*" in a
  // subquery, as in EXISTS (SELECT * ...), is collected by that subquery and does not count here.
  if (resolveStatus == kOk &&
      std::ranges::any_of(columnRefs->columns, &SqlNodeColumn::IsSelectAll)) {
    resolveStatus = kSyntaxError;
  }
  return resolveStatus;
}

SqlStatus SqlExpression::Resolve() {
  resolveStatus = expression->Resolve(CreateOnce(columnRefs), /*inSelectList=*/false);
  // Copied after a failure too, so the type means something only when the status is kOk.
  dataType = expression->dataType;
  return resolveStatus;
}

SqlStatus SqlNodeColumns::Resolve(SqlColumnRefs* columnRefs, bool inSelectList) {
  for (const auto& column : columns)
    RETURN_IF_UNRESOLVED(column->Resolve(columnRefs, inSelectList));
  return kOk;
}

SqlStatus SqlNodeSelectSublist::Resolve(SqlColumnRefs* columnRefs, bool) {
  if (!IsExpression()) return kOk;
  // The flag is true whatever the caller passed: this is what admits aggregates and marks the
  // columns as selected.
  RETURN_IF_UNRESOLVED(expression->Resolve(columnRefs, /*inSelectList=*/true));
  dataType = expression->dataType;
  // The grouping of rows computes whole items only.
  return HasInnerAggregate(expression) ? kTypeError : kOk;
}

SqlStatus SqlNodeSelectList::Resolve(SqlColumnRefs* refs, bool inSelectList) {
  for (const auto& item : sublists) RETURN_IF_UNRESOLVED(item->Resolve(refs, inSelectList));
  return kOk;
}

SqlStatus SqlNodeSelectList::Resolve() {
  return Resolve(CreateOnce(columnRefs), /*inSelectList=*/false);
}

SqlStatus SqlNodeSortSpecification::Resolve(SqlColumnRefs* columnRefs, bool inSelectList) {
  // The status is dropped on purpose of the return value below: the call serves to collect
  // columns, and a key that fails does not stop the others.
  expression->Resolve(columnRefs, inSelectList);
  return kOk;
}

SqlStatus SqlNodeOrderby::Resolve() {
  // True admits aggregates as keys. An empty list creates no column references, so they can still
  // be null afterwards.
  for (auto& key : sortSpecifications) key->Resolve(CreateOnce(columnRefs), /*inSelectList=*/true);
  dataType = dataTypeBinary;
  return kOk;
}

SqlStatus SqlNodeGroupBy::Resolve() {
  for (auto& key : expressions) key->Resolve(CreateOnce(columnRefs), /*inSelectList=*/true);
  dataType = dataTypeBinary;
  return kOk;
}

SqlStatus SqlStatement::Resolve() {
  SqlNodeWhere* where = GetWhere();
  return where ? where->Resolve() : kOk;
}

SqlStatus SqlSelectStatement::Resolve() {
  RETURN_IF_UNRESOLVED(SqlStatement::Resolve());
  RETURN_IF_UNRESOLVED(selectList->Resolve(columnRefs.get(), /*inSelectList=*/false));
  // Without GROUP BY the items are either all aggregates or none: SUM(a), MAX(b) passes, SUM(a), b
  // fails. With GROUP BY a mix is allowed.
  if (!groupBy && selectList->HasAggregates() &&
      !std::ranges::all_of(selectList->sublists, &SqlNodeSelectSublist::IsAggregate)) {
    return kTypeError;
  }
  return FindUnselectedSortKey(*this) == nullptr ? kOk : kTypeError;
}

}  // namespace tabrinx
