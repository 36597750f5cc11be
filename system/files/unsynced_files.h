#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>

namespace tabrinx {

// The names of files, and of folders, whose contents have yet to reach the disk.
class UnsyncedFiles {
 public:
  // Waits until all are on the disk, each once, and then forgets them. What has been deleted
  // meanwhile needs no wait. False after a failure, which leaves its error in File::MapLastError().
  bool Sync();

 private:
  friend class SyncDeferral;

  // Compared by their text, so one file under two names costs two waits.
  using Names = std::set<std::u16string, std::less<>>;

  Names m_files;
  Names m_folders;
};

// While one lives, File::Flush and File::SyncFolder on its thread do not wait for the disk. They
// enter the name into `files` instead. This is for files that count for nothing until that list has
// been synced: a new table has a dozen reasons to wait for the same five files. Scopes nest, and
// the innermost counts.
class SyncDeferral {
 public:
  // Null changes nothing.
  explicit SyncDeferral(UnsyncedFiles* files);
  SyncDeferral(const SyncDeferral&) = delete;
  SyncDeferral& operator=(const SyncDeferral&) = delete;
  ~SyncDeferral();

  // What File asks. Whether the wait has been put off:
  static bool TakesFile(std::u16string_view name);
  static bool TakesFolder(std::u16string_view name);
  // Due before a file gets another name. False, without memory, when it must keep the one it has.
  static bool Follows(std::u16string_view from, std::u16string_view to);

 private:
  UnsyncedFiles* const m_outer;
};

}  // namespace tabrinx
