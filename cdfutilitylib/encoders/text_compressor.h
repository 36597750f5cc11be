// A chunk of texts, and likewise a column of an index page. The values become one sequence of
// symbols: the UTF-8 bytes of each, or 256 for a null, and a 0 after it. That is transformed and
// distance-coded (text_transform.h).
//
//   32 bits          the chunk marker
//   8-bit groups     the size of the alphabet; nothing follows 0 (all null) or 1 (all empty)
//   8-bit groups     the primary index, the number of symbols, the number of distances
//   stream header    of the alphabet
//   1 bit            equal neighbours are stored once
//   stream header    of the distances
//   stream header    with that bit: of how many times each stored value is repeated
//   padding          to the next byte
//   values           the alphabet, the distances, the repeat counts
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cdfutilitylib/encoders/compressor.h"
#include "cdfutilitylib/encoders/stream_encoder.h"

namespace tabrinx::cdf {

// Encodes columns and keys of texts, and columns of GUIDs as their texts. A text that holds U+0000
// is refused, since it would be read as two values.
class BWTCompressor final : public ICDFCompressor, public ICDFIndexCompressor {
 public:
  CdfFieldType GetFieldType() const override { return CdfFieldType::kString; }
  uint64_t EstimateColumnBits(const KeyValues& keys) override;
  void EncodeColumn(const KeyValues& keys, CdfWrtBitStream* writer) override;

 private:
  void WriteChunk(const Column& column, CdfWrtBitStream* writer) override;
  void Clear();
  void Add(std::optional<std::u16string_view> text);
  void WriteValues(CdfWrtBitStream* writer) const;

  std::vector<int32_t> m_allSymbols;
  std::vector<int32_t> m_runSymbols;  // without the values that equal the one before them
  std::vector<int32_t> m_repeats;     // for each value of m_runSymbols
  size_t m_lastValueLength = 0;       // in symbols
  size_t m_valueCount = 0;
  size_t m_nullCount = 0;
  std::string m_utf8;
};

}  // namespace tabrinx::cdf
