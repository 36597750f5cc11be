// What other people can do to a user: the maker of a Cartovault from elsewhere, and those who have
// an account on the same machine.
#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>

#include "catalog/tables/catalog.h"
#include "catalog/tables/table_use.h"
#include "platform/file_sharing.h"
#include "platform/unicode.h"
#include "storage/indexes/definitions.h"
#include "tests/api/sample_datasets.h"
#include "tests/api/vault_fixture.h"
#include "tests/support/file_bytes.h"

namespace TabrinxAPI {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::HasSubstr;

class StrangersTest : public VaultTest {
 protected:
  // Of the table that was created last.
  fs::path RowFile() const {
    fs::path last;
    for (const auto& entry : fs::directory_iterator(m_vaultFolder)) {
      if (entry.path().extension() == ".kvttable") last = std::max(last, entry.path());
    }
    return last;
  }

  // Gives all ids after `first`, up to `last`, its record in that row file.
  void RepeatRecord(std::string rowFile, int32_t first, int32_t last) {
    constexpr size_t kHeaderSize = 16;
    constexpr size_t kWidth = 5;
    CloseCartovault(m_vault);
    rowFile.back() = 'x';
    std::vector<uint8_t> bytes = tabrinx::LoadFile(rowFile);
    const auto entry = bytes.begin() + kHeaderSize + kWidth * (first - 1);
    for (int32_t i = 1; i <= last - first; ++i) std::copy_n(entry, kWidth, entry + kWidth * i);
    tabrinx::SaveFile(rowFile, bytes);
    Reopen();
  }
};

TEST_F(StrangersTest, ALinkInACartovaultHasNothingEmptied) {
  Run(L"CREATE TABLE T (ID OBJECTID, A INTEGER)");
  CloseCartovault(m_vault);
  const std::string precious = m_folder.Narrow("precious");
  std::ofstream(precious) << "my thesis";
  fs::create_symlink("../precious", m_vaultFolder / "a00000001.freelist");
  // Both make the next opener change the list of tables, as after a kill.
  std::ofstream(m_vaultFolder / "a00000001.kvttable", std::ios::app) << 'x';
  fs::rename(RowFile(), RowFile().replace_extension("deleted"));

  OpenCartovault(m_path, m_vault);
  Execute(m_vault, L"CREATE TABLE U (ID OBJECTID)");
  CloseCartovault(m_vault);
  EXPECT_EQ(fs::file_size(precious), 9u);
}

TEST_F(StrangersTest, ALinkInACartovaultShowsNothingOfOthers) {
  Run(L"CREATE TABLE T (ID OBJECTID, A INTEGER)");
  Run(L"INSERT INTO T (A) VALUES (7)");
  CloseCartovault(m_vault);
  const fs::path rowFile = RowFile();
  fs::rename(rowFile, m_folder.Narrow("other customer"));
  fs::create_symlink("../other customer", rowFile);

  Reopen();
  Table table;
  TakeErrors();
  EXPECT_NE(m_vault.OpenTable(L"T", table), kOk);
  EXPECT_THAT(TakeErrors(), HasSubstr(rowFile.wstring() + L" is a symbolic link"));
}

// Each costs a few bytes there, and would cost a file here.
TEST_F(StrangersTest, ATableWithThousandsOfIndexesCanOnlyBeRead) {
  Run(L"CREATE TABLE T (ID OBJECTID, A INTEGER)");
  Run(L"INSERT INTO T (A) VALUES (7)");
  CloseCartovault(m_vault);
  std::vector<tabrinx::IndexDefinition> indexes;
  for (int i = 0; i < 5000; ++i) {
    const std::string name = "i" + std::to_string(i);
    indexes.push_back({tabrinx::FromUtf8(name), tabrinx::IndexKind::kAttribute, false, {u"A"}});
  }
  const fs::path list = RowFile().replace_extension("kvtindexes");
  tabrinx::SaveFile(list, tabrinx::SerializeIndexDefinitions(indexes));

  Reopen();
  Table table;
  ASSERT_EQ(m_vault.OpenTable(L"T", table), kOk);
  TakeErrors();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Select(L"SELECT A FROM T WHERE A = 7"), Lines{L"7"});
  EXPECT_EQ(TakeErrors(), L"");
  for (const wchar_t* change : {L"INSERT INTO T (A) VALUES (8)", L"CREATE INDEX ByA ON T (A)"}) {
    EXPECT_NE(Execute(m_vault, change), kOk);
    EXPECT_THAT(TakeErrors(), HasSubstr(list.filename().wstring()));
  }
  EXPECT_EQ(Select(L"SELECT A FROM T WHERE A > 6"), Lines{L"7"});
}

TEST_F(StrangersTest, NobodyReadsOneRecordForManyIds) {
  Run(L"CREATE TABLE T (ID OBJECTID, A INTEGER, B INTEGER, S VARCHAR(10000))");
  Run(L"INSERT INTO T (S) VALUES ('" + std::wstring(10000, L'x') + L"')");
  for (int i = 0; i < 4; ++i) Run(L"INSERT INTO T (S) VALUES ('y')");
  // As a power cut can leave it.
  RepeatRecord(RowFile(), 1, 2);
  Run(L"ALTER TABLE T DROP COLUMN A");
  RepeatRecord(RowFile(), 1, 5);
  const std::vector<uint8_t> before = tabrinx::LoadFile(RowFile());
  TakeErrors();
  for (const wchar_t* change : {L"ALTER TABLE T DROP COLUMN B", L"CREATE INDEX ByS ON T (S)"}) {
    EXPECT_EQ(Execute(m_vault, change), kFailure);
    EXPECT_THAT(TakeErrors(), HasSubstr(RowFile().wstring()));
  }
  CloseCartovault(m_vault);
  EXPECT_EQ(tabrinx::LoadFile(RowFile()), before);
}

TEST_F(StrangersTest, NobodyListsOneItemForManyIds) {
  constexpr int kFirst = 3;  // After the root folder and the workspace.
  constexpr int kTables = 12;
  Table table;
  for (int i = 0; i < kTables; ++i) {
    const std::wstring path = L"\\T" + std::to_wstring(i);
    ASSERT_EQ(m_vault.CreateTable(path, {MakeFieldDef(L"ID", kFieldOID)}, L"", table), kOk);
    const std::string text(i == 0 ? 200000 : 1, 'x');
    ASSERT_EQ(table.SetDocumentation("<a>" + text + "</a>"), kOk);
  }
  const std::string items = m_vaultFolder / "a00000004.kvttable";
  std::vector<std::wstring> paths;
  RepeatRecord(items, kFirst, kFirst + 1);
  EXPECT_EQ(m_vault.GetChildDatasets(L"\\", L"", paths), kOk);
  EXPECT_EQ(paths.size(), size_t{kTables});
  RepeatRecord(items, kFirst, kFirst + kTables - 1);
  const auto expectRefusal = [&] {
    TakeErrors();
    EXPECT_EQ(m_vault.GetChildDatasets(L"\\", L"", paths), kFailure);
    EXPECT_THAT(TakeErrors(), HasSubstr(L"KVT_Items"));
  };
  expectRefusal();
  // A hole makes the file long and takes no space on the disk.
  CloseCartovault(m_vault);
  fs::resize_file(items, uintmax_t{1} << 35);
  Reopen();
  expectRefusal();
}

// As in the system tables that are read whole, such as the list of tables.
TEST_F(StrangersTest, NobodyReadsOneSystemRecordForManyIds) {
  Run(L"CREATE TABLE T (ID OBJECTID, S VARCHAR(30000))");
  Run(L"INSERT INTO T (S) VALUES ('" + std::wstring(30000, L'x') + L"')");
  for (int i = 0; i < 39; ++i) Run(L"INSERT INTO T (S) VALUES ('y')");
  const auto readAll = [&] {
    tabrinx::Catalog catalog{tabrinx::Path(m_folder.Wide("test.kvt"))};
    EXPECT_EQ(catalog.Open(), tabrinx::S_OK);
    tabrinx::TableUse table(&catalog, u"T", tabrinx::OpenMode::kReadOnly);
    EXPECT_EQ(table.Begin(), tabrinx::S_OK);
    return table.ForEachRow(2, [](const tabrinx::FieldValues&) { return tabrinx::S_OK; });
  };
  EXPECT_EQ(readAll(), tabrinx::S_OK);
  RepeatRecord(RowFile(), 1, 40);
  EXPECT_EQ(readAll(), tabrinx::E_FAIL);
}

// Each row that describes a keyword could take all of its parameters.
TEST_F(StrangersTest, AKeywordWithHundredsOfRowsTakesLittleMemory) {
  const std::wstring start =
      L"INSERT INTO KVT_DBTune (Keyword, ParameterName, ConfigString) VALUES ";
  for (int i = 0; i < 250; ++i) {
    Run(start + L"('MINE', 'UI_TEXT', '')");
    Run(start + L"('MINE', 'P', '" + std::wstring(2000, L'x') + L"')");
  }
  const auto getPeak = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
  };
  const long before = getPeak();
  Run(L"CREATE TABLE T (A INTEGER)");
  EXPECT_LT(getPeak() - before, 100'000);  // Kilobytes.
}

TEST_F(StrangersTest, AReaderCannotHangTheOwner) {
  CloseCartovault(m_vault);
  tabrinx::SetSharingPatience(50ms);
  const int marker = open((m_vaultFolder / "kvt").c_str(), O_RDONLY);
  ASSERT_EQ(flock(marker, LOCK_EX), 0);
  EXPECT_NE(OpenCartovault(m_path, m_vault), kOk);
  close(marker);
  tabrinx::SetSharingPatience(tabrinx::kDefaultSharingPatience);
  EXPECT_EQ(OpenCartovault(m_path, m_vault), kOk);
}

// As when root cleans up in a user's Cartovault, or the folder is open to all and the table is not.
TEST_F(StrangersTest, NewFilesOfATableHaveTheRightsOfItsRowFile) {
  const std::vector fields = {MakeFieldDef(L"ID", kFieldOID), MakeFieldDef(L"A", kFieldInteger),
                              MakeFieldDef(L"B", kFieldBlob)};
  Table table;
  ASSERT_EQ(m_vault.CreateTable(L"T", fields, L"BLOB_OUTOFLINE", table), kOk);
  const std::string base = RowFile().stem();
  const uid_t owner = geteuid() == 0 ? 4321 : geteuid();
  const auto visitFiles = [&](auto visit) {
    for (const auto& entry : fs::directory_iterator(m_vaultFolder)) {
      if (entry.path().filename().string().starts_with(base)) visit(entry.path());
    }
  };
  visitFiles([&](const fs::path& file) {
    ASSERT_EQ(chown(file.c_str(), owner, -1), 0);
    fs::permissions(file, fs::perms(0600));
  });

  const auto store = [&](Row& row, uint8_t byte) {
    ByteArray blob;
    blob.Allocate(1);
    blob.buffer[0] = byte;
    blob.usedSize = 1;
    row.SetInteger(L"A", byte);
    row.SetBinary(L"B", blob);
  };
  Row row;
  for (const uint8_t byte : {1, 2, 3}) {
    ASSERT_EQ(table.CreateRowObject(row), kOk);
    store(row, byte);
    ASSERT_EQ(table.Insert(row), kOk);
  }
  store(row, 4);
  ASSERT_EQ(table.Update(row), kOk);
  Run(L"DELETE FROM T WHERE A = 1");
  ASSERT_EQ(table.AddIndex(IndexDef(L"ByA", L"A", false)), kOk);

  std::vector<std::string> extensions;
  const auto check = [&] {
    visitFiles([&](const fs::path& file) {
      struct stat status;
      ASSERT_EQ(stat(file.c_str(), &status), 0);
      EXPECT_EQ(status.st_uid, owner) << file;
      EXPECT_EQ(status.st_mode & 0777, 0600u) << file;
      extensions.push_back(file.extension());
    });
  };
  m_vault.CloseTable(table);
  check();
  EXPECT_THAT(extensions, testing::IsSupersetOf({".atx", ".freelist", ".kvtindexes", ".undo"}));
  ASSERT_EQ(m_vault.CompactDatabase(), kOk);
  check();
}

TEST_F(StrangersTest, ANameWithANulIsRefused) {
  Table table;
  Run(L"CREATE TABLE T (ID OBJECTID, A INTEGER)");
  ASSERT_EQ(m_vault.OpenTable(L"T", table), kOk);
  const std::wstring name(L"B\0C", 3);
  EXPECT_EQ(table.AddField(MakeFieldDef(name, kFieldInteger)), kFieldNameInvalid);
  EXPECT_EQ(table.AddIndex(IndexDef(name, L"A", false)), kInvalidArgument);
}

}  // namespace
}  // namespace TabrinxAPI
