// The constants, forward and inverse functions (slots.h) of a map (map.h).
#pragma once

#include <new>
#include <type_traits>

#include "coordsys/projections/frame/map.h"
#include "coordsys/projections/slots.h"

namespace tabrinx {

// Gives the object a copy of `size` bytes as its values and returns the number of doubles that
// these take; -1 without memory.
int StoreConstants(kx_constants* constants, const void* bytes, size_t size);

template <class Map>
int ComputeConstants(kx_constants* constants, const double* spheroid, double* values) {
  static_assert(std::is_trivially_copyable_v<Map> && alignof(Map) <= alignof(double));
  const Map map(MapParameters(spheroid, values));
  return IsValidMap(map) ? StoreConstants(constants, &map, sizeof map) : -1;
}

// Replaces each pair by convert(pair) and counts the successes. A pair that is not finite, before
// or after, becomes NaN twice.
template <class Convert>
int ConvertEach(int count, double* points, Convert convert) {
  int converted = 0;
  for (double* pair = points; count > 0; --count, pair += 2) {
    if (std::isfinite(pair[0]) && std::isfinite(pair[1])) {
      const auto [first, second] = convert(pair[0], pair[1]);
      if (std::isfinite(first) && std::isfinite(second)) {
        pair[0] = first;
        pair[1] = second;
        ++converted;
        continue;
      }
    }
    pair[0] = pair[1] = kx_nan();
  }
  return converted;
}

// Converts with the map that ComputeConstants() stored, or without one with a map made for this
// call. 0, and the points untouched, when the map refuses its parameters.
template <class Map, bool kForward>
int ConvertPoints(const double* spheroid, double* values, int count, double* points, const int32_t*,
                  const double* constants) {
  if (!constants) {
    const Map map(MapParameters(spheroid, values));
    if (!IsValidMap(map)) return 0;
    return ConvertPoints<Map, kForward>(spheroid, values, count, points, nullptr,
                                        reinterpret_cast<const double*>(&map));
  }
  const Map& map = *std::launder(reinterpret_cast<const Map*>(constants));
  return ConvertEach(count, points, [&map](double first, double second) {
    if constexpr (kForward) {
      return map.Forward({first, second});
    } else {
      return map.Inverse({first, second});
    }
  });
}

template <class Map>
inline constexpr kx_convert_fn kForwardOf = ConvertPoints<Map, true>;
template <class Map>
inline constexpr kx_convert_fn kInverseOf = ConvertPoints<Map, false>;

}  // namespace tabrinx
