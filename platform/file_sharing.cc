// Every opener holds shared locks on up to four marker bytes, far beyond the end of any file:
//
//   2^62 + 0   reads              2^62 + 2   denies reading
//   2^62 + 1   writes             2^62 + 3   denies writing
//
// Opening, deleting, moving and replacing pass a gate, a short exclusive lock on the file, and do
// this within it: see that the name still leads to the file, test the markers of others, set one's
// own, and only then empty, delete or move. In any other order a file can be emptied or deleted
// under somebody who has just opened it (tests/system/files/file_sharing_torture.cc).

#include "platform/file_sharing.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <stdio.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cerrno>
#include <climits>
#include <functional>
#include <mutex>
#include <thread>

#include "platform/unicode.h"

namespace tabrinx {
namespace {

// Bit i of a marker mask stands for byte kFirstSharingByte + i.
constexpr int kMarkerCount = 4;
constexpr unsigned kAllMarkers = 0b1111;
constexpr unsigned kBothUses = 0b11;
constexpr int kDenialShift = 2;
constexpr int64_t kNetworkGateByte = kFirstSharingByte + kMarkerCount;

// The name changed hands between opening and passing the gate.
constexpr int kStartAgain = -1;

using namespace std::chrono_literals;

std::atomic<std::chrono::nanoseconds> g_patience{kDefaultSharingPatience};
constexpr std::chrono::nanoseconds kShortPatience = 200ms;

constexpr mode_t kAnyWriteBit = S_IWUSR | S_IWGRP | S_IWOTH;
constexpr mode_t kPermissionBits = 0777;
constexpr mode_t kPrivate = 0600;

constexpr char16_t kByteEscape = 0xDC00;
bool StandsForByte(char16_t c) { return c >= kByteEscape + 0x80 && c <= kByteEscape + 0xFF; }

int ErrorOf(int result) { return result == 0 ? 0 : errno; }

int ControlByteLock(int descriptor, int command, struct flock* range) {
  while (fcntl(descriptor, command, range) != 0) {
    if (errno == EAGAIN || errno == EACCES) return EBUSY;
    if (errno == EINVAL || errno == ENOSYS || errno == EOPNOTSUPP) return ENOLCK;
    if (errno != EINTR) return errno;
  }
  return 0;
}

struct flock LockRange(short type, int64_t offset, int64_t length) {
  return {.l_type = type, .l_whence = SEEK_SET, .l_start = offset, .l_len = length, .l_pid = 0};
}

// Calls `action(offset, length)` for each run of markers in the mask until one fails.
template <class Action>
int ForEachRun(unsigned markers, Action action) {
  while (markers != 0) {
    const int first = std::countr_zero(markers);
    const int count = std::countr_one(markers >> first);
    if (const int error = action(kFirstSharingByte + first, count)) return error;
    markers &= ~0u << (first + count);
  }
  return 0;
}

int TestMarkers(int descriptor, unsigned markers) {
  return ForEachRun(
      markers, [&](int64_t offset, int count) { return TestByteLock(descriptor, offset, count); });
}

int SetMarkers(int descriptor, unsigned markers, ByteLock lock) {
  return ForEachRun(markers, [&](int64_t offset, int count) {
    return SetByteLock(descriptor, offset, count, lock);
  });
}

// There flock() is carried out as a lock on all bytes, and would collide with the markers.
bool IsOnNetwork(int descriptor) {
  struct statfs system;
  if (fstatfs(descriptor, &system) != 0) return false;
  const auto type = static_cast<uint32_t>(system.f_type);
  return type == NFS_SUPER_MAGIC || type == CIFS_SUPER_MAGIC || type == SMB2_SUPER_MAGIC ||
         type == SMB_SUPER_MAGIC;
}

// The folders where somebody has just waited in vain. Never allocates, since closing a file waits
// too; so it knows only the last few. Any thread may use it.
class VainWaits {
 public:
  bool Has(size_t folder) {
    const std::lock_guard lock(m_mutex);
    const auto now = std::chrono::steady_clock::now();
    return std::ranges::any_of(
        m_waits, [&](const Wait& wait) { return wait.folder == folder && now < wait.forgetAt; });
  }
  void Add(size_t folder) {
    const std::lock_guard lock(m_mutex);
    m_waits[m_next++ % m_waits.size()] = {folder, std::chrono::steady_clock::now() + 1min};
  }
  void Clear() {
    const std::lock_guard lock(m_mutex);
    m_waits = {};
  }

 private:
  struct Wait {
    size_t folder = 0;
    std::chrono::steady_clock::time_point forgetAt = {};
  };

  std::mutex m_mutex;
  std::array<Wait, 16> m_waits;
  size_t m_next = 0;
};

VainWaits g_vainWaits;

// A number for the folder that holds an open file. Where /proc is missing, all have the same.
size_t FolderOf(int descriptor) {
  char link[32];
  char path[PATH_MAX];
  snprintf(link, sizeof link, "/proc/self/fd/%d", descriptor);
  const ssize_t length = readlink(link, path, sizeof path);
  const std::string_view name(path, std::max<ssize_t>(length, 0));
  return std::hash<std::string_view>()(name.substr(0, name.rfind('/') + 1));
}

// Repeats `attempt`, which concerns an open file, while it answers EBUSY, until the patience ends.
template <class Attempt>
int WaitWhileBusy(int descriptor, Attempt attempt) {
  int error = attempt();
  if (error != EBUSY) return error;
  const auto start = std::chrono::steady_clock::now();
  const auto waitFor = [&](std::chrono::nanoseconds patience) {
    constexpr std::chrono::nanoseconds kLongestPause = 2ms;
    std::chrono::nanoseconds pause = 20us;
    while (error == EBUSY && std::chrono::steady_clock::now() < start + patience) {
      std::this_thread::sleep_for(pause);
      pause = std::min(2 * pause, kLongestPause);
      error = attempt();
    }
  };
  const std::chrono::nanoseconds patience = g_patience;
  waitFor(std::min(patience, kShortPatience));
  if (error != EBUSY || patience <= kShortPatience) return error;
  // Who can hold one file of a folder for ever can hold them all.
  const size_t folder = FolderOf(descriptor);
  if (g_vainWaits.Has(folder)) return error;
  waitFor(patience);
  if (error == EBUSY) g_vainWaits.Add(folder);
  return error;
}

int TryFlock(int descriptor) {
  if (TEMP_FAILURE_RETRY(flock(descriptor, LOCK_EX | LOCK_NB)) == 0) return 0;
  return errno == EWOULDBLOCK ? EBUSY : ENOLCK;
}

// Tells a missing file from a missing folder.
int NotFoundError(const std::string& name) {
  const size_t separator = name.rfind('/');
  if (separator == std::string::npos || separator == 0) return ENOENT;
  return access(name.substr(0, separator).c_str(), F_OK) == 0 ? ENOENT : ENOTDIR;
}

// Opens a regular file. O_NONBLOCK keeps a pipe under that name from blocking the caller;
// O_CLOEXEC keeps a child program from holding the locks of a dead parent.
int OpenRegularFile(const std::string& name, int flags, mode_t creationMode,
                    SharedFileHandle* handle, mode_t* mode) {
  const int descriptor = TEMP_FAILURE_RETRY(
      open(name.c_str(), flags | O_CLOEXEC | O_NONBLOCK | O_NOCTTY, creationMode));
  if (descriptor < 0) return errno == ENOENT ? NotFoundError(name) : errno;
  struct statx status;
  const int error =
      ErrorOf(statx(descriptor, "", AT_EMPTY_PATH, STATX_TYPE | STATX_MODE | STATX_INO, &status));
  if (error != 0 || !S_ISREG(status.stx_mode)) {
    close(descriptor);
    return error != 0 ? error : EACCES;
  }
  *handle = {descriptor, makedev(status.stx_dev_major, status.stx_dev_minor), status.stx_ino,
             IsOnNetwork(descriptor)};
  *mode = status.stx_mode;
  return 0;
}

// OpenRegularFile, which also tells whether the file is new: only then it gets the rights of
// `model`.
int OpenCompanion(const std::string& name, int flags, int model, SharedFileHandle* handle,
                  mode_t* mode) {
  const bool mayExist = (flags & O_EXCL) == 0;
  if (mayExist) {
    const int error = OpenRegularFile(name, flags & ~O_CREAT, 0, handle, mode);
    if (error != ENOENT || (flags & O_CREAT) == 0) return error;
  }
  const int error = OpenRegularFile(name, flags | O_EXCL, kPrivate, handle, mode);
  if (error == EEXIST && mayExist) return kStartAgain;
  if (error == 0) CopyFileRights(model, handle->descriptor);
  return error;
}

int CreationFlags(FileDisposition disposition) {
  switch (disposition) {
    case FileDisposition::kOpenExisting:
      return O_NOFOLLOW;
    case FileDisposition::kOpenFollowing:
      return 0;
    case FileDisposition::kOpenAlways:
    case FileDisposition::kCreateAlways:
      return O_CREAT | O_NOFOLLOW;
    case FileDisposition::kCreateNew:
    case FileDisposition::kCreatePrivate:
      break;
  }
  return O_CREAT | O_EXCL | O_NOFOLLOW;
}

int JoinOpeners(const std::string& name, const SharedFileHandle& handle, FileAccess access,
                FileShare share, bool empty) {
  const FileGate gate(handle);
  if (gate.Error() != 0) return gate.Error();
  int64_t size = 0;
  if (!IsNameOfFile(name, handle, &size)) return kStartAgain;

  const unsigned uses = static_cast<unsigned>(access);
  const unsigned denies = ~static_cast<unsigned>(share) & kBothUses;
  const unsigned conflicts = empty ? kAllMarkers : (uses << kDenialShift) | denies;
  if (const int error = TestMarkers(handle.descriptor, conflicts)) return error;
  const unsigned markers = uses | (denies << kDenialShift);
  if (const int error = SetMarkers(handle.descriptor, markers, ByteLock::kShared)) return error;
  return empty && size != 0 ? ErrorOf(TEMP_FAILURE_RETRY(ftruncate(handle.descriptor, 0))) : 0;
}

// Runs `change(handle, mode)` within the gate of the regular file that `name` leads to.
template <class Change>
int ChangeName(const std::string& name, Change change) {
  int error = 0;
  do {
    SharedFileHandle handle;
    mode_t mode = 0;
    error = OpenRegularFile(name, O_RDONLY | O_NOFOLLOW, 0, &handle, &mode);
    if (error != 0) return error;
    if (SharedFileHandle writable;
        handle.onNetwork && OpenRegularFile(name, O_RDWR | O_NOFOLLOW, 0, &writable, &mode) == 0) {
      close(handle.descriptor);
      handle = writable;
    }
    {
      const FileGate gate(handle);
      error = gate.Error();
      if (error == 0) {
        error = IsNameOfFile(name, handle, nullptr) ? change(handle, mode) : kStartAgain;
      }
    }
    close(handle.descriptor);
  } while (error == kStartAgain);
  return error;
}

// Links, folders and the like are never opened through this layer, so nobody holds them.
bool IsOtherThanRegularFile(const std::string& name) {
  struct stat status;
  return lstat(name.c_str(), &status) == 0 && !S_ISREG(status.st_mode);
}

int RenameToFreeName(const std::string& from, const std::string& to) {
  const int error =
      ErrorOf(renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE));
  if (error == ENOENT) return NotFoundError(to);
  if (error != EINVAL) return error;
  // The file system does not know the flag.
  if (link(from.c_str(), to.c_str()) != 0) return errno;
  return ErrorOf(unlink(from.c_str()));
}

}  // namespace

// A flock, as that can be exclusive on a descriptor that only reads; on a network file system such
// a descriptor has to pass without.
FileGate::FileGate(const SharedFileHandle& handle)
    : m_handle(handle),
      m_error(WaitWhileBusy(handle.descriptor, [this] { return TryToEnter(); })) {}

FileGate::~FileGate() {
  if (m_handle.onNetwork) {
    SetByteLock(m_handle.descriptor, kNetworkGateByte, 1, ByteLock::kNone);
  } else {
    flock(m_handle.descriptor, LOCK_UN);
  }
}

int FileGate::TryToEnter() const {
  if (m_handle.onNetwork) {
    const int error = SetByteLock(m_handle.descriptor, kNetworkGateByte, 1, ByteLock::kExclusive);
    return error == EBADF ? 0 : error;
  }
  return TryFlock(m_handle.descriptor);
}

std::string NativeFileName(std::u16string_view name) {
  if (name.find(u'\0') != std::u16string_view::npos) return {};
  std::string native;
  size_t start = 0;
  for (size_t i = 0; i < name.size(); ++i) {
    if (!StandsForByte(name[i]) || (i > 0 && IsHighSurrogate(name[i - 1]))) continue;
    native += ToUtf8(name.substr(start, i - start)) + static_cast<char>(name[i] - kByteEscape);
    start = i + 1;
  }
  return start == 0 ? ToUtf8(name) : native + ToUtf8(name.substr(start));
}

std::u16string FromNativeFileName(std::string_view name) {
  std::u16string text = FromUtf8(name);
  if (text.find(u'\uFFFD') == std::u16string::npos || ToUtf8(text) == name) return text;
  text.clear();
  for (const unsigned char byte : name)
    text += static_cast<char16_t>(byte < 0x80 ? byte : kByteEscape + byte);
  return text;
}

void SetSharingPatience(std::chrono::nanoseconds patience) {
  g_patience = patience;
  g_vainWaits.Clear();
}

int TakeFlock(int descriptor) {
  return WaitWhileBusy(descriptor, [descriptor] { return TryFlock(descriptor); });
}

int OpenSharedFile(const std::string& name, FileAccess access, FileShare share,
                   FileDisposition disposition, SharedFileHandle* handle,
                   std::optional<int> model) {
  const bool empty = disposition == FileDisposition::kCreateAlways;
  const bool writes = access != FileAccess::kRead || empty;
  // Never O_WRONLY: such a descriptor can take no shared lock.
  const int flags = (writes ? O_RDWR : O_RDONLY) | CreationFlags(disposition);
  const mode_t creationMode = disposition == FileDisposition::kCreatePrivate ? kPrivate : 0666;
  int error = 0;
  do {
    SharedFileHandle opened;
    mode_t mode = 0;
    error = model ? OpenCompanion(name, flags, *model, &opened, &mode)
                  : OpenRegularFile(name, flags, creationMode, &opened, &mode);
    if (error == kStartAgain) continue;
    if (error != 0) return error;
    error = writes && (mode & kAnyWriteBit) == 0 ? EACCES
                                                 : JoinOpeners(name, opened, access, share, empty);
    // A file system without locks counts as read-only.
    if (error == ENOLCK) error = writes ? EROFS : 0;
    if (error == 0) {
      *handle = opened;
    } else {
      CloseSharedFile(opened);
    }
  } while (error == kStartAgain);
  return error;
}

void CloseSharedFile(const SharedFileHandle& handle) {
  // Closing alone would leave the locks with a child that another thread has just forked.
  SetByteLock(handle.descriptor, 0, 0, ByteLock::kNone);
  close(handle.descriptor);
}

void CloseAndDeleteSharedFile(const SharedFileHandle& handle, const std::string& name) {
  // Unlocking first lets the later of two who close at once see the file free.
  SetByteLock(handle.descriptor, 0, 0, ByteLock::kNone);
  DeleteOpenSharedFile(handle, name);
  close(handle.descriptor);
}

bool IsNameOfFile(const std::string& name, const SharedFileHandle& handle, int64_t* size) {
  // Asking for the times as well would make the kernel update them at every write that follows.
  struct statx status;
  if (statx(AT_FDCWD, name.c_str(), 0, STATX_INO | STATX_SIZE, &status) != 0) return false;
  if (status.stx_ino != handle.inode) return false;
  if (makedev(status.stx_dev_major, status.stx_dev_minor) != handle.device) return false;
  if (size != nullptr) *size = static_cast<int64_t>(status.stx_size);
  return true;
}

bool HasOtherOpeners(const SharedFileHandle& handle) {
  return TestMarkers(handle.descriptor, kAllMarkers) != 0;
}

int DeleteSharedFile(const std::string& name) {
  if (IsOtherThanRegularFile(name)) return ErrorOf(unlink(name.c_str()));
  return ChangeName(name, [&](const SharedFileHandle& handle, mode_t mode) {
    if ((mode & kAnyWriteBit) == 0) return EACCES;
    const int error = TestMarkers(handle.descriptor, kAllMarkers);
    return error != 0 ? error : ErrorOf(unlink(name.c_str()));
  });
}

int DeleteOpenSharedFile(const SharedFileHandle& handle, const std::string& name) {
  const FileGate gate(handle);
  if (gate.Error() != 0) return gate.Error();
  if (!IsNameOfFile(name, handle, nullptr)) return ENOENT;
  return HasOtherOpeners(handle) ? EBUSY : ErrorOf(unlink(name.c_str()));
}

int RemoveSharedFile(const std::string& name) {
  if (IsOtherThanRegularFile(name)) return ErrorOf(unlink(name.c_str()));
  return ChangeName(name, [&](const SharedFileHandle&, mode_t mode) {
    return (mode & kAnyWriteBit) == 0 ? EACCES : ErrorOf(unlink(name.c_str()));
  });
}

int MoveSharedFile(const std::string& from, const std::string& to) {
  if (IsOtherThanRegularFile(from)) return RenameToFreeName(from, to);
  return ChangeName(from, [&](const SharedFileHandle& handle, mode_t) {
    const int error = TestMarkers(handle.descriptor, kAllMarkers);
    return error != 0 ? error : RenameToFreeName(from, to);
  });
}

int ReplaceSharedFile(const std::string& from, const std::string& to) {
  const auto renameOver = [&] { return ErrorOf(rename(from.c_str(), to.c_str())); };
  if (IsOtherThanRegularFile(to)) return renameOver();
  for (;;) {
    int error = ChangeName(to, [&](const SharedFileHandle&, mode_t mode) {
      if ((mode & kAnyWriteBit) == 0) return EACCES;
      return renameOver();
    });
    if (error != ENOENT) return error;
    // A file that appears under the name just now must be replaced within its gate too.
    error = RenameToFreeName(from, to);
    if (error != EEXIST || access(from.c_str(), F_OK) != 0) return error;
  }
}

void CopyFileRights(int model, int file) {
  struct stat rights;
  if (fstat(model, &rights) != 0 || !S_ISREG(rights.st_mode)) return;
  // Only root can give a file away, but any member of the group can give it to the group.
  constexpr auto kSameOwner = static_cast<uid_t>(-1);
  for (const uid_t owner : {rights.st_uid, kSameOwner}) {
    if (fchown(file, owner, rights.st_gid) == 0) break;
  }
  fchmod(file, rights.st_mode & kPermissionBits);
}

int SetByteLock(int descriptor, int64_t offset, int64_t length, ByteLock lock) {
  const short type = lock == ByteLock::kExclusive ? F_WRLCK
                     : lock == ByteLock::kShared  ? F_RDLCK
                                                  : F_UNLCK;
  struct flock range = LockRange(type, offset, length);
  return ControlByteLock(descriptor, F_OFD_SETLK, &range);
}

int TestByteLock(int descriptor, int64_t offset, int64_t length) {
  struct flock range = LockRange(F_WRLCK, offset, length);
  if (const int error = ControlByteLock(descriptor, F_OFD_GETLK, &range)) return error;
  return range.l_type == F_UNLCK ? 0 : EBUSY;
}

}  // namespace tabrinx
