#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "system/files/paths.h"

namespace tabrinx {

// Walks the entries of one folder that match a pattern, in the order of their names:
//
//   for (DirectoryCursor cursor(folder, u"*.lock"); cursor.Next();) Use(cursor.GetFullPath());
//
// In a pattern '*' stands for any text and '?' for one character, case does not count, and "*.*"
// matches every entry, "." and ".." among them. The folder is listed once, on opening, so entries
// may be deleted during the walk. One thread at a time.
class DirectoryCursor {
 public:
  DirectoryCursor() = default;
  explicit DirectoryCursor(std::u16string_view directory, std::u16string_view pattern = u"*.*");

  // A folder that cannot be listed has no entries.
  void Open(std::u16string_view directory, std::u16string_view pattern = u"*.*");
  // Tells that apart from a folder in which nothing matches. Just after a failure, errno says why.
  bool IsListed() const { return m_isListed; }
  bool Next();
  bool Close();

  // Of the current entry; empty or false when there is none.
  const std::u16string& GetFileName() const { return Current().name; }
  std::u16string GetFullPath() const;
  // False for a symbolic link, wherever it leads.
  bool IsDirectory() const { return Current().isDirectory; }
  bool IsHidden() const;
  bool IsSystem() const { return Current().isSystem; }
  bool IsDots() const;

 private:
  struct Entry {
    std::u16string name;
    bool isDirectory = false;
    bool isSystem = false;
  };

  const Entry& Current() const;

  std::u16string m_directory;
  std::vector<Entry> m_entries;
  size_t m_handedOut = 0;
  bool m_isListed = false;
};

// For a quick look at a large folder: its names as the system has them, in no order. False when
// not all of them could be listed.
bool VisitNativeFileNames(std::u16string_view directory,
                          const std::function<void(std::string_view)>& visit);

// `path` when it exists; else an entry of its folder whose name differs only in case, as in folders
// that were copied from a system that ignores case; else `path`.
Path FindFileIgnoringCase(const Path& path);
// The same, but nothing when the folder cannot be listed just now. For those who would take the
// file for missing then, and make another beside it. Where this user may never list it, `path` will
// do.
std::optional<Path> SearchFileIgnoringCase(const Path& path);

}  // namespace tabrinx
