// The rights of the files that a table gets, while others who may write in its folder act between
// two system calls.

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <vector>

#include "tests/durability/system_faults.h"
#include "tests/durability/table_user.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

namespace fs = std::filesystem;

// The original's files get these rights before each copy is made. A new file may have fewer bits
// but no others: 0600 passes, while 0644 fails because 0004 is left over.
constexpr fs::perms kTableRights{0640};
constexpr mode_t kPrivate = 0600;

// Lock files are left out, so they are neither given the table's rights nor attacked. The name
// "secret" does not match either.
std::set<fs::path> ListTableFiles(const fs::path& folder) {
  std::set<fs::path> files;
  for (const auto& entry : fs::directory_iterator(folder)) {
    const fs::path& path = entry.path();
    const bool isLabel = path.extension() == ".lock";
    if (path.filename().string().starts_with("a0") && !isLabel) files.insert(path);
  }
  return files;
}

// Puts a file of somebody else's, which only he may read, in the place of `path`.
int PutPrivateFile(const fs::path& path) {
  const fs::path secret = path.parent_path() / "secret";
  std::ofstream(secret) << "my diary";
  fs::permissions(secret, fs::perms(kPrivate));
  // Opened before the rename, so the descriptor stays with this file even if the table later
  // renames or deletes `path`. The caller must close it.
  const int descriptor = open(secret.c_str(), O_RDONLY);
  fs::rename(secret, path);
  return descriptor;
}

TEST(RightsTest, TheNewFilesOfATableOpenNothingToOthers) {
  const ScratchFolder folder;
  const fs::path original = folder.Narrow("original");
  const fs::path copy = folder.Narrow("copy");
  {
    Model model;
    TableUser user(Path(original.u16string()));
    ASSERT_EQ(user.Create(u"BLOB_OUTOFLINE", 16), S_OK);
    for (const int32_t key : {1, 2, 5000}) {
      ASSERT_TRUE(user.Perform({Step::kInsertAtKey, key, 0, 10}, &model));
    }
    ASSERT_TRUE(user.Perform({Step::kDelete, 2}, &model));
  }
  // The scope above has ended, so the table's user is gone before its files change rights and are
  // copied.
  for (const fs::path& file : ListTableFiles(original)) fs::permissions(file, kTableRights);

  const std::pair<Step, std::vector<std::string>> cases[] = {
      {{Step::kUpdate, 1, 1, 500}, {".undo", ".unsynced"}},
      {{Step::kInsertAtKey, 2000}, {".kvttablx.new", ".unsynced"}},
      {{Step::kAddField, 1}, {".Y.subfile", ".Y.subfilx", ".unsynced"}},
      {{Step::kCreateIndex}, {".ByKey.atx", ".ByKey.atx.new", ".kvtindexes.new", ".unsynced"}},
      {{Step::kCompact},
       {".B.new.subfile", ".B.new.subfilx", ".new.kvttable", ".new.kvttablx", ".unsynced"}},
  };
  for (const auto& [step, endings] : cases) {
    std::set<std::string> attacked;
    bool isOver = false;
    // Each round moves the intruder one call further on, over a fresh copy. The loop ends with the
    // first round in which he never got his turn: if a step offers three places, round 4 leaves
    // `isOver` true.
    for (int64_t call = 1; !isOver; ++call) {
      fs::remove_all(copy);
      fs::copy(original, copy);
      // Listed before the table is opened, so a file that opening makes counts as new too.
      const std::set<fs::path> oldFiles = ListTableFiles(copy);
      TableUser user(Path(copy.u16string()));
      ASSERT_EQ(user.Open(), S_OK);
      std::vector<int> secrets;
      isOver = true;
      InjectFault(Fault::kIntruder, call, [&] {
        isOver = false;
        for (const fs::path& file : ListTableFiles(copy)) {
          if (oldFiles.contains(file)) continue;
          // This must come before the swap, after which the name leads to the private file.
          EXPECT_EQ(fs::status(file).permissions() & ~kTableRights, fs::perms::none) << file;
          secrets.push_back(PutPrivateFile(file));
          const std::string name = file.filename();
          // Keeps the name from its first dot on, so a file of column B yields ".B.new.subfile"
          // whatever its prefix.
          attacked.insert(name.substr(name.find('.')));
        }
      });
      // The result is ignored, since a step may well fail once its file was swapped. Only the
      // rights of the private files count here.
      user.Run(step, {});
      InjectFault(Fault::kNone);
      for (const int secret : secrets) {
        struct stat status;
        ASSERT_EQ(fstat(secret, &status), 0);
        // A change of rights made by name would have hit the private file and shows here. The mask
        // drops the file type: 0100600 becomes 0600.
        EXPECT_EQ(status.st_mode & 0777, kPrivate) << step.kind << ", call " << call;
        close(secret);
      }
    }
    // Without this the test could pass although the intruder never met the files in question.
    // Further endings are allowed.
    EXPECT_THAT(attacked, testing::IsSupersetOf(endings)) << step.kind;
  }
}

// Nor can he wait for its names to be on the disk.
TEST(RightsTest, WhoMayNotListTheFolderMakesIndexesAndClosesTheTable) {
  const ScratchFolder scratch;
  const fs::path folder = scratch.Narrow("vault");
  ASSERT_EQ(TableUser(Path(folder.u16string())).Create(u"", 16), S_OK);
  // With 0300 files can be made, opened and removed by name, but the folder itself cannot be
  // opened for reading, as syncing it would need.
  fs::permissions(folder, fs::perms::owner_write | fs::perms::owner_exec);
  // Capabilities are given up in the child only, so the parent keeps its own. Each failure has its
  // own exit code.
  ChildProcess writer([&] {
    // Even if this is root, who may list anything.
    __user_cap_header_struct version = {_LINUX_CAPABILITY_VERSION_3, 0};
    const __user_cap_data_struct none[_LINUX_CAPABILITY_U32S_3] = {};
    // The access check proves that the folder really is unreadable; otherwise success would show
    // nothing.
    if (syscall(SYS_capset, &version, none) != 0 || access(folder.c_str(), R_OK) == 0) return 2;
    TableUser user(Path(folder.u16string()));
    if (FAILED(user.Run({Step::kCreateIndex}, {}))) return 3;
    Catalog& catalog = user.GetCatalog();
    TableEntry entry;
    catalog.LookUpTable(TableUser::kTable, &entry);
    const Path rowFile = catalog.TableFilePath(entry.id, /*isDelta=*/false);
    if (FAILED(user.Run({Step::kClose}, {}))) return 4;

    // Under the write lock a query builds a lost index.
    if (!File::Remove(Path(rowFile.GetDirectory(), rowFile.GetBaseName(), u"ByKey.atx"))) return 5;
    Datafile* table = nullptr;
    if (FAILED(user.Open())) return 6;
    catalog.OpenDatafile(TableUser::kTable, OpenMode::kReadWrite, &table);
    TableLockHolder lock(&catalog, TableUser::kTable, LockKind::kWrite);
    Variant highest;
    if (FAILED(lock.Acquire()) || FAILED(table->GetMaximumValue(u"K", &highest))) return 7;
    return 0;
  });
  // A failed expectation lets the test go on, so the rights are restored either way and the folder
  // can be listed for removal.
  EXPECT_EQ(writer.Wait(), 0);
  fs::permissions(folder, fs::perms::owner_all);
}

}  // namespace
}  // namespace tabrinx
