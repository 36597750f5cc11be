// The flags of the older format, such as which records are null. Their header:
//
//   1 bit    in runs; then:
//     1 bit    1
//     1 bit    the first flag
//     header   run lengths
//
// The flags come later: one bit each, or the length less 1 of each run of equal flags.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "cdfutilitylib/decoders/streams/value_stream.h"

namespace tabrinx::cdf {

// Belongs to a decoder. Throws Error for damage.
class CdfBitDecompressor {
 public:
  // Reads the header.
  void Init(CdfRdBitStream& bits);
  // One byte for each flag, 0 or 1.
  std::vector<uint8_t> DecodeBits(size_t count);

 private:
  CdfRdBitStream* m_bits = nullptr;
  bool m_inRuns = false;
  bool m_firstFlag = false;
  ValueStream<int32_t> m_runs;
};

}  // namespace tabrinx::cdf
