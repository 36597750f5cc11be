#pragma once

#include <cstdint>
#include <vector>

#include "cdfutilitylib/index/build_index.h"
#include "cdfutilitylib/index/keys.h"
#include "system/files/external_sort.h"

namespace tabrinx::cdf {

// Brings the entries of one level into the order of an index, in a bounded amount of memory. Owned
// by the build. Throws as BuildIndex does.
class KeySort {
 public:
  enum class Level { kLeaves, kInner };

  KeySort(IndexLayout layout, Level level);

  // Takes the records that have no null in a key field.
  void Add(const KeyBlock& block);
  // Takes the first of the entries, for the page `child`.
  void AddFirst(const IndexEntries& entries, int32_t child);
  void Finish();

  int64_t Count() const { return m_count; }

  // Appends the next entry; false after the last.
  bool AppendNext(IndexEntries* entries);

 private:
  void AddBytes();

  IndexLayout m_layout;
  const Level m_level;
  int64_t m_count = 0;
  ExternalSort m_sort;
  std::vector<uint8_t> m_bytes;
};

}  // namespace tabrinx::cdf
