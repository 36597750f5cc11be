// Paths and small text files. Both '/' and '\' separate the parts of a path; '/' is written.
// A function that writes a path returns false, and changes nothing, when the path would not fit.

#pragma once

#include <cstdio>
#include <span>

#include "coordsys/runtime/os_layer.h"

namespace tabrinx {

// The part behind the last separator.
const char* kx_path_basename(const char* path);
const char16_t* kx_wpath_basename(const char16_t* path);

// The text behind the last '.' of the file name, or null.
const char* kx_path_extension(const char* path);
const char16_t* kx_wpath_extension(const char16_t* path);

bool kx_path_assign(std::span<char> destination, const char* path);

// The part before the last separator; "." when there is none, "" for an empty path.
bool kx_path_dirname(std::span<char> destination, const char* path);
bool kx_wpath_dirname(std::span<char16_t> destination, const char16_t* path);

// Appends '.' and the extension unless the path ends in it already (case does not count).
bool kx_path_add_extension(std::span<char> path, const char* extension);
bool kx_wpath_add_extension(std::span<char16_t> path, const char16_t* extension);

// Appends the name, behind a separator unless the path is empty or ends in one.
bool kx_path_append(std::span<char> path, const char* name);
bool kx_wpath_append(std::span<char16_t> path, const char16_t* name);

enum kx_separator_mode : int {
  KX_SEPARATOR_PLATFORM = 0,
  KX_SEPARATOR_SLASH = 1,
  KX_SEPARATOR_BACKSLASH = 2,
};

constexpr char kx_path_separator(int mode) { return mode == KX_SEPARATOR_BACKSLASH ? '\\' : '/'; }
void kx_path_set_separators(char* path, int mode);
void kx_wpath_set_separators(char16_t* path, int mode);

inline bool kx_path_is_dir(const char* path) { return kx_file_kind(path) == KX_FILE_FOLDER; }
inline bool kx_path_is_file(const char* path) { return kx_file_kind(path) == KX_FILE_PLAIN; }
inline bool kx_wpath_is_dir(const char16_t* path) { return kx_path_is_dir(NativePath(path)); }
inline bool kx_wpath_is_file(const char16_t* path) { return kx_path_is_file(NativePath(path)); }

// 0 when the folder exists afterwards, else -1.
int kx_path_make_dir(const char* path, bool recursive);
inline int kx_wpath_make_dir(const char16_t* path, bool recursive) {
  return kx_path_make_dir(NativePath(path), recursive);
}

// Finds a file whose name matches the wildcard pattern and gives that name, without its folder.
bool kx_path_find_file(const char* folder, const char* pattern, std::span<char> name,
                       bool recursive);

// Reads one trimmed line; a line that ends in '\' goes on in the next, one space between them.
// Returns the number of lines of the file that were read, or -1 when the file ends first; the
// buffer then holds what there was. A line is always consumed whole. `cut` tells whether the buffer
// lacks some of it, because it was too long or held a NUL.
int kx_file_read_logical_line(FILE* file, char* buffer, int size, bool* cut = nullptr);

// Replaces the file by the text and a line end. 0 when all of it was written, else -1.
int kx_file_write_text(const char* path, const char* text, bool makeFolders);
inline int kx_wfile_write_text(const char16_t* path, const char* text, bool makeFolders) {
  return kx_file_write_text(NativePath(path), text, makeFolders);
}

// Reads the start of a file as one trimmed line: tabs become spaces, line ends vanish. 0 or -1.
int kx_file_read_text(const char* path, char* buffer, int size);
inline int kx_wfile_read_text(const char16_t* path, char* buffer, int size) {
  return kx_file_read_text(NativePath(path), buffer, size);
}

}  // namespace tabrinx
