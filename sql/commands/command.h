#pragma once

#include <memory>
#include <string_view>

#include "platform/hresult.h"

namespace tabrinx {

class Catalog;
class SqlSelectCommand;
class SqlStatement;

// One SQL statement, ready to be run once on the tables of a catalogue:
//
//   std::unique_ptr<SqlCommand> command;
//   RETURN_IF_FAILED(SqlCommand::Create(catalog, text, &command));
//   if (SqlSelectCommand* select = command->AsSelect()) RETURN_IF_FAILED(select->Open());
//   RETURN_IF_FAILED(command->Execute());
//
// A command takes the locks that it needs. It must be destroyed while its catalogue is still open,
// and belongs to the thread that is using the catalogue.
class SqlCommand {
 public:
  // kErrInvalidSql, recorded with the text, when that is no statement.
  static HRESULT Create(Catalog* catalog, std::u16string_view sql,
                        std::unique_ptr<SqlCommand>* command);

  SqlCommand(const SqlCommand&) = delete;
  SqlCommand& operator=(const SqlCommand&) = delete;
  virtual ~SqlCommand();

  // S_OK or a failure. There are no transactions: rows changed before a failure stay changed.
  virtual HRESULT Execute() = 0;

  // Null for every statement but SELECT.
  virtual SqlSelectCommand* AsSelect() { return nullptr; }

 protected:
  explicit SqlCommand(Catalog* catalog);

  Catalog* const m_catalog;

 private:
  // Null where the command runs a part of another command's statement.
  std::unique_ptr<SqlStatement> m_ownedStatement;
};

// The base of the command for one class of statement, which must outlive the command.
template <class StatementClass>
class SqlCommandFor : public SqlCommand {
 public:
  using Statement = StatementClass;

  SqlCommandFor(Catalog* catalog, Statement& statement)
      : SqlCommand(catalog), m_statement(statement) {}

 protected:
  Statement& m_statement;
};

}  // namespace tabrinx
