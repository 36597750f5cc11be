// Look-ups in the library's short constant lists, whose rows have a `code` and a `name`. Each gives
// null where there is no such row.
#pragma once

#include <cstddef>

#include "coordsys/runtime/names.h"

namespace tabrinx {

template <class Row, size_t Count>
const Row* RowAtIndex(const Row (&rows)[Count], int index) {
  return index >= 0 && static_cast<size_t>(index) < Count ? &rows[index] : nullptr;
}

template <class Row, size_t Count>
const Row* RowWithCode(const Row (&rows)[Count], int code) {
  for (const Row& row : rows) {
    if (row.code == code) return &row;
  }
  return nullptr;
}

// Compares loosely. The names of the rows begin with a significant character, which lets most of
// them be passed over by that alone.
template <class Row, size_t Count>
const Row* RowWithName(const Row (&rows)[Count], const char* name) {
  if (!name) return nullptr;
  while (!kx_name_is_significant(*name)) ++name;
  for (const Row& row : rows) {
    if (kx_tolower(*row.name) == kx_tolower(*name) && kx_name_compare(row.name, name) == 0) {
      return &row;
    }
  }
  return nullptr;
}

}  // namespace tabrinx
