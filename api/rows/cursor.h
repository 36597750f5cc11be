#pragma once

#include "api/rows/row_binding.h"
#include "api/session.h"

namespace tabrinx {

class SqlSelectCommand;

// What an EnumRows holds: a running SELECT. Used under the folder's mutex.
class Cursor final : public SessionMember {
 public:
  Cursor(std::shared_ptr<Session> session, std::unique_ptr<SqlSelectCommand> command,
         std::shared_ptr<const RowBuffer> buffer);
  ~Cursor();

  // Fills Buffer(). S_FALSE at the end.
  HRESULT NextRow();
  const std::shared_ptr<const RowBuffer>& Buffer() const { return m_buffer; }

 private:
  const Datafile& HeldTable() const override;
  HRESULT GiveBack() override;
  void FreeLocksOn(const Datafile& deletedTable) override;

  std::unique_ptr<SqlSelectCommand> m_command;
  std::shared_ptr<const RowBuffer> m_buffer;
};

// What the statement of a search is held to, whatever the caller's texts make of it.
struct SearchScope {
  // Its FROM names this table. Subqueries may name others.
  std::u16string_view table;
  // It finds only rows whose envelopes meet this, unless it is empty.
  const TabrinxAPI::Envelope& envelope;
};

// Runs one statement and hands a SELECT to `rows`, which must be closed. `scope` is given for a
// search of one table, else null. Needs the folder's mutex.
HRESULT RunStatement(const std::shared_ptr<Session>& session, TextView sql,
                     const SearchScope* scope, TabrinxAPI::EnumRows& rows);

}  // namespace tabrinx
