// The data home: the folder under which the grid files of transformations are found. It comes
// from KXDATAHOME unless it is set here, which must happen before other threads search it.

#pragma once

#include <cstdio>
#include <span>

namespace tabrinx {

const char* kx_datahome();
const char16_t* kx_datahome_wide();
void kx_datahome_set(const char* folder);
void kx_datahome_set_wide(const char16_t* folder);
void kx_datahome_set_from(const char* (*provider)());

enum kx_data_mode : int {
  KX_DATA_EXACT = 0,
  KX_DATA_PATTERN = 1,  // the file name is a wildcard pattern, in which case does not count
};

// Looks for <home>/<folder1>/<folder2>/<name>.<extension>, the name without its prefix
// "Dataset_". Names come from definition texts, so one that climbs out of the folder is never
// found. `path` may be empty when the caller does not want it.
bool kx_data_path(std::span<char> path, const char* folder1, const char* folder2, const char* name,
                  const char* extension, int mode);
// Opens that file for reading; null when there is none.
FILE* kx_data_fopen(std::span<char> path, const char* folder1, const char* folder2,
                    const char* name, const char* extension, int mode);

}  // namespace tabrinx
