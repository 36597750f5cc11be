#pragma once

#include <cstdint>

#include "cdfutilitylib/format/error.h"
#include "cdfutilitylib/format/table_info.h"

namespace tabrinx::cdf {

// What one chunk may still decode to. A few bits can ask for any amount, so a decoder takes from
// its budget before it allocates or loops.
class SizeBudget {
 public:
  void Take(uint64_t count, uint64_t bytesEach) {
    uint64_t bytes;
    if (__builtin_mul_overflow(count, bytesEach, &bytes) || bytes > m_bytesLeft) {
      ThrowError("a chunk decodes to too many bytes");
    }
    m_bytesLeft -= bytes;
  }

 private:
  uint64_t m_bytesLeft = kMaxDecodedChunkSize;
};

}  // namespace tabrinx::cdf
