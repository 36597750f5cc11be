/*
 * Turns the name of a dataset into the path of an existing file below the data home, and opens it
 * on request. The name is cleaned and checked before it is joined to the home and the two folders,
 * and only the finished path is looked up on disk. The home is one setting for the whole process,
 * so a setter changes where later searches look.
 */
#include "coordsys/runtime/data_home.h"

#include <cstring>
#include <string_view>

#include "coordsys/runtime/home_folder.h"
#include "coordsys/runtime/names.h"
#include "coordsys/runtime/text_files.h"

namespace tabrinx {
namespace {

constinit HomeFolder g_dataHome("KXDATAHOME");

const char* WithoutDatasetPrefix(const char* name) {
  constexpr char kPrefix[] = "dataset_";
  // Room for the eight characters of the prefix and a terminator, so only the start of the name is
  // compared: "dataset_abc" gives "abc".
  char start[sizeof kPrefix];
  const int length = kx_str_copy_n(start, name, sizeof start);
  return kx_keyword_compare(start, kPrefix) == 0 ? name + length : name;
}

bool ClimbsOut(std::string_view relativePath) {
  return relativePath.starts_with("../") || relativePath.find("/../") != std::string_view::npos;
}

// Replaces the file name of `path`, a pattern, by the name of a file that matches it.
bool ResolvePattern(std::span<char> path) {
  // The folder and the match get buffers of their own, since the pattern in `path` is needed until
  // the search has ended.
  char folder[PATH_MAX];
  char name[NAME_MAX + 1];
  return kx_path_dirname(folder, path.data()) &&
         kx_path_find_file(folder, kx_path_basename(path.data()), name, /*recursive=*/false) &&
         kx_path_assign(path, folder) && kx_path_append(path, name);
}

}  // namespace

const char* kx_datahome() { return g_dataHome.Get(); }
const char16_t* kx_datahome_wide() { return g_dataHome.GetWide(); }
void kx_datahome_set(const char* folder) { g_dataHome.Set(folder); }
void kx_datahome_set_wide(const char16_t* folder) { g_dataHome.SetWide(folder); }
// Without a provider the home becomes empty, and kx_data_path then finds nothing.
void kx_datahome_set_from(const char* (*provider)()) { g_dataHome.Set(provider ? provider() : ""); }

bool kx_data_path(std::span<char> path, const char* folder1, const char* folder2, const char* name,
                  const char* extension, int mode) {
  char scratch[PATH_MAX];
  if (path.empty()) path = scratch;
  if (kx_str_is_empty(kx_datahome()) || kx_str_is_empty(name)) return false;
  if (mode != KX_DATA_EXACT && mode != KX_DATA_PATTERN) return false;

  char file[PATH_MAX];
  if (!kx_path_assign(file, WithoutDatasetPrefix(name))) return false;
  // ClimbsOut recognises "/" alone, so the separators are converted before it looks.
  kx_path_set_separators(file, KX_SEPARATOR_PLATFORM);
  if (ClimbsOut(file) || !kx_path_add_extension(file, extension)) return false;

  // `path` is first written here; the rejections above leave it as it was, but a failure from here
  // on can leave a tried path in it.
  if (!kx_path_assign(path, kx_datahome())) return false;
  for (const char* part : {folder1, folder2, static_cast<const char*>(file)}) {
    if (!kx_path_append(path, part)) return false;
  }
  // A file with exactly this name wins before the name is treated as a pattern.
  return kx_path_is_file(path.data()) || (mode == KX_DATA_PATTERN && ResolvePattern(path));
}

FILE* kx_data_fopen(std::span<char> path, const char* folder1, const char* folder2,
                    const char* name, const char* extension, int mode) {
  char scratch[PATH_MAX];
  // kx_data_path would put the result in its own scratch buffer, and the path to open would be
  // lost.
  if (path.empty()) path = scratch;
  if (!kx_data_path(path, folder1, folder2, name, extension, mode)) return nullptr;
  return kx_fopen_utf8(path.data(), "rb");
}

}  // namespace tabrinx
