// The first change after a kill or a power cut, which mends what either has left.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <list>
#include <map>
#include <set>

#include "catalog/datasets/change_note.h"
#include "catalog/locks/lock_manager.h"
#include "catalog/system_names.h"
#include "platform/file_sharing.h"
#include "platform/guarded.h"
#include "storage/records/table_subfile.h"
#include "storage/records/unsynced_note.h"
#include "storage/rows/table_files.h"
#include "tests/catalog/dataset_fixture.h"
#include "tests/durability/system_faults.h"
#include "tests/durability/table_user.h"
#include "tests/support/child_process.h"
#include "tests/support/file_bytes.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using enum Step::Kind;

// How often the system has been asked what it has of a file.
int g_questionsAboutPages = 0;

}  // namespace

extern "C" int fstatfs(int descriptor, struct statfs* status) noexcept {
  ++g_questionsAboutPages;
  return static_cast<int>(syscall(SYS_fstatfs, descriptor, status));
}

namespace {

using Files = std::map<std::string, std::vector<uint8_t>>;

Files LoadIndexes(const std::string& folder) {
  Files indexes;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    const std::string ending = file.path().extension();
    if (ending == ".atx" || ending == ".spx") indexes[file.path()] = LoadFile(file.path());
  }
  return indexes;
}

// What it takes back could otherwise return when the power fails later, and its space have other
// rows by then. And to drop the rows one by one can mean to copy the row-offset file for each.
TEST(RepairTest, IsOnTheDiskBeforeTheFirstNewRowAndDropsAllLostRowsInOneGo) {
  for (const bool ordersWrites : {false, true}) {
    const ScratchFolder folder;
    TableSubfile table(folder.Wide("a1.kvttable"));
    ASSERT_TRUE(table.Create(eReadWrite));
    const std::vector<uint8_t> record(20);
    for (int32_t id = 1; id <= 10000; ++id) ASSERT_TRUE(table.WriteNewRecord(id, record));
    ASSERT_TRUE(table.DeleteRecord(1));
    ASSERT_TRUE(table.Sync() && table.MarkHeldBack() && table.ListHeldBack());
    table.Close();
    ASSERT_TRUE(std::filesystem::exists(folder.Narrow("a1.freelist")));
    std::filesystem::resize_file(folder.Narrow("a1.kvttable"), 40 + 24 * 1000);

    table.SetOrdersWrites(ordersWrites);
    ASSERT_TRUE(table.Open(eReadWrite));
    const std::vector<uint8_t> newRecord(20, 'n');
    std::set<std::string> unsynced;
    int copies = 0;
    bool isNewRow = false;
    for (const DiskCall& call :
         RecordDiskCalls([&] { EXPECT_TRUE(table.WriteNewRecord(20000, newRecord)); })) {
      isNewRow = isNewRow || call.bytes.ends_with('n');
      if (isNewRow) continue;
      if (call.kind == DiskCall::kWrite) unsynced.insert(call.name);
      if (call.kind == DiskCall::kSync) unsynced.erase(call.name);
      copies += call.kind == DiskCall::kRename;
    }
    EXPECT_TRUE(isNewRow);
    EXPECT_THAT(unsynced, testing::IsEmpty());
    EXPECT_LE(copies, 1);
    EXPECT_EQ(table.GetRowCount(), 1000);
  }
}

void CloseOneRow(TableSubfile& table) {
  ASSERT_TRUE(table.Create(eReadWrite));
  ASSERT_TRUE(table.WriteNewRecord(1, std::vector<uint8_t>(20)));
  ASSERT_TRUE(table.Sync());
  table.Close();
}

// A writer was killed when he had put a new row-offset file in the place of the old one, and had
// yet to wait for that. A power cut could bring back the old one, whose entries lead to space that
// has other rows by then.
TEST(RepairTest, WaitsForTheFolderInWhichADeadWriterHasReplacedAFile) {
  const ScratchFolder folder;
  TableSubfile table(folder.Wide("a1.kvttable"));
  ASSERT_NO_FATAL_FAILURE(CloseOneRow(table));
  const std::string data = folder.Narrow("a1.kvttable");
  std::filesystem::resize_file(data, std::filesystem::file_size(data) + 1);

  ASSERT_TRUE(table.Open(eReadWrite));
  bool isFolderSynced = false;
  bool isNewRow = false;
  for (const DiskCall& call : RecordDiskCalls(
           [&] { EXPECT_TRUE(table.WriteNewRecord(2, std::vector<uint8_t>(20, 'n'))); })) {
    isNewRow = isNewRow || call.bytes.ends_with('n');
    isFolderSynced = isFolderSynced || (call.kind == DiskCall::kSyncFolder && !isNewRow);
  }
  EXPECT_TRUE(isNewRow);
  EXPECT_TRUE(isFolderSynced);
}

// The disk has pages of lost rows and the size from before them. Should the power fail once more,
// the new size could reach it without the new page, and the new rows would be the lost ones.
TEST(RepairTest, ClearsWhatLiesBehindTheEndOnTheDiskBeforeTheFirstNewRow) {
  const ScratchFolder folder;
  TableSubfile table(folder.Wide("a1.kvttable"));
  ASSERT_NO_FATAL_FAILURE(CloseOneRow(table));
  const int64_t end = std::filesystem::file_size(folder.Narrow("a1.kvttable"));

  table.SetMayBeTorn(true, end);
  ASSERT_TRUE(table.Open(eReadWrite));
  int64_t size = end;
  bool isCut = false;
  bool isCutOnDisk = false;
  for (const DiskCall& call : RecordDiskCalls(
           [&] { EXPECT_TRUE(table.WriteNewRecord(2, std::vector<uint8_t>(20, 'n'))); })) {
    if (call.name != "a1.kvttable") continue;
    if (call.bytes.ends_with('n')) break;
    if (call.kind == DiskCall::kSync) isCutOnDisk = isCut;
    if (call.kind != DiskCall::kWrite) continue;
    // The system clears the rest of the page when a file becomes shorter, and not otherwise.
    isCut = isCut || (call.newSize == end && size > end);
    size = call.newSize;
  }
  EXPECT_TRUE(isCutOnDisk);
}

// A stranger's archive can hold one of a gigabyte in a few bytes.
TEST(RepairTest, AReaderLooksAtALongRecordOnceHoweverManyIdsItHas) {
  constexpr size_t kFirstEntry = 16;
  constexpr size_t kWidth = 5;
  const ScratchFolder folder;
  const std::string offsetFile = folder.Narrow("a1.kvttablx");
  TableSubfile table(folder.Wide("a1.kvttable"));
  ASSERT_TRUE(table.Create(eReadWrite));
  ASSERT_TRUE(table.WriteNewRecord(1, std::vector<uint8_t>(1 << 20)));
  table.Close();
  std::vector<uint8_t> offsets = LoadFile(offsetFile);
  for (int i = 1; i < 1000; ++i) {
    std::copy_n(&offsets[kFirstEntry], kWidth, &offsets[kFirstEntry + kWidth * i]);
  }
  SaveFile(offsetFile, offsets);

  table.SetMayBeTorn(true, 0);
  InjectFault(Fault::kOneError, INT64_MAX);
  EXPECT_TRUE(table.Open(eReadOnly));
  EXPECT_LT(CountedCalls(), 100);
  InjectFault(Fault::kNone);
}

// The disk has lost some pages of records that were written in any order. To read those one by one,
// or to ask the system about each, would take minutes in a large table.
TEST(RepairTest, AReaderFindsTheRowsOfLostPagesWithFewCalls) {
  constexpr int64_t kPage = 4096;
  constexpr int32_t kCount = 20'000;
  constexpr int64_t kRecordSize = 104;
  const std::set<int64_t> lostPages = {3, 4, 17, 300};
  const auto isLost = [&](int64_t position) {
    return lostPages.contains(position / kPage) ||
           lostPages.contains((position + kRecordSize - 1) / kPage);
  };
  const ScratchFolder folder;
  const std::string file = folder.Narrow("a1.kvttable");
  TableSubfile table(folder.Wide("a1.kvttable"));
  ASSERT_TRUE(table.Create(eReadWrite));
  std::set<int32_t> wanted;
  for (int32_t i = 0; i < kCount; ++i) {
    const int32_t id = 1 + i * 777 % kCount;
    ASSERT_TRUE(table.WriteNewRecord(id, std::vector<uint8_t>(kRecordSize - 4, 'r')));
    if (!isLost(FileHeader::kSize + i * kRecordSize)) wanted.insert(id);
  }
  table.Close();
  const std::vector<uint8_t> bytes = LoadFile(file);
  ASSERT_EQ(std::ssize(bytes), FileHeader::kSize + kCount * kRecordSize);
  std::filesystem::remove(file);
  std::ofstream disk(file, std::ios::binary);
  for (int64_t page = 0; page * kPage < std::ssize(bytes); ++page) {
    if (lostPages.contains(page)) continue;
    const int64_t size = std::min(kPage, std::ssize(bytes) - page * kPage);
    disk.seekp(page * kPage);
    disk.write(reinterpret_cast<const char*>(&bytes[page * kPage]), size);
  }
  disk.close();

  table.SetMayBeTorn(true, 0);
  g_questionsAboutPages = 0;
  InjectFault(Fault::kOneError, INT64_MAX);
  ASSERT_TRUE(table.Open(eReadOnly));
  EXPECT_LT(CountedCalls(), kCount / 10);
  InjectFault(Fault::kNone);
  EXPECT_GT(g_questionsAboutPages, 0);
  EXPECT_LT(g_questionsAboutPages, kCount / 10);
  std::set<int32_t> found;
  for (int32_t id = 0; table.FindNextObjectID(id, &id) && id != 0;) found.insert(id);
  EXPECT_EQ(found, wanted);
}

void ChangeBootId(const std::string& note) {
  std::vector<uint8_t> bytes = LoadFile(note);
  bytes[0] ^= 1;
  SaveFile(note, bytes);
}

// A table that is being changed when the power fails. Nobody closes it then, so its writer is
// killed.
class PowerCutTest : public testing::Test {
 protected:
  void Create(std::u16string_view keyword) {
    TableUser user{Path(m_folder.Wide())};
    ASSERT_EQ(user.Create(keyword, 16), S_OK);
    for (int32_t key = 1; key <= 10; ++key) user.Perform({kInsert, key, 0, 100}, &m_model);
    user.Perform({kDelete, 5}, &m_model);
    TableEntry entry;
    ASSERT_EQ(user.GetCatalog().LookUpTable(TableUser::kTable, &entry), S_OK);
    m_path = user.GetCatalog().TableFilePath(entry.id, /*isDelta=*/false);
    m_rowFile = ToUtf8(m_path.Text());
    m_note = ToUtf8(UnsyncedNote::PathFor(m_path).Text());
    m_undoFile = std::filesystem::path(m_rowFile).replace_extension("undo");
    ASSERT_TRUE(user.Perform({kClose}, &m_model));
  }

  // The writer changes a copy of the model, which goes with him.
  void KillAfter(const std::function<bool(TableUser& user)>& changes) {
    ChildProcess writer([&] {
      TableUser user{Path(m_folder.Wide())};
      if (changes(user)) raise(SIGKILL);
      return 1;
    });
    ASSERT_EQ(writer.Wait(), ChildProcess::kKilled);
  }

  void LetTheSystemStartAnew() const { ChangeBootId(m_note); }

  // What the update saves in the undo file.
  std::vector<uint8_t> UpdateAndGetUndo(const Step& update) {
    std::string undo;
    TableUser user{Path(m_folder.Wide())};
    for (const DiskCall& call :
         RecordDiskCalls([&] { EXPECT_TRUE(user.Perform(update, &m_model)); })) {
      if (call.name.ends_with(".undo") && call.bytes.size() > undo.size()) undo = call.bytes;
    }
    EXPECT_FALSE(undo.empty());
    return {undo.begin(), undo.end()};
  }

  const ScratchFolder m_folder;
  Model m_model;
  Path m_path;
  std::string m_rowFile;
  std::string m_note;
  std::string m_undoFile;
};

// Where there can be no note, writes are ordered. The mark of a deleted record then stands for a
// row that an earlier version has left, and such a row comes back.
TEST_F(PowerCutTest, TheRepairDropsALostRowAlsoWhenTheNoteCannotBeWritten) {
  Create(u"");
  // The disk has the entry of a new row, and where its record should be, the mark of the old one.
  const std::vector<uint8_t> synced = LoadFile(m_rowFile);
  KillAfter([&](TableUser& user) { return user.Perform({kInsert, 20, 0, 100}, &m_model); });
  SaveFile(m_rowFile, synced);
  LetTheSystemStartAnew();

  File holder(UnsyncedNote::PathFor(m_path));
  ASSERT_TRUE(holder.Open(FileAccess::kRead, FileShare::kRead, FileDisposition::kOpenExisting));
  SetSharingPatience(std::chrono::milliseconds(1));
  TableUser user{Path(m_folder.Wide())};
  ASSERT_TRUE(user.Perform({kInsert, 30, 0, 50}, &m_model));
  EXPECT_EQ(user.FindDifference(m_model, /*needsIndexes=*/false), "");
  SetSharingPatience(kDefaultSharingPatience);
}

TEST_F(PowerCutTest, ReadersPassOverRowsThatLackPagesUntilAWriterDropsThem) {
  constexpr size_t kPage = 4096;
  constexpr Step kShortRow = {kInsert, 20, 0, 100};
  constexpr Step kLongRow = {kInsert, 21, 0, 9000};
  Create(u"");
  // Of the new rows the disk has nothing, or the page in which the long one begins.
  for (const bool hasFirstPage : {false, true}) {
    SCOPED_TRACE(hasFirstPage);
    std::vector<uint8_t> disk = LoadFile(m_rowFile);
    ASSERT_LT(disk.size(), kPage - 500);
    KillAfter([&](TableUser& user) {
      UnsyncedNote note(m_path);
      return user.Perform(kShortRow, &m_model) && user.Perform(kLongRow, &m_model) &&
             note.Join({}) == UnsyncedNote::Answer::kJoined && note.ForgetSizes();
    });
    const std::vector<uint8_t> written = LoadFile(m_rowFile);
    if (hasFirstPage) {
      disk.assign(written.begin(), written.begin() + kPage);
      m_model.Apply(kShortRow);
    }
    SaveFile(m_rowFile, disk);
    std::filesystem::resize_file(m_rowFile, written.size());
    LetTheSystemStartAnew();

    TableUser user{Path(m_folder.Wide())};
    {
      LockManager other{Path(m_folder.Wide())};
      ASSERT_EQ(other.SetLock(TableUser::kTable, LockKind::kRead), S_OK);
      ASSERT_EQ(user.Open(), S_OK);
      EXPECT_EQ(user.FindDifference(m_model, /*needsIndexes=*/false), "");
      EXPECT_TRUE(UnsyncedNote::FindPowerCut(m_path)) << "the table has been repaired";
    }
    EXPECT_TRUE(user.Perform({kUpdate, 1, 1, 50}, &m_model));
    EXPECT_EQ(user.FindDifference(m_model, /*needsIndexes=*/true), "");
  }
}

// The disk has the new row, and the table header as it was.
TEST_F(PowerCutTest, ReadersFindRowsOutsideTheStoredExtentByRectangle) {
  Create(u"");
  TableSubfile file(m_path);
  std::vector<uint8_t> header;
  ASSERT_TRUE(file.Open(eReadOnly) && file.ReadTableHeader(&header));
  file.Close();
  KillAfter([&](TableUser& user) {
    return user.Perform({kInsert, 20, 50}, &m_model) && file.Open(eReadWrite) &&
           file.WriteTableHeader(header);
  });
  LetTheSystemStartAnew();

  LockManager other{Path(m_folder.Wide())};
  ASSERT_EQ(other.SetLock(TableUser::kTable, LockKind::kRead), S_OK);  // Nobody can repair it.
  TableUser user{Path(m_folder.Wide())};
  ASSERT_EQ(user.Open(), S_OK);
  Datafile* table = nullptr;
  ASSERT_EQ(user.GetCatalog().OpenDatafile(TableUser::kTable, OpenMode::kReadOnly, &table), S_OK);
  const WKSEnvelope aroundNewRow(4000, 4000, 6000, 6000);
  WKSEnvelope extent;
  table->GetExtent(&extent);
  ASSERT_TRUE(aroundNewRow.IsDisjoint(extent));
  QueryContext context;
  context.m_spatialPredicate.SetEnvelopeFilter(aroundNewRow);
  ASSERT_EQ(table->OpenSortedEnumerator(context, {}), S_OK);
  EXPECT_EQ(table->NextRow(context, *table->CreateRowValues(false), {}), S_OK);
}

TEST_F(PowerCutTest, TheRepairDropsARowThatMakesNoSenseOnlyIfThePowerCutCanBeTheReason) {
  constexpr int32_t kOld = 20;
  constexpr int32_t kNew = 21;
  std::vector<uint8_t> senseless(500, 0xFF);
  senseless[0] = 0;  // No field is NULL, so the text would have to be longer than the record.
  Create(u"");
  TableSubfile file(m_path);
  ASSERT_TRUE(file.Open(eReadWrite) && file.WriteNewRecord(kOld, senseless));
  file.Close();
  KillAfter([&](TableUser& user) {
    return user.Perform({kUpdate, 1, 1, 50}, &m_model) && file.Open(eReadWrite) &&
           file.WriteNewRecord(kNew, senseless);
  });
  LetTheSystemStartAnew();
  TableUser user{Path(m_folder.Wide())};
  EXPECT_TRUE(user.Perform({kDelete, 2}, &m_model));
  ASSERT_TRUE(file.Open(eReadOnly));
  EXPECT_TRUE(file.RowExists(kOld));
  EXPECT_FALSE(file.RowExists(kNew));
}

// No index could be built, and the table would take no change.
TEST_F(PowerCutTest, TheRepairDropsARowWhoseShapeOutOfLineMakesNoSense) {
  constexpr int32_t kNewId = 11;
  Create(u"GEOMETRY_OUTOFLINE");
  KillAfter([&](TableUser& user) {
    TableSubfile shapes(MakeSubfileName(m_path, u"Shape"));
    return user.Perform({kInsert, 20, 0, 100}, &m_model) && shapes.Open(eReadWrite) &&
           shapes.UpdateRecord(kNewId, std::vector<uint8_t>(500, 0xFF));
  });
  LetTheSystemStartAnew();
  TableUser user{Path(m_folder.Wide())};
  EXPECT_TRUE(user.Perform({kDelete, 2}, &m_model));
  EXPECT_EQ(user.FindDifference(m_model, /*needsIndexes=*/true), "");
}

// After another power cut, the next row with its id could be found with them.
TEST_F(PowerCutTest, TheOutOfLineFieldsOfALostRowGoWithIt) {
  Create(u"BLOB_OUTOFLINE");
  const std::string offsetFile = ToUtf8(RowOffsetIndex::PathFor(m_path).Text());
  const std::vector<uint8_t> rows = LoadFile(m_rowFile);
  const std::vector<uint8_t> offsets = LoadFile(offsetFile);
  Model lost;
  KillAfter([&](TableUser& user) { return user.Perform({kInsert, 20, 0, 100}, &lost); });
  SaveFile(m_rowFile, rows);
  SaveFile(offsetFile, offsets);
  LetTheSystemStartAnew();

  const auto hasBlobOfLostRow = [&] {
    TableSubfile blobs(MakeSubfileName(m_path, u"B"));
    EXPECT_TRUE(blobs.Open(eReadOnly));
    return blobs.RowExists(11);
  };
  ASSERT_TRUE(hasBlobOfLostRow());
  TableUser user{Path(m_folder.Wide())};
  EXPECT_EQ(user.Open(), S_OK);
  EXPECT_FALSE(hasBlobOfLostRow());
  EXPECT_EQ(user.FindDifference(m_model, /*needsIndexes=*/true), "");
}

// The disk has the row, and the blobs as they were before.
TEST_F(PowerCutTest, ANewRowHasNoBlobThatItsIdCouldHaveHadBefore) {
  constexpr Step kNewRow = {kInsert, 20};
  Create(u"BLOB_OUTOFLINE");
  // A killed writer has stored the blob of a row, and not the row.
  TableSubfile blobs(MakeSubfileName(m_path, u"B"));
  ASSERT_TRUE(blobs.Open(eReadWrite) && blobs.WriteNewRecord(11, std::vector<uint8_t>(50, 'k')));
  blobs.Close();
  const std::string blobOffsets = ToUtf8(RowOffsetIndex::PathFor(blobs.GetPath()).Text());
  const std::vector<uint8_t> synced = LoadFile(blobOffsets);
  KillAfter([&](TableUser& user) {
    Datafile* table = nullptr;
    Variant highest;
    return user.Perform({kDelete, 10}, &m_model) &&
           user.GetCatalog().OpenDatafile(TableUser::kTable, OpenMode::kReadWrite, &table) ==
               S_OK &&
           table->GetMaximumValue(u"OID", &highest) == S_OK && highest == Variant(9) &&
           user.Perform(kNewRow, &m_model);
  });
  m_model.Apply({kDelete, 10});
  m_model.Apply(kNewRow);
  SaveFile(blobOffsets, synced);
  LetTheSystemStartAnew();
  TableUser user{Path(m_folder.Wide())};
  EXPECT_EQ(user.Open(), S_OK);
  EXPECT_EQ(user.FindDifference(m_model, /*needsIndexes=*/true), "");
}

// A table closes by itself when one of its files has gone. Nobody can wait for its rows then.
TEST_F(PowerCutTest, ClosingATableThatHasLostAFileKeepsTheNote) {
  Create(u"GEOMETRY_AND_BLOB_OUTOFLINE");
  TableUser user{Path(m_folder.Wide())};
  ASSERT_TRUE(user.Perform({kInsert, 20, 0, 100}, &m_model));
  for (const auto& file : std::filesystem::directory_iterator(m_folder.Narrow())) {
    if (file.path().extension() == ".subfile") std::filesystem::remove(file.path());
  }
  EXPECT_NE(user.Run({kUpdate, 20, 1, 50}, m_model), S_OK);
  user.Run({kClose}, m_model);
  ASSERT_TRUE(std::filesystem::exists(m_note));
  LetTheSystemStartAnew();
  EXPECT_TRUE(UnsyncedNote::FindPowerCut(m_path));
}

// Lost rows would stop each scan, and the next change would repair the table without looking for
// them.
TEST_F(PowerCutTest, NoTableOpensWithoutThePowerCutBeingKnown) {
  Create(u"");
  const std::vector<uint8_t> synced = LoadFile(m_rowFile);
  KillAfter([&](TableUser& user) { return user.Perform({kInsert, 20, 0, 100}, &m_model); });
  SaveFile(m_rowFile, synced);
  LetTheSystemStartAnew();
  LockManager other{Path(m_folder.Wide())};
  ASSERT_EQ(other.SetLock(TableUser::kTable, LockKind::kRead), S_OK);  // Nobody can repair it.

  int opened = 0;
  bool isStruck = true;
  for (int64_t call = 1; isStruck; ++call) {
    TableUser user{Path(m_folder.Wide())};
    ASSERT_EQ(user.GetCatalog().Open(), S_OK);
    InjectFault(Fault::kOneError, call);
    const HRESULT result = user.Open();
    isStruck = CountedCalls() >= call;
    InjectFault(Fault::kNone);
    if (FAILED(result)) continue;
    ++opened;
    EXPECT_EQ(user.FindDifference(m_model, /*needsIndexes=*/false), "") << call;
  }
  EXPECT_GT(opened, 1);
}

// The note is that of another computer, say, which has lost its power meanwhile.
TEST_F(PowerCutTest, WhoHadTheTableOpenBeforeReadsItAnewForTheRepair) {
  Create(u"");
  const std::vector<uint8_t> synced = LoadFile(m_rowFile);
  KillAfter([&](TableUser& user) { return user.Perform({kInsert, 20, 0, 100}, &m_model); });
  TableUser user{Path(m_folder.Wide())};
  ASSERT_EQ(user.Open(), S_OK);
  Datafile* table = nullptr;
  ASSERT_EQ(user.GetCatalog().OpenDatafile(TableUser::kTable, OpenMode::kReadWrite, &table), S_OK);
  SaveFile(m_rowFile, synced);
  LetTheSystemStartAnew();
  EXPECT_TRUE(user.Perform({kUpdate, 1, 1, 50}, &m_model));
  EXPECT_EQ(user.FindDifference(m_model, /*needsIndexes=*/true), "");
}

TEST_F(PowerCutTest, NoIndexAnswersAfterARepairThatWasCutShort) {
  constexpr Step kNewRow = {kInsert, 20, 0, 100};
  Create(u"");
  // The disk has the new row, and the indexes as they were.
  const Files indexes = LoadIndexes(m_folder.Narrow());
  KillAfter([&](TableUser& user) { return user.Perform(kNewRow, &m_model); });
  m_model.Apply(kNewRow);
  for (const auto& [name, bytes] : indexes) SaveFile(name, bytes);
  LetTheSystemStartAnew();

  const ScratchFolder scratch;
  for (const auto& [fault, stride] :
       {std::pair{Fault::kNoMemory, 31}, {Fault::kBriefShortage, 1}}) {
    bool isStruck = true;
    for (int64_t call = 1; isStruck; call += stride) {
      std::filesystem::remove_all(scratch.Narrow("trial"));
      std::filesystem::copy(m_folder.Narrow(), scratch.Narrow("trial"));
      const Path folder(scratch.Wide("trial"));
      TableUser user(folder);
      {
        LockManager other(folder);
        ASSERT_EQ(other.SetLock(TableUser::kTable, LockKind::kRead), S_OK);
        ASSERT_EQ(user.Open(), S_OK);
        Datafile* table = nullptr;
        ASSERT_EQ(user.GetCatalog().OpenDatafile(TableUser::kTable, OpenMode::kReadWrite, &table),
                  S_OK);
      }
      Model model = m_model;
      InjectFault(fault, call);
      const HRESULT result = Guarded([&] { return user.Run({kDelete, 2}, model); });
      isStruck = CountedCalls() >= call;
      InjectFault(Fault::kNone);
      if (SUCCEEDED(result)) model.Apply({kDelete, 2});
      EXPECT_EQ(user.FindDifference(model, /*needsIndexes=*/false), "") << call;
    }
  }
}

// As when the index belongs to another user.
TEST_F(PowerCutTest, AnOldIndexThatCannotBeChangedIsReplaced) {
  constexpr Step kNewRow = {kInsert, 20, 0, 100};
  Create(u"");
  const Files indexes = LoadIndexes(m_folder.Narrow());
  KillAfter([&](TableUser& user) { return user.Perform(kNewRow, &m_model); });
  m_model.Apply(kNewRow);
  std::list<File> holders;
  for (const auto& [name, bytes] : indexes) {
    SaveFile(name, bytes);
    File& holder = holders.emplace_back(Path(std::filesystem::path(name).u16string()));
    ASSERT_TRUE(holder.Open(FileAccess::kRead, FileShare::kRead, FileDisposition::kOpenExisting));
  }
  LetTheSystemStartAnew();
  TableUser user{Path(m_folder.Wide())};
  EXPECT_TRUE(user.Perform({kDelete, 2}, &m_model));
  EXPECT_EQ(user.FindDifference(m_model, /*needsIndexes=*/true), "");
}

// The list has the row of a table that was renamed, and the index from before, as a power cut under
// an earlier version could leave them.
TEST(RepairTest, ATableThatTheIndexOfTheListLacksKeepsItsDefinition) {
  const ScratchFolder folder;
  ExtendedCatalog catalog{Path(folder.Wide())};
  ASSERT_EQ(CreateSampleWorkspace(catalog), S_OK);
  ASSERT_EQ(catalog.Close(), S_OK);
  const std::string index = folder.Narrow("a00000001.TablesByName.atx");
  const std::vector<uint8_t> oldKeys = LoadFile(index);
  ASSERT_EQ(catalog.Open(), S_OK);
  ASSERT_EQ(catalog.RenameTable(u"\\Towns", u"Cities"), S_OK);
  std::vector<CatalogItem> items;
  ASSERT_EQ(catalog.GetItems().ListItems(&items), S_OK);
  ASSERT_EQ(catalog.Close(), S_OK);
  SaveFile(index, oldKeys);
  const auto item = std::ranges::find(items, u"Cities", &CatalogItem::name);
  ASSERT_NE(item, items.end());
  ASSERT_EQ(WriteNote(Path(folder.Wide()), {item->uuid}), S_OK);

  ASSERT_EQ(catalog.Open(), S_OK);
  TableEntry entry;
  ASSERT_EQ(catalog.LookUpTable(u"Cities", &entry), S_FALSE);
  ASSERT_EQ(catalog.CompactDatabase(), S_OK);
  std::string definition;
  EXPECT_EQ(catalog.GetDefinitionByPath(u"\\Cities", &definition), S_OK);
}

// The disk has the rows of a new table in the system tables, and their indexes as they were.
class SystemPowerCutTest : public testing::Test {
 protected:
  void SetUp() override {
    ExtendedCatalog catalog(m_initial);
    ASSERT_EQ(CreateSampleWorkspace(catalog), S_OK);
    for (const auto& [table, file] :
         {std::pair(kItemTypesTable, &m_itemTypes), {kSpatialRefsTable, &m_spatialReferences}}) {
      TableEntry entry;
      ASSERT_EQ(catalog.LookUpTable(table, &entry), S_OK);
      *file = catalog.TableFilePath(entry.id, /*isDelta=*/false);
    }
    ASSERT_EQ(catalog.Close(), S_OK);
    const Files indexes = LoadIndexes(m_folder.Narrow("initial"));
    ChildProcess writer([&] {
      if (SUCCEEDED(catalog.Open()) && SUCCEEDED(MakeNewTable(catalog))) raise(SIGKILL);
      return 1;
    });
    ASSERT_EQ(writer.Wait(), ChildProcess::kKilled);
    for (const auto& [name, bytes] : indexes) SaveFile(name, bytes);
    ChangeBootId(m_folder.Narrow("initial/kvt.unsynced"));
  }

  static HRESULT MakeNewTable(ExtendedCatalog& catalog) {
    return MakeTable(catalog, u"\\Net", TableXml("New", {{"N"}}));
  }

  static bool HasNewTable(ExtendedCatalog& catalog) {
    std::string definition;
    return SUCCEEDED(catalog.GetDefinitionByPath(u"\\Net\\New", &definition));
  }

  const ScratchFolder m_folder;
  const Path m_initial{m_folder.Wide("initial")};
  Path m_itemTypes;
  Path m_spatialReferences;
};

TEST_F(SystemPowerCutTest, ADatasetIsFoundAfterARepairThatWasCutShort) {
  constexpr int64_t kStride = 5;
  bool isStruck = true;
  for (int64_t call = 1; isStruck; call += kStride) {
    std::filesystem::remove_all(m_folder.Narrow("trial"));
    std::filesystem::copy(m_folder.Narrow("initial"), m_folder.Narrow("trial"));
    const Path folder(m_folder.Wide("trial"));
    ExtendedCatalog first(folder);
    InjectFault(Fault::kBriefShortage, call);
    const HRESULT opened = first.Open();
    isStruck = CountedCalls() >= call;
    InjectFault(Fault::kNone);
    EXPECT_TRUE(FAILED(opened) || HasNewTable(first)) << call;
    first.Close();
    ExtendedCatalog second(folder);
    ASSERT_EQ(second.Open(), S_OK);
    EXPECT_TRUE(HasNewTable(second)) << call;
  }
}

TEST_F(SystemPowerCutTest, ATableThatCannotBeRepairedKeepsNobodyFromChangingOthers) {
  const auto change = [&](const std::string& domain) {
    ExtendedCatalog catalog(m_initial);
    ASSERT_EQ(catalog.Open(), S_OK);
    EXPECT_TRUE(HasNewTable(catalog));
    EXPECT_EQ(catalog.CreateDomain(DomainXml(domain)), S_OK);
    const std::vector<DiskCall> calls =
        RecordDiskCalls([&] { EXPECT_EQ(catalog.CreateDomain(DomainXml(domain + "2")), S_OK); });
    // The first change has tried to repair them, and no other does.
    EXPECT_TRUE(std::ranges::none_of(
        calls, [](const DiskCall& call) { return call.name.ends_with(".atx.new"); }));
  };
  File holder(m_itemTypes);
  ASSERT_TRUE(holder.Open(FileAccess::kRead, FileShare::kRead, FileDisposition::kOpenExisting));
  change("Early");
  EXPECT_TRUE(UnsyncedNote::FindPowerCut(m_initial / kMarkerFileName));
  holder.Close();

  // It has no index that could hide rows. Else each opening would make those of all others anew.
  ASSERT_TRUE(File::Remove(m_spatialReferences));
  change("Late");
  EXPECT_FALSE(UnsyncedNote::FindPowerCut(m_initial / kMarkerFileName));
}

// It may hold any mixture of what was ever in it. Whole, it can still be old, and gives back a row
// as it was before a change since the table was last closed.
TEST_F(PowerCutTest, AnUndoFileCountsOnlyIfItIsWhole) {
  Create(u"BLOB_OUTOFLINE");
  const Model closed = m_model;
  const std::vector<uint8_t> whole = UpdateAndGetUndo({kUpdate, 1, 1, 20});
  UpdateAndGetUndo({kUpdate, 1, 2, 30});
  std::vector<uint8_t> torn = whole;
  torn[torn.size() / 2] ^= 1;
  for (const std::vector<uint8_t>& undo : {torn, whole}) {
    SaveFile(m_undoFile, undo);
    SaveFile(m_note, {'?'});
    TableUser user{Path(m_folder.Wide())};
    ASSERT_EQ(user.Open(), S_OK);
    const Model& expected = undo == whole ? closed : m_model;
    EXPECT_EQ(user.FindDifference(expected, /*needsIndexes=*/true), "");
  }
}

// A shutdown kills the writer, and may kill those who repair the table after it. Nobody can tell
// that from a power cut, although the disk has all that they have written.
TEST_F(PowerCutTest, AnUpdateThatARestartCutsShortIsThereWholeOrNotAtAll) {
  Create(u"BLOB_OUTOFLINE");
  const auto dieAt = [&](int32_t call, const Step& step) {
    ChildProcess writer([&] {
      TableUser user{Path(m_folder.Wide())};
      InjectFault(Fault::kDeath, call);
      return user.Perform(step, &m_model) ? 0 : 1;
    });
    const int status = writer.Wait();
    EXPECT_TRUE(status == 0 || status == kDeathStatus) << status;
    SaveFile(m_note, {'?'});
    return status == kDeathStatus;
  };
  bool isCutShort = true;
  for (int32_t call = 1; isCutShort; call += 2) {
    SCOPED_TRACE(call);
    const Step update = {kUpdate, 1, call, 9000};
    isCutShort = dieAt(call, update);
    dieAt(call * 7 % 60 + 1, {kUpdate, 2, call, 50});

    TableUser user{Path(m_folder.Wide())};
    DescribedRows rows;
    {
      // Nobody can repair the table yet.
      LockManager other{Path(m_folder.Wide())};
      ASSERT_EQ(other.SetLock(TableUser::kTable, LockKind::kRead), S_OK);
      ASSERT_EQ(user.ReadRows(&rows), S_OK);
    }
    for (const Step& step : {update, Step{kUpdate, 2, call, 50}}) {
      Model updated = m_model;
      updated.Apply(step);
      if (rows[step.key] == updated.Rows()[step.key]) m_model = updated;
    }
    ASSERT_EQ(user.FindDifference(m_model, /*needsIndexes=*/false), "");
    ASSERT_TRUE(user.Perform({kUpdate, 3, call, 50}, &m_model));
    ASSERT_EQ(user.FindDifference(m_model, /*needsIndexes=*/true), "");
  }
}

// To delete others is what makes room to put the row back.
TEST_F(PowerCutTest, AnUpdateThatWasCutShortKeepsNobodyFromDeletingRowsFromAFullDisk) {
  Create(u"BLOB_OUTOFLINE");
  UpdateAndGetUndo({kUpdate, 1, 1, 100'000});
  UpdateAndGetUndo({kUpdate, 2, 1, 100'000});
  const Model closed = m_model;
  SaveFile(m_undoFile, UpdateAndGetUndo({kUpdate, 1, 2, 50}));
  SaveFile(m_note, {'?'});
  m_model = closed;

  const FileSizeLimit limit(220'000);
  TableUser user{Path(m_folder.Wide())};
  EXPECT_FALSE(user.Perform({kInsert, 20}, &m_model));
  EXPECT_TRUE(user.Perform({kDelete, 2}, &m_model));
  EXPECT_TRUE(user.Perform({kClose}, &m_model));
  EXPECT_TRUE(user.Perform({kInsert, 20}, &m_model));
  EXPECT_EQ(user.FindDifference(m_model, /*needsIndexes=*/true), "");
}

// Each has held back what he freed, and leaves the files as if nothing were missing.
TEST_F(PowerCutTest, WritersKilledBetweenTwoChangesMakeTheFileNoLongerForEver) {
  constexpr int32_t kSize = 100'000;
  Create(u"");
  {
    // With so many, it takes a kill to be worth a look at all.
    TableUser user{Path(m_folder.Wide())};
    ASSERT_EQ(user.Open(), S_OK);
    TableLockHolder lock(&user.GetCatalog(), TableUser::kTable, LockKind::kWrite);
    ASSERT_EQ(lock.Acquire(), S_OK);
    for (int32_t key = 100; key <= 10'100; ++key) {
      ASSERT_TRUE(user.Perform({kInsert, key}, &m_model));
    }
  }
  for (int32_t round = 1; round <= 24; ++round) {
    std::vector<Step> steps;
    for (int32_t i = 0; i < 9; ++i) steps.push_back({kUpdate, 1 + i % 4, round, kSize + i});
    KillAfter([&](TableUser& user) {
      return std::ranges::all_of(steps,
                                 [&](const Step& step) { return user.Perform(step, &m_model); });
    });
    for (const Step& step : steps) m_model.Apply(step);
  }
  // Nobody looks for it before 4 MB are lost.
  EXPECT_LT(std::filesystem::file_size(m_rowFile), 80 * kSize);
  TableUser user{Path(m_folder.Wide())};
  ASSERT_EQ(user.Open(), S_OK);
  EXPECT_EQ(user.FindDifference(m_model, /*needsIndexes=*/true), "");
}

}  // namespace
}  // namespace tabrinx
