/*
 * Looks up where a file's sections start. The constructor follows the pointer at the file's
 * position and fills a table indexed by section number, which PositionOf and Seek use without
 * reading the directory again.
 */
#include "cdfutilitylib/reader/sections.h"

#include "cdfutilitylib/format/error.h"

namespace tabrinx::cdf {

SectionDirectory::SectionDirectory(FileReader& file) {
  file.SeekTo(file.ReadVluint15());
  const uint64_t count = file.ReadCount(kGuidBytes);
  for (uint64_t rank = 1; rank <= count; ++rank) {
    const GUID identifier = file.ReadGuid();
    const uint64_t position = file.ReadVluint15();
    const auto number = static_cast<uint8_t>(identifier.Data1);
    // Ranks start at 1, so 0 marks an absent section; a repeated number overwrites the earlier
    // entry.
    if (identifier == GUID{number, 0, 0, {}}) m_entries[number] = {rank, position};
  }
}

uint64_t SectionDirectory::PositionOf(std::initializer_list<uint8_t> numbers) const {
  Entry last;
  for (const uint8_t number : numbers) {
    if (m_entries[number].rank > last.rank) last = m_entries[number];
  }
  return last.position;
}

void SectionDirectory::Seek(FileReader& file, std::initializer_list<uint8_t> numbers) const {
  const uint64_t position = PositionOf(numbers);
  if (position == 0) ThrowError("section " + std::to_string(*numbers.begin()) + " is missing");
  file.SeekTo(position);
}

}  // namespace tabrinx::cdf
