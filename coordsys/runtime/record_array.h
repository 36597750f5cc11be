// A growable array of fixed-size records, copied by value, on the library's heap. It belongs to one
// thread at a time. Functions that return int give 0, or -1 with the array unchanged.

#pragma once

#include <cstddef>
#include <cstdint>

#include "coordsys/runtime/kinds.h"

namespace tabrinx {

struct kx_recarray {
  uint32_t element_size;
  int capacity;
  int growth;  // records added when the capacity runs out; below 1 the array cannot grow
  int count;
  std::byte* data;
};

// Orders a key (when sorting: a record) against a record, like strcmp.
using kx_compare_fn = int (*)(const void* key, const void* record);

// An element equal to the key: by binary search when `sorted`, else the first one. Or null.
void* kx_search(const void* key, const void* base, size_t count, size_t size, bool sorted,
                kx_compare_fn compare);

kx_recarray* kx_recarray_new(uint32_t elementSize, int capacity, int growth);
void kx_recarray_del(kx_recarray* array);
void kx_recarray_clear(kx_recarray* array);

inline int kx_recarray_count(const kx_recarray* array) { return array ? array->count : 0; }
inline int kx_recarray_capacity(const kx_recarray* array) { return array ? array->capacity : 0; }
inline uint32_t kx_recarray_element_size(const kx_recarray* array) {
  return array ? array->element_size : 0;
}

// The stored record, valid until the array changes; null for an index out of range.
void* kx_recarray_at(const kx_recarray* array, int index);
// Copies the record out and returns `out`, or null.
void* kx_recarray_get(const kx_recarray* array, int index, void* out);
int kx_recarray_set(kx_recarray* array, int index, const void* record);

// The record to add must not lie in the array itself.
int kx_recarray_append(kx_recarray* array, const void* record);
// Keeps the order of `compare`; a record equal to the key is replaced.
int kx_recarray_insert_sorted(kx_recarray* array, const void* key, const void* record,
                              kx_compare_fn compare);

int kx_recarray_remove(kx_recarray* array, int index);
int kx_recarray_remove_ptr(kx_recarray* array, const void* record);

void* kx_recarray_find(const kx_recarray* array, const void* key, bool sorted,
                       kx_compare_fn compare);
void* kx_recarray_find_get(const kx_recarray* array, const void* key, void* out, bool sorted,
                           kx_compare_fn compare);
int kx_recarray_find_remove(kx_recarray* array, const void* key, bool sorted,
                            kx_compare_fn compare);
void kx_recarray_sort(kx_recarray* array, kx_compare_fn compare);

// The paths of the files whose names match, in loose name order, as records of KX_PATH_MAX
// characters. Null when memory runs out or a path does not fit.
kx_recarray* kx_dir_list(const char* folder, const char* pattern, bool recursive);
kx_recarray* kx_wdir_list(const char16_t* folder, const char* pattern, bool recursive);

}  // namespace tabrinx
