/*
 * Runs SQL against a catalog made in a scratch folder and turns rows and failures into text that a
 * test can compare. A statement goes through SqlCommand::Create and then Execute; a SELECT is
 * opened in between, and its rows are drawn by NextRow. Commands from Open stay in m_openCommands,
 * so the pointer it returns lasts as long as the fixture. Error texts come from the global
 * VymErrorManager, which the constructor clears once the catalog exists.
 */
#include "tests/sql/commands/sql_fixture.h"

#include "system/text/bstr.h"
#include "system/text/text_format.h"

namespace tabrinx {
namespace {

std::string ErrorText(int32_t record) {
  HRESULT code = S_OK;
  Bstr text;
  VymErrorManager::Global().GetErrorRecord(record, &code, &text);
  return ToUtf8(BstrView(text));
}

}  // namespace

std::string Failure(HRESULT code) { return ToUtf8(FormatText(u"failed %x", code)); }

SqlTest::SqlTest() : m_catalog(Path(m_folder.Wide("test.kvt"))) {
  EXPECT_EQ(m_catalog.Create(), S_OK);
  VymErrorManager::Global().ClearErrors();
}

HRESULT SqlTest::Run(std::string_view sql) {
  std::unique_ptr<SqlCommand> command;
  RETURN_IF_FAILED(SqlCommand::Create(&m_catalog, FromUtf8(sql), &command));
  return command->Execute();
}

void SqlTest::Given(std::initializer_list<std::string_view> statements) {
  for (const std::string_view sql : statements) EXPECT_EQ(Run(sql), S_OK) << sql;
}

SqlSelectCommand* SqlTest::Open(std::string_view sql) {
  std::unique_ptr<SqlCommand>& command = m_openCommands.emplace_back();
  if (SUCCEEDED(SqlCommand::Create(&m_catalog, FromUtf8(sql), &command)) &&
      SUCCEEDED(command->AsSelect()->Open())) {
    return command->AsSelect();
  }
  ADD_FAILURE() << sql << ": " << LastError();
  return nullptr;
}

std::string SqlTest::Query(std::string_view sql) {
  std::unique_ptr<SqlCommand> command;
  HRESULT result = SqlCommand::Create(&m_catalog, FromUtf8(sql), &command);
  // For a statement that is no SELECT, AsSelect() is null: it goes straight to Execute and answers
  // with an empty text.
  if (SUCCEEDED(result) && command->AsSelect()) result = command->AsSelect()->Open();
  if (SUCCEEDED(result)) result = command->Execute();
  if (FAILED(result)) return Failure(result);
  return command->AsSelect() ? RemainingRows(*command->AsSelect()) : "";
}

void SqlTest::ExpectAnswers(std::initializer_list<Case> cases) {
  for (const auto& [sql, expected] : cases) EXPECT_EQ(Query(sql), expected) << sql;
}

std::string SqlTest::CurrentRow(const SqlSelectCommand& select) {
  std::string row;
  for (const ValueRecord& record : select.GetFieldValues()->Records()) {
    row += Describe(record.value) + '|';
  }
  // Drops the last '|'. The row needs at least one field, since pop_back on an empty string is
  // undefined.
  row.pop_back();
  return row;
}

std::string SqlTest::RemainingRows(SqlSelectCommand& select) {
  std::string rows;
  HRESULT result;
  while ((result = select.NextRow()) == S_OK) rows += CurrentRow(select) + ';';
  // Rows read before the failure stay, each with its ';', and the failure follows them.
  if (FAILED(result)) return rows + Failure(result);
  if (!rows.empty()) rows.pop_back();
  return rows;
}

DatafilePtr SqlTest::OpenTable(std::u16string_view name) {
  DatafilePtr table;
  EXPECT_EQ(OpenDatafile(&m_catalog, name, OpenMode::kReadWrite, &table), S_OK);
  return table;
}

std::string SqlTest::FirstError() { return ErrorText(0); }

std::string SqlTest::LastError() {
  int32_t count = 0;
  VymErrorManager::Global().GetErrorRecordCount(&count);
  // Records count from 0, oldest first, so of three the newest is number 2.
  return ErrorText(count - 1);
}

}  // namespace tabrinx
