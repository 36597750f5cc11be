// The SQL parse tree: values, conditions and the WHERE node that filters rows. Statements and
// their other clauses are in statements.h.
//
// The life of a tree:
//  1. SqlParser builds it and resolves it once, which collects its columns in a SqlColumnRefs.
//  2. The user of the tree looks those columns up in a table, calls SetColumnType() for each, then
//     MarkBound(), and resolves again: now the types are checked. Resolving may be repeated.
//  3. Subqueries are run and their results stored in their nodes (see walk.h). One more
//     resolution checks the types of these results.
//  4. For each row the column values are bound and the tree is evaluated. Every node keeps the
//     value of its last evaluation; nothing is allocated once the text buffers have grown.
//
// A tree belongs to one thread at a time. A node owns its children. Resolve() is implemented in
// resolve.cc, Evaluate() in sql/evaluation/evaluate.cc and sql/evaluation/function_calls.cc,
// ToString() in format.cc.

#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/automation.h"
#include "schema/field_type.h"
#include "sql/codes.h"
#include "sql/functions.h"

namespace tabrinx {

class SqlColumnRefs;
class SqlFormatHelper;
class SqlSelectStatement;
class SqlSimilarToPattern;
class SqlSubClauseEnumerator;

// Length of the text field that shows a computed text.
inline constexpr int32_t kSqlComputedTextLength = 4096;

class SqlNode {
 public:
  SqlNode(const SqlNode&) = delete;
  SqlNode& operator=(const SqlNode&) = delete;
  virtual ~SqlNode() = default;

  // Collects the node's columns in `columnRefs` or, once that list is bound, takes their types
  // from it; then types the node. Aggregates are allowed only `inSelectList`.
  virtual SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList);

  // Computes the node's value from the values bound in `columnRefs`. NULL is not a failure.
  virtual bool Evaluate(SqlColumnRefs* columnRefs);

  // Appends the node as SQL, normally with a leading blank. `qualify` rebuilds qualified names
  // from their parts; `helper` may be null.
  virtual bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const = 0;

  // The relative tolerance with which the node's number is compared.
  virtual double GetEpsilon() const;

  // The node's SQL text, which also serves as the identity of an expression.
  std::u16string GetSql(bool qualify = false) const;

  // The field that shows this node in a result. False, with the outputs untouched, unless the node
  // is a number, a date or a text.
  bool GetResultFieldType(qarvFieldType& resultType, int32_t& length) const;

  // Takes a value, borrowing its text. A binary node learns only that a value is present.
  // False, leaving the node NULL, when the value does not suit the node's type.
  bool BindVariant(const VARIANT& variant);

  // Replaces `*variant`, from which the node must not be borrowing, by the node's value: VT_NULL,
  // VT_R8, VT_DATE or VT_BSTR. False only when memory runs out.
  bool GetValue(VARIANT* variant) const;

  // Setters of the current value.
  void SetNull() {
    isNull = true;
    value = 0;
    text = {};
  }
  void SetNumber(double number) {
    isNull = false;
    value = number;
  }
  void SetText(std::u16string_view borrowed) {
    isNull = false;
    text = borrowed;
  }
  void CopyValue(const SqlNode& other) {
    isNull = other.isNull;
    value = other.value;
    text = other.text;
  }

  // Exact equality, without tolerance or blank padding, of two values that are not NULL.
  bool HasSameValue(const SqlNode& other) const;

  // A text, number or date-time literal; not NULL.
  bool IsLiteral() const {
    return nodeType == nodeTypeString || nodeType == nodeTypeNumeric ||
           nodeType == nodeTypeDatetime;
  }

  // This node as a `Node`, or null when it is another kind of node.
  template <typename Node>
  Node* As() {
    return nodeType == Node::kNodeType ? static_cast<Node*>(this) : nullptr;
  }
  template <typename Node>
  const Node* As() const {
    return nodeType == Node::kNodeType ? static_cast<const Node*>(this) : nullptr;
  }

  const SqlNodeType nodeType;
  SqlDataType dataType;
  qarvFieldType fieldType;
  int32_t fieldSubtype = 0;

  // The current value: `value` for numbers, dates and conditions, `text` for texts. The text is
  // borrowed from the row or from the tree and lasts until the next row is bound.
  bool isNull = false;
  double value = 0;
  std::u16string_view text;

 protected:
  explicit SqlNode(SqlNodeType type, SqlDataType data = dataTypeUnknown,
                   qarvFieldType field = qarvFieldTypeInteger)
      : nodeType(type), dataType(data), fieldType(field) {}
};

using SqlNodePtr = std::unique_ptr<SqlNode>;

// The base of the node class with the given type code.
template <SqlNodeType kType>
class SqlNodeOfType : public SqlNode {
 public:
  static constexpr SqlNodeType kNodeType = kType;

 protected:
  explicit SqlNodeOfType(SqlDataType data = dataTypeUnknown,
                         qarvFieldType field = qarvFieldTypeInteger)
      : SqlNode(kType, data, field) {}
};

class SqlNodeString final : public SqlNodeOfType<nodeTypeString> {
 public:
  explicit SqlNodeString(std::u16string literal, bool isNational = false);
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  const bool isNationalString;

 private:
  const std::u16string m_literal;
};

class SqlNodeNumeric final : public SqlNodeOfType<nodeTypeNumeric> {
 public:
  explicit SqlNodeNumeric(double number);
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;
  double GetEpsilon() const override;
};

class SqlNodeDatetime final : public SqlNodeOfType<nodeTypeDatetime> {
 public:
  SqlNodeDatetime(double date, SqlDatetimeType type);
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  const SqlDatetimeType datetimeType;
};

class SqlNodeNull final : public SqlNodeOfType<nodeTypeNull> {
 public:
  SqlNodeNull() { SetNull(); }
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;
};

// A "?" marker. It is NULL until SqlColumnRefs::BindParameter() gives it a value.
class SqlNodeParameter final : public SqlNodeOfType<nodeTypeParameter> {
 public:
  SqlNodeParameter() { SetNull(); }
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  // As BindVariant(), but keeps a copy of the text.
  bool BindCopy(const VARIANT& variant);

  int32_t parameterNumber = -1;  // From 1, in the order of resolution.
  bool isBound = false;

 private:
  std::u16string m_boundText;
};

class SqlNodeIdentifier final : public SqlNodeOfType<nodeTypeIdentifier> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::u16string name;
  bool isDelimited = false;
};

// A column reference in a tree, or an entry of a SqlColumnRefs.
class SqlNodeColumn final : public SqlNodeOfType<nodeTypeColumn> {
 public:
  SqlNodeColumn() = default;
  // A column that is written as `name`, without qualifier or quotes.
  explicit SqlNodeColumn(std::u16string_view name) : columnName(name), fullName(name) {}

  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  bool Evaluate(SqlColumnRefs* columnRefs) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;
  double GetEpsilon() const override;

  std::u16string GetQualifiedName() const;
  bool IsSelectAll() const { return columnName == u"*"; }

  std::u16string columnName;  // The last name part, unquoted.
  std::u16string qualifier;   // The parts before it, unquoted, joined by ".".
  std::u16string fullName;    // As written, with its quotes. Empty in an entry.
  int32_t columnIndex = -1;   // Position of the column's entry; -1 until resolved.
  bool isSelected = false;    // Met inside a select-list expression.
};

// The distinct columns of a condition or select list, in order of first use. The entries carry the
// columns' types and the current row's values.
class SqlColumnRefs {
 public:
  SqlColumnRefs() = default;
  SqlColumnRefs(const SqlColumnRefs& other);
  SqlColumnRefs& operator=(const SqlColumnRefs&) = delete;

  // The position of the column's entry; one is added when there is none. Names compare without
  // case; "t.a" and "a" are two entries.
  int32_t FindOrAdd(const SqlNodeColumn& column);

  // One text for each entry.
  std::vector<std::u16string> GetColumnNames() const;
  std::vector<std::u16string> GetQualifiers() const;
  std::vector<std::u16string> GetQualifiedNames() const;

  std::vector<std::u16string> GetColumnNames(std::u16string_view qualifier) const;
  std::vector<std::u16string> GetDistinctQualifiers() const;

  // Types an entry. The subtype matters for rasters alone: 0 stored by reference (a text),
  // 1 managed (a number), anything else binary. False for an index outside the list.
  bool SetColumnType(size_t index, qarvFieldType fieldType, int32_t subtype = 0);

  // Says that all entries are typed, so that the next resolution checks the types.
  void MarkBound() {
    isBound = true;
    hasUntypedOperand = false;
  }

  // Bind a row's values, one for each entry, borrowing texts. False when count, index or type do
  // not fit. A reader that has no VARIANT at hand may instead call SetNull(), SetNumber() or
  // SetText() on `columns[i]`, by its dataType; a binary value that is present is the number 1.
  bool Bind(std::span<const VARIANT* const> values);
  bool BindValue(size_t index, const VARIANT& variant);

  // Gives parameter `number` (from 1) a copy of the value.
  bool BindParameter(int32_t number, const VARIANT& variant);
  // Returns the number of parameters.
  int32_t ClearParameterBindings();

  // A SIMILAR TO that gives up fails its evaluation, as a CAST may. But nothing is wrong with the
  // row, so passing over it would be a wrong answer: whoever sees an evaluation fail calls
  // ReportAbandonedMatch(), which gives E_FAIL and a record if that was the reason, else S_OK.
  void NoteAbandonedMatch() { m_matchWasAbandoned = true; }
  HRESULT ReportAbandonedMatch();

  std::vector<std::unique_ptr<SqlNodeColumn>> columns;
  bool isBound = false;
  bool hasUntypedOperand = false;             // An operand that needs a type has none yet.
  std::vector<SqlNodeParameter*> parameters;  // Borrowed from the tree.

 private:
  std::unordered_map<std::u16string, int32_t> m_indexByFoldedName;
  bool m_matchWasAbandoned = false;
};

// Arithmetic and concatenation.
class SqlNodeExpression final : public SqlNodeOfType<nodeTypeExpression> {
 public:
  SqlNodeExpression(SqlOperator op, SqlNodePtr left, SqlNodePtr right = nullptr);
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  bool Evaluate(SqlColumnRefs* columnRefs) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;
  double GetEpsilon() const override;

  const SqlOperator opCode;
  SqlNodePtr expressionLeft;
  SqlNodePtr expressionRight;  // Null for OP_NEG.

 private:
  std::u16string m_resultText;
};

class SqlNodeFunction final : public SqlNodeOfType<nodeTypeFunction> {
 public:
  explicit SqlNodeFunction(int index);
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  // Fails for aggregates: their values come from the grouping of rows, not from one row.
  bool Evaluate(SqlColumnRefs* columnRefs) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  SqlFunctionId GetFunctionId() const { return m_function.id; }
  bool IsAggregate() const;

  const int functionIndex;  // Row of SqlNodeFunctionTable().
  // COUNT(*) holds the number 1, COALESCE one SqlNodeValues, CAST a SqlNodeDataType in second
  // place.
  std::array<SqlNodePtr, kMaxSqlArguments> arguments;

 private:
  bool ComputeFromArguments();
  bool ComputeCast();
  bool TakeNumber(std::optional<double> number);

  const SqlFunction& m_function;
  std::u16string m_resultText;
};

class SqlNodeCase final : public SqlNodeOfType<nodeTypeCase> {
 public:
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  bool Evaluate(SqlColumnRefs* columnRefs) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  bool isSimpleCase = false;
  SqlNodePtr simpleCaseOperand;
  std::vector<SqlNodePtr> whenList;
  std::vector<SqlNodePtr> thenList;
  SqlNodePtr elseValue;  // A SqlNodeNull when no ELSE was written.
};

// A list of values (IN, BETWEEN, COALESCE, VALUES, SET), or the subquery of IN (SELECT ...) and,
// once that has run, its values.
class SqlNodeValues final : public SqlNodeOfType<nodeTypeValues> {
 public:
  SqlNodeValues();
  ~SqlNodeValues() override;
  // Demands that all values have one type; resolve VALUES and SET lists element by element.
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  // Sets isNull when any element is NULL. Fails for a subquery that has not run.
  bool Evaluate(SqlColumnRefs* columnRefs) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  // Starts the subquery's result: an empty list, which AppendVariant() then fills.
  void BeginResult();
  // Appends a literal. False for a value that has no literal or whose type is not the list's.
  bool AppendVariant(const VARIANT& variant);
  bool IsAwaitingResult() const { return subquery && !m_hasResult; }

  // Whether an element of the evaluated list equals the value. Lists of literals are searched.
  bool ContainsNumber(double number, double tolerance);
  // With `upperCase` the elements count in upper case; the caller folds `wanted`.
  bool ContainsText(std::u16string_view wanted, bool upperCase);

  std::vector<SqlNodePtr> values;
  std::unique_ptr<SqlSelectStatement> subquery;

 private:
  // What evaluation has learnt about the elements; forgotten when the list may have changed.
  struct Lookup {
    bool isConstant = false;
    std::optional<std::vector<double>> sortedNumbers;
    std::optional<std::vector<std::u16string>> sortedTexts;
    std::u16string foldedElement;
  };

  bool m_hasResult = false;
  Lookup m_lookup;
};

// A parenthesised SELECT that is used as a value.
class SqlNodeScalarSubquery final : public SqlNodeOfType<nodeTypeScalarSubquery> {
 public:
  explicit SqlNodeScalarSubquery(std::unique_ptr<SqlSelectStatement> statement);
  ~SqlNodeScalarSubquery() override;
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  // Fails without a result.
  bool Evaluate(SqlColumnRefs* columnRefs) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  // Stores the subquery's value (VT_NULL when it gave no row). False, changing nothing, for a value
  // that has no literal or whose type is not the node's.
  bool SetResult(const VARIANT& variant);

  std::unique_ptr<SqlSelectStatement> subquery;
  SqlNodePtr result;
};

class SqlNodeExists final : public SqlNodeOfType<nodeTypeExists> {
 public:
  explicit SqlNodeExists(std::unique_ptr<SqlSelectStatement> statement);
  ~SqlNodeExists() override;
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  // Fails without a result, so that NOT EXISTS never holds by default.
  bool Evaluate(SqlColumnRefs* columnRefs) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  void SetResult(bool hasRows);

  std::unique_ptr<SqlSelectStatement> subquery;

 private:
  bool m_hasResult = false;
};

class SqlNodeComparison final : public SqlNodeOfType<nodeTypeComparison> {
 public:
  SqlNodeComparison(SqlOperator op, SqlNodePtr left, SqlNodePtr right, char16_t escape = 0);
  ~SqlNodeComparison() override;
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  bool Evaluate(SqlColumnRefs* columnRefs) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  // What the last resolution chose for DoubleEqualsWithTolerance().
  double GetTolerance() const { return m_tolerance; }

  const SqlOperator opCode;
  SqlNodePtr expressionLeft;
  SqlNodePtr expressionRight;  // A SqlNodeValues for IN and BETWEEN.
  // An index has answered this comparison, together with a NOT right above it.
  bool isResolved = false;
  const char16_t escapeCharacter;  // Of LIKE; 0 for none.

 private:
  void CompareWithNull();
  void CompareNumbers();
  bool CompareTexts(SqlColumnRefs* columnRefs);

  double m_tolerance = 0;
  bool m_ignoresCase = false;  // GUIDs are compared in upper case.
  std::u16string m_foldedLeft;
  std::u16string m_foldedRight;
  std::unique_ptr<SqlSimilarToPattern> m_pattern;
};

// NOT, AND and OR in three-valued logic. "a OR b OR c" is "a OR (b OR c)"; such a chain can be
// very long, so it is never followed by recursion.
class SqlNodeBoolean final : public SqlNodeOfType<nodeTypeBoolean> {
 public:
  SqlNodeBoolean(SqlOperator op, SqlNodePtr left, SqlNodePtr right = nullptr);
  ~SqlNodeBoolean() override;
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  bool Evaluate(SqlColumnRefs* columnRefs) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  // Calls `visit(SqlNode&)` for the operands of the whole chain that begins here, from left to
  // right, as long as it returns true. Returns whether it always did.
  template <typename Visit>
  bool ForEachOperand(Visit visit) const {
    const SqlNodeBoolean* link = this;
    while (visit(*link->expressionLeft)) {
      const SqlNodeBoolean* next = link->NextLink();
      if (!next) return !link->expressionRight || visit(*link->expressionRight);
      link = next;
    }
    return false;
  }

  const SqlOperator opCode;
  SqlNodePtr expressionLeft;
  SqlNodePtr expressionRight;  // Null for OP_NOT.

 private:
  SqlNodeBoolean* NextLink() const {
    SqlNodeBoolean* next = expressionRight ? expressionRight->As<SqlNodeBoolean>() : nullptr;
    return next && next->opCode == opCode ? next : nullptr;
  }
};

// A WHERE, HAVING or ON condition with its own column list: the row filter.
class SqlNodeWhere final : public SqlNodeOfType<nodeTypeWhere> {
 public:
  explicit SqlNodeWhere(SqlNodePtr searchCondition = nullptr);
  ~SqlNodeWhere() override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  using SqlNode::Resolve;
  // Resolves the condition with `columnRefs`, which the first call creates.
  SqlStatus Resolve();

  // S_OK when the row passes; `values` holds one value for each entry of `columnRefs`. S_FALSE when
  // the condition is false or NULL, cannot be evaluated, or the values do not bind. E_FAIL, with a
  // record, when a SIMILAR TO gave up.
  HRESULT Test(std::span<const VARIANT* const> values);
  // Tests the values that the caller has bound in `columnRefs` itself.
  HRESULT Test();
  // Whether the last evaluation of the condition ended because a SIMILAR TO gave up.
  bool HasGivenUp() const { return m_hasGivenUp; }

  // Says that all rows from now on have been filtered already (they come from a sorter).
  void MarkAllResolved() { m_rowsAreFiltered = true; }
  // True when every row passes and Test() need not be asked: there is no condition, indexes
  // have answered all of it, or MarkAllResolved() was called.
  bool IsFullyResolved() const;
  // Takes back MarkAllResolved() and the marks of the indexes.
  void ClearResolved();

  // The comparisons as an index sees them (subclauses.h). The node owns the enumerator.
  SqlSubClauseEnumerator& GetSubClauseEnumerator();

  bool BindParameter(int32_t number, const VARIANT& variant);
  size_t GetParameterCount() const { return columnRefs ? columnRefs->parameters.size() : 0; }

  SqlNodePtr condition;
  SqlStatus resolveStatus = SqlStatus::kOk;
  std::unique_ptr<SqlColumnRefs> columnRefs;

 private:
  std::unique_ptr<SqlSubClauseEnumerator> m_subClauses;
  bool m_rowsAreFiltered = false;
  bool m_hasGivenUp = false;
};

// A value expression that stands alone, with its own column list.
class SqlExpression final : public SqlNodeOfType<nodeTypeSqlExpression> {
 public:
  explicit SqlExpression(SqlNodePtr valueExpression) : expression(std::move(valueExpression)) {}
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  using SqlNode::Resolve;
  SqlStatus Resolve();

  // Binds one value for each entry of `columnRefs` and takes the expression's value.
  bool EvaluateRow(std::span<const VARIANT* const> values);

  SqlNodePtr expression;
  SqlStatus resolveStatus = SqlStatus::kOk;
  std::unique_ptr<SqlColumnRefs> columnRefs;
};

}  // namespace tabrinx
