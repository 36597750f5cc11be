#pragma once

#include <memory>

#include "sql/commands/catalog_query.h"
#include "sql/commands/command.h"
#include "storage/datafile.h"

namespace tabrinx {

class SqlSelectStatement;

// A SELECT, and the cursor over its rows: Open, Execute, then NextRow until it answers S_FALSE.
// From Open on it holds two locks on the table: the read lock to the end of the rows, and the
// shared schema lock to its own end.
//
// The table may be changed through the same catalogue between two rows. A row that was deleted
// meanwhile is skipped and one that was updated shows its new values, though in its old place in a
// sorted result. Groups and aggregates are complete after Execute and do not change.
class SqlSelectCommand final : public SqlCommandFor<SqlSelectStatement> {
 public:
  // `enclosing` is given for a subquery: the query of the statement in which it stands.
  SqlSelectCommand(Catalog* catalog, SqlSelectStatement& statement,
                   const CatalogQuery* enclosing = nullptr);
  ~SqlSelectCommand() override;

  SqlSelectCommand* AsSelect() override { return this; }

  // Opens the table and describes the result. E_FAIL for more than one table.
  HRESULT Open();
  // Runs the subqueries, searches the indexes, and sorts or groups. E_UNEXPECTED out of turn.
  HRESULT Execute() override;
  // S_OK with the next row in GetFieldValues(), none of its values marked as changed. S_FALSE once
  // at the end, E_UNEXPECTED after that. After a row that fails the next can be asked for.
  HRESULT NextRow();

  // Between Open and Execute a caller may narrow the query here, by a spatial predicate
  // (SetEnvelopeFilter suffices) or a restricting set.
  QueryContext& GetQueryContext() { return m_queryContext; }
  // Between Open and Execute: the caller wants to know of each row only that it is there.
  void IgnoreColumns();
  // For a caller who drops the command at the end of the rows: the schema lock then goes together
  // with the read lock, which is cheaper.
  void FreeBothLocksAtEndOfRows() { m_endsWithRows = true; }

  // For a caller whose table was deleted; there are no more rows.
  void FreeLocks();

  // Null before Open and after the end of the rows.
  Datafile* GetDatafile() const { return m_datafile.get(); }
  // Null before Open.
  FieldSet* GetResultFields() const { return m_columns.fields; }
  // Null before Open. Result column i is in slot i. The values are copies, so they may outlive the
  // command; shape and blob objects are filled anew for each row.
  const std::shared_ptr<FieldValues>& GetFieldValues() const { return m_fieldValues; }
  // Which field of the table each column shows.
  const ResultColumns& GetResultColumns() const { return m_columns; }

 private:
  enum class State { kCreated, kOpened, kReading, kFinished };

  HRESULT TakeLocks();
  void Finish();

  State m_state = State::kCreated;
  bool m_endsWithRows = false;
  std::u16string m_tableName;
  CatalogQuery m_catalogQuery;
  TableLockHolder m_schemaLock;
  DatafilePtr m_datafile;
  TableLockHolder m_readLock;
  QueryContext m_queryContext;
  ResultColumns m_columns;
  std::shared_ptr<FieldValues> m_fieldValues;
};

}  // namespace tabrinx
