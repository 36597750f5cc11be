/*
 * Keeps the origin and scale of the XY, Z and M grids in one library record, created on first use,
 * beside a flag for each kind that tells whether it is set. An origin with a scale, or a domain,
 * is turned into a grid and goes through Store, which checks the values before it changes
 * anything. A kind is marked as set only once the record exists, so a set flag means that the
 * record can be read. Much of the arithmetic corrects scales for floating-point rounding far from
 * zero. The free functions at the end round origins and order values that may be NaN.
 */
#include "system/references/spatial_reference_precision.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <new>

#include "system/objects/clone.h"
#include "system/references/spatial_reference.h"
#include "system/result_codes.h"

namespace tabrinx {
namespace {

constexpr double kHighExtent = SpatialReferencePrecision::GridExtent(true);

// Whether the end of a high-precision domain of this size, once rounded, lies beyond the grid.
bool Overshoots(double origin, double size, double scale) {
  // Subtracting the origin again yields the size that survives the rounding of the sum. At origin
  // 2^53 with scale 2, the size 2^52 - 1 comes back as 2^52, which is 2^53 steps and more than the
  // extent of 2^53 - 2.
  return ((origin + size) - origin) * scale > kHighExtent;
}

// The first double from `scale` on whose domain does not overshoot. Far from zero that can be
// billions of doubles away. The scales that fit come in runs at least as long as the gaps between
// them, so doubling steps cannot jump over the first run, and bisection finds its start.
double FirstFittingScale(double origin, double scale) {
  // Near zero the runs are single doubles and irregular.
  constexpr uint64_t kSingleSteps = 64;
  const uint64_t start = std::bit_cast<uint64_t>(scale);
  // For positive doubles, adding 1 to the bit pattern gives the next larger double, so `scale`
  // must be positive. The cap at infinity ends the search: there the size is 0, the product is
  // NaN, and NaN does not count as overshooting.
  const auto scaleAt = [start](uint64_t distance) {
    return std::bit_cast<double>(
        std::min(start + distance, std::bit_cast<uint64_t>(InfiniteDouble)));
  };
  const auto overshootsAt = [&](uint64_t distance) {
    return Overshoots(origin, kHighExtent / scaleAt(distance), scaleAt(distance));
  };

  uint64_t bad = 0;
  uint64_t good = 0;
  // Tries the distances 0, 1, 2 and so on to 64, then 128, 256 and further. A scale that fits at
  // once is returned unchanged.
  while (overshootsAt(good)) {
    bad = good;
    good = good < kSingleSteps ? good + 1 : good * 2;
  }
  // `bad` overshoots and `good` fits throughout, so they close in on the start of the run. After
  // single steps they are already neighbours and the loop is skipped.
  while (good - bad > 1) {
    const uint64_t middle = bad + (good - bad) / 2;
    (overshootsAt(middle) ? bad : good) = middle;
  }
  return scaleAt(good);
}

// The same for both axes. With some origins, such as (54.1, 31.3), one end rounds up whenever the
// other rounds down, and no scale fits both. `scale` then stays: it is off by a rounding only.
double FirstFittingScale(const WKSPoint& origin, double scale) {
  constexpr int kMostRounds = 1000;  // Where a scale fits, a few dozen find it.
  double candidate = scale;
  for (int round = 0; round < kMostRounds; ++round) {
    // Neither call lowers the scale, so an unchanged result means that it fits both axes.
    // Otherwise the y axis has moved it, and x must be tested again.
    const double next = FirstFittingScale(origin.y, FirstFittingScale(origin.x, candidate));
    if (next == candidate) return candidate;
    candidate = next;
  }
  return scale;
}

}  // namespace

void SpatialReferencePrecision::Assign(const SpatialReferencePrecision& source) {
  if (source.m_block) {
    // EnsureBlock creates the record if this object has none, so crs_copy has a target to fill.
    crs_copy(EnsureBlock(), source.GetBlock());
  } else {
    m_block.reset();
  }
  m_isSet = source.m_isSet;
  m_precisionFlag = source.m_precisionFlag;
}

void SpatialReferencePrecision::Reset() {
  // Without a record IsHighPrecision answers true, so dropping it also restores high precision.
  m_block.reset();
  m_isSet = {};
}

HRESULT SpatialReferencePrecision::SetXYOriginAndScale(double x, double y, double scale) {
  const double extent = GridExtent();
  if (!std::isfinite(scale)) return E_INVALIDARG;
  for (const double origin : {x, y}) {
    // The origin is kept and the scale gives way, downwards, where the domain setters go upwards.
    // Scale 2 at origin 2^53 becomes (2^53 - 2) / 2^52, just below 2. The y pass starts from the
    // scale that x may have lowered.
    const double roundedSize = (origin + extent / scale) - origin;
    if (std::trunc(roundedSize * scale) > extent) scale = extent / roundedSize;
  }
  return Store(kXYValues, {x, y}, scale) ? S_OK : E_INVALIDARG;
}

HRESULT SpatialReferencePrecision::SetXYDomain(double xmin, double xmax, double ymin, double ymax) {
  if (std::isunordered(xmin, xmax) || std::isunordered(ymin, ymax)) return E_INVALIDARG;
  const WKSPoint origin(xmin, ymin);
  // One scale serves both axes, so the longer side decides. In low precision, sides of 100 and 400
  // give 2147483645 / 400, about 5368709.1, and the domain becomes 400 wide on both axes. Without
  // any width the scale is infinite, and Store refuses it.
  double scale = GridExtent() / std::max(xmax - xmin, ymax - ymin);
  if (IsHighPrecision() && scale > 0) scale = FirstFittingScale(origin, scale);
  return Store(kXYValues, origin, scale) ? S_OK : E_FAIL;
}

HRESULT SpatialReferencePrecision::SetOriginAndScale(ValueKind zOrM, double origin, double scale) {
  if (std::isunordered(origin, scale)) {
    // Only the flag is cleared; the record keeps the old numbers, which GetGrid then hides.
    m_isSet[zOrM] = false;
    return S_OK;
  }
  return Store(zOrM, WKSPoint(origin), scale) ? S_OK : E_INVALIDARG;
}

HRESULT SpatialReferencePrecision::SetDomain(ValueKind zOrM, double min, double max) {
  if (std::isunordered(min, max)) return SetOriginAndScale(zOrM, NaNDouble, NaNDouble);
  double scale = GridExtent() / (max - min);
  if (IsHighPrecision() && scale > 0 && Overshoots(min, max - min, scale)) {
    // The present scale has just been found to overshoot, so the search starts at the next double.
    scale = FirstFittingScale(min, std::nextafter(scale, InfiniteDouble));
  }
  return Store(zOrM, WKSPoint(min), scale) ? S_OK : E_FAIL;
}

void SpatialReferencePrecision::SetIsHighPrecision(bool high) {
  // Creates the record even when no kind is set, since low precision can be noted nowhere else.
  crs_set_precision(EnsureBlock(), high ? kCrsHighPrecision : kCrsLowPrecision);
}

HRESULT SpatialReferencePrecision::IsEqual(const SpatialReferencePrecision& other,
                                           bool* equal) const {
  *equal = false;
  if (m_isSet != other.m_isSet) return S_FALSE;
  // With a record missing, the pointers match only if both are null. The result is kErrValueNotSet
  // even then, so a caller must look at `equal` too.
  if (!m_block || !other.m_block) {
    *equal = m_block == other.m_block;
    return kErrValueNotSet;
  }
  *equal = crs_equal(GetBlock(), other.GetBlock());
  return *equal ? S_OK : S_FALSE;
}

bool SpatialReferencePrecision::IsKindEqual(ValueKind kind,
                                            const SpatialReferencePrecision& other) const {
  if (!m_block || !other.m_block) return m_block == other.m_block;
  const Grid a = StoredGrid(kind);
  const Grid b = other.StoredGrid(kind);
  // Z and M domains are compared as if in low precision.
  const bool xy = kind == kXYValues;
  const double sizeA = GridExtent(xy && IsHighPrecision()) / a.scale;
  const double sizeB = GridExtent(xy && other.IsHighPrecision()) / b.scale;
  // With both scales at 1000, XY may differ by 2 * (0.001 + 0.001) = 0.004, but Z and M only by 2
  // / 2000 = 0.001.
  const double limit = xy ? 2 * (1 / a.scale + 1 / b.scale) : 2 / (a.scale + b.scale);
  return (a.origin - b.origin).Norm(0) <= limit && std::abs(sizeA - sizeB) <= limit;
}

CoordinateReferenceRecord* SpatialReferencePrecision::EnsureBlock() {
  if (!m_block) {
    CoordinateReferenceRecord* block = nullptr;
    if (crs_create(&block) != 0) throw std::bad_alloc();
    m_block.reset(block);
    // A missing record counts as high precision, so a new one must start that way, or the first
    // stored value could change the extent.
    crs_set_precision(block, kCrsHighPrecision);
  }
  return m_block.get();
}

SpatialReferencePrecision::Grid SpatialReferencePrecision::StoredGrid(ValueKind kind) const {
  Grid grid;
  if (kind == kXYValues) {
    crs_get_xy(GetBlock(), &grid.origin.x, &grid.origin.y, &grid.scale);
  } else {
    (kind == kZValues ? crs_get_z : crs_get_m)(GetBlock(), &grid.origin.x, &grid.scale);
    grid.origin.y = grid.origin.x;
  }
  return grid;
}

bool SpatialReferencePrecision::Store(ValueKind kind, const WKSPoint& origin, double scale) {
  // Tested before EnsureBlock, so a refused value leaves neither a new record nor a changed flag.
  if (!std::isfinite(origin.x) || !std::isfinite(origin.y) || !std::isfinite(scale)) return false;
  scale = std::max(scale, 1.0);
  if (kind == kXYValues) {
    crs_set_xy(EnsureBlock(), origin.x, origin.y, scale);
  } else {
    (kind == kZValues ? crs_set_z : crs_set_m)(EnsureBlock(), origin.x, scale);
  }
  m_isSet[kind] = true;
  return true;
}

void SnapDomainToResolution(WKSPoint* pair, double origin, double resolution) {
  *pair -= WKSPoint(origin);
  if (std::isnan(resolution) || resolution == 0) return;
  // The factor is a whole power of ten: for 0.002, -log10 is about 2.7, which rounds to 3, so
  // values keep three decimals and 12.34567 becomes 12.346. A resolution of 20 gives 0.1 and
  // rounds to tens.
  const double factor = std::pow(10.0, std::round(-std::log10(resolution)));
  *pair = WKSPoint(std::round(pair->x * factor), std::round(pair->y * factor)) / factor;
}

int CompareDoublesNaN(double a, double b, bool nanLast) {
  // 1 if only `a` is NaN, -1 if only `b` is, and 0 if both or neither are. Two NaNs then also
  // compare as 0 below, because both comparisons are false.
  const int nanOrder = int{std::isnan(a)} - int{std::isnan(b)};
  if (nanOrder != 0) return nanLast ? nanOrder : -nanOrder;
  return (a > b) - (a < b);
}

bool ComputeSnappedDefaultOrigin(ISpatialReference* reference, WKSPoint* origin) {
  if (InterfacePtr<IUnknownCoordinateSystem>(reference) != nullptr) return false;
  // Works on a clone because SetDefaultXYDomain overwrites the XY grid, and the caller's reference
  // must keep its own.
  const InterfacePtr<ISpatialReference> copy = CloneObject(reference);
  const InterfacePtr<ISpatialReferenceResolution> resolution = copy;
  const InterfacePtr<ISpatialReferenceTolerance> tolerances = copy;
  if (!resolution || !tolerances) return false;

  double scale;
  double tolerance;
  resolution->SetDefaultXYDomain();
  copy->GetXYOriginAndScale(&origin->x, &origin->y, &scale);
  tolerances->GetXYTolerance(&tolerance);
  SnapDomainToResolution(origin, 0, tolerance);
  return true;
}

}  // namespace tabrinx
