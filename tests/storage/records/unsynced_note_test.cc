#include "storage/records/unsynced_note.h"

#include <gmock/gmock.h>

#include "tests/support/child_process.h"
#include "tests/support/file_bytes.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using enum UnsyncedNote::Answer;
using testing::ElementsAre;
using testing::Optional;

class UnsyncedNoteTest : public testing::Test {
 protected:
  void SetUp() override { SaveFile(m_folder.Narrow("a1.kvttable"), std::vector<uint8_t>(70)); }

  // Those who have joined before go on with a file that nobody else sees any more.
  void LetTheSystemStartAnew() {
    std::vector<uint8_t> bytes = LoadFile(m_folder.Narrow("a1.unsynced"));
    bytes[5] ^= 1;
    SaveFile(m_folder.Narrow("a1.unsynced"), bytes);
    Leave(m_note);
    Leave(m_other);
  }
  bool HasNote() const { return std::filesystem::exists(m_folder.Narrow("a1.unsynced")); }
  // Whether the writer had to sync for somebody who was killed.
  static bool Leave(UnsyncedNote& note) {
    bool hadToSync = false;
    note.Leave([&] { return hadToSync = true; });
    return hadToSync;
  }

  const ScratchFolder m_folder;
  const Path m_path{m_folder.Wide("a1.kvttable")};
  const std::vector<Path> m_files = {m_path};
  UnsyncedNote m_note{m_path};
  UnsyncedNote m_other{m_path};
};

TEST_F(UnsyncedNoteTest, TellsOfAPowerCutUntilTheLastWriterHasLeftOrSomebodyHasRepaired) {
  EXPECT_EQ(m_note.Join(m_files), kJoined);
  SaveFile(m_folder.Narrow("a1.kvttable"), std::vector<uint8_t>(100));
  EXPECT_EQ(m_other.Join(m_files), kJoined);
  EXPECT_FALSE(Leave(m_note));
  EXPECT_EQ(UnsyncedNote::FindPowerCut(m_path), std::nullopt);
  UnsyncedNote::DeleteIfSynced(m_path);
  LetTheSystemStartAnew();

  // The size of the time when nobody was writing.
  EXPECT_THAT(UnsyncedNote::FindPowerCut(m_path), Optional(ElementsAre(70)));
  EXPECT_EQ(m_note.Join(m_files), kPowerCut);
  EXPECT_EQ(m_note.AfterRepair(m_files), kJoined);
  EXPECT_EQ(UnsyncedNote::FindPowerCut(m_path), std::nullopt);
  EXPECT_FALSE(Leave(m_note));

  LetTheSystemStartAnew();
  EXPECT_EQ(UnsyncedNote::FindPowerCut(m_path), std::nullopt);
  EXPECT_EQ(m_note.Join(m_files), kJoined);
  EXPECT_TRUE(m_note.ForgetSizes());
  UnsyncedNote::DeleteIfSynced(m_path);
  LetTheSystemStartAnew();
  EXPECT_THAT(UnsyncedNote::FindPowerCut(m_path), Optional(ElementsAre()));

  EXPECT_EQ(m_other.AfterRepair(m_files), kJoined);
  Leave(m_other);
  UnsyncedNote::DeleteIfSynced(m_path);
  EXPECT_FALSE(HasNote());
}

// Others of the group could else not tell that the power was cut.
TEST_F(UnsyncedNoteTest, ANewNoteHasTheRightsOfTheRowFileWhoeverHoldsThat) {
  constexpr std::filesystem::perms kRights{0640};
  std::filesystem::permissions(m_folder.Narrow("a1.kvttable"), kRights);
  File holder(m_path);
  ASSERT_TRUE(
      holder.Open(FileAccess::kReadWrite, FileShare::kNone, FileDisposition::kOpenExisting));
  EXPECT_EQ(m_note.Join(m_files), kJoined);
  EXPECT_EQ(std::filesystem::status(m_folder.Narrow("a1.unsynced")).permissions(), kRights);
}

// A writer who is killed amid making the note leaves one that only he may read.
TEST_F(UnsyncedNoteTest, ANoteThatMayNotBeReadKeepsNobodyFromTheRows) {
  // A link is refused to everybody, root included.
  std::filesystem::create_symlink("a1.kvttable", m_folder.Narrow("a1.unsynced"));
  HRESULT result = S_OK;
  EXPECT_EQ(UnsyncedNote::FindPowerCut(m_path, &result), std::nullopt);
  EXPECT_EQ(result, S_OK);
}

// Whoever keeps a table open for a day would else make the rows of that day's writers look recent.
TEST_F(UnsyncedNoteTest, WhoLeavesRaisesTheSizesUnlessTheyAreForgotten) {
  const auto sizesAfterLeaving = [&](int64_t syncedSize, bool areForgotten) {
    EXPECT_EQ(m_note.Join(m_files), kJoined);
    EXPECT_EQ(m_other.Join(m_files), kJoined);
    EXPECT_TRUE(!areForgotten || m_note.ForgetSizes());
    m_other.Leave([] { return false; }, {{syncedSize, 5}});
    LetTheSystemStartAnew();
    const std::optional<std::vector<int64_t>> sizes = UnsyncedNote::FindPowerCut(m_path);
    std::filesystem::remove(m_folder.Narrow("a1.unsynced"));
    return sizes;
  };
  EXPECT_THAT(sizesAfterLeaving(100, false), Optional(ElementsAre(100)));
  EXPECT_THAT(sizesAfterLeaving(60, false), Optional(ElementsAre(70)));
  EXPECT_THAT(sizesAfterLeaving(100, true), Optional(ElementsAre()));
}

TEST_F(UnsyncedNoteTest, OneThatIsDamagedTellsOfAPowerCut) {
  EXPECT_EQ(m_note.Join(m_files), kJoined);
  const std::vector<uint8_t> bytes = LoadFile(m_folder.Narrow("a1.unsynced"));
  for (const size_t size : {size_t{3}, bytes.size() - 1}) {
    SaveFile(m_folder.Narrow("a1.unsynced"), {bytes.begin(), bytes.begin() + size});
    EXPECT_THAT(UnsyncedNote::FindPowerCut(m_path), Optional(ElementsAre())) << size;
    EXPECT_EQ(m_other.Join(m_files), kPowerCut) << size;
  }
}

// An archive from a stranger can hold one that takes no space on the disk.
TEST_F(UnsyncedNoteTest, NoMoreThanAPageIsReadHoweverLongTheFileIs) {
  EXPECT_EQ(m_note.Join(m_files), kJoined);
  LetTheSystemStartAnew();
  std::filesystem::resize_file(m_folder.Narrow("a1.unsynced"), uintmax_t{1} << 40);
  EXPECT_THAT(UnsyncedNote::FindPowerCut(m_path), Optional(ElementsAre(70)));
  EXPECT_EQ(m_note.Join(m_files), kPowerCut);
  EXPECT_EQ(m_note.AfterRepair(m_files), kJoined);
  Leave(m_note);
  UnsyncedNote::DeleteIfSynced(m_path);
  EXPECT_FALSE(HasNote());
}

TEST_F(UnsyncedNoteTest, SpaceBehindTheEndThatAKilledWriterHadReservedDoesNotCountAsWritten) {
  std::vector<uint8_t> bytes(70);
  bytes[0] = 3;    // the version
  bytes[24] = 50;  // the end
  SaveFile(m_folder.Narrow("a1.kvttable"), bytes);
  EXPECT_EQ(m_note.Join(m_files), kJoined);
  LetTheSystemStartAnew();
  EXPECT_THAT(UnsyncedNote::FindPowerCut(m_path), Optional(ElementsAre(50)));
}

TEST_F(UnsyncedNoteTest, TheLastWriterSyncsForThoseWhoWereKilled) {
  for (int i = 0; i < 2; ++i) {
    ChildProcess([&] { return m_other.Join(m_files) == kJoined ? 0 : 1; }).Wait();
  }
  EXPECT_EQ(m_note.Join(m_files), kJoined);
  EXPECT_EQ(m_other.Join(m_files), kJoined);
  EXPECT_FALSE(Leave(m_other));
  m_note.Leave([] { return false; });
  LetTheSystemStartAnew();
  EXPECT_NE(UnsyncedNote::FindPowerCut(m_path), std::nullopt);
  LetTheSystemStartAnew();

  EXPECT_EQ(m_note.Join(m_files), kJoined);
  EXPECT_TRUE(Leave(m_note));
  UnsyncedNote::DeleteIfSynced(m_path);
  EXPECT_FALSE(HasNote());
}

// Where no boot id can be read, the note of a writer who is alive looks as if the system had
// started anew.
TEST_F(UnsyncedNoteTest, WhoRepairsDoesNotForgetAWriterWhoIsAlive) {
  EXPECT_EQ(m_note.Join(m_files), kJoined);
  const auto startAnew = [&] {
    File note(m_folder.Wide("a1.unsynced"));
    ASSERT_TRUE(
        note.Open(FileAccess::kReadWrite, FileShare::kReadWrite, FileDisposition::kOpenExisting));
    uint8_t letter = 0;
    ASSERT_TRUE(note.ReadAt(5, &letter, 1));
    letter ^= 1;
    ASSERT_TRUE(note.WriteAt(5, &letter, 1));
  };
  startAnew();
  EXPECT_EQ(m_other.Join(m_files), kPowerCut);
  EXPECT_EQ(m_other.AfterRepair(m_files), kJoined);
  EXPECT_FALSE(Leave(m_note));
  startAnew();
  EXPECT_NE(UnsyncedNote::FindPowerCut(m_path), std::nullopt);
}

TEST_F(UnsyncedNoteTest, WithoutRoomForItThereIsNone) {
  const FileSizeLimit limit(10);
  EXPECT_EQ(m_note.Join(m_files), kFailed);
  EXPECT_FALSE(m_note.IsJoined());
}

}  // namespace
}  // namespace tabrinx
