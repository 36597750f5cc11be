/*
 * Turns SQL text into a command that can be run. Create parses the text, picks the command class
 * by the statement's type and then hands the statement over to the command, which works on it by
 * reference.
 */
#include "sql/commands/command.h"

#include "sql/commands/insert_command.h"
#include "sql/commands/schema_commands.h"
#include "sql/commands/select_command.h"
#include "sql/commands/update_command.h"
#include "sql/statements.h"

namespace tabrinx {
namespace {

// The statement must be of the class that Command::Statement names, since the result of As is
// dereferenced. Each case below has to pair type and command accordingly.
template <class Command>
std::unique_ptr<SqlCommand> Make(Catalog* catalog, SqlStatement& statement) {
  return std::make_unique<Command>(catalog, *statement.As<typename Command::Statement>());
}

std::unique_ptr<SqlCommand> MakeCommand(Catalog* catalog, SqlStatement& statement) {
  using enum SqlStatementType;
  switch (statement.statementType) {
    case kSelect:
      return Make<SqlSelectCommand>(catalog, statement);
    case kInsert:
      return Make<SqlInsertCommand>(catalog, statement);
    case kUpdate:
      return Make<SqlUpdateCommand>(catalog, statement);
    case kDelete:
      return Make<SqlDeleteCommand>(catalog, statement);
    case kCreateTable:
      return Make<SqlCreateTableCommand>(catalog, statement);
    case kAlterTable:
      return Make<SqlAlterTableCommand>(catalog, statement);
    case kDropTable:
      return Make<SqlDropTableCommand>(catalog, statement);
    case kCreateIndex:
      return Make<SqlCreateIndexCommand>(catalog, statement);
    case kDropIndex:
      return Make<SqlDropIndexCommand>(catalog, statement);
    // The types for creating and dropping a view have no command and end here; Create turns the
    // null into E_FAIL.
    default:
      return nullptr;
  }
}

}  // namespace

SqlCommand::SqlCommand(Catalog* catalog) : m_catalog(catalog) {}

SqlCommand::~SqlCommand() = default;

HRESULT SqlCommand::Create(Catalog* catalog, std::u16string_view sql,
                           std::unique_ptr<SqlCommand>* command) {
  // MakeCommand binds a reference to this object. Moving the pointer into the command afterwards
  // leaves the object at its address, so the reference stays valid.
  std::unique_ptr<SqlStatement> statement;
  RETURN_IF_FAILED(ParseStatement(sql, &statement));
  *command = MakeCommand(catalog, *statement);
  if (*command == nullptr) return E_FAIL;
  (*command)->m_ownedStatement = std::move(statement);
  return S_OK;
}

}  // namespace tabrinx
