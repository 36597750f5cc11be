// The boot id is read once in the life of a process, so this needs one of its own.

#include <gtest/gtest.h>

#include "storage/records/unsynced_note.h"
#include "tests/durability/system_faults.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

TEST(BootIdTest, ALackOfDescriptorsIsNoPowerCut) {
  const ScratchFolder folder;
  const Path table(folder.Wide("a1.kvttable"));
  ChildProcess writer(
      [&] { return UnsyncedNote(table).Join({}) == UnsyncedNote::Answer::kJoined ? 0 : 1; });
  ASSERT_EQ(writer.Wait(), 0);

  HRESULT result = S_OK;
  InjectFault(Fault::kNoDescriptors, 2);
  EXPECT_FALSE(UnsyncedNote::FindPowerCut(table, &result));
  EXPECT_TRUE(FAILED(result));
  InjectFault(Fault::kNone);
  result = S_OK;
  EXPECT_FALSE(UnsyncedNote::FindPowerCut(table, &result));
  EXPECT_EQ(result, S_OK);
}

}  // namespace
}  // namespace tabrinx
