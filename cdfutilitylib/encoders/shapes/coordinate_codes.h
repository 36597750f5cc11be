// What the encoders of x and y and those of Z and M have in common.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>

#include "cdfutilitylib/encoders/stream_encoder.h"
#include "cdfutilitylib/shapes/lattice.h"

namespace tabrinx::cdf {

inline constexpr char kBeyondGrid[] = "a coordinate is beyond the range of its grid";

// For the streams in which a null has a meaning. In stored files they have a code for it whether
// they use it or not, unless they hold the value 133. The null that this adds gets no turn.
template <typename T>
void ReserveNullCode(StreamEncoder<T>* stream) {
  constexpr T kPlaceholder = 133;
  if (stream->NullCount() == 0 && std::ranges::count(stream->Values(), kPlaceholder) == 0) {
    stream->AddNull();
  }
}

// What a decoder adds to the bit pattern of `from` to get `to`. A 32-bit correction keeps only the
// low bits of a larger one, and so does not always get there; it is 0 where it would make a NaN.
template <typename T>
T BitCorrection(double from, double to) {
  const auto whole =
      static_cast<int64_t>(std::bit_cast<uint64_t>(to) - std::bit_cast<uint64_t>(from));
  const auto kept = static_cast<T>(whole);
  return kept != whole && std::isnan(AddToBits(from, kept)) ? 0 : kept;
}

// Whether a count of grid steps leaves a T room for rounding. False for NaN.
template <typename T>
bool FitsCode(double steps) {
  constexpr double kLimit = sizeof(T) == sizeof(int32_t) ? 0x1p31 - 2 : 0x1p62;
  return std::abs(steps) < kLimit;
}

}  // namespace tabrinx::cdf
