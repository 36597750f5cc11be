#pragma once

#include <cstdint>
#include <vector>

#include "cdfutilitylib/index/build_index.h"
#include "cdfutilitylib/index/keys.h"
#include "system/files/external_sort.h"

namespace tabrinx::cdf {

// Brings the keys of a table into the order of an index, in a bounded amount of memory. Owned by
// the build. Throws as BuildIndex does.
class KeySort {
 public:
  explicit KeySort(IndexLayout layout);

  // Takes the records that have no null in a key field.
  void Add(const KeyBlock& block);
  void Finish();

  // Appends the next key and its record number; false after the last.
  bool AppendNext(IndexEntries* entries);

 private:
  IndexLayout m_layout;
  ExternalSort m_sort;
  std::vector<uint8_t> m_bytes;
};

}  // namespace tabrinx::cdf
