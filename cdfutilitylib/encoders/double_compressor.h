// A chunk of doubles, and likewise a column of an index page:
//
//   32 bits          0
//   6-bit groups     the precision: k decimals, from 0 to 15, or 127 for the lossless form
//   stream header    of 64-bit integers: each value times 10^k, or its 52 fraction bits
//   stream header    lossless, unless all are null: of the top 12 bits of each value
//   padding          to the next byte
//   values           a null, or the integer and in the lossless form the top bits
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "cdfutilitylib/encoders/compressor.h"
#include "cdfutilitylib/encoders/stream_encoder.h"

namespace tabrinx::cdf {

// Encodes columns and keys of doubles. Keys are always lossless.
class CdfDoubleCompressor final : public ICDFCompressor, public ICDFIndexCompressor {
 public:
  static constexpr uint32_t kLosslessPrecision = 127;

  // Unless `lossless`, a chunk is stored as decimals if these keep all but the last bits of every
  // value. After a chunk for which they do not, the search is given up for the field.
  explicit CdfDoubleCompressor(bool lossless) : m_lossless(lossless) {}

  CdfFieldType GetFieldType() const override { return CdfFieldType::kDouble; }
  uint64_t EstimateColumnBits(const KeyValues& keys) override;
  void EncodeColumn(const KeyValues& keys, CdfWrtBitStream* writer) override;

 private:
  void WriteChunk(const Column& column, CdfWrtBitStream* writer) override;
  void WriteValues(uint32_t precision, CdfWrtBitStream* writer);

  bool m_lossless;
  std::vector<std::optional<double>> m_values;
  StreamEncoder<int64_t> m_integers;
  StreamEncoder<int32_t> m_exponents;
};

}  // namespace tabrinx::cdf
