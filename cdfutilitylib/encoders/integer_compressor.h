// A chunk of integers:
//
//   32 bits          0
//   1 bit            the values are stored as runs
//   stream header    of the values, or of the value of each run (stream_encoder.h)
//   stream header    with runs: of their lengths less one
//   padding          to the next byte
//   values           or for each run its value and its length
//
// A column of an index page is a bare stream: its header, and the values right after it.
#pragma once

#include <cstdint>

#include "cdfutilitylib/encoders/compressor.h"
#include "cdfutilitylib/encoders/stream_encoder.h"

namespace tabrinx::cdf {

// Encodes columns and keys of int32_t or int64_t.
template <typename T>
class IntegerCompressor final : public ICDFCompressor, public ICDFIndexCompressor {
 public:
  CdfFieldType GetFieldType() const override;
  uint64_t EstimateColumnBits(const KeyValues& keys) override;
  void EncodeColumn(const KeyValues& keys, CdfWrtBitStream* writer) override;

 private:
  void WriteChunk(const Column& column, CdfWrtBitStream* writer) override;
  uint64_t AnalyzeKeys(const KeyValues& keys);
  uint64_t AnalyzeRuns();

  StreamEncoder<T> m_values;
  StreamEncoder<T> m_runValues;
  StreamEncoder<int32_t> m_runLengths;
};

extern template class IntegerCompressor<int32_t>;
extern template class IntegerCompressor<int64_t>;

}  // namespace tabrinx::cdf
