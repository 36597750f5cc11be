/*
 * Makes one-part horizon lists, boxes and rings, through RingBuilder. The builder fills a block of
 * a size fixed at the start; if memory fails or a point too many arrives, it drops the list, and
 * later calls do nothing. Callers therefore add points without checks and look only at the result
 * of Finish.
 */
#include "coordsys/horizons/part.h"

#include <algorithm>

#include "coordsys/runtime/memory.h"

namespace tabrinx {

std::optional<int> StepCount(double span, double step) {
  constexpr double kMaxCount = 1e7;  // a ring of several such runs can still be counted in an int
  const double count = span / step + 0.5;
  // Also turns away NaN, and must come before the cast, which is undefined for a number too large
  // for an int. A span of 10 in steps of 3 gives 3.83 and so 3.
  if (!(step > 0 && count >= 0 && count <= kMaxCount)) return std::nullopt;
  return static_cast<int>(count);
}

kx_horizon* NewBoxHorizon(LonLat minimum, LonLat maximum, int wrap) {
  RingBuilder corners(2, wrap);
  corners.Add(minimum);
  corners.Add(maximum);
  kx_horizon* box = corners.Finish();
  if (box) box->kind = KX_HORIZON_BOX;
  return box;
}

kx_horizon* ReversedRing(kx_horizon* list) {
  for (int i = 0, j = list ? list->npoints - 1 : 0; i < j; ++i, --j) {
    std::swap_ranges(list->points + 2 * i, list->points + 2 * i + 2, list->points + 2 * j);
  }
  return list;
}

int WrapAround(double centre, double limit) {
  if (std::fabs(centre) < limit) return KX_WRAP_BOTH;
  return centre < 0 ? KX_WRAP_WEST : KX_WRAP_EAST;
}

kx_horizon* NewZoneHorizon(double meridian, LonLat corner) {
  meridian = kx_angle_normalize(meridian);
  // A meridian at 170 degrees with 90 to each side gives 80 to 260, which wraps eastward only.
  // nextafter lets a meridian exactly as far from 0 as the half width still count as both ways.
  return NewBoxHorizon({meridian - corner.lon, -corner.lat}, {meridian + corner.lon, corner.lat},
                       WrapAround(meridian, std::nextafter(corner.lon, kTwoPi)));
}

kx_horizon* NewBoxRing(LonLat corner, LonLat opposite, double step) {
  const LonLat size = {opposite.lon - corner.lon, opposite.lat - corner.lat};
  const std::optional<int> across = StepCount(std::fabs(size.lon) / kRadiansPerDegree, step);
  const std::optional<int> up = StepCount(std::fabs(size.lat) / kRadiansPerDegree, step);
  // An empty count compares below any number, and a count of 0 would divide by zero in addSide.
  if (!(across > 0 && up > 0)) return nullptr;

  RingBuilder ring(2 * (*across + *up) + 1);
  // Each side leaves out its end, where the next begins, so four sides give 2 * (across + up)
  // points and Close one more.
  const auto addSide = [&ring](LonLat from, LonLat to, int steps) {
    ring.Add(from);
    ring.AddSteps(from, steps - 1, {(to.lon - from.lon) / steps, (to.lat - from.lat) / steps});
  };
  addSide(corner, {corner.lon, opposite.lat}, *up);
  addSide({corner.lon, opposite.lat}, opposite, *across);
  addSide(opposite, {opposite.lon, corner.lat}, *up);
  addSide({opposite.lon, corner.lat}, corner, *across);
  ring.Close();
  return ring.Finish();
}

RingBuilder::RingBuilder(int capacity, int wrap) : m_list(kx_horizon_new(1)), m_capacity(capacity) {
  if (!m_list) return;
  m_list->kind = KX_HORIZON_POLYGON;
  m_list->inclusive = 1;
  m_list->wrap = wrap;
  m_list->points = static_cast<double*>(kx_mem_alloc(2 * sizeof(double) * capacity));
  if (!m_list->points) m_list.reset();
}

void RingBuilder::Add(LonLat point) {
  if (m_list && m_list->npoints == m_capacity) m_list.reset();
  if (!m_list) return;
  double* pair = m_list->points + 2 * m_list->npoints++;
  pair[0] = point.lon;
  pair[1] = point.lat;
}

LonLat RingBuilder::AddSteps(LonLat from, int count, LonLat step) {
  LonLat point = from;
  for (int i = 1; i <= count; ++i) {
    // Multiplying instead of summing keeps rounding errors from piling up.
    point = {from.lon + i * step.lon, std::clamp(from.lat + i * step.lat, -kHalfPi, kHalfPi)};
    Add(point);
  }
  return point;
}

void RingBuilder::Close() {
  if (m_list && m_list->npoints > 0) Add(PointOf(*m_list, 0));
}

}  // namespace tabrinx
