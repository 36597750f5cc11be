#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>

#include "catalog/datasets/extended_catalog.h"
#include "sql/commands/select_command.h"
#include "system/objects/error_manager.h"
#include "tests/storage/table_fixture.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {

// How Query() shows a failure.
std::string Failure(HRESULT code);

// A new workspace, and SQL to work on it.
class SqlTest : public testing::Test {
 protected:
  struct Case {
    std::string sql;
    std::string expected;
  };

  SqlTest();

  // A statement that gives no rows.
  HRESULT Run(std::string_view sql);
  // Statements that must succeed.
  void Given(std::initializer_list<std::string_view> statements);

  // A SELECT after Open; null, with a test failure, when that fails.
  SqlSelectCommand* Open(std::string_view sql);
  // The rows of any statement as "1|a;2|b"; a failure ends the list.
  std::string Query(std::string_view sql);
  void ExpectAnswers(std::initializer_list<Case> cases);

  // Of a SELECT that has been executed: the row at hand, and all that are still to come.
  static std::string CurrentRow(const SqlSelectCommand& select);
  static std::string RemainingRows(SqlSelectCommand& select);

  DatafilePtr OpenTable(std::u16string_view name);
  // The oldest error record, and the newest.
  static std::string FirstError();
  static std::string LastError();

  ScratchFolder m_folder;
  ExtendedCatalog m_catalog;
  std::vector<std::unique_ptr<SqlCommand>> m_openCommands;
};

}  // namespace tabrinx
