// An entry that a power cut could tear is changed by putting a new row-offset file in the place of
// the old one. Any call of that can fail.

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <set>

#include "platform/guarded.h"
#include "storage/records/table_subfile.h"
#include "tests/durability/system_faults.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(RowOffsetsTest, AFailureWhileTheFileIsReplacedCostsNoRow) {
  // Its entry lies in two pages.
  constexpr int32_t kRow = 1636;
  const Bytes before(10, 'b');
  const Bytes after(100, 'a');
  int failures = 0;
  for (int64_t call = 1, calls = 1; call <= calls; ++call) {
    const ScratchFolder folder;
    const std::u16string path = folder.Wide("a1.kvttable");
    TableSubfile table(path);
    ASSERT_TRUE(table.Create(eReadWrite));
    for (const int32_t id : {1, kRow, kRow + 1}) ASSERT_TRUE(table.WriteNewRecord(id, before));
    ASSERT_TRUE(table.Sync());
    table.SetOrdersWrites(true);

    InjectFault(Fault::kOneError, call);
    const bool isChanged = table.UpdateRecord(kRow, after);
    calls = std::max(calls, CountedCalls() + (isChanged ? 0 : 1));
    InjectFault(Fault::kNone);
    failures += !isChanged;
    table.Close();

    std::span<const uint8_t> row;
    ASSERT_TRUE(table.Open(eReadOnly)) << call;
    ASSERT_TRUE(table.ViewRecord(kRow, &row)) << call;
    EXPECT_EQ(Bytes(row.begin(), row.end()), isChanged ? after : before) << call;
  }
  EXPECT_GT(failures, 3);
}

// A power cut would bring the old file back, which lacks all changes since.
TEST(RowOffsetsTest, TheNameOfANewFileIsOnTheDiskWhenTheTableIs) {
  const Bytes record(10, 'r');
  const std::function<bool(TableSubfile&)> kChanges[] = {
      [&](TableSubfile& table) { return table.WriteNewRecord(2000, record); },  // between blocks
      [&](TableSubfile& table) { return table.Reset(); }};
  for (const auto& change : kChanges) {
    for (int64_t call = 1, calls = 1; call <= calls; ++call) {
      const ScratchFolder folder;
      TableSubfile table(folder.Wide("a1.kvttable"));
      ASSERT_TRUE(table.Create(eReadWrite) && table.WriteNewRecord(5000, record) && table.Sync());
      bool isSynced = false;
      const std::vector<DiskCall> diskCalls = RecordDiskCalls([&] {
        InjectFault(Fault::kOneError, call);
        const bool isChanged = change(table);
        calls = std::max(calls, CountedCalls() + (isChanged ? 0 : 1));
        InjectFault(Fault::kNone);
        isSynced = table.Sync();
      });
      bool isNameOnDisk = true;
      for (const DiskCall& diskCall : diskCalls) {
        if (diskCall.kind == DiskCall::kRename) isNameOnDisk = false;
        if (diskCall.kind == DiskCall::kSyncFolder) isNameOnDisk = true;
      }
      EXPECT_TRUE(isNameOnDisk || !isSynced) << call;
    }
  }
}

std::set<int32_t> FindAllIds(TableSubfile& table) {
  std::set<int32_t> ids;
  for (int32_t id = 0; table.FindNextObjectID(id, &id) && id != 0;) ids.insert(id);
  return ids;
}

// As when many rows that were there before get a value out of line. Each copy reads and writes all
// blocks, and waits for the disk.
TEST(RowOffsetsTest, RowsThatComeInAnyOrderCostFewCopiesOfTheFile) {
  constexpr int32_t kCount = 200;
  const ScratchFolder folder;
  TableSubfile table(folder.Wide("a1.kvttable"));
  ASSERT_TRUE(table.Create(eReadWrite));
  std::set<int32_t> ids;
  const std::vector<DiskCall> calls = RecordDiskCalls([&] {
    for (int32_t i = 0; i < kCount; ++i) {
      const int32_t id = 1 + i * 73 % kCount * 1024;
      ids.insert(id);
      ASSERT_TRUE(table.WriteNewRecord(id, Bytes(10, 'r')));
    }
  });
  EXPECT_LT(std::ranges::count(calls, DiskCall::kRename, &DiskCall::kind), 30);
  table.Close();
  ASSERT_TRUE(table.Open(eReadOnly));
  EXPECT_EQ(FindAllIds(table), ids);
}

// Programs that copy it may fill its holes. The first rows bring all blocks between them, and those
// must not make it seem that many more are needed.
TEST(RowOffsetsTest, AFewRowsFarApartMakeNoLongFile) {
  const ScratchFolder folder;
  TableSubfile table(folder.Wide("a1.kvttable"));
  ASSERT_TRUE(table.Create(eReadWrite));
  std::set<int32_t> ids;
  const auto addRow = [&](int32_t block) {
    ids.insert(1 + block * 1024);
    ASSERT_TRUE(table.WriteNewRecord(1 + block * 1024, Bytes(10, 'r')));
  };
  for (const int32_t block : {0, 180}) addRow(block);
  for (int32_t block = 10; block < 180; block += 10) addRow(block);
  for (const int32_t block : {2800, 1500, 40'000, 20'000, 600'000, 300'000}) addRow(block);
  EXPECT_LT(std::filesystem::file_size(folder.Narrow("a1.kvttablx")), 2 << 20);
  EXPECT_EQ(FindAllIds(table), ids);
}

// The new file counts as soon as it has its name, so the change cannot fail any more.
TEST(RowOffsetsTest, TheNameOfANewFileIsWaitedForLaterWhenMemoryWasLacking) {
  const Bytes record(10, 'r');
  int64_t waits = 0;
  bool isStruck = true;
  for (int64_t call = 1; isStruck; ++call) {
    const ScratchFolder folder;
    TableSubfile table(folder.Wide("a1.kvttable"));
    ASSERT_TRUE(table.Create(eReadWrite) && table.WriteNewRecord(5000, record) && table.Sync());
    InjectFault(Fault::kNoMemory, call);
    Guarded([&] { return table.WriteNewRecord(2000, record) ? S_OK : S_FALSE; });
    isStruck = CountedCalls() >= call;
    InjectFault(Fault::kNone);
    const std::vector<DiskCall> diskCalls = RecordDiskCalls([&] { table.Sync(); });
    waits += std::ranges::count(diskCalls, DiskCall::kSyncFolder, &DiskCall::kind);
  }
  EXPECT_GT(waits, 0);
}

// Without it, the second row would get another id. The cut comes before the highest id is stored.
TEST(RowOffsetsTest, ABitmapThatCannotBeReadAfterAPowerCutIsNotTakenForLost) {
  constexpr int32_t kBehindAGap = 5000;
  const Bytes record(10, 'r');
  const ScratchFolder folder;
  const std::u16string path = folder.Wide("a1.kvttable");
  TableSubfile writer(path);
  ASSERT_TRUE(writer.Create(eReadWrite) && writer.WriteNewRecord(1, record) && writer.Sync());
  ASSERT_TRUE(writer.WriteNewRecord(kBehindAGap, record));
  for (int64_t call = 1, calls = 1; call <= calls; ++call) {
    TableSubfile table(path);
    table.SetMayBeTorn(true);
    InjectFault(Fault::kOneError, call);
    const bool isOpen = table.Open(eReadOnly);
    calls = std::max(calls, CountedCalls() + (isOpen ? 0 : 1));
    InjectFault(Fault::kNone);
    int32_t second = 0;
    EXPECT_TRUE(!isOpen || (table.FindNextObjectID(1, &second) && second == kBehindAGap)) << call;
  }
}

// Whoever has the old file open under that name would go on with it, and miss all new rows.
TEST(RowOffsetsTest, ANewFileLiesBesideNoOldOneOfAnotherCase) {
  const Bytes record(10, 'r');
  bool isStruck = true;
  for (int64_t call = 1; isStruck; ++call) {
    const ScratchFolder folder;
    const std::string file = folder.Narrow("a1.kvttablx");
    TableSubfile table(folder.Wide("a1.kvttable"));
    ASSERT_TRUE(table.Create(eReadWrite) && table.WriteNewRecord(1, record) && table.Sync());
    table.Close();
    std::filesystem::rename(file, folder.Narrow("A1.KVTTABLX"));
    ASSERT_TRUE(table.Open(eReadWrite));
    InjectFault(Fault::kOneError, call);
    table.Reset({});
    isStruck = CountedCalls() >= call;
    InjectFault(Fault::kNone);
    EXPECT_FALSE(std::filesystem::exists(file)) << call;
  }
}

}  // namespace
}  // namespace tabrinx
