#pragma once

#include "system/planar/wks_envelope.h"
#include "system/planar/wks_point_z.h"

namespace tabrinx {

// A closed, axis-aligned box. A plain value; it is empty when xmin is NaN. It has no Z range when
// zmin is NaN, and is then a WKSEnvelope. Two boxes meet in Z only when both have a range.
//
// Corners 0 to 3 are those of WKSEnvelope at zmin, and 4 to 7 the same at zmax. Axes are 0, 1, 2.
struct WKSEnvelopeZ {
  // Beside those of WKSEnvelope::SideBit.
  enum SideBit : int { kFloorInside = 16, kCeilingInside = 32 };

  double xmin = NaNDouble;
  double ymin = 0;
  double zmin = NaNDouble;
  double xmax = 0;
  double ymax = 0;
  double zmax = 0;

  constexpr WKSEnvelopeZ() = default;
  explicit WKSEnvelopeZ(const WKSEnvelope& plane) { *this = plane; }
  explicit WKSEnvelopeZ(const WKSPointZ& point) : WKSEnvelopeZ(point, point) {}
  WKSEnvelopeZ(const WKSPointZ& a, const WKSPointZ& b) { PutCoords(a.x, a.y, a.z, b.x, b.y, b.z); }
  WKSEnvelopeZ(double x1, double y1, double z1, double x2, double y2, double z2) {
    PutCoords(x1, y1, z1, x2, y2, z2);
  }
  WKSEnvelopeZ& operator=(const WKSEnvelope& plane);

  bool IsEmpty() const { return std::isnan(xmin); }
  void SetEmpty() { xmin = NaNDouble; }
  bool HasZ() const { return !std::isnan(zmin); }

  // PutCoords and SetLowerCorner normalize, so that no minimum lies above its maximum.
  void PutCoords(double x1, double y1, double z1, double x2, double y2, double z2);
  void SetLowerCorner(const WKSPointZ& corner);
  void Normalize();
  // SetZ and ScaleZ do not normalize.
  void SetZ(double low, double high) {
    zmin = low;
    zmax = high;
  }
  void ScaleZ(double factor);

  // The sides, without asking whether the box is empty.
  double XMin() const { return xmin; }
  double YMin() const { return ymin; }
  double ZMin() const { return zmin; }
  double XMax() const { return xmax; }
  double YMax() const { return ymax; }
  double ZMax() const { return zmax; }
  WKSPointZ Extent() const { return {xmax - xmin, ymax - ymin, zmax - zmin}; }
  double ExtentAlong(int axis) const { return Extent().GetCoord(axis); }

  // Coordinates and points of an empty box are NaN, its sizes 0.
  void QueryCoords(double* xminOut, double* yminOut, double* zminOut, double* xmaxOut,
                   double* ymaxOut, double* zmaxOut) const;
  double MaxExtent() const;
  double MinExtent() const;
  WKSPointZ Center() const { return (Corner(0) + Corner(OppositeCorner(0))) * 0.5; }
  // The index counts modulo 8.
  WKSPointZ Corner(int index) const;
  static int OppositeCorner(int index);
  // The corner that differs from that one on `axis` alone.
  static int NeighborCorner(int index, int axis);

  // The union has a Z range when either has one, the intersection when both have.
  void Union(const WKSEnvelopeZ& other);
  void Intersect(const WKSEnvelopeZ& other);

  // As those of WKSEnvelope.
  bool IsDisjoint(const WKSEnvelopeZ& other) const;
  int Relation(const WKSEnvelopeZ& other, int* sideMask = nullptr) const;
  // One spans the other along y, and is spanned by it along x and z.
  bool Crosses(const WKSEnvelopeZ& other) const;
  // A box with a Z range lies only in one that has a range too.
  bool Contains(const WKSEnvelopeZ& other) const;
  // A point lies in a box only if both have Z, or neither.
  bool Contains(double x, double y, double z) const;
  bool Contains(const WKSPointZ& point) const { return Contains(point.x, point.y, point.z); }

  // As those of WKSEnvelope.
  double Distance(const WKSEnvelopeZ& other) const;
  double Distance(const WKSPointZ& point) const { return Distance(WKSEnvelopeZ(point)); }
  double MinMaxDistance(const WKSEnvelopeZ& other) const;

  // Leaves an empty box empty.
  void CenterAtOrigin();
  // Moves each side outwards, or scales about the centre with `asRatio`. An axis that shrinks past
  // nothing turns around. A NaN for dz drops the Z range. Leaves an empty box empty.
  void Expand(double dx, double dy, double dz, bool asRatio);
  void Expand(const WKSPointZ& by, bool asRatio) { Expand(by.x, by.y, by.z, asRatio); }

 private:
  bool BothHaveZ(const WKSEnvelopeZ& other) const { return HasZ() && other.HasZ(); }
};

}  // namespace tabrinx
