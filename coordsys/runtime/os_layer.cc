/*
 * Wraps the file, folder and lock calls of a POSIX system so that failures end in plain return
 * values. The folder functions build on each other, from bare names to joined paths to the
 * recursive walk, and the UTF-16 walk converts at both ends around the 8-bit one. Locks live on
 * the library's heap and count their entries so that deletion can undo them.
 */
#include "coordsys/runtime/os_layer.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <mutex>

#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/text_files.h"
#include "coordsys/runtime/text_util.h"
#include "coordsys/runtime/utf_text.h"
#include "platform/debug_output.h"

namespace tabrinx {
namespace {

// The stat call in kx_file_kind follows links and reports a linked folder as a folder; lstat sees
// the link itself. A walk that entered links could run in circles.
bool IsLink(const char* path) {
  struct stat status;
  return lstat(path, &status) == 0 && S_ISLNK(status.st_mode);
}

}  // namespace

void kx_debug_printf(const char* format, ...) {
  constexpr size_t kLineSize = 4096;
  char line[kLineSize];
  va_list arguments;
  va_start(arguments, format);
  // One byte is held back for the line end added below.
  const int length = kx_vsnprintf(line, kLineSize - 1, format, arguments);
  va_end(arguments);
  if (length == 0 || line[length - 1] != '\n') kx_str_copy(line + length, "\n");
  WriteDebugOutput(std::string_view(line));
}

NativePath::NativePath(const char16_t* path) {
  kx_wcs_to_utf8_n(m_text, kx_wcs_utf8_length(path) < PATH_MAX ? path : nullptr, PATH_MAX);
}

kx_file_kind_value kx_file_kind(const char* path) {
  struct stat status;
  if (path == nullptr || stat(path, &status) != 0) return KX_FILE_NONE;
  // Whatever exists and is no folder counts as plain, devices and pipes included.
  return S_ISDIR(status.st_mode) ? KX_FILE_FOLDER : KX_FILE_PLAIN;
}

int kx_remove_file(const char* path) { return path != nullptr ? unlink(path) : -1; }

int kx_make_dir_one(const char* path) { return path != nullptr ? mkdir(path, ACCESSPERMS) : -1; }

FILE* kx_fopen_utf8(const char* path, const char* mode) {
  if (path == nullptr || mode == nullptr) return nullptr;
  char closingOnExec[sizeof "w+bxe"];
  // At most four characters of the mode are kept, so the added e and the terminator fit the six
  // bytes: "rb" becomes "rbe".
  kx_snprintf(closingOnExec, sizeof closingOnExec, "%.4se", mode);
  return std::fopen(path, closingOnExec);
}

int kx_dir_open(kx_dir_search* search, const char* folder, const char* pattern) {
  if (search == nullptr || folder == nullptr) return -1;
  *search = {folder, pattern, opendir(folder)};
  return search->stream != nullptr ? 0 : -1;
}

int kx_dir_next_name(kx_dir_search* search, std::span<char> name) {
  if (search == nullptr || search->stream == nullptr) return -1;
  while (const dirent* entry = readdir(search->stream)) {
    const std::string_view found = entry->d_name;
    if (found != "." && found != ".." && found.size() < name.size() &&
        kx_wildcard_match(entry->d_name, search->pattern)) {
      kx_str_copy(name.data(), entry->d_name);
      return 0;
    }
  }
  kx_dir_close(search);
  return -1;
}

int kx_dir_next(kx_dir_search* search, std::span<char> path) {
  char name[NAME_MAX + 1];
  while (kx_dir_next_name(search, name) == 0) {
    if (kx_path_assign(path, search->folder) && kx_path_append(path, name)) return 0;
  }
  return -1;
}

void kx_dir_close(kx_dir_search* search) {
  if (search == nullptr || search->stream == nullptr) return;
  closedir(search->stream);
  search->stream = nullptr;
}

int kx_dir_walk(const char* folder, const char* pattern, void* context, bool recursive,
                int (*callback)(void* context, const char* path)) {
  kx_dir_search search;
  // The search gets no pattern, so that subfolders are entered whatever their names; the pattern
  // is applied to files below. A folder that cannot be opened counts as empty.
  if (callback == nullptr || kx_dir_open(&search, folder, nullptr) != 0) return 0;
  int result = 0;
  char path[PATH_MAX];
  while (result == 0 && kx_dir_next(&search, path) == 0) {
    const kx_file_kind_value kind = kx_file_kind(path);
    if (kind == KX_FILE_FOLDER && recursive && !IsLink(path)) {
      result = kx_dir_walk(path, pattern, context, recursive, callback);
    } else if (kind == KX_FILE_PLAIN && kx_wildcard_match(std::strrchr(path, '/') + 1, pattern)) {
      result = callback(context, path);
    }
  }
  // Needed when the callback ended the walk early; after a full run the search is closed already
  // and this does nothing.
  kx_dir_close(&search);
  return result;
}

int kx_wdir_walk(const char16_t* folder, const char* pattern, void* context, bool recursive,
                 int (*callback)(void* context, const char16_t* path)) {
  if (callback == nullptr) return 0;
  // The context handed down is this lambda itself, on the stack; that works because the walk makes
  // its calls before it returns.
  auto widen = [&](const char* path) {
    char16_t wide[PATH_MAX];
    kx_utf8_to_wcs_n(wide, path, PATH_MAX);
    return callback(context, wide);
  };
  return kx_dir_walk(
      NativePath(folder), pattern, &widen, recursive,
      [](void* inner, const char* path) { return (*static_cast<decltype(widen)*>(inner))(path); });
}

struct kx_lock {
  std::recursive_mutex mutex;
  int entries = 0;
};

kx_lock* kx_lock_new() { return NewHeapRecord<kx_lock>(); }

void kx_lock_enter(kx_lock* lock) {
  if (lock == nullptr) return;
  lock->mutex.lock();
  ++lock->entries;
}

void kx_lock_leave(kx_lock* lock) {
  if (lock == nullptr) return;
  // The count belongs to the holder of the mutex, so it must change before the unlock.
  --lock->entries;
  lock->mutex.unlock();
}

void kx_lock_del(kx_lock* lock) {
  if (lock == nullptr) return;
  while (lock->entries > 0) kx_lock_leave(lock);
  // A mutex must not be destroyed while held, hence the loop before. The destructor is called by
  // hand because kx_mem_free runs none.
  lock->~kx_lock();
  kx_mem_free(lock);
}

}  // namespace tabrinx
