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

// Runs one statement and hands a SELECT to `rows`, which must be closed. With `filter`, a SELECT
// finds only rows whose envelopes meet it. Needs the folder's mutex.
HRESULT RunStatement(const std::shared_ptr<Session>& session, TextView sql,
                     const TabrinxAPI::Envelope* filter, TabrinxAPI::EnumRows& rows);

}  // namespace tabrinx
