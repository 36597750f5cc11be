// Makes horizon lists of one part. Not for callers.
#pragma once

#include <optional>

#include "coordsys/geodesy/lines/line_conventions.h"
#include "coordsys/horizons/horizon.h"

namespace tabrinx {

// How many steps of `step` make up `span`, to the nearest whole number. Nothing for a step that is
// not positive or a count beyond all use.
std::optional<int> StepCount(double span, double step);

// A valid region between two corners; null without memory.
kx_horizon* NewBoxHorizon(LonLat minimum, LonLat maximum, int wrap);

// The wrap code of a part around the longitude `centre`: both ways while that is nearer to 0 than
// `limit`.
int WrapAround(double centre, double limit = kHalfPi);

// The valid box from a meridian and the equator to `corner` on all four sides.
kx_horizon* NewZoneHorizon(double meridian, LonLat corner);

// The valid box between two latitudes all around `meridian`, but for `margin` on both sides of the
// opposite one.
kx_horizon* NewWorldBox(double meridian, double south, double north, double margin);

// The edge of a box as a ring with a point every `step` degrees, which sets out along a meridian.
kx_horizon* NewBoxRing(LonLat corner, LonLat opposite, double step);

// Makes a list of one part, which may be null, an excluded region and returns it.
inline kx_horizon* AsExcluded(kx_horizon* list) {
  if (list) list->inclusive = 0;
  return list;
}

// Collects the points of a valid region in one block of a size known beforehand. A local value.
class RingBuilder {
 public:
  explicit RingBuilder(int capacity, int wrap = KX_WRAP_NONE);

  void Add(LonLat point);
  // Adds from + i * step for i = 1 to `count`, never beyond a pole, and returns the last.
  LonLat AddSteps(LonLat from, int count, LonLat step);
  // Adds the first point again.
  void Close();

  // The list, for the caller to own; null when memory or the capacity did not suffice.
  kx_horizon* Finish() { return m_list.release(); }

 private:
  OwnedHorizon m_list;
  int m_capacity;
};

// Adds a parallel in quarter degrees, from `seam`, at or just short of ±pi, to the other side.
inline constexpr int kParallelPoints = 1441;
void AddWholeParallel(RingBuilder& ring, LonLat seam);

// Turns the first part of a list, which may be null, the other way round and returns the list.
kx_horizon* ReversedRing(kx_horizon* list);

inline LonLat PointOf(const kx_horizon& part, int index) {
  return {part.points[2 * index], part.points[2 * index + 1]};
}

}  // namespace tabrinx
