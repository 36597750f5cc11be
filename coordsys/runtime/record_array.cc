/*
 * Keeps fixed-size records in one growing block and copies them bytewise in and out, so they must
 * be of a kind that needs no constructor or destructor. Insertion, at the end or in sorted order,
 * passes through one routine that makes room, shifts the tail and stores. Searches hand back
 * pointers into the block, which removal by pointer turns into an index again. On top of this,
 * folder walks fill arrays of paths, each path inserted in order as it is found.
 */
#include "coordsys/runtime/record_array.h"

#include <cstdlib>
#include <cstring>
#include <new>
#include <string_view>

#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/names.h"
#include "coordsys/runtime/os_layer.h"

namespace tabrinx {
namespace {

// Widened to size_t before multiplying, so that the product is not held to the range of int.
size_t Bytes(const kx_recarray& array, int records) { return size_t{array.element_size} * records; }

std::byte* Slot(const kx_recarray& array, int index) { return array.data + Bytes(array, index); }

bool Grow(kx_recarray& array, int records) {
  // A growth below 1 makes the capacity final, and the second test keeps the sum within int.
  if (records < 1 || records > INT_MAX - array.capacity) return false;
  void* data = kx_mem_realloc(array.data, Bytes(array, array.capacity + records));
  // The old block is still valid after a failed realloc, so the array stays as it was.
  if (data == nullptr) return false;
  array.data = static_cast<std::byte*>(data);
  array.capacity += records;
  return true;
}

int Insert(kx_recarray& array, int index, const void* record) {
  if (array.count == array.capacity && !Grow(array, array.growth)) return -1;
  // Inserting at index 1 of 3 records shifts two, from slot 1 to slot 2. The record must not lie
  // in this array, since growing or shifting may move it before it is copied.
  std::memmove(Slot(array, index + 1), Slot(array, index), Bytes(array, array.count - index));
  // Raised first, because kx_recarray_set refuses an index that is not below the count.
  ++array.count;
  return kx_recarray_set(&array, index, record);
}

void* CopyRecord(const kx_recarray* array, void* to, const void* from) {
  return to != nullptr && from != nullptr ? std::memmove(to, from, array->element_size) : nullptr;
}

template <typename Char, int (*Compare)(const Char*, const Char*)>
int AddPath(void* list, const Char* path) {
  const std::basic_string_view<Char> text = path;
  // A result other than 0 stops the walk, so one path too long makes the whole listing fail.
  if (text.size() >= KX_PATH_MAX) return -1;
  Char record[KX_PATH_MAX] = {};
  text.copy(record, text.size());
  return kx_recarray_insert_sorted(
      static_cast<kx_recarray*>(list), record, record, [](const void* a, const void* b) {
        return Compare(static_cast<const Char*>(a), static_cast<const Char*>(b));
      });
}

template <typename Char, int (*Compare)(const Char*, const Char*), typename Walk>
kx_recarray* ListFolder(Walk walk, const Char* folder, const char* pattern, bool recursive) {
  constexpr int kGrowth = 16;
  kx_recarray* list = kx_recarray_new(KX_PATH_MAX * sizeof(Char), kGrowth, kGrowth);
  // A walk ended early discards what was gathered; a folder that cannot be opened ends with 0 and
  // yields an empty list.
  if (list != nullptr && walk(folder, pattern, list, recursive, AddPath<Char, Compare>) == 0) {
    return list;
  }
  kx_recarray_del(list);
  return nullptr;
}

}  // namespace

void* kx_search(const void* key, const void* base, size_t count, size_t size, bool sorted,
                kx_compare_fn compare) {
  if (count == 0) return nullptr;
  // The elements must be in the order that compare defines. Among equal ones bsearch may return
  // any, while the loop below returns the first.
  if (sorted) return std::bsearch(key, base, count, size, compare);
  auto* element = static_cast<std::byte*>(const_cast<void*>(base));
  for (; count > 0; --count, element += size) {
    if (compare(key, element) == 0) return element;
  }
  return nullptr;
}

kx_recarray* kx_recarray_new(uint32_t elementSize, int capacity, int growth) {
  void* block = elementSize > 0 ? kx_mem_alloc(sizeof(kx_recarray)) : nullptr;
  if (block == nullptr) return nullptr;
  auto* array = new (block) kx_recarray{elementSize, 0, growth, 0, nullptr};
  if (capacity <= 0 || Grow(*array, capacity)) return array;
  kx_recarray_del(array);
  return nullptr;
}

void kx_recarray_del(kx_recarray* array) {
  if (array == nullptr) return;
  kx_mem_free(array->data);
  kx_mem_free(array);
}

void kx_recarray_clear(kx_recarray* array) {
  if (array != nullptr) array->count = 0;
}

// The pointer holds until the array next grows, shifts its records or is deleted.
void* kx_recarray_at(const kx_recarray* array, int index) {
  return index >= 0 && index < kx_recarray_count(array) ? Slot(*array, index) : nullptr;
}

void* kx_recarray_get(const kx_recarray* array, int index, void* out) {
  return CopyRecord(array, out, kx_recarray_at(array, index));
}

int kx_recarray_set(kx_recarray* array, int index, const void* record) {
  return CopyRecord(array, kx_recarray_at(array, index), record) != nullptr ? 0 : -1;
}

int kx_recarray_append(kx_recarray* array, const void* record) {
  return array != nullptr && record != nullptr ? Insert(*array, array->count, record) : -1;
}

int kx_recarray_insert_sorted(kx_recarray* array, const void* key, const void* record,
                              kx_compare_fn compare) {
  if (array == nullptr || key == nullptr || record == nullptr || compare == nullptr) return -1;
  // The array must already be in the order of compare. With 10, 20 and 30 stored, 20 overwrites
  // its equal and 25 goes to index 2, before 30.
  for (int index = 0; index < array->count; ++index) {
    const int order = compare(key, Slot(*array, index));
    if (order == 0) return kx_recarray_set(array, index, record);
    if (order < 0) return Insert(*array, index, record);
  }
  return Insert(*array, array->count, record);
}

int kx_recarray_remove(kx_recarray* array, int index) {
  if (kx_recarray_at(array, index) == nullptr) return -1;
  --array->count;
  // The count is already lowered: removing index 1 of 4 moves 3 - 1 = 2 records.
  std::memmove(Slot(*array, index), Slot(*array, index + 1), Bytes(*array, array->count - index));
  return 0;
}

int kx_recarray_remove_ptr(kx_recarray* array, const void* record) {
  if (array == nullptr) return -1;
  // A pointer before the records wraps round to a large offset.
  const size_t offset =
      reinterpret_cast<uintptr_t>(record) - reinterpret_cast<uintptr_t>(array->data);
  // The null of a search without a result is refused here too, its offset being out of range.
  if (offset >= Bytes(*array, array->count)) return -1;
  // Any pointer into a record will do: offset 25 with records of 10 bytes gives index 2.
  return kx_recarray_remove(array, static_cast<int>(offset / array->element_size));
}

void* kx_recarray_find(const kx_recarray* array, const void* key, bool sorted,
                       kx_compare_fn compare) {
  if (array == nullptr || key == nullptr || compare == nullptr) return nullptr;
  return kx_search(key, array->data, array->count, array->element_size, sorted, compare);
}

void* kx_recarray_find_get(const kx_recarray* array, const void* key, void* out, bool sorted,
                           kx_compare_fn compare) {
  return CopyRecord(array, out, kx_recarray_find(array, key, sorted, compare));
}

int kx_recarray_find_remove(kx_recarray* array, const void* key, bool sorted,
                            kx_compare_fn compare) {
  return kx_recarray_remove_ptr(array, kx_recarray_find(array, key, sorted, compare));
}

void kx_recarray_sort(kx_recarray* array, kx_compare_fn compare) {
  if (kx_recarray_count(array) < 2 || compare == nullptr) return;
  // qsort does not promise to keep the order of equal records.
  std::qsort(array->data, array->count, array->element_size, compare);
}

kx_recarray* kx_dir_list(const char* folder, const char* pattern, bool recursive) {
  return ListFolder<char, kx_name_compare>(kx_dir_walk, folder, pattern, recursive);
}

kx_recarray* kx_wdir_list(const char16_t* folder, const char* pattern, bool recursive) {
  return ListFolder<char16_t, kx_wcs_name_compare>(kx_wdir_walk, folder, pattern, recursive);
}

}  // namespace tabrinx
