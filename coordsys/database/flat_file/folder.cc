#include "coordsys/database/flat_file/folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "coordsys/runtime/text_files.h"
#include "coordsys/runtime/text_util.h"
#include "platform/file_sharing.h"

namespace tabrinx {
namespace {

constexpr size_t kLocationLimit = 752;

// A file that is a link is replaced where the link leads.
std::string FollowLinks(const char* path) {
  char target[PATH_MAX];
  return realpath(path, target) != nullptr ? target : path;
}

// A descriptor of the folder that holds a file, or -1.
int OpenFolderOf(const char* path) {
  std::string folder = FollowLinks(path);
  folder.erase(folder.rfind('/') + 1);
  return open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
}

// The descriptor of a new file beside `target`, with the same rights, or -1. Killed saves may have
// left some behind.
int CreateBeside(const std::string& target, std::string* name) {
  const int model = open(target.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC);
  const mode_t mode = model < 0 ? DEFFILEMODE : S_IRUSR | S_IWUSR;
  int file = -1;
  for (int number = 0; file < 0; ++number) {
    *name = target + ".new" + std::to_string(number);
    file = open(name->c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    if (file < 0 && errno != EEXIST) break;
  }
  if (file >= 0) CopyFileRights(model, file);
  if (model >= 0) close(model);
  return file;
}

int WriteAndSync(int file, std::string_view contents) {
  while (!contents.empty()) {
    const ssize_t count = TEMP_FAILURE_RETRY(write(file, contents.data(), contents.size()));
    if (count <= 0) return count < 0 ? errno : ENOSPC;
    contents.remove_prefix(count);
  }
  return fsync(file) == 0 ? 0 : errno;
}

}  // namespace

bool CheckFolder(const kx_db& db, bool create, kx_err* err) {
  const auto refuse = [&](int error) {
    kx_err_set(err, KX_SEVERITY_ERROR, KX_CATEGORY_ENTRY, error, db.location);
    return false;
  };
  const size_t length = std::strlen(db.location);
  if (length == 0) return refuse(KX_ERR_ENTRY_EMPTY_DIRECTORY_NAME);
  if (length >= kLocationLimit) return refuse(KX_ERR_ENTRY_DIRECTORY_NAME_TOO_LONG);
  if (create) kx_path_make_dir(db.location, /*recursive=*/false);
  return kx_path_is_dir(db.location) || refuse(KX_ERR_ENTRY_NOT_A_DIRECTORY);
}

FolderListing::FolderListing(const char* folder) : m_folder(folder) {
  kx_dir_search search;
  if (kx_dir_open(&search, folder, nullptr) != 0) {
    kx_note_shortage(errno);
    return;
  }
  const std::unique_ptr<kx_dir_search, void (*)(kx_dir_search*)> closer(&search, kx_dir_close);
  char name[NAME_MAX + 1];
  while (kx_dir_next_name(&search, name) == 0) m_names.emplace_back(name);
  std::ranges::sort(m_names);
}

HeapString FolderListing::PathOf(std::string_view name) const {
  HeapString path = m_folder;
  if (!path.ends_with('/')) path += '/';
  return path.append(name);
}

bool FolderListing::Find(std::string_view name, HeapString* path) const {
  *path = PathOf(name);
  if (kx_path_is_file(path->c_str())) return true;
  for (const HeapString& other : m_names) {
    if (!std::ranges::equal(other, name, {}, kx_tolower, kx_tolower)) continue;
    HeapString otherPath = PathOf(other);
    if (!kx_path_is_file(otherPath.c_str())) continue;
    *path = std::move(otherPath);
    return true;
  }
  return false;
}

FileStamp FileStamp::Of(const char* path) {
  struct stat status;
  // A link that leads nowhere is something too, and so may be what cannot be asked about.
  if (stat(path, &status) != 0 && lstat(path, &status) != 0) return {.exists = errno != ENOENT};
  return {true, status.st_ino, status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
}

Stream OpenForReading(const char* path) {
  // Opening a pipe would wait for a writer.
  struct stat status;
  if (stat(path, &status) != 0 || !S_ISREG(status.st_mode)) return nullptr;
  Stream stream(kx_fopen_utf8(path, "r"));
  if (stream == nullptr) kx_note_shortage(errno);
  return stream;
}

Stream OpenBytes(HeapString& bytes) {
  Stream stream(fmemopen(bytes.data(), bytes.size(), "r"));
  if (stream == nullptr) {
    kx_note_shortage(ENOMEM);
    throw std::bad_alloc();
  }
  return stream;
}

bool ReadBytesAt(FILE* stream, int64_t offset, size_t count, HeapString* bytes) {
  bytes->resize(bytes->size() + count);
  while (count > 0) {
    char* place = bytes->data() + bytes->size() - count;
    const ssize_t got = TEMP_FAILURE_RETRY(pread(fileno(stream), place, count, offset));
    if (got <= 0) return false;
    offset += got;
    count -= got;
  }
  return true;
}

FolderLock::FolderLock(const char* path)
    : m_descriptor(OpenFolderOf(path)),
      m_maySave(m_descriptor < 0 || TakeFlock(m_descriptor) != EBUSY) {}

FolderLock::~FolderLock() {
  if (m_descriptor < 0) return;
  // A process that was forked meanwhile has the descriptor too, and would keep the lock.
  flock(m_descriptor, LOCK_UN);
  close(m_descriptor);
}

int ReplaceContents(const char* path, std::string_view contents) {
  const std::string target = FollowLinks(path);
  std::string temporary;
  const int file = CreateBeside(target, &temporary);
  if (file < 0) return errno;
  // The new bytes must be on the disk before the name leads to them.
  int error = WriteAndSync(file, contents);
  if (close(file) != 0 && error == 0) error = errno;
  if (error == 0) error = ReplaceSharedFile(temporary, target);
  if (error != 0) unlink(temporary.c_str());
  return error;
}

int RemoveFile(const char* path) {
  const int error = DeleteSharedFile(path);
  return error == ENOENT ? 0 : error;
}

int SyncFolderOf(const char* path) {
  const int descriptor = OpenFolderOf(path);
  if (descriptor < 0) return errno;
  // Some file systems cannot sync a folder.
  const int error = fsync(descriptor) == 0 || errno == EINVAL ? 0 : errno;
  close(descriptor);
  return error;
}

}  // namespace tabrinx
