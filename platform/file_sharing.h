#pragma once

// Sharing rules for files, which Linux lacks: openers exclude each other as they ask, and an open
// file is neither deleted, moved nor emptied under its holder. They hold between threads and
// between processes, and a holder's death frees the file. Engine code uses them through File.
//
// Functions that return int give 0 or an errno value. Two of these are our own reading: EBUSY is a
// conflict with another holder, and ENOTDIR also stands for a missing folder.

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tabrinx {

enum class FileAccess { kRead = 1, kWrite = 2, kReadWrite = 3 };

// What others may do while the file is open.
enum class FileShare { kNone = 0, kRead = 1, kWrite = 2, kReadWrite = 3 };

// A symbolic link at the name is refused with ELOOP: whoever has made the folder may have put it
// there to lead out of it. Links on the way to the folder are followed.
enum class FileDisposition {
  kOpenExisting,
  kOpenFollowing,  // as kOpenExisting, also through a link: for files that the user names
  kOpenAlways,     // creates a missing file
  kCreateAlways,   // empties an existing file, unless somebody has it open
  kCreateNew,      // refuses an existing file
  kCreatePrivate,  // as kCreateNew, for the owner's eyes only
};

struct SharedFileHandle {
  int descriptor = -1;
  uint64_t device = 0;
  uint64_t inode = 0;
  bool onNetwork = false;
};

// The name as the system wants it. One that holds a NUL becomes the empty name, which no file has.
std::string NativeFileName(std::u16string_view name);
// The way back, without loss: in a name that is no UTF-8, each byte beyond ASCII becomes the lone
// surrogate U+DC00 + byte.
std::u16string FromNativeFileName(std::string_view name);

// Opening, deleting and moving wait for one another. Whoever can read a file could keep them
// waiting for ever, so after this time they answer EBUSY. Many files could be held at once: where a
// wait has been in vain, the next ones in that folder take 0.2 seconds at most, for a minute. The
// setter is for tests, holds for the whole process and forgets such waits.
inline constexpr std::chrono::seconds kDefaultSharingPatience{10};
void SetSharingPatience(std::chrono::nanoseconds patience);
// Takes an exclusive flock on an open file or folder, and waits no longer than those. ENOLCK says
// that the file system has none.
int TakeFlock(int descriptor);

// With `model`, the descriptor of another file, a file that is created gets the rights of that one
// (CopyFileRights), and before that nobody but its owner can read it. A file that exists keeps its
// own: it may be somebody's private one, moved here to have it opened to others.
int OpenSharedFile(const std::string& name, FileAccess access, FileShare share,
                   FileDisposition disposition, SharedFileHandle* handle,
                   std::optional<int> model = {});
void CloseSharedFile(const SharedFileHandle& handle);
// Deletes the file as well, if `name` is still its name and nobody else has it open.
void CloseAndDeleteSharedFile(const SharedFileHandle& handle, const std::string& name);

// Whether `name` leads to the file of `handle`; then `size`, if given, gets the file's size.
bool IsNameOfFile(const std::string& name, const SharedFileHandle& handle, int64_t* size);
bool HasOtherOpeners(const SharedFileHandle& handle);

// Held for a few system calls at a time, by one opener of a file. Openers, deleters and those who
// move or replace the file wait for it, so do none of that meanwhile.
class FileGate {
 public:
  explicit FileGate(const SharedFileHandle& handle);
  FileGate(const FileGate&) = delete;
  FileGate& operator=(const FileGate&) = delete;
  ~FileGate();

  // EBUSY when somebody has held it for longer than anybody should.
  int Error() const { return m_error; }

 private:
  int TryToEnter() const;

  const SharedFileHandle& m_handle;
  int m_error;
};

int DeleteSharedFile(const std::string& name);
// Deletes the file of `handle`, whose own opening is not in the way. Its byte locks stay.
int DeleteOpenSharedFile(const SharedFileHandle& handle, const std::string& name);
// Deletes the file whoever has it open.
int RemoveSharedFile(const std::string& name);
int MoveSharedFile(const std::string& from, const std::string& to);
int ReplaceSharedFile(const std::string& from, const std::string& to);
// Gives `file` the owner, group and permissions of `model`, as far as this process may. Both are
// descriptors, since others may have put another file under a name. `file` must be one that the
// caller has just created.
void CopyFileRights(int model, int file);

// Locks on bytes of a file, which need not exist. They belong to one opening of the file and end
// with it. An exclusive lock needs a descriptor that may write.
enum class ByteLock { kNone, kShared, kExclusive };

// Offsets from here on are taken by the sharing rules.
inline constexpr int64_t kFirstSharingByte = int64_t{1} << 62;

// Replaces what this opening holds on the range, without waiting. ENOLCK says that the file system
// has no such locks.
int SetByteLock(int descriptor, int64_t offset, int64_t length, ByteLock lock);
// EBUSY when another opening holds any lock in the range.
int TestByteLock(int descriptor, int64_t offset, int64_t length);

}  // namespace tabrinx
