// The first change after a kill or a power cut, which mends what either has left.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <set>

#include "platform/file_sharing.h"
#include "storage/records/table_subfile.h"
#include "storage/records/unsynced_note.h"
#include "tests/durability/system_faults.h"
#include "tests/durability/table_user.h"
#include "tests/support/child_process.h"
#include "tests/support/file_bytes.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using enum Step::Kind;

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

// Where there can be no note, writes are ordered. The mark of a deleted record then stands for a
// row that an earlier version has left, and such a row comes back.
TEST(RepairTest, DropsALostRowAlsoWhenTheNoteCannotBeWritten) {
  const ScratchFolder folder;
  Model model;
  std::string rowFile;
  {
    TableUser user{Path(folder.Wide())};
    ASSERT_EQ(user.Create(u"", 16), S_OK);
    for (int32_t key = 1; key <= 10; ++key) user.Perform({kInsert, key, 0, 100}, &model);
    user.Perform({kDelete, 5}, &model);
    TableEntry entry;
    ASSERT_EQ(user.GetCatalog().LookUpTable(TableUser::kTable, &entry), S_OK);
    rowFile = ToUtf8(user.GetCatalog().TableFilePath(entry.id, /*isDelta=*/false).Text());
    ASSERT_TRUE(user.Perform({kClose}, &model));
  }
  // The disk has the entry of a new row, and where its record should be, the mark of the old one.
  const std::vector<uint8_t> synced = LoadFile(rowFile);
  ChildProcess writer([&] {
    TableUser user{Path(folder.Wide())};
    Model changed = model;
    if (user.Perform({kInsert, 20, 0, 100}, &changed)) raise(SIGKILL);
    return 1;
  });
  ASSERT_EQ(writer.Wait(), ChildProcess::kKilled);
  SaveFile(rowFile, synced);
  const Path note = UnsyncedNote::PathFor(Path(FromUtf8(rowFile)));
  std::vector<uint8_t> bytes = LoadFile(ToUtf8(note.Text()));
  bytes[0] ^= 1;  // the boot id
  SaveFile(ToUtf8(note.Text()), bytes);

  File holder(note);
  ASSERT_TRUE(holder.Open(FileAccess::kRead, FileShare::kRead, FileDisposition::kOpenExisting));
  SetSharingPatience(std::chrono::milliseconds(1));
  TableUser user{Path(folder.Wide())};
  ASSERT_TRUE(user.Perform({kInsert, 30, 0, 50}, &model));
  EXPECT_EQ(user.FindDifference(model, /*needsIndexes=*/true), "");
  SetSharingPatience(kDefaultSharingPatience);
}

}  // namespace
}  // namespace tabrinx
