// SQL statements and the nodes of their clauses. nodes.h tells how a tree is used.

#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "sql/nodes.h"

namespace tabrinx {

class SqlNodeTable final : public SqlNodeOfType<nodeTypeTable> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::u16string GetQualifiedName() const;

  std::u16string tableName;  // The last name part, unquoted.
  std::u16string qualifier;  // The parts before it, unquoted, joined by ".".
  std::u16string fullName;   // As written, with its quotes.
  std::u16string alias;
};

// What stands between two tables of a FROM list. The list writes its text.
class SqlNodeJoinOperator final : public SqlNodeOfType<nodeTypeJoinOperator> {
 public:
  explicit SqlNodeJoinOperator(SqlJoinKind kind) : joinKind(kind) {}
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  const SqlJoinKind joinKind;
  SqlNodePtr joinCondition;  // May be null.
};

class SqlNodeTables final : public SqlNodeOfType<nodeTypeTables> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  // The qualified names.
  std::vector<std::u16string> GetTableNames() const;

  std::vector<std::unique_ptr<SqlNodeTable>> tables;
  std::vector<std::unique_ptr<SqlNodeJoinOperator>> joins;  // Entry i joins tables i and i + 1.
};

class SqlNodeColumns final : public SqlNodeOfType<nodeTypeColumns> {
 public:
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::vector<std::unique_ptr<SqlNodeColumn>> columns;
};

// One item of a select list. A plain column is neither collected nor typed by resolution: commands
// read it straight from its field. An expression item takes its expression's type and value.
class SqlNodeSelectSublist final : public SqlNodeOfType<nodeTypeSelectSublist> {
 public:
  explicit SqlNodeSelectSublist(SqlNodePtr item) : expression(std::move(item)) {}
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  // Does nothing for a plain column.
  bool Evaluate(SqlColumnRefs* columnRefs) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  bool IsExpression() const { return expression->nodeType != nodeTypeColumn; }
  bool IsAggregate() const;

  SqlNodePtr expression;
  std::u16string alias;
};

class SqlNodeSelectList final : public SqlNodeOfType<nodeTypeSelectList> {
 public:
  SqlStatus Resolve(SqlColumnRefs* refs, bool inSelectList) override;
  bool Evaluate(SqlColumnRefs* refs) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  // For a list outside a statement: resolves it with its own `columnRefs`.
  SqlStatus Resolve();

  bool HasExpressions() const;
  bool HasAggregates() const;
  // The first item that is "*" or "t.*"; null when there is none.
  const SqlNodeColumn* FindSelectAllColumn() const;

  std::vector<std::unique_ptr<SqlNodeSelectSublist>> sublists;
  std::unique_ptr<SqlColumnRefs> columnRefs;  // Null inside a statement.
  bool selectAll = false;                     // The list is a lone "*".
};

class SqlNodeSortSpecification final : public SqlNodeOfType<nodeTypeSortSpecification> {
 public:
  SqlStatus Resolve(SqlColumnRefs* columnRefs, bool inSelectList) override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  SqlNodePtr expression;
  std::u16string collation;
  bool isAscending = true;
};

class SqlNodeOrderby final : public SqlNodeOfType<nodeTypeOrderby> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  using SqlNode::Resolve;
  // For a list outside a statement: collects its columns in its own `columnRefs`.
  SqlStatus Resolve();

  std::vector<std::unique_ptr<SqlNodeSortSpecification>> sortSpecifications;
  std::unique_ptr<SqlColumnRefs> columnRefs;  // Null inside a statement.
};

class SqlNodeGroupBy final : public SqlNodeOfType<nodeTypeGroupBy> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  using SqlNode::Resolve;
  // For a list outside a statement: collects its columns in its own `columnRefs`.
  SqlStatus Resolve();

  std::vector<SqlNodePtr> expressions;
  std::unique_ptr<SqlColumnRefs> columnRefs;  // Null inside a statement.
};

// The type of a new column, or the target of a CAST.
class SqlNodeDataType final : public SqlNodeOfType<nodeTypeDataType> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  SqlTypeCode typeCode = SqlTypeCode::kInteger;
  qarvFieldType columnFieldType = qarvFieldTypeInteger;
  int32_t length = 0;     // CHAR, VARCHAR
  int32_t precision = 0;  // NUMERIC, DECIMAL, FLOAT
  int32_t scale = 0;      // NUMERIC, DECIMAL
};

// This class and the next share their type code, so As<>() is not offered for them.
class SqlNodeColumnDefinition final : public SqlNode {
 public:
  SqlNodeColumnDefinition() : SqlNode(nodeTypeColumnDefinition) {}
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::u16string columnName;
  std::unique_ptr<SqlNodeDataType> columnType;
  bool nullable = true;
  SqlNodePtr defaultValue;  // A literal or a SqlNodeNull; null without DEFAULT.
};

class SqlNodeColumnDefinitions final : public SqlNode {
 public:
  SqlNodeColumnDefinitions() : SqlNode(nodeTypeColumnDefinition) {}
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::vector<std::unique_ptr<SqlNodeColumnDefinition>> definitions;
};

// The root of a tree, which it owns. For one thread at a time.
class SqlStatement {
 public:
  SqlStatement(const SqlStatement&) = delete;
  SqlStatement& operator=(const SqlStatement&) = delete;
  virtual ~SqlStatement() = default;

  // Resolves the WHERE clause and, of a SELECT, the select list.
  virtual SqlStatus Resolve();

  // Appends the statement as SQL; the arguments are those of SqlNode::ToString().
  virtual bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const = 0;

  // The WHERE node of a SELECT, UPDATE or DELETE; null when there is none.
  virtual SqlNodeWhere* GetWhere() const { return nullptr; }

  // This statement as a `Statement`, or null when it is another kind of statement.
  template <typename Statement>
  Statement* As() {
    return statementType == Statement::kStatementType ? static_cast<Statement*>(this) : nullptr;
  }
  template <typename Statement>
  const Statement* As() const {
    return const_cast<SqlStatement*>(this)->As<Statement>();
  }

  const SqlStatementType statementType;
  // Only SELECT (for its select list), UPDATE and DELETE have one. A WHERE node has its own.
  const std::unique_ptr<SqlColumnRefs> columnRefs;

 protected:
  explicit SqlStatement(SqlStatementType type);
};

// The base of the statement class with the given type code.
template <SqlStatementType kType>
class SqlStatementOfType : public SqlStatement {
 public:
  static constexpr SqlStatementType kStatementType = kType;

 protected:
  SqlStatementOfType() : SqlStatement(kType) {}
};

class SqlSelectStatement final : public SqlStatementOfType<SqlStatementType::kSelect> {
 public:
  // GROUP BY and HAVING are left to the grouping of rows.
  SqlStatus Resolve() override;
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;
  SqlNodeWhere* GetWhere() const override { return where.get(); }

  bool isDistinct = false;
  std::unique_ptr<SqlNodeSelectList> selectList;
  std::unique_ptr<SqlNodeTables> tables;
  // Each of these is null when the clause is absent.
  std::unique_ptr<SqlNodeWhere> where;
  std::unique_ptr<SqlNodeGroupBy> groupBy;
  std::unique_ptr<SqlNodeWhere> having;
  std::unique_ptr<SqlNodeOrderby> orderBy;
};

class SqlInsertStatement final : public SqlStatementOfType<SqlStatementType::kInsert> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::unique_ptr<SqlNodeTable> table;
  std::unique_ptr<SqlNodeColumns> columns;  // May be null.
  // Exactly one of these is set.
  std::unique_ptr<SqlNodeValues> values;
  std::unique_ptr<SqlSelectStatement> subquery;
};

class SqlUpdateStatement final : public SqlStatementOfType<SqlStatementType::kUpdate> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;
  SqlNodeWhere* GetWhere() const override { return where.get(); }

  std::unique_ptr<SqlNodeTable> table;
  std::unique_ptr<SqlNodeColumns> columns;
  std::unique_ptr<SqlNodeValues> values;  // Pairwise with `columns`.
  std::unique_ptr<SqlNodeWhere> where;    // May be null.
};

class SqlDeleteStatement final : public SqlStatementOfType<SqlStatementType::kDelete> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;
  SqlNodeWhere* GetWhere() const override { return where.get(); }

  std::unique_ptr<SqlNodeTable> table;
  std::unique_ptr<SqlNodeWhere> where;  // May be null.
};

class SqlCreateTableStatement final : public SqlStatementOfType<SqlStatementType::kCreateTable> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::unique_ptr<SqlNodeTable> table;
  std::unique_ptr<SqlNodeColumnDefinitions> columnDefinitions;
};

class SqlAlterTableStatement final : public SqlStatementOfType<SqlStatementType::kAlterTable> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::unique_ptr<SqlNodeTable> table;
  // Exactly one of these is set.
  std::unique_ptr<SqlNodeColumnDefinitions> columnsToAdd;
  std::unique_ptr<SqlNodeColumns> columnsToDrop;
};

class SqlDropTableStatement final : public SqlStatementOfType<SqlStatementType::kDropTable> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::unique_ptr<SqlNodeTable> table;
};

class SqlCreateIndexStatement final : public SqlStatementOfType<SqlStatementType::kCreateIndex> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::u16string indexName;
  std::u16string tableName;
  bool isUnique = false;
  std::vector<std::unique_ptr<SqlNodeSortSpecification>> sortSpecifications;
};

class SqlDropIndexStatement final : public SqlStatementOfType<SqlStatementType::kDropIndex> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::u16string tableName;
  std::u16string indexName;
};

// The two view statements can be built and written as text, but neither parsed nor run.
class SqlCreateViewStatement final : public SqlStatementOfType<SqlStatementType::kCreateView> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::unique_ptr<SqlNodeTable> view;
  std::unique_ptr<SqlNodeColumns> columns;  // May be null.
  std::unique_ptr<SqlSelectStatement> queryExpression;
};

class SqlDropViewStatement final : public SqlStatementOfType<SqlStatementType::kDropView> {
 public:
  bool ToString(std::u16string& out, bool qualify, const SqlFormatHelper* helper) const override;

  std::unique_ptr<SqlNodeTable> view;
};

}  // namespace tabrinx
