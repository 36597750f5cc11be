// What the coordinate-system library needs of the operating system. 8-bit paths are UTF-8 and go
// to the system as they are. No path is ever cut: one that is too long fails.

#pragma once

#include <dirent.h>

#include <climits>
#include <cstdio>
#include <span>

namespace tabrinx {

// One line for the debugger; a line end is added when the text has none.
void kx_debug_printf(const char* format, ...) __attribute__((format(printf, 1, 2)));

// A UTF-16 path in the system's form. It is empty, and so names no file, when it does not fit.
class NativePath {
 public:
  explicit NativePath(const char16_t* path);
  operator const char*() const { return m_text; }

 private:
  char m_text[PATH_MAX];
};

enum kx_file_kind_value : int { KX_FILE_NONE = 0, KX_FILE_PLAIN = 1, KX_FILE_FOLDER = 2 };

kx_file_kind_value kx_file_kind(const char* path);
// These return 0 or -1.
int kx_remove_file(const char* path);
int kx_make_dir_one(const char* path);
// Programs that the process starts do not inherit the file.
FILE* kx_fopen_utf8(const char* path, const char* mode);

inline kx_file_kind_value kx_wfile_kind(const char16_t* path) {
  return kx_file_kind(NativePath(path));
}
inline int kx_wremove_file(const char16_t* path) { return kx_remove_file(NativePath(path)); }
inline int kx_wmake_dir_one(const char16_t* path) { return kx_make_dir_one(NativePath(path)); }
inline FILE* kx_wfopen(const char16_t* path, const char* mode) {
  return kx_fopen_utf8(NativePath(path), mode);
}

// An open folder listing. Folder and pattern stay the caller's and must outlive it.
struct kx_dir_search {
  const char* folder = nullptr;
  const char* pattern = nullptr;  // wildcards; null for every name
  DIR* stream = nullptr;
};

// These return 0, or -1 on failure and at the end, where the search closes itself. "." and ".."
// are skipped, and so is an entry that does not fit the buffer.
int kx_dir_open(kx_dir_search* search, const char* folder, const char* pattern);
int kx_dir_next_name(kx_dir_search* search, std::span<char> name);
int kx_dir_next(kx_dir_search* search, std::span<char> path);
void kx_dir_close(kx_dir_search* search);

// Hands the path of each file whose name matches to the callback, depth first. The first result
// other than 0 ends the walk and is returned. Links to folders are not followed.
int kx_dir_walk(const char* folder, const char* pattern, void* context, bool recursive,
                int (*callback)(void* context, const char* path));
int kx_wdir_walk(const char16_t* folder, const char* pattern, void* context, bool recursive,
                 int (*callback)(void* context, const char16_t* path));

// A recursive lock. The functions do nothing for null.
struct kx_lock;
kx_lock* kx_lock_new();
void kx_lock_enter(kx_lock* lock);
void kx_lock_leave(kx_lock* lock);
// For the thread that holds the lock, however often, or when nobody does.
void kx_lock_del(kx_lock* lock);

}  // namespace tabrinx
