// The cell sizes of a spatial index, and how they are chosen from the shapes of a table.

#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <span>

#include "system/planar/wks_envelope.h"

namespace tabrinx {

inline constexpr int kGridLevels = 3;
// The most cells that one shape may occupy.
inline constexpr int64_t kMaxCellsPerShape = 8000;
// So many cells of the finest level lie between the grid's origin and the coordinates' own.
inline constexpr double kCentreCell = 1 << 29;

// The finest level first. 0 is a level that does not exist, and ends the list.
using GridSizes = std::array<double, kGridLevels>;

// The levels that stored sizes stand for: the first three, up to one that is no positive number.
GridSizes UsableGridSizes(std::span<const double> stored);

// Whether each size is about three times the one before it, or more.
bool GridSizesGrowEnough(std::span<const double> sizes);

// Chooses grid sizes from the envelopes of all rows of one build.
class GridSizeStatistics {
 public:
  // `xyScale` is the number of resolution steps in a coordinate unit. No size will be too small for
  // the cells to reach all of `reach`.
  GridSizeStatistics(double xyScale, const WKSEnvelope& reach);

  // An empty envelope is not counted.
  void AddEnvelope(const WKSEnvelope& envelope);

  // Sizes on which every envelope fits; none when there was no envelope.
  GridSizes GetGridSizes() const;
  // One level with about one of the `rowCount` points in each cell of `extent`.
  GridSizes GetPointGridSizes(const WKSEnvelope& extent, int64_t rowCount) const;

 private:
  GridSizes RawSizes() const;
  void RaiseToMinimum(GridSizes* sizes) const;
  void MakeRoomForLargest(GridSizes* sizes) const;

  double m_xyScale;
  double m_reachingSize;
  // How many envelopes each size class has; class k is the size e^(k / 100).
  std::map<int32_t, int64_t> m_counts;
  double m_largestSize = 0;
  bool m_degenerateSeen = false;
};

}  // namespace tabrinx
