// The section directory of a table file or a companion file:
//
//   vluint15   position of the directory; there:
//   vluint7    count; for each section:
//     16 bytes   its number, then 15 zeros; any other identifier is skipped
//     vluint15   its position
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>

#include "cdfutilitylib/reader/file_reader.h"

namespace tabrinx::cdf {

// Where the sections of one file lie. A value.
class SectionDirectory {
 public:
  // From the position of the directory on.
  explicit SectionDirectory(FileReader& file);

  // Of the last entry that has one of the numbers; 0 for none.
  uint64_t PositionOf(std::initializer_list<uint8_t> numbers) const;
  // Goes there. Throws Error for a section that is missing.
  void Seek(FileReader& file, std::initializer_list<uint8_t> numbers) const;

 private:
  struct Entry {
    uint64_t rank = 0;  // Later entries have higher ones.
    uint64_t position = 0;
  };

  std::array<Entry, UINT8_MAX + 1> m_entries;
};

}  // namespace tabrinx::cdf
