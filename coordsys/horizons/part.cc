#include "coordsys/horizons/part.h"

#include <algorithm>

#include "coordsys/runtime/memory.h"

namespace tabrinx {

std::optional<int> StepCount(double span, double step) {
  constexpr double kMaxCount = 1e7;  // a ring of several such runs can still be counted in an int
  const double count = span / step + 0.5;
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
    point = {from.lon + i * step.lon, std::clamp(from.lat + i * step.lat, -kHalfPi, kHalfPi)};
    Add(point);
  }
  return point;
}

void RingBuilder::Close() {
  if (m_list && m_list->npoints > 0) Add(PointOf(*m_list, 0));
}

}  // namespace tabrinx
