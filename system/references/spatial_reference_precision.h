#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "platform/hresult.h"
#include "system/planar/nan_values.h"
#include "system/planar/wks_point.h"
#include "system/references/coordinate_reference.h"

namespace tabrinx {

struct ISpatialReference;

// The three kinds of values, each with a grid and a tolerance of its own.
enum ValueKind { kXYValues, kZValues, kMValues, kValueKindCount };

// The tolerance of each ValueKind; NaN is unset.
using ToleranceTriple = std::array<double, kValueKindCount>;

// The grids on which a spatial reference stores XY, Z and M values. A value, part of every spatial
// reference. A setter that fails changes nothing.
class SpatialReferencePrecision {
 public:
  // All NaN for a kind that is not set. Z and M have one origin, which stands in both places.
  struct Grid {
    WKSPoint origin;
    double scale = NaNDouble;
  };

  // The largest stored integer.
  static constexpr double GridExtent(bool highPrecision) {
    return highPrecision ? 0x1p53 - 2 : 0x1p31 - 3;
  }

  // An exact copy.
  void Assign(const SpatialReferencePrecision& source);
  // Unsets all kinds and returns to high precision; the precision flag stays.
  void Reset();
  void Unset(ValueKind kind) { m_isSet[kind] = false; }

  // Null until something has been set.
  CoordinateReferenceRecord* GetBlock() const { return m_block.get(); }

  bool Has(ValueKind kind) const { return m_isSet[kind]; }
  Grid GetGrid(ValueKind kind) const { return Has(kind) ? StoredGrid(kind) : Grid(); }
  // The corner of the domain opposite the origin.
  WKSPoint DomainEnd(ValueKind kind) const {
    const Grid grid = GetGrid(kind);
    return grid.origin + WKSPoint(GridExtent() / grid.scale);
  }
  // Twice the resolution.
  double MinimumTolerance(ValueKind kind) const { return 2 / GetGrid(kind).scale; }

  // All raise a scale below 1 to 1. NaN is E_INVALIDARG for XY and unsets Z or M. Infinite values
  // are E_INVALIDARG; a domain that gives no finite grid, such as one without width, is E_FAIL.
  HRESULT SetXYOriginAndScale(double x, double y, double scale);
  HRESULT SetXYDomain(double xmin, double xmax, double ymin, double ymax);
  HRESULT SetOriginAndScale(ValueKind zOrM, double origin, double scale);
  HRESULT SetDomain(ValueKind zOrM, double min, double max);

  bool IsHighPrecision() const { return !m_block || m_block->precision == kCrsHighPrecision; }
  void SetIsHighPrecision(bool high);
  double GridExtent() const { return GridExtent(IsHighPrecision()); }

  bool GetPrecisionFlag() const { return m_precisionFlag; }
  void SetPrecisionFlag(bool flag) { m_precisionFlag = flag; }

  // Whether the same kinds are set and the blocks are equal (see crs_equal): S_OK or S_FALSE, or
  // kErrValueNotSet when one has no block. Two without a block are `equal`.
  HRESULT IsEqual(const SpatialReferencePrecision& other, bool* equal) const;
  // Whether origins and domains agree within a few resolution steps, whether set or not.
  bool IsKindEqual(ValueKind kind, const SpatialReferencePrecision& other) const;

 private:
  struct FreeBlock {
    void operator()(CoordinateReferenceRecord* block) const { crs_free(block); }
  };

  CoordinateReferenceRecord* EnsureBlock();
  Grid StoredGrid(ValueKind kind) const;
  bool Store(ValueKind kind, const WKSPoint& origin, double scale);

  std::unique_ptr<CoordinateReferenceRecord, FreeBlock> m_block;
  std::array<bool, kValueKindCount> m_isSet = {};
  bool m_precisionFlag = true;
};

// Subtracts `origin` from both values and, unless `resolution` is 0 or NaN, rounds them to its
// nearest decimal place.
void SnapDomainToResolution(WKSPoint* pair, double origin, double resolution);

// Three-way order in which NaN equals NaN and comes last or first.
int CompareDoublesNaN(double a, double b, bool nanLast);

// The default XY origin of `reference`, rounded to its XY tolerance. False for an unknown
// coordinate system.
bool ComputeSnappedDefaultOrigin(ISpatialReference* reference, WKSPoint* origin);

}  // namespace tabrinx
