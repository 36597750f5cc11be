// The waits for the disk, which are all that stands between a table and a power cut.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <set>

#include "catalog/datasets/extended_catalog.h"
#include "platform/guarded.h"
#include "storage/records/table_subfile.h"
#include "storage/records/unsynced_note.h"
#include "system/files/unsynced_files.h"
#include "tests/durability/dataset_operations.h"
#include "tests/durability/system_faults.h"
#include "tests/durability/table_user.h"
#include "tests/support/child_process.h"
#include "tests/support/file_bytes.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using namespace std::string_literals;
using enum Step::Kind;
using testing::ElementsAre;
using testing::IsEmpty;

// What each file held when its last write to the disk was begun without a wait, by name.
std::map<std::string, std::vector<uint8_t>> g_begunWrites;

}  // namespace

extern "C" int sync_file_range(int descriptor, off64_t, off64_t, unsigned) {
  const auto path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor));
  g_begunWrites[path.filename()] = LoadFile(path);
  return 0;
}

namespace {

class SyncsTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(m_user.Create(u"BLOB_OUTOFLINE", 16), S_OK);
    Perform({{kInsert, 1, 0, 10}, {kInsert, 2}, {kInsert, 3, 0, 10}, {kDelete, 2}, {kClose}});
    Perform({{kQuery}});
    m_table = BaseNameOf(TableUser::kTable);
  }

  std::string BaseNameOf(TextView table) {
    TableEntry entry;
    EXPECT_EQ(m_user.GetCatalog().LookUpTable(table, &entry), S_OK);
    return ToUtf8(m_user.GetCatalog().TableFilePath(entry.id, /*isDelta=*/false).GetBaseName());
  }

  std::vector<DiskCall> Perform(std::initializer_list<Step> steps) {
    return Record([&] {
      for (const Step& step : steps) EXPECT_TRUE(m_user.Perform(step, &m_model)) << step.kind;
    });
  }

  std::vector<DiskCall> Record(const std::function<void()>& action) {
    m_oldFiles.clear();
    for (const auto& entry : std::filesystem::directory_iterator(m_folder.Narrow())) {
      m_oldFiles.insert(entry.path().filename());
    }
    return RecordDiskCalls(action);
  }

  // What the calls do to the folder and to the table's row file and row-offset file, without the
  // base name. Writes that follow each other are told once.
  std::vector<std::string> Describe(const std::vector<DiskCall>& calls) const {
    const auto isOfInterest = [&](const std::string& name) {
      return name.starts_with(m_table) && name.find(".kvttabl") != name.npos;
    };
    std::vector<std::string> texts;
    for (const DiskCall& call : calls) {
      const auto& [kind, name] = std::pair(call.kind, call.name);
      if (kind == DiskCall::kCreate || kind == DiskCall::kRemove) continue;
      if (kind != DiskCall::kSyncFolder && !isOfInterest(name)) continue;
      std::string text = "sync folder";
      if (kind == DiskCall::kWrite) text = "write";
      if (kind == DiskCall::kSync) text = "sync " + name.substr(m_table.size());
      if (kind == DiskCall::kRename) text = "rename " + name.substr(m_table.size());
      if (texts.empty() || texts.back() != text) texts.push_back(text);
    }
    return texts;
  }

  // What a power cut could still take after the calls. A note that says that all is on the disk is
  // never waited for.
  std::set<std::string> FindUnsynced(std::span<const DiskCall> calls) const {
    std::set<std::string> unsynced;
    for (const DiskCall& call : calls) {
      const auto& [kind, name] = std::pair(call.kind, call.name);
      const bool isTableFile = name.starts_with("a0") && name.find(".unsynced") == name.npos &&
                               name.find("lock") == name.npos;
      if (kind == DiskCall::kWrite && isTableFile) unsynced.insert(name);
      if (kind == DiskCall::kSync || kind == DiskCall::kRemove) unsynced.erase(name);
      if (kind == DiskCall::kSyncFolder) unsynced.erase("folder");
      if (kind != DiskCall::kRename) continue;
      const bool isSynced = unsynced.erase(name) == 0;
      EXPECT_TRUE(isSynced || !m_oldFiles.contains(call.newName))
          << name << " replaces a file before it is on the disk";
      unsynced.erase(call.newName);
      if (!isSynced) unsynced.insert(call.newName);
      unsynced.insert("folder");
    }
    return unsynced;
  }

  // The indexes of the table that are refused on the disk by the time of its first other change.
  static std::set<std::string> FindIndexesGivenUpFirst(const std::vector<DiskCall>& calls,
                                                       const std::string& table) {
    std::set<std::string> marked;
    std::set<std::string> synced;
    for (const DiskCall& call : calls) {
      if (!call.name.starts_with(table)) continue;
      const bool isIndex = call.name.ends_with(".atx") || call.name.ends_with(".spx");
      if (call.kind == DiskCall::kWrite && !isIndex) break;
      if (call.kind == DiskCall::kWrite && call.bytes.ends_with("\2\0\0\0"s))
        marked.insert(call.name);
      if (call.kind == DiskCall::kSync && marked.contains(call.name)) synced.insert(call.name);
    }
    return synced;
  }

  // Whether there can be a note. Else its file can be read and not written.
  void AllowNote(const std::string& name, bool isAllowed) const {
    const std::filesystem::path note = m_folder.Narrow(name + ".unsynced");
    std::ofstream(note, std::ios::app).close();
    using enum std::filesystem::perms;
    std::filesystem::permissions(note, isAllowed ? owner_read | owner_write : owner_read);
  }

  // What the note of the table tells after a restart of the system.
  std::optional<std::vector<int64_t>> FindPowerCut() const {
    const std::string note = m_folder.Narrow(m_table + ".unsynced");
    std::vector<uint8_t> bytes = LoadFile(note);
    bytes[5] ^= 1;  // the boot id
    SaveFile(note, bytes);
    return UnsyncedNote::FindPowerCut(Path(m_folder.Wide(m_table + ".kvttable")));
  }

  // The names that are synced more than once.
  static std::set<std::string> FindRepeatedSyncs(std::span<const DiskCall> calls) {
    std::multiset<std::string> names;
    for (const DiskCall& call : calls) {
      if (call.kind == DiskCall::kSync || call.kind == DiskCall::kSyncFolder) {
        names.insert(call.name);
      }
    }
    std::erase_if(names, [&](const std::string& name) { return names.count(name) == 1; });
    return {names.begin(), names.end()};
  }

  const ScratchFolder m_folder;
  TableUser m_user{Path(m_folder.Wide())};
  Model m_model;
  std::string m_table;
  // Those that were there when the last recording began.
  std::set<std::string> m_oldFiles;
};

TEST_F(SyncsTest, AClosedTableIsOnTheDisk) {
  const std::initializer_list<Step> scripts[] = {
      {{kInsert, 4, 0, 10}, {kClose}},
      {{kUpdate, 3, 1, 20}, {kClose}},                         // through the undo file
      {{kInsertAtKey, 5000}, {kInsertAtKey, 2000}, {kClose}},  // a block between two others
      {{kCreateIndex}, {kClose}},
      {{kLoadOnlyOn}, {kInsert, 5}, {kLoadOnlyOff}, {kClose}},
      {{kUpdate, 1, 1, 900}, {kUpdate, 1}, {kClose}, {kInsert, 6, 0, 90}, {kAddField}, {kClose}},
      {{kRenameField, 1}, {kAddField, 2}, {kCompact}, {kClose}},
      {{kCreateTable}, {kClose}},
      {{kTruncate}, {kClose}}};
  for (const auto& script : scripts) {
    EXPECT_THAT(FindUnsynced(Perform(script)), IsEmpty()) << script.begin()->kind;
  }
}

TEST_F(SyncsTest, AReplacedFileIsOnTheDiskAtOnceAndARowWaitsForNothing) {
  Perform({{kInsert, 4}});
  const std::vector<DiskCall> calls = Perform({{kInsert, 5}, {kUpdate, 4, 1, 99}, {kDelete, 5}});
  for (const DiskCall& call : calls) EXPECT_NE(call.kind, DiskCall::kSync) << call.name;
  for (const Step& step :
       {Step{kInsertAtKey, 5000}, {kInsertAtKey, 2000}, {kCreateIndex}, {kDropIndex}}) {
    EXPECT_FALSE(FindUnsynced(Perform({step})).contains("folder")) << step.kind;
  }
}

TEST_F(SyncsTest, ATableIsOnTheDiskBeforeItIsListedAndGoneBeforeItIsUnlisted) {
  const std::string list = BaseNameOf(u"KVT_SystemCatalog");
  const auto beforeList = [&](const std::vector<DiskCall>& calls) {
    const auto write = std::ranges::find_if(
        calls, [&](const DiskCall& call) { return call.name.starts_with(list); });
    EXPECT_NE(write, calls.end());
    return FindUnsynced({calls.begin(), write});
  };
  EXPECT_THAT(beforeList(Perform({{kCreateTable}})), IsEmpty());
  EXPECT_THAT(beforeList(RecordDiskCalls([&] { m_user.GetCatalog().DeleteTable(u"Rivers"); })),
              IsEmpty());
}

TEST_F(SyncsTest, ANewWorkspaceIsOnTheDiskBeforeItCountsAndEachFileIsWaitedForOnce) {
  const ScratchFolder folder;
  ExtendedCatalog catalog{Path(folder.Wide())};
  m_oldFiles.clear();
  const std::vector<DiskCall> calls = RecordDiskCalls([&] { EXPECT_EQ(catalog.Create(), S_OK); });
  const auto isMark = [](const DiskCall& call) {
    return call.kind == DiskCall::kWrite && call.name == "kvt";
  };
  const auto complete = std::find_if(calls.rbegin(), calls.rend(), isMark).base() - 1;
  const auto incomplete = std::ranges::find_if(calls, isMark);
  ASSERT_NE(incomplete, complete);
  EXPECT_THAT(FindUnsynced({incomplete, complete}), IsEmpty());
  EXPECT_THAT(FindUnsynced({complete, calls.end()}), IsEmpty());
  // The marker's own name has to be on the disk before the others.
  const auto others = std::find_if(
      incomplete, complete, [](const DiskCall& call) { return call.kind == DiskCall::kCreate; });
  EXPECT_EQ(others[-1].kind, DiskCall::kSyncFolder);
  EXPECT_THAT(FindRepeatedSyncs({others, complete}), IsEmpty());
}

TEST_F(SyncsTest, ARewriteWaitsBetweenItsSteps) {
  Perform({{kInsert, 4}, {kDelete, 4}});
  std::vector<std::string> calls = Describe(Perform({{kCompact}}));
  EXPECT_THAT(
      calls, ElementsAre("write", "sync .kvttable", "write", "sync .new.kvttable",
                         "sync .new.kvttablx", "sync folder", "rename .new.kvttable", "sync folder",
                         "rename .new.kvttablx", "sync folder", "write", "sync .kvttable"));
}

TEST_F(SyncsTest, ANewHeaderFollowsItsSubfileAndIsOnTheDiskBeforeItCounts) {
  const std::vector<DiskCall> calls = Perform({{kAddField, 1}});
  const auto header = std::ranges::find_if(calls, [&](const DiskCall& call) {
    return call.kind == DiskCall::kWrite && call.name == m_table + ".kvttable";
  });
  EXPECT_THAT(FindUnsynced({calls.begin(), header}), IsEmpty());
  EXPECT_EQ(header[-1].kind, DiskCall::kSyncFolder);
  // The record, its position, and the freeing of the old one.
  EXPECT_THAT(Describe({header, calls.end()}),
              ElementsAre("write", "sync .kvttable", "write", "sync .kvttable", "write"));
}

TEST_F(SyncsTest, ANoteIsOnTheDiskBeforeTheFirstRowAndOldSpaceWaitsForTheEntries) {
  const std::vector<DiskCall> calls = Perform({{kUpdate, 3, 1, 20}, {kInsert, 4}, {kDelete, 1}});
  const auto find = [&](DiskCall::Kind kind, const std::string& ending) {
    return std::ranges::find_if(calls, [&](const DiskCall& call) {
      return call.kind == kind && call.name == m_table + ending;
    });
  };
  const auto noteIsOnDisk = find(DiskCall::kSync, ".unsynced");
  EXPECT_LT(noteIsOnDisk, find(DiskCall::kWrite, ".kvttable"));
  EXPECT_LT(noteIsOnDisk, find(DiskCall::kWrite, ".kvttablx"));

  // The old records are marked, and the marks are on the disk, before anybody can use their space.
  EXPECT_THAT(Describe(Perform({{kClose}})),
              ElementsAre("sync .kvttable", "sync .kvttablx", "write", "sync .kvttable", "write",
                          "sync .kvttable"));
}

// Others would be refused for as long as the disk takes.
TEST_F(SyncsTest, ClosingHoldsNoLockWhileItWaitsForTheDisk) {
  Perform({{kDelete, 1}});
  int locks = 0;
  // Since the lock was last given back. Nothing is written without it.
  bool hasWritten = false;
  for (const DiskCall& call : Perform({{kClose}})) {
    if (call.kind == DiskCall::kRemove && call.name == "Roads.wr.lock") {
      ++locks;
      hasWritten = false;
    }
    if (call.kind == DiskCall::kWrite && call.name.starts_with(m_table)) hasWritten = true;
    EXPECT_FALSE(hasWritten && call.kind == DiskCall::kSync) << call.name;
  }
  EXPECT_EQ(locks, 2);
}

// To put it back can take more room than the disk has, and must not keep the table from closing.
TEST_F(SyncsTest, ClosingLeavesARowThatAnotherHasHalfChangedToTheNextChange) {
  std::string before;
  {
    TableSubfile blobs(m_folder.Wide(m_table + ".B.subfile"));
    std::span<const uint8_t> bytes;
    ASSERT_TRUE(blobs.Open(eReadOnly) && blobs.ViewRecord(3, &bytes));
    before.assign(bytes.begin(), bytes.end());
  }
  Model killedWritersModel = m_model;
  ASSERT_TRUE(m_user.Perform({kUpdate, 3, 0, 60}, &killedWritersModel));
  Perform({{kUpdate, 1, 1, 3000}, {kUpdate, 1, 2, 20}});
  std::string undo("\3\0\0\0\1\0\0\0\1\0\0\0", 12);
  undo += {static_cast<char>(before.size()), 0, 0, 0};
  const std::string undoFile = m_folder.Narrow(m_table + ".undo");
  std::ofstream(undoFile, std::ios::binary) << undo + before;

  EXPECT_THAT(FindUnsynced(Perform({{kClose}})), IsEmpty());
  EXPECT_GT(std::filesystem::file_size(undoFile), 0);
  ASSERT_EQ(m_user.Open(), S_OK);
  EXPECT_EQ(m_user.FindDifference(m_model, /*needsIndexes=*/false), "");

  // The row has been closed, so the disk has all that is put back before the undo file goes.
  const std::vector<DiskCall> calls = Perform({{kInsert, 4}});
  EXPECT_EQ(std::filesystem::file_size(undoFile), 0);
  const auto emptied = std::ranges::find(calls, m_table + ".undo", &DiskCall::name);
  const std::string subfile = m_table + ".B.subfile";
  EXPECT_NE(std::find_if(calls.begin(), emptied,
                         [&](const DiskCall& call) { return call.name == subfile; }),
            emptied);
  EXPECT_FALSE(FindUnsynced({calls.begin(), emptied}).contains(subfile));
  EXPECT_EQ(m_user.FindDifference(m_model, /*needsIndexes=*/true), "");

  // Whatever fails meanwhile, the next change gets past it.
  for (int32_t call = 1, made = 1; call <= made; ++call) {
    m_user.Run({kClose}, m_model);
    std::ofstream(undoFile, std::ios::binary) << undo + before;
    ASSERT_EQ(m_user.Open(), S_OK);
    const Step update = {kUpdate, 1, call, 20};
    InjectFault(Fault::kOneError, call);
    const HRESULT result = m_user.Run(update, m_model);
    made = static_cast<int32_t>(CountedCalls());
    InjectFault(Fault::kNone);
    if (SUCCEEDED(result)) m_model.Apply(update);
    ASSERT_TRUE(m_user.Perform({kUpdate, 1, call, 30}, &m_model)) << "call " << call;
  }
  EXPECT_EQ(m_user.FindDifference(m_model, /*needsIndexes=*/true), "");
}

TEST_F(SyncsTest, RowsOfThoseWhoHaveClosedTheTableCountAsSyncedWhileOthersWrite) {
  TableUser other{Path(m_folder.Wide())};
  ASSERT_EQ(other.Open(), S_OK);
  ASSERT_TRUE(other.Perform({kInsertAtKey, 50}, &m_model));
  Perform({{kInsertAtKey, 51, 0, 9000}, {kClose}});

  std::vector<int64_t> sizes;
  for (const char* ending : {".kvttable", ".B.subfile"}) {
    sizes.push_back(std::filesystem::file_size(m_folder.Narrow(m_table + ending)));
  }
  const std::string note = m_table + ".unsynced";
  EXPECT_EQ(g_begunWrites[note], LoadFile(m_folder.Narrow(note)));
  EXPECT_EQ(FindPowerCut(), sizes);
}

// Rows that follow in the shorter files would pass for synced.
TEST_F(SyncsTest, NoSizeCountsAfterACompaction) {
  Perform({{kDelete, 3}, {kCompact}});
  EXPECT_EQ(FindPowerCut(), std::vector<int64_t>());
}

// A power cut could otherwise bring back a header that lists it.
TEST_F(SyncsTest, ASubfileGoesWhenTheHeaderWithoutItIsOnTheDisk) {
  const std::vector<DiskCall> calls = Perform({{kRenameField, 1}});
  const auto removal = std::ranges::find_if(calls, [&](const DiskCall& call) {
    return call.kind == DiskCall::kRemove && call.name == m_table + ".B.subfile";
  });
  ASSERT_NE(removal, calls.end());
  EXPECT_FALSE(FindUnsynced({calls.begin(), removal}).contains(m_table + ".kvttable"));
}

TEST_F(SyncsTest, RowsWaitForTheDiskOnlyAsLongAsThereCanBeNoNote) {
  const auto waits = [](const std::vector<DiskCall>& calls) {
    return std::ranges::count(calls, DiskCall::kSync, &DiskCall::kind) > 0;
  };
  File note(m_folder.Wide(m_table + ".unsynced"));
  ASSERT_TRUE(note.Open(FileAccess::kRead, FileShare::kRead, FileDisposition::kOpenAlways));
  SetSharingPatience(std::chrono::milliseconds(1));
  Perform({{kInsert, 4}});
  EXPECT_TRUE(waits(Perform({{kInsert, 5}})));
  SetSharingPatience(kDefaultSharingPatience);
  note.Close();
  Perform({{kInsert, 6}});
  EXPECT_FALSE(waits(Perform({{kInsert, 7}})));
}

// Nothing would tell after a power cut that they are older than the rows.
TEST_F(SyncsTest, WithoutANoteIndexesAreGivenUpBeforeTheFirstChangeUnderEachLock) {
  for (const int32_t round : {1, 2}) {
    // Who has a note builds them.
    AllowNote(m_table, true);
    TableUser other{Path(m_folder.Wide())};
    ASSERT_TRUE(other.Perform({kUpdate, 1, round}, &m_model));
    ASSERT_EQ(other.FindDifference(m_model, /*needsIndexes=*/true), "");
    ASSERT_TRUE(other.Perform({kClose}, &m_model));
    AllowNote(m_table, false);
    EXPECT_EQ(FindIndexesGivenUpFirst(Perform({{kUpdate, 3, round}}), m_table).size(), 3);
  }
}

// Nothing else would tell after a power cut that the header still counts a row that has gone.
TEST_F(SyncsTest, WithoutANoteTheDataFileIsLongerBeforeARowGoesAndNeverAsLongAsBefore) {
  AllowNote(m_table, false);
  const std::string rowFile = m_table + ".kvttable";
  const auto deleteRow = [&](int32_t key) {
    const int64_t oldSize = std::filesystem::file_size(m_folder.Narrow(rowFile));
    int64_t size = oldSize;
    int64_t syncedSize = oldSize;
    for (const DiskCall& call : Perform({{kDelete, key}})) {
      if (call.name == rowFile && call.kind == DiskCall::kWrite) {
        size = call.newSize;
        EXPECT_GT(size, oldSize);
      }
      if (call.name == rowFile && call.kind == DiskCall::kSync) syncedSize = size;
      EXPECT_TRUE(call.name != m_table + ".kvttablx" || syncedSize > oldSize);
    }
    EXPECT_GT(size, oldSize);
  };
  deleteRow(1);
  // A compaction under the same lock puts a new file in its place.
  TableLockHolder lock(&m_user.GetCatalog(), TableUser::kTable, LockKind::kWrite);
  ASSERT_EQ(lock.Acquire(), S_OK);
  Perform({{kCompact}});
  deleteRow(3);
}

TEST_F(SyncsTest, NobodyBuildsAnIndexUntilThereIsANote) {
  AllowNote(m_table, false);
  const auto perform = [&](std::initializer_list<Step> steps) {
    for (const Step& step : steps) EXPECT_TRUE(m_user.Perform(step, &m_model)) << step.kind;
  };
  const std::vector<DiskCall> calls = Record([&] {
    perform({{kInsert, 4},
             {kDeleteBySql, 1},
             {kUpdate, 3, 1},
             {kAddField, 2},
             {kRenameField, 1},
             {kCompact}});
    // Who asks for indexes hears that there are none.
    EXPECT_NE(m_user.Run({kCreateIndex}, m_model), S_OK);
    perform({{kLoadOnlyOn}, {kInsert, 5}});
    EXPECT_NE(m_user.Run({kLoadOnlyOff}, m_model), S_OK);
    perform({{kDelete, 5}, {kTruncate}, {kInsert, 6}});
  });
  for (const DiskCall& call : calls) {
    EXPECT_FALSE(call.name.ends_with(".atx.new") || call.name.ends_with(".spx.new")) << call.name;
  }
  EXPECT_EQ(m_user.FindDifference(m_model, /*needsIndexes=*/false), "");

  AllowNote(m_table, true);
  perform({{kLoadOnlyOff}, {kInsert, 7}});
  EXPECT_EQ(m_user.FindDifference(m_model, /*needsIndexes=*/true), "");
}

// They are lost until then. To find that out again for each row took longer than its change.
TEST_F(SyncsTest, WithoutANoteNoIndexIsTouchedAfterTheFirstChangeUnderALock) {
  AllowNote(m_table, false);
  Perform({{kInsert, 4}, {kInsert, 5}});
  TableLockHolder lock(&m_user.GetCatalog(), TableUser::kTable, LockKind::kWrite);
  ASSERT_EQ(lock.Acquire(), S_OK);
  Perform({{kDelete, 1}});
  for (const DiskCall& call : Perform({{kInsert, 6}, {kUpdate, 3, 1}, {kDelete, 4}})) {
    EXPECT_FALSE(call.name.ends_with(".atx") || call.name.ends_with(".spx")) << call.name;
  }
}

// A writer who had no note and was killed can have left others, and no note tells of them.
TEST_F(SyncsTest, AQueryBuildsIndexesOnlyOfRowsThatAreOnTheDisk) {
  AllowNote(m_table, false);
  Perform({{kUpdate, 3, 1}, {kClose}});
  AllowNote(m_table, true);
  Datafile* table = nullptr;
  ASSERT_EQ(m_user.Open(), S_OK);
  ASSERT_EQ(m_user.GetCatalog().OpenDatafile(TableUser::kTable, OpenMode::kReadWrite, &table),
            S_OK);
  TableLockHolder lock(&m_user.GetCatalog(), TableUser::kTable, LockKind::kWrite);
  ASSERT_EQ(lock.Acquire(), S_OK);
  const std::vector<DiskCall> calls = Perform({{kQuery}});
  const auto isNewIndex = [](const DiskCall& call) { return call.name.ends_with(".atx.new"); };
  const auto index = std::ranges::find_if(calls, isNewIndex);
  ASSERT_NE(index, calls.end());
  const auto isRowSync = [&](const DiskCall& call) {
    return call.kind == DiskCall::kSync && call.name == m_table + ".kvttablx";
  };
  EXPECT_TRUE(std::any_of(calls.begin(), index, isRowSync));
}

// Nothing would tell after a power cut that their counts and indexes are older than their rows.
TEST_F(SyncsTest, WithoutANoteSystemTablesAreOnTheDiskAfterEachChange) {
  Perform({{kClose}});
  File note(m_folder.Wide("kvt.unsynced"));
  ASSERT_TRUE(note.Open(FileAccess::kRead, FileShare::kRead, FileDisposition::kOpenAlways));
  SetSharingPatience(std::chrono::milliseconds(1));
  const std::vector<DiskCall> calls = Perform({{kCreateTable}});
  EXPECT_THAT(FindUnsynced(calls), IsEmpty());
  // Else a table that has been renamed could be found under neither name.
  EXPECT_EQ(FindIndexesGivenUpFirst(calls, BaseNameOf(u"KVT_SystemCatalog")).size(), 1);
  SetSharingPatience(kDefaultSharingPatience);
}

// The change has succeeded by then, so nobody else would make up for it.
TEST_F(SyncsTest, WithoutANoteClosingWaitsForWhatAChangeCouldNotWaitFor) {
  Perform({{kClose}});
  File note(m_folder.Wide("kvt.unsynced"));
  ASSERT_TRUE(note.Open(FileAccess::kRead, FileShare::kRead, FileDisposition::kOpenAlways));
  SetSharingPatience(std::chrono::milliseconds(1));
  int madeUpFor = 0;
  for (int64_t call = 1, calls = 1; call <= calls; ++call) {
    TableUser user{Path(m_folder.Wide())};
    ASSERT_EQ(user.Open(), S_OK);
    HRESULT created = S_OK;
    const std::vector<DiskCall> made = Record([&] {
      TakeFailedSync();
      InjectFault(Fault::kOneError, call);
      created = user.Run({kCreateTable}, m_model);
      calls = std::max(calls, CountedCalls());
      InjectFault(Fault::kNone);
      user.Run({kClose}, m_model);
    });
    if (FAILED(created)) continue;
    if (TakeFailedSync()) {
      ++madeUpFor;
      EXPECT_THAT(FindUnsynced(made), IsEmpty()) << call;
    }
    ASSERT_EQ(user.Open(), S_OK);
    ASSERT_EQ(user.GetCatalog().DeleteTable(u"Rivers"), S_OK);
  }
  SetSharingPatience(kDefaultSharingPatience);
  EXPECT_GT(madeUpFor, 0);
}

// When the power fails again, nothing else would tell that the table has to be repaired.
TEST_F(SyncsTest, ARepairIsOnTheDiskBeforeItsNote) {
  for (const std::string& note : {m_table + ".unsynced", std::string("kvt.unsynced")}) {
    Perform({{kClose}});
    SaveFile(m_folder.Narrow(note), {'?'});
    const std::vector<DiskCall> calls = Perform({{kInsert, 4}});
    const auto end = std::ranges::find_if(calls, [&](const DiskCall& call) {
      return call.kind == DiskCall::kWrite && call.name == note;
    });
    ASSERT_NE(end, calls.end());
    EXPECT_GT(std::ranges::count(calls.begin(), end, DiskCall::kWrite, &DiskCall::kind), 0) << note;
    EXPECT_THAT(FindUnsynced({calls.begin(), end}), IsEmpty()) << note;
  }
}

// The files that have missed a wait would be refused for as long as the table is open.
TEST_F(SyncsTest, ARepairThatCouldNotWaitForTheDiskIsMadeAgainByTheNextChange) {
  int failures = 0;
  for (int64_t call = 1, calls = 1; call <= calls; ++call) {
    Perform({{kClose}});
    Datafile* table = nullptr;
    ASSERT_EQ(m_user.Open(), S_OK);
    ASSERT_EQ(m_user.GetCatalog().OpenDatafile(TableUser::kTable, OpenMode::kReadWrite, &table),
              S_OK);
    SaveFile(m_folder.Narrow(m_table + ".unsynced"), {'?'});
    TakeFailedSync();
    InjectFault(Fault::kOneError, call);
    const HRESULT result = Guarded([&] { return m_user.Run({kUpdate, 1}, m_model); });
    calls = std::max(calls, CountedCalls());
    InjectFault(Fault::kNone);
    if (!TakeFailedSync() || SUCCEEDED(result)) continue;
    ++failures;
    EXPECT_EQ(m_user.Run({kUpdate, 3}, m_model), S_OK) << call;
    table->Close();  // This tells of the failure once more, and the next closing does not.
    ASSERT_EQ(table->Open(OpenMode::kReadWrite), S_OK);
    EXPECT_EQ(m_user.Run({kClose}, m_model), S_OK) << call;
  }
  EXPECT_GT(failures, 0);
}

// He may have died between putting a new file in the place of an old one and waiting for that.
TEST_F(SyncsTest, WhoSyncsForAKilledWriterSyncsTheFolderToo) {
  {
    UnsyncedNote killed(Path(m_folder.Wide(m_table + ".kvttable")));
    ASSERT_EQ(killed.Join({}), UnsyncedNote::Answer::kJoined);
  }
  EXPECT_THAT(Describe(Perform({{kInsert, 4}, {kClose}})), testing::Contains("sync folder"));
}

TEST_F(SyncsTest, TheNoteOfAKilledWriterStaysUnlessAllFilesCouldBeListedAndSynced) {
  for (int64_t call = 1, calls = 1; call <= calls; ++call) {
    Perform({{kUpdate, 3, static_cast<int32_t>(call % 2), 10}});
    {
      UnsyncedNote killed(Path(m_folder.Wide(m_table + ".kvttable")));
      ASSERT_EQ(killed.Join({}), UnsyncedNote::Answer::kJoined);
    }
    const std::vector<DiskCall> made = Record([&] {
      InjectFault(Fault::kOneError, call);
      m_user.Run({kClose}, m_model);
      calls = std::max(calls, CountedCalls());
      InjectFault(Fault::kNone);
    });
    const bool hasSyncedAll = std::ranges::any_of(made, [&](const DiskCall& each) {
      return each.kind == DiskCall::kSync && each.name == m_table + ".kvtindexes";
    });
    EXPECT_TRUE(hasSyncedAll || FindPowerCut()) << call;
  }
}

TEST_F(SyncsTest, CompactingTheWorkspaceWaitsOnlyForTablesWithFreeSpace) {
  const auto compact = [&] {
    return Describe(Record([&] { EXPECT_EQ(m_user.GetCatalog().CompactDatabase(), S_OK); }));
  };
  Perform({{kInsert, 4}, {kDelete, 4}, {kClose}, {kQuery}});
  EXPECT_THAT(compact(), testing::Contains("rename .new.kvttable"));
  Perform({{kClose}, {kQuery}});
  const std::vector<DiskCall> calls = Record([&] { m_user.GetCatalog().CompactDatabase(); });
  EXPECT_EQ(std::ranges::count(calls, m_table + ".unsynced", &DiskCall::name), 0);
}

// Copying all blocks for each new one would take time in proportion to the square of their number.
TEST_F(SyncsTest, ABlockBehindAGapFollowsItsBitmapAndNoOtherIsCopied) {
  const auto copiesBlocks = [](const std::vector<DiskCall>& calls) {
    return std::ranges::any_of(calls, [](const DiskCall& call) {
      return call.kind == DiskCall::kRename && call.name.ends_with("x.new");
    });
  };
  const std::vector<DiskCall> firstGap = Perform({{kInsertAtKey, 5000}});
  EXPECT_THAT(Describe(firstGap), testing::Contains("sync .kvttablx"));
  EXPECT_FALSE(copiesBlocks(firstGap));
  EXPECT_FALSE(copiesBlocks(Perform({{kDelete, 3}, {kInsertAtKey, 6200}})));
  EXPECT_THAT(Describe(Perform({{kInsertAtKey, 25000}})),
              ElementsAre("write", "sync .kvttablx", "write", "sync .kvttablx", "write"));
  // The more of them follow each other, the more come at once.
  int waits = 0;
  for (int32_t id = 26000; id < 26000 + 100 * 1024; id += 1024) {
    const std::vector<std::string> calls = Describe(Perform({{kInsertAtKey, id}}));
    waits += std::ranges::count(calls, "sync .kvttablx");
  }
  EXPECT_EQ(waits, 2 * 6);
  EXPECT_FALSE(copiesBlocks(Perform({{kCompact}})));
}

// The system tells only once of rows that it could not store. While a table is being written nobody
// needs to hear of that, but whoever closes it does.
TEST(SpaceSyncsTest, AFailureAmidChangesIsToldOnClosing) {
  const std::vector<uint8_t> record(1'000'000, 'r');
  int failures = 0;
  for (int64_t call = 1, calls = 1; call <= calls; ++call) {
    const ScratchFolder folder;
    TableSubfile table(folder.Wide("a1.kvttable"));
    ASSERT_TRUE(table.Create(eReadWrite) && table.WriteNewRecord(1, record) && table.Sync());
    for (int i = 0; i < 5; ++i) ASSERT_TRUE(table.UpdateRecord(1, record));

    TakeFailedSync();
    InjectFault(Fault::kOneError, call);
    const bool isUpdated = table.UpdateRecord(1, record);
    calls = std::max(calls, CountedCalls() + (isUpdated ? 0 : 1));
    InjectFault(Fault::kNone);
    if (!TakeFailedSync()) continue;
    ++failures;
    EXPECT_TRUE(isUpdated) << call;
    EXPECT_FALSE(table.Sync()) << call;
  }
  EXPECT_EQ(failures, 3);
}

// The change that meets it fails, but the rows before it had succeeded.
TEST(SpaceSyncsTest, AFailureThatAChangeWasToldOfIsToldAgainOnClosing) {
  const std::vector<uint8_t> record(100, 'r');
  const std::function<bool(TableSubfile&)> kChanges[] = {
      [&](TableSubfile& table) { return table.WriteNewRecord(5000, record); },  // beyond a gap
      [&](TableSubfile& table) { return table.ReplaceTableHeader(record); },
      [&](TableSubfile& table) { return table.Sync(); }};
  for (const auto& change : kChanges) {
    bool hasMissedSync = false;
    for (int64_t call = 1; !hasMissedSync; ++call) {
      const ScratchFolder folder;
      TableSubfile table(folder.Wide("a1.kvttable"));
      ASSERT_TRUE(table.Create(eReadWrite) && table.WriteTableHeader(record) && table.Sync());
      ASSERT_TRUE(table.WriteNewRecord(1, record));
      TakeFailedSync();
      InjectFault(Fault::kOneError, call);
      EXPECT_FALSE(change(table));
      InjectFault(Fault::kNone);
      hasMissedSync = TakeFailedSync();
      EXPECT_TRUE(!hasMissedSync || !table.Sync());
    }
  }
}

// The files are closed then, and those that are opened instead have missed nothing.
TEST_F(SyncsTest, AFailureWhileAFieldIsChangedIsToldOnClosing) {
  bool isTold = false;
  for (int64_t call = 1, calls = 1; call <= calls && !isTold; ++call) {
    ASSERT_TRUE(m_user.Perform({kUpdate, 1, static_cast<int32_t>(call), 900}, &m_model));
    TakeFailedSync();
    InjectFault(Fault::kOneError, call);
    const bool isRenamed = m_user.Perform({kRenameField, !m_model.isBlobRenamed}, &m_model);
    calls = std::max(calls, CountedCalls() + (isRenamed ? 0 : 1));
    InjectFault(Fault::kNone);
    const bool hasMissedSync = TakeFailedSync();
    isTold = FAILED(m_user.Run({kClose}, m_model)) && hasMissedSync && !isRenamed;
  }
  EXPECT_TRUE(isTold);
}

// A power cut would bring back an index that lacks the last rows, and no note would tell of it.
TEST_F(SyncsTest, NoFailureKeepsAnIndexOfAClosedTableFromTheDisk) {
  for (const Step::Kind kind : {kUpdate, kRenameField, kDropIndex, kLoadOnlyOff}) {
    int closings = 0;
    for (int64_t call = 1, calls = 1; call <= calls; ++call) {
      if (!m_model.hasExtraIndex) Perform({{kCreateIndex}});
      Step step{kind, 1, static_cast<int32_t>(call)};
      if (kind == kRenameField) step.key = !m_model.isBlobRenamed;
      HRESULT closed = S_OK;
      const std::vector<DiskCall> made = Record([&] {
        EXPECT_TRUE(m_user.Perform({kUpdate, 3, static_cast<int32_t>(call)}, &m_model));
        EXPECT_TRUE(kind != kLoadOnlyOff || m_user.Perform({kLoadOnlyOn}, &m_model));
        InjectFault(Fault::kOneError, call);
        Guarded([&] { return m_user.Perform(step, &m_model) ? S_OK : S_FALSE; });
        calls = std::max(calls, CountedCalls());
        InjectFault(Fault::kNone);
        closed = m_user.Run({kClose}, m_model);
      });
      if (FAILED(closed)) continue;
      ++closings;
      for (const std::string& file : FindUnsynced(made)) {
        EXPECT_FALSE(file.ends_with(".atx") || file.ends_with(".spx") || file == "folder")
            << file << ", step " << kind << ", call " << call;
      }
    }
    EXPECT_GT(closings, 0);
  }
}

// The destructor closes once more, and the system tells only once.
TEST_F(SyncsTest, TheNoteOfTheSystemTablesOutlivesAClosingThatFailed) {
  Perform({{kClose}});
  m_table = "kvt";
  int failures = 0;
  bool isStruck = true;
  for (int64_t call = 1; isStruck; ++call) {
    std::filesystem::remove(m_folder.Narrow("kvt.unsynced"));
    {
      TableUser user{Path(m_folder.Wide())};
      ASSERT_EQ(user.Open(), S_OK);
      ASSERT_EQ(user.Run({kCreateTable}, m_model), S_OK);
      ASSERT_EQ(user.GetCatalog().DeleteTable(u"Rivers"), S_OK);
      TakeFailedSync();
      InjectFault(Fault::kOneError, call);
      user.Run({kClose}, m_model);
      isStruck = CountedCalls() >= call;
      InjectFault(Fault::kNone);
    }
    if (!TakeFailedSync()) continue;
    ++failures;
    EXPECT_TRUE(FindPowerCut()) << call;
  }
  EXPECT_GT(failures, 0);
}

// Whoever repairs the files goes by the header, and may put rows before that end which nobody
// syncs.
TEST(SpaceSyncsTest, AnEndThatIsNotInTheHeaderCountsForNothing) {
  const ScratchFolder folder;
  TableSubfile table(folder.Wide("a1.kvttable"));
  ASSERT_TRUE(table.Create(eReadWrite) && table.WriteNewRecord(1, std::vector<uint8_t>(100)));
  InjectFault(Fault::kBrokenDisk, 1);
  EXPECT_FALSE(table.WriteHeaders());
  InjectFault(Fault::kNone);
  EXPECT_EQ(table.GetStoredEnd(), 0);
}

// Processes that all wait for the disk before they take the write lock meet under it. So the note
// on the disk must go on telling of writers where nobody syncs it again.
TEST(NoteSyncsTest, ANoteJoinedAgainAtOnceStaysAsItIsOnTheDisk) {
  const ScratchFolder folder;
  const Path table(folder.Wide("a1.kvttable"));
  const std::filesystem::path file = folder.Narrow("a1.unsynced");
  const auto countSyncs = [&] {
    const std::vector<DiskCall> calls = RecordDiskCalls([&] {
      UnsyncedNote note(table);
      EXPECT_EQ(note.Join({}), UnsyncedNote::Answer::kJoined);
      note.Leave([] { return false; });
    });
    return std::ranges::count(calls, DiskCall::kSync, &DiskCall::kind);
  };
  const auto tellsOfPowerCutAfterRestart = [&] {
    std::vector<uint8_t> bytes = LoadFile(file);
    bytes[5] ^= 1;  // the boot id
    SaveFile(file, bytes);
    UnsyncedNote::DeleteIfSynced(table);
    const bool answer = UnsyncedNote::FindPowerCut(table).has_value();
    bytes[5] ^= 1;
    SaveFile(file, bytes);
    return answer;
  };
  EXPECT_EQ(countSyncs(), 1);
  EXPECT_EQ(countSyncs(), 1);
  EXPECT_EQ(countSyncs(), 0);
  EXPECT_TRUE(tellsOfPowerCutAfterRestart());

  std::filesystem::last_write_time(
      file, std::filesystem::file_time_type::clock::now() - std::chrono::minutes(1));
  EXPECT_EQ(countSyncs(), 0);
  EXPECT_FALSE(tellsOfPowerCutAfterRestart());
}

// He cannot wait for the folder. Without a note he could have no indexes.
TEST(NoteSyncsTest, WhoMayWriteInAFolderAndNotListItCanHaveANote) {
  constexpr uid_t kNobody = 65534;
  const ScratchFolder folder;
  std::filesystem::permissions(folder.Narrow(), std::filesystem::perms{0333});
  ChildProcess user([&] {
    if (geteuid() == 0 && setuid(kNobody) != 0) return 2;
    UnsyncedNote note(Path(folder.Wide("a1.kvttable")));
    return note.Join({}) == UnsyncedNote::Answer::kJoined ? 0 : 1;
  });
  EXPECT_EQ(user.Wait(), 0);
  std::filesystem::permissions(folder.Narrow(), std::filesystem::perms{0700});
}

// He may open the table while the last user of the workspace clears up.
TEST(NoteSyncsTest, TheNoteOfAKilledWriterStaysHoweverLateHeCame) {
  const ScratchFolder folder;
  const Path table(folder.Wide("a1.kvttable"));
  SetSharingPatience(std::chrono::milliseconds(1));
  int killed = 0;
  for (int64_t call = 1, calls = 1; call <= calls; ++call) {
    UnsyncedNote note(table);
    ASSERT_EQ(note.Join({}), UnsyncedNote::Answer::kJoined);
    note.Leave([] { return false; });

    bool isUnsynced = false;
    InjectFault(Fault::kIntruder, call, [&] {
      UnsyncedNote late(table);
      isUnsynced = late.Join({}) == UnsyncedNote::Answer::kJoined;
    });
    UnsyncedNote::DeleteIfSynced(table);
    calls = std::max(calls, CountedCalls());
    InjectFault(Fault::kNone);

    ASSERT_EQ(note.Join({}), UnsyncedNote::Answer::kJoined);
    bool isSynced = false;
    note.Leave([&] { return isSynced = true; });
    EXPECT_EQ(isSynced, isUnsynced) << call;
    killed += isUnsynced;
  }
  SetSharingPatience(kDefaultSharingPatience);
  EXPECT_GT(killed, 3);
}

// A repair without need can drop rows from a copy that was made with holes.
TEST(NoteSyncsTest, ANoteThatCannotBeReadTellsOfNoPowerCut) {
  const ScratchFolder folder;
  const Path table(folder.Wide("a1.kvttable"));
  bool isStruck = true;
  for (int64_t call = 1; isStruck; ++call) {
    UnsyncedNote note(table);
    InjectFault(Fault::kOneError, call);
    EXPECT_NE(note.Join({}), UnsyncedNote::Answer::kPowerCut) << call;
    isStruck = CountedCalls() >= call;
    InjectFault(Fault::kNone);
    note.Leave([] { return false; });
  }
}

TEST(NoteSyncsTest, SizesAreForgottenOnTheDiskEvenIfAnEarlierAttemptFailed) {
  const ScratchFolder folder;
  const Path table(folder.Wide("a1.kvttable"));
  bool isStruck = true;
  for (int64_t call = 1; isStruck; ++call) {
    UnsyncedNote note(table);
    ASSERT_EQ(note.Join({&table, 1}), UnsyncedNote::Answer::kJoined);
    InjectFault(Fault::kOneError, call);
    const bool isForgotten = note.ForgetSizes();
    isStruck = CountedCalls() >= call;
    InjectFault(Fault::kNone);
    EXPECT_EQ(isForgotten, !isStruck) << call;
    const std::vector<DiskCall> calls = RecordDiskCalls([&] { EXPECT_TRUE(note.ForgetSizes()); });
    EXPECT_EQ(std::ranges::count(calls, DiskCall::kSync, &DiskCall::kind), 1) << call;
    note.Leave([] { return false; });
    std::filesystem::remove(folder.Narrow("a1.unsynced"));
  }
}

// A row file without a catalogue.
class SubfileSyncsTest : public SyncsTest {
 protected:
  void SetUp() override {
    m_table = "a00000001";
    ASSERT_TRUE(m_subfile.Create(eReadWrite));
  }

  std::vector<std::string> DescribeCalls(const std::function<bool()>& change) const {
    return Describe(RecordDiskCalls([&] { EXPECT_TRUE(change()); }));
  }

  TableSubfile m_subfile{m_folder.Wide("a00000001.kvttable")};
};

// A list of tables, say, whose records must not be lost or mixed up by any power cut.
TEST_F(SubfileSyncsTest, OrderedWritesSyncARecordBeforeItsEntryAndEntriesBeforeOldSpaceIsUsed) {
  const std::vector<uint8_t> record(100);
  m_subfile.SetOrdersWrites(true);
  // A new block is written aside, with the entry in it.
  const std::string newBlock = "sync .kvttablx.new";
  EXPECT_THAT(DescribeCalls([&] { return m_subfile.WriteNewRecord(1, record); }),
              ElementsAre("write", "sync .kvttable", "write", newBlock, "rename .kvttablx.new",
                          "sync folder"));
  EXPECT_THAT(DescribeCalls([&] { return m_subfile.WriteNewRecord(2, record); }),
              ElementsAre("write", "sync .kvttable", "write"));
  // The second is the last record, and could grow in place.
  for (const auto& [id, size] : {std::pair{2, 110}, {1, 5000}}) {
    const std::vector<uint8_t> longer(size);
    EXPECT_THAT(DescribeCalls([&] { return m_subfile.UpdateRecord(id, longer); }),
                ElementsAre("write", "sync .kvttable", "write"));
  }
  // The counts of the one file, which reach the disk with its entries, and those of the other.
  EXPECT_THAT(DescribeCalls([&] { return m_subfile.WriteHeaders(); }),
              ElementsAre("write", "sync .kvttablx", "write"));
}

// The disk can have a part of them. Another writer's record would come to lie there, and have that
// part in it if a power cut took its page.
TEST_F(SubfileSyncsTest, RefusedRecordsAreClearedOnTheDiskBeforeOthersWrite) {
  const auto refuse = [&] { return !m_subfile.WriteNewRecord(2, std::vector<uint8_t>(6000)); };
  ASSERT_TRUE(m_subfile.WriteNewRecord(1, std::vector<uint8_t>(100)) && m_subfile.Sync());
  EXPECT_THAT(DescribeCalls([&] {
                InjectFault(Fault::kFullDisk, 1);
                const bool areRefused = refuse() && refuse() && refuse();
                InjectFault(Fault::kNone);
                return areRefused && m_subfile.WriteHeaders();
              }),
              ElementsAre("write", "sync .kvttable"));
}

// Else the entry on the disk could still lead to the old record when its space is marked.
TEST_F(SubfileSyncsTest, SpaceThatIsUsedAgainBeforeTheClosingWaitsForEntriesAndMarks) {
  const std::vector<uint8_t> record(1 << 20);
  ASSERT_TRUE(m_subfile.WriteNewRecord(1, record) && m_subfile.Sync());
  const auto updateOften = [&] {
    bool isDone = true;
    for (int i = 0; i < 6; ++i) isDone = isDone && m_subfile.UpdateRecord(1, record);
    return isDone;
  };
  EXPECT_THAT(DescribeCalls(updateOften), ElementsAre("write", "sync .kvttable", "sync .kvttablx",
                                                      "write", "sync .kvttable", "write"));
}

TEST_F(SubfileSyncsTest, TheFreeListIsWaitedForAlsoAfterARunThatLeftItAlone) {
  const std::vector<uint8_t> record(100);
  ASSERT_TRUE(m_subfile.WriteNewRecord(1, record) && m_subfile.WriteNewRecord(2, record));
  ASSERT_TRUE(m_subfile.Sync() && m_subfile.DeleteRecord(1) && m_subfile.Sync());
  ASSERT_TRUE(m_subfile.MarkHeldBack() && m_subfile.ListHeldBack() && m_subfile.WriteHeaders());
  ASSERT_TRUE(m_subfile.WriteNewRecord(3, std::vector<uint8_t>(5000)) && m_subfile.WriteHeaders());
  const auto calls = RecordDiskCalls([&] { EXPECT_TRUE(m_subfile.SyncFreeList()); });
  EXPECT_EQ(std::ranges::count(calls, DiskCall::kSync, &DiskCall::kind), 1);
}

TEST_F(SubfileSyncsTest, ATableHeaderIsChangedInPlaceOnlyWithinAPage) {
  std::vector<uint8_t> header(9000, 'h');
  const auto write = [&] { return m_subfile.WriteTableHeader(header); };
  ASSERT_TRUE(write() && m_subfile.Sync());
  header[100] = 'n';
  EXPECT_THAT(DescribeCalls(write), ElementsAre("write"));
  header[8000] = header[100] = 'm';
  EXPECT_THAT(DescribeCalls(write),
              ElementsAre("write", "sync .kvttable", "write", "sync .kvttable"));
}

// It would come back after a power cut, with records of the old layout.
TEST_F(SyncsTest, AnUndoFileIsEmptyOnTheDiskBeforeTheFieldsChange) {
  const std::vector<DiskCall> calls = Perform({{kUpdate, 3, 1, 20}, {kAddField, 1}});
  const auto header = std::ranges::adjacent_find(calls, [&](const auto& call, const auto& next) {
    return call.kind == DiskCall::kSyncFolder && next.kind == DiskCall::kWrite &&
           next.name == m_table + ".kvttable";
  });
  const auto isOfUndoFile = [&](const DiskCall& call) { return call.name == m_table + ".undo"; };
  EXPECT_GT(std::count_if(calls.begin(), header, isOfUndoFile), 0);
  EXPECT_THAT(FindUnsynced({calls.begin(), header}), IsEmpty());
}

// It would take a row back that counts as synced, or give its values to a new row with its id.
TEST_F(SyncsTest, AnUndoFileIsEmptyOnTheDiskBeforeOthersCloseTheTableOrUseIdsAgain) {
  TableUser other{Path(m_folder.Wide())};
  ASSERT_EQ(other.Open(), S_OK);
  for (const Step& step : {Step{kClose}, {kCompact}, {kTruncate}}) {
    const std::vector<DiskCall> calls = Record([&] {
      ASSERT_TRUE(other.Perform({kUpdate, 3, step.kind, 100 * step.kind}, &m_model));
      ASSERT_TRUE(m_user.Perform({kInsertAtKey, 10 + step.kind}, &m_model));
      ASSERT_TRUE(m_user.Perform({kUpdate, 10 + step.kind, 1}, &m_model));
      ASSERT_TRUE(m_user.Perform(step, &m_model));
    });
    EXPECT_GT(std::ranges::count(calls, m_table + ".undo", &DiskCall::name), 0);
    const auto end = std::ranges::find(calls, DiskCall::kRename, &DiskCall::kind);
    EXPECT_EQ(end == calls.end(), step.kind == kClose);
    EXPECT_FALSE(FindUnsynced({calls.begin(), end}).contains(m_table + ".undo")) << step.kind;
  }
}

TEST_F(SyncsTest, WithOrderedWritesAnUndoFileIsEmptyOnTheDiskWhenTheLockIsGivenBack) {
  ASSERT_EQ(m_user.Open(), S_OK);
  Datafile* table = nullptr;
  ASSERT_EQ(m_user.GetCatalog().OpenDatafile(TableUser::kTable, OpenMode::kReadWrite, &table),
            S_OK);
  UnsyncedFiles rest;
  table->OrderWrites(&rest);
  const std::vector<DiskCall> calls = Perform({{kUpdate, 3, 1, 20}});
  EXPECT_GT(std::ranges::count(calls, m_table + ".undo", &DiskCall::name), 0);
  EXPECT_FALSE(FindUnsynced(calls).contains(m_table + ".undo"));
  Perform({{kClose}});
}

// Each operation does something that a power cut must not keep while it loses rows of a system
// table.
TEST(DatasetSyncsTest, RowsOfSystemTablesAreOnTheDiskBeforeWhatRestsOnThem) {
  const ScratchFolder folder;
  ExtendedCatalog catalog{Path(folder.Wide())};
  ASSERT_EQ(CreateSampleWorkspace(catalog), S_OK);
  const auto baseNameOf = [&](TextView table) {
    TableEntry entry;
    EXPECT_EQ(catalog.LookUpTable(table, &entry), S_OK);
    return ToUtf8(catalog.TableFilePath(entry.id, /*isDelta=*/false).GetBaseName());
  };
  const std::string list = baseNameOf(u"KVT_SystemCatalog");
  const std::string items = baseNameOf(u"KVT_Items");
  const std::string relationships = baseNameOf(u"KVT_ItemRelationships");
  const std::string roads = baseNameOf(u"Roads");

  struct Case {
    const char* what;
    Action action;
    std::function<bool(const DiskCall&)> rests;
    std::vector<std::string> tables;
  };
  const auto createTable = [](ExtendedCatalog& c) {
    return MakeTable(c, u"\\Net", TableXml("New", {{"N", "A"}}));
  };
  const auto changesPlaces = [&](const DiskCall& call) {
    return call.kind == DiskCall::kWrite && call.name == relationships + ".kvttablx";
  };
  const Case cases[] = {{"a table is listed",
                         createTable,
                         [&](const DiskCall& call) {
                           return call.kind == DiskCall::kWrite && call.name == list + ".kvttablx";
                         },
                         {items, relationships}},
                        {"a feature dataset gets its item",
                         [](ExtendedCatalog& c) {
                           return c.CreateFeatureDatasetFromDefinition(FeatureDatasetXml("More"));
                         },
                         [&](const DiskCall& call) {
                           return call.kind == DiskCall::kWrite && call.name == items + ".kvttablx";
                         },
                         {relationships}},
                        {"the place of a deleted feature dataset goes",
                         [](ExtendedCatalog& c) { return c.DeleteFeatureDataset(u"\\More"); },
                         changesPlaces,
                         {items}},
                        {"the note of a change goes",
                         [](ExtendedCatalog& c) { return c.RenameTable(u"\\Towns", u"Highways"); },
                         [](const DiskCall& call) {
                           return call.kind == DiskCall::kRemove && call.name.ends_with(".pending");
                         },
                         {list, items, relationships}},
                        {"a field is added",
                         [](ExtendedCatalog& c) {
                           return WithTable(c, u"Roads", [&](Datafile* table) {
                             return c.AddFieldFromDefinition(table, FieldXml({"Extra", "B"}));
                           });
                         },
                         [&](const DiskCall& call) {
                           return call.kind == DiskCall::kWrite && call.name == roads + ".kvttable";
                         },
                         {items}},
                        {"the files of a deleted table go",
                         [](ExtendedCatalog& c) { return c.DeleteTable(u"Roads"); },
                         [&](const DiskCall& call) {
                           return call.kind == DiskCall::kRemove &&
                                  call.name == roads + ".kvttablx";
                         },
                         {list}}};

  for (const auto& [what, action, rests, tables] : cases) {
    SCOPED_TRACE(what);
    std::set<std::string> unsynced;
    bool isMet = false;
    for (const DiskCall& call : RecordDiskCalls([&] { EXPECT_EQ(action(catalog), S_OK); })) {
      if (rests(call) && !std::exchange(isMet, true)) {
        for (const std::string& table : tables) {
          EXPECT_FALSE(unsynced.contains(table + ".kvttablx")) << table;
        }
      }
      if (call.kind == DiskCall::kSync) unsynced.erase(call.name);
      const std::string table = call.name.substr(0, call.name.find('.'));
      const bool isSystemTable = table == list || table == items || table == relationships;
      if (call.kind != DiskCall::kWrite || !isSystemTable) continue;
      if (call.name == table + ".kvttable") unsynced.insert(call.name);
      // The counts before the entries are made anew after a power cut.
      constexpr int64_t kFirstEntry = 16;
      if (call.name != table + ".kvttablx" || call.offset < kFirstEntry) continue;
      const bool isCleared = call.bytes.find_first_not_of('\0') == std::string::npos;
      EXPECT_TRUE(isCleared || !unsynced.contains(table + ".kvttable"))
          << "an entry of " << table << " comes before its record";
      unsynced.insert(call.name);
    }
    EXPECT_TRUE(isMet);
  }
}

// Nobody else would look whether a power cut has taken some of them.
TEST(DatasetSyncsTest, TheNoteOfAChangeStaysWhenTheLastWaitForItsRowsHasFailed) {
  const ScratchFolder folder;
  ExtendedCatalog original{Path(folder.Wide())};
  ASSERT_EQ(CreateSampleWorkspace(original), S_OK);
  original.Close();
  TakeFailedSync();
  size_t notes = 0;
  // From the end back to that wait.
  for (int64_t call = INT64_MAX; !TakeFailedSync(); --call) {
    const ScratchFolder copy;
    std::filesystem::copy(folder.Narrow(), copy.Narrow());
    ExtendedCatalog catalog{Path(copy.Wide())};
    ASSERT_EQ(catalog.Open(), S_OK);
    InjectFault(Fault::kOneError, call);
    EXPECT_EQ(catalog.RenameFeatureDataset(u"\\Net", u"Web"), S_OK);
    call = std::min(call, CountedCalls() + 1);
    InjectFault(Fault::kNone);
    notes = FilesLike(Path(copy.Wide()), u"*.pending").size();
  }
  EXPECT_EQ(notes, 1);
}

}  // namespace
}  // namespace tabrinx
