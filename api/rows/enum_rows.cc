#include "api/rows/cursor.h"
#include "api/values/conversions.h"
#include "catalog/datasets/extended_catalog.h"
#include "sql/commands/select_command.h"
#include "system/objects/error_manager.h"

namespace tabrinx {

Cursor::Cursor(std::shared_ptr<Session> session, std::unique_ptr<SqlSelectCommand> command,
               std::shared_ptr<const RowBuffer> buffer)
    : SessionMember(std::move(session)),
      m_command(std::move(command)),
      m_buffer(std::move(buffer)) {}

Cursor::~Cursor() { Unbind(); }

HRESULT Cursor::NextRow() { return m_command->NextRow(); }

// The command has it until the rows end, and then the cursor is closed at once.
const Datafile& Cursor::HeldTable() const { return *m_command->GetDatafile(); }

HRESULT Cursor::GiveBack() {
  m_command.reset();
  return S_OK;
}

void Cursor::FreeLocksOn(const Datafile& deletedTable) {
  if (m_command->GetDatafile() == &deletedTable) m_command->FreeLocks();
}

HRESULT RunStatement(const std::shared_ptr<Session>& session, TextView sql,
                     const SearchScope* scope, TabrinxAPI::EnumRows& rows) {
  std::unique_ptr<SqlCommand> command;
  RETURN_IF_FAILED(SqlCommand::Create(&session->Catalog(), sql, &command));
  if (command->AsSelect() == nullptr) return command->Execute();

  std::unique_ptr<SqlSelectCommand> select(command.release()->AsSelect());
  select->FreeBothLocksAtEndOfRows();
  RETURN_IF_FAILED(select->Open());
  if (scope != nullptr) {
    if (!EqualsNoCase(select->GetDatafile()->GetName(), scope->table)) {
      return ReportError(kErrInvalidSql, sql);
    }
    const TabrinxAPI::Envelope& box = scope->envelope;
    if (!box.IsEmpty()) {
      select->GetQueryContext().m_spatialPredicate.SetEnvelopeFilter(
          {box.xMin, box.yMin, box.xMax, box.yMax});
    }
  }
  auto buffer = std::make_shared<RowBuffer>(*select->GetDatafile(), select->GetResultColumns(),
                                            select->GetFieldValues());
  RETURN_IF_FAILED(select->Execute());
  ApiAccess::Of(rows) = std::make_unique<Cursor>(session, std::move(select), std::move(buffer));
  return S_OK;
}

}  // namespace tabrinx

namespace TabrinxAPI {

using namespace tabrinx;

EnumRows::EnumRows() = default;
EnumRows::~EnumRows() = default;

int EnumRows::Next(Row& row) {
  auto& binding = ApiAccess::Of(row);
  if (binding != nullptr) binding->Unbind();
  const int result = WhenSetup(m_cursor, [&](Cursor& cursor) {
    const HRESULT fetched = cursor.NextRow();
    if (fetched == S_OK) SetupRow(binding, cursor.Buffer());
    return fetched;
  });
  if (result != S_OK) Close();
  return result;
}

void EnumRows::Close() { m_cursor.reset(); }

int EnumRows::GetFieldInformation(FieldInfo& information) const {
  return WhenSetup(m_cursor, [&](const Cursor& cursor) {
    ApiAccess::SetupFieldInfo(information, cursor.Buffer()->fields);
    return S_OK;
  });
}

int EnumRows::GetFields(std::vector<FieldDef>& fields) const {
  return WhenSetup(m_cursor, [&](const Cursor& cursor) {
    return ConvertFieldsToFieldDefs(*cursor.Buffer()->fields, &fields);
  });
}

}  // namespace TabrinxAPI
