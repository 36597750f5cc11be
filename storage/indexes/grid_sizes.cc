#include "storage/indexes/grid_sizes.h"

#include <algorithm>
#include <cmath>

namespace tabrinx {
namespace {

constexpr double kClassesPerLogUnit = 100;
constexpr size_t kMinClassesForStatistics = 10;
// The finest level is for the smaller shapes that make up this share of all sizes added up.
constexpr double kFinestLevelShare = 0.8;
// The side of the largest square of cells that one shape may occupy.
constexpr double kMaxCellsPerSide = 89;
constexpr double kLevelRatio = 3;
constexpr double kAcceptedLevelRatio = 2.9;

// In resolution steps.
constexpr double kMinimumSize = 256;
constexpr double kSizeForDegenerateShapes = 1000;
constexpr double kScaleWhenUnset = 10000;

// Keeps the logarithms and the rounding loops finite.
constexpr double kSmallestCountedSize = 1e-100;
constexpr double kLargestCountedSize = 1e100;

double SizeOfClass(int32_t sizeClass) { return std::exp(sizeClass / kClassesPerLogUnit); }

// The steps add up their rounding errors, so some round numbers come out one step higher. Tables
// store the result, and the same shapes are to give the same sizes.
double RoundUpToTwoDigits(double size) {
  double power = 1;
  while (power > size) power /= 10;
  while (size > 10 * power) power *= 10;
  double excess = 0;
  while (size > power + excess) excess += power / 10;
  return power + excess;
}

double RoundToMultiple(double size, double step) {
  double multiple = step;
  while (size > multiple * 1.001) multiple += step;
  return multiple;
}

}  // namespace

GridSizes UsableGridSizes(std::span<const double> stored) {
  GridSizes sizes{};
  for (size_t level = 0; level < std::min(stored.size(), sizes.size()); ++level) {
    if (!(stored[level] > 0 && std::isfinite(stored[level]))) break;
    sizes[level] = stored[level];
  }
  return sizes;
}

bool GridSizesGrowEnough(std::span<const double> sizes) {
  const auto tooClose = [](double a, double b) { return b > 0 && a * kAcceptedLevelRatio > b; };
  return std::ranges::adjacent_find(sizes, tooClose) == sizes.end();
}

GridSizeStatistics::GridSizeStatistics(double xyScale, const WKSEnvelope& reach)
    : m_xyScale(xyScale > 0 && std::isfinite(xyScale) ? xyScale : kScaleWhenUnset) {
  const double farthest = std::max({-reach.xmin, reach.xmax, -reach.ymin, reach.ymax});
  m_reachingSize = std::isfinite(farthest) ? farthest / kCentreCell : 0;
}

void GridSizeStatistics::AddEnvelope(const WKSEnvelope& envelope) {
  if (envelope.IsEmpty()) return;
  if (!(envelope.MaxDimension() > 0)) {
    m_degenerateSeen = true;
    return;
  }
  const double size =
      std::clamp(envelope.MaxDimension(), kSmallestCountedSize, kLargestCountedSize);
  ++m_counts[static_cast<int32_t>(std::trunc(kClassesPerLogUnit * std::log(size) + 0.5))];
  m_largestSize = std::max(m_largestSize, size);
}

GridSizes GridSizeStatistics::GetGridSizes() const {
  if (m_counts.empty() && !m_degenerateSeen) return {};
  GridSizes sizes = RawSizes();
  sizes[0] = RoundUpToTwoDigits(sizes[0]);
  for (int level = 1; level < kGridLevels && sizes[level] > 0; ++level) {
    sizes[level] = RoundToMultiple(sizes[level], sizes[level - 1]);
  }
  RaiseToMinimum(&sizes);
  MakeRoomForLargest(&sizes);
  return sizes;
}

GridSizes GridSizeStatistics::GetPointGridSizes(const WKSEnvelope& extent, int64_t rowCount) const {
  if (m_counts.empty() && !m_degenerateSeen) return {};
  const double size = std::sqrt(extent.Area() / static_cast<double>(rowCount));
  return {std::max({std::isfinite(size) ? size : 0, kMinimumSize / m_xyScale, m_reachingSize})};
}

GridSizes GridSizeStatistics::RawSizes() const {
  if (m_counts.empty()) return {kSizeForDegenerateShapes / m_xyScale};
  if (m_counts.size() < kMinClassesForStatistics) return {m_largestSize};

  double total = 0;
  for (const auto& [sizeClass, count] : m_counts) total += count * SizeOfClass(sizeClass);
  double below = 0;
  for (const auto& [sizeClass, count] : m_counts) {
    if (below >= kFinestLevelShare * total) {
      GridSizes sizes = {SizeOfClass(sizeClass)};
      for (int level = 1; level < kGridLevels; ++level) {
        const double next = kMaxCellsPerSide * sizes[level - 1];
        if (m_largestSize > next) sizes[level] = next;
      }
      return sizes;
    }
    below += count * SizeOfClass(sizeClass);
  }
  return {m_largestSize};
}

void GridSizeStatistics::RaiseToMinimum(GridSizes* sizes) const {
  double minimumSteps = std::max(kMinimumSize, std::ceil(m_reachingSize * m_xyScale));
  for (double& size : *sizes) {
    if (size == 0) break;
    const double steps = std::floor(size * m_xyScale + 0.5);
    if (steps < minimumSteps) size = minimumSteps / m_xyScale;
    minimumSteps = kLevelRatio * std::max(steps, minimumSteps);
  }
}

// A shape touches up to two more cells than it measures, so the sizes so far can leave the largest
// one without a level, and then the index could not be built at all.
void GridSizeStatistics::MakeRoomForLargest(GridSizes* sizes) const {
  int coarsest =
      static_cast<int>(std::ranges::count_if(*sizes, [](double s) { return s > 0; })) - 1;
  while (m_largestSize / (*sizes)[coarsest] > kMaxCellsPerSide - 2) {
    const double larger = kLevelRatio * (*sizes)[coarsest];
    coarsest = std::min(coarsest + 1, kGridLevels - 1);
    (*sizes)[coarsest] = larger;
  }
}

}  // namespace tabrinx
