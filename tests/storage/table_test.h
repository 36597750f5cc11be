#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <optional>

#include "system/objects/error_manager.h"
#include "system/text/bstr.h"
#include "tests/storage/table_fixture.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {

// A folder with a catalogue, and the one table "t" in it.
class TableTest : public testing::Test {
 protected:
  static constexpr std::u16string_view kName = u"t";

  TableTest() { VymErrorManager::Global().ClearErrors(); }

  // A failure throws, which ends the test.
  Datafile& Create(std::initializer_list<InterfacePtr<Field>> fields) {
    m_catalog.ReleaseDatafile(kName);
    return Checked(m_catalog.CreateTable(kName, MakeTableFields(fields), &m_table), m_table);
  }
  // As a new object.
  Datafile& Reopen(OpenMode mode = OpenMode::kReadWrite) {
    m_catalog.ReleaseDatafile(kName);
    return Checked(m_catalog.OpenDatafile(kName, mode, &m_table), m_table);
  }
  // The same table as m_otherCatalog has it, which locks like another process.
  Datafile& OpenAsOtherUser(OpenMode mode = OpenMode::kReadWrite) {
    Datafile* table = nullptr;
    return Checked(m_otherCatalog.OpenDatafile(kName, mode, &table), table);
  }
  void StoreOutOfLine() {
    m_catalog.parameters.geometryStorage = m_catalog.parameters.blobStorage = u"OutOfLine";
  }

  // Runs `action` under a lock that must be granted.
  template <class Action>
  static auto Locked(Datafile& table, LockKind kind, Action action) {
    TableLockHolder lock(table.GetCatalog(), table.GetName(), kind);
    EXPECT_EQ(lock.Acquire(), S_OK);
    return action();
  }
  static std::vector<std::string> Rows(Datafile& table) {
    return Locked(table, LockKind::kRead, [&] { return DumpRows(table); });
  }

  std::string ReadFile(std::string_view name) const {
    std::ifstream in(m_folder.Narrow(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
  }
  void WriteFile(std::string_view name, std::string_view bytes) const {
    // In place, because some file systems wait for the disk after a file was cut to nothing.
    const std::string path = m_folder.Narrow(name);
    std::ofstream(path, std::filesystem::exists(path) ? std::ios::in : std::ios::out) << bytes;
    std::filesystem::resize_file(path, bytes.size());
  }
  // Sorted, and without the lock files of the catalogues.
  std::vector<std::string> FileNames() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(m_folder.Narrow())) {
      if (entry.path().filename() != "t.lock") names.push_back(entry.path().filename());
    }
    std::ranges::sort(names);
    return names;
  }

  static std::string LastErrorText() {
    int32_t count = 0;
    HRESULT code = S_OK;
    Bstr text;
    VymErrorManager::Global().GetErrorRecordCount(&count);
    VymErrorManager::Global().GetErrorRecord(count - 1, &code, &text);
    return ToUtf8(text.View());
  }

  ScratchFolder m_folder;
  TestCatalog m_catalog{m_folder.Wide()};
  TestCatalog m_otherCatalog{m_folder.Wide()};

 private:
  static Datafile& Checked(HRESULT result, Datafile* const& table) {
    if (FAILED(result)) throw std::runtime_error("no table: " + std::to_string(result));
    return *table;
  }

  Datafile* m_table = nullptr;
};

}  // namespace tabrinx
