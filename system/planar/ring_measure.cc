/*
 * Measures the signed area, centroid and length of planar rings and paths, and adds or thins out
 * vertices. Areas gather in AreaAndCentroid, which sums a ring relative to its first point and
 * folds the result into totals when the ring closes; lengths gather in PathMoments. The functions
 * on point arrays and those on shape buffers feed the same two accumulators, the latter reading
 * their points through ShapeParts. Parts must be closed one by one, or the points of the next
 * would continue the ring before it. Generalize splits paths at the points that
 * FarthestFromSegment picks.
 */
#include "system/planar/ring_measure.h"

#include <algorithm>

#include "system/assertion.h"
#include "system/planar/shape_layout.h"

namespace tabrinx {
namespace {

// Sums the length of paths and their moment, which is twice the length times the centroid.
struct PathMoments {
  // The sum of the ends is twice the midpoint, hence the 2 in Centroid(). From (0, 0) to (4, 0)
  // the length is 4 and the moment (16, 0), so the centroid is at 16 / 8 = 2.
  void AddSegment(const WKSPoint& from, const WKSPoint& to) {
    const double segment = (to - from).Norm(2);
    length += segment;
    moment += (to + from) * segment;
  }
  void AddPath(int count, const WKSPoint* points) {
    for (int i = 1; i < count; ++i) AddSegment(points[i - 1], points[i]);
  }
  WKSPoint Centroid() const { return length != 0 ? moment / (2 * length) : EmptyPoint(); }

  double length = 0;
  WKSPoint moment{0.0};
};

PathMoments ShapeMoments(std::span<const uint8_t> shape) {
  const std::optional<ShapeParts> parts = ShapeParts::Of(shape, GeometryType::kPolyline);
  // The NaN length is not equal to 0, so Centroid() divides by it and gives NaN coordinates.
  if (!parts) return {NaNDouble, EmptyPoint()};
  PathMoments sums;
  for (uint32_t part = 0; part < parts->PartCount(); ++part) {
    const uint32_t end = parts->PartStart(part + 1);
    // Starts at the second point of the part, so that no segment joins it to the part before.
    for (uint32_t i = parts->PartStart(part) + 1; i < end; ++i) {
      sums.AddSegment(parts->Point(i - 1), parts->Point(i));
    }
  }
  return sums;
}

// With a `centroid`, the sums must have been made to track one, as Centroid() asserts.
double Finish(AreaAndCentroid& sums, WKSPoint* centroid) {
  if (centroid) *centroid = sums.Centroid();
  return sums.Area();
}

// Returns how many points it keeps between the two. Recursing into the shorter side only bounds
// the depth by the logarithm of the count.
int GeneralizeBetween(WKSPoint* first, WKSPoint* last, double tolerance) {
  int kept = 0;
  while (WKSPoint* farthest = FarthestFromSegment(first, last, tolerance)) {
    // The farthest point is kept and becomes an end of both sides. One side is recursed into, the
    // other is what the loop goes on with.
    if (farthest - first < last - farthest) {
      kept += 1 + GeneralizeBetween(first, farthest, tolerance);
      first = farthest;
    } else {
      kept += 1 + GeneralizeBetween(farthest, last, tolerance);
      last = farthest;
    }
  }
  // No point left between the two reaches the tolerance, so all of them go.
  std::fill(first + 1, last, EmptyPoint());
  return kept;
}

}  // namespace

// A ring may arrive over several calls, since the origin and the previous point persist until it
// closes.
void AreaAndCentroid::AddPoints(int count, const WKSPoint* points) {
  if (count <= 0) return;
  int i = 0;
  if (m_fresh) {
    m_origin = points[i++];
    m_previous = WKSPoint(0.0);
    m_fresh = false;
  }
  for (; i < count; ++i) {
    const WKSPoint current = points[i] - m_origin;
    // Current before previous makes clockwise positive. The ring (0, 0), (0, 1), (1, 1), (1, 0)
    // gives 0, 1 and 1, which is twice its area of 1.
    const double cross = current.Cross(m_previous);
    m_ringArea2 += cross;
    // The triangle of the origin and two points has a third of their sum as its centroid;
    // CloseRing() does the division.
    if (m_withCentroid) m_ringMoment += (m_previous + current) * cross;
    m_previous = current;
  }
}

// The edge back to the first point needs no step, because its cross product with the origin is 0.
void AreaAndCentroid::CloseRing() {
  if (m_ringArea2 != 0) {
    m_totalArea2 += m_ringArea2;
    // Adding the origin times the area turns the relative moment into an absolute one. For the
    // unit square above, (3, 3) / 3 over a double area of 2 gives the centroid (0.5, 0.5).
    if (m_withCentroid) m_totalMoment += m_ringMoment / 3 + m_origin * m_ringArea2;
  }
  m_ringArea2 = 0;
  m_ringMoment = WKSPoint(0.0);
  m_fresh = true;
}

void AreaAndCentroid::Merge(const AreaAndCentroid& source) {
  const AreaAndCentroid other = source;  // It may be this object.
  if (other.IsBlank()) return;
  // Must precede the additions, as IsBlank() looks at the totals. A blank object holds nothing
  // that was summed without a centroid, so it can take up tracking from the other.
  m_withCentroid = other.m_withCentroid && (m_withCentroid || IsBlank());
  m_totalArea2 += other.m_totalArea2;
  m_totalMoment += other.m_totalMoment;
  if (other.m_fresh) return;

  // The chord of the other chain joins this ring; what lies between chord and chain is its sums.
  const WKSPoint chord[] = {other.m_origin, other.m_origin + other.m_previous};
  // Comes before the moment is shifted, because on a fresh ring it sets `m_origin`.
  AddPoints(2, chord);
  m_ringArea2 += other.m_ringArea2;
  // Moving the origin by d adds d to all three corners of each triangle, hence 3 times the double
  // area times d.
  m_ringMoment += other.m_ringMoment + (3 * other.m_ringArea2) * (other.m_origin - m_origin);
}

// Points added afterwards begin a new ring.
double AreaAndCentroid::Area() {
  CloseRing();
  return m_totalArea2 * 0.5;
}

WKSPoint AreaAndCentroid::Centroid() {
  TABRINX_ASSERT(m_withCentroid);
  if (m_ringArea2 != 0) CloseRing();
  return m_withCentroid && m_totalArea2 != 0 ? m_totalMoment / m_totalArea2 : EmptyPoint();
}

// Clockwise is positive, as in AreaAndCentroid: (0, 0), (0, 1), (1, 0) gives 0.5.
double TriangleArea(const WKSPoint& p1, const WKSPoint& p2, const WKSPoint& p3) {
  return 0.5 * (p3 - p1).Cross(p2 - p1);
}

double TriangleArea(const WKSPoint* three) { return TriangleArea(three[0], three[1], three[2]); }

double PartsArea(int partCount, const int* partSizes, const WKSPoint* points, WKSPoint* centroid) {
  AreaAndCentroid sums(centroid != nullptr);
  // The step moves `points` past the part just summed and only then goes to the next part.
  for (int part = 0; part < partCount; points += partSizes[part++]) {
    sums.AddPoints(partSizes[part], points);
    sums.CloseRing();
  }
  return Finish(sums, centroid);
}

double RingArea(int count, const WKSPoint* points, WKSPoint* centroid) {
  return PartsArea(1, &count, points, centroid);
}

double PathLength(int partCount, const int* partSizes, const WKSPoint* points) {
  PathMoments sums;
  for (int part = 0; part < partCount; points += partSizes[part++]) {
    sums.AddPath(partSizes[part], points);
  }
  return sums.length;
}

WKSPoint PathCentroid(int count, const WKSPoint* points, double* length) {
  PathMoments sums;
  sums.AddPath(count, points);
  if (length) *length = sums.length;
  return sums.Centroid();
}

double ShapeArea(std::span<const uint8_t> shape, WKSPoint* centroid) {
  const std::optional<ShapeParts> parts = ShapeParts::Of(shape, GeometryType::kPolygon);
  if (!parts) {
    if (centroid) *centroid = EmptyPoint();
    return NaNDouble;
  }
  AreaAndCentroid sums(centroid != nullptr);
  for (uint32_t part = 0; part < parts->PartCount(); ++part) {
    const uint32_t end = parts->PartStart(part + 1);
    for (uint32_t i = parts->PartStart(part); i < end; ++i) {
      const WKSPoint point = parts->Point(i);
      sums.AddPoints(1, &point);
    }
    sums.CloseRing();
  }
  return Finish(sums, centroid);
}

double ShapeLength(std::span<const uint8_t> shape) { return ShapeMoments(shape).length; }

WKSPoint ShapeCentroid(std::span<const uint8_t> shape) { return ShapeMoments(shape).Centroid(); }

double DistanceToLine(const WKSPoint& a, const WKSPoint& point, double angle) {
  // A second point one unit along the angle, in radians, fixes the line, which kExtendBoth then
  // continues both ways.
  const WKSPoint b = a + WKSPoint(std::cos(angle), std::sin(angle));
  double distance;
  point.NearestPointOnSegment(a, b, kExtendBoth, nullptr, nullptr, &distance);
  return distance;
}

// `out` needs room for one vertex more than there are pieces. When a and b coincide there are 0
// pieces, and the single vertex is written twice.
int DensifySegment(const WKSPoint& a, const WKSPoint& b, double maxSegmentLength, WKSPoint* out) {
  const double length = (b - a).Norm(2);
  int pieces = length == 0 ? 0 : 1;
  // Also false for NaN, which has no conversion to an integer.
  if (maxSegmentLength > 0 && length / maxSegmentLength < INT32_MAX - 1) {
    // A length of 10 with a maximum of 3 gives 4 pieces of 2.5, thus 5 vertices.
    pieces = static_cast<int>(std::ceil(length / maxSegmentLength));
  }
  out[0] = a;
  if (pieces > 1) {
    const WKSPoint step = (b - a).ScaledToLength(length / pieces);
    for (int i = 1; i < pieces; ++i) out[i] = out[i - 1] + step;
  }
  // Writes b itself, so that rounding in the repeated steps does not move the end.
  out[pieces] = b;
  return pieces + 1;
}

WKSPoint* FarthestFromSegment(WKSPoint* first, WKSPoint* last, double tolerance) {
  WKSPoint* farthest = nullptr;
  double largest = 0;
  for (WKSPoint* point = first + 1; point < last; ++point) {
    const WKSPoint nearest =
        point->NearestPointOnSegment(*first, *last, kExtendNone, nullptr, nullptr, nullptr);
    const double distance = (*point - nearest).Norm(2);
    // Starting from 0 means that a point on the segment is not chosen even at tolerance 0, so that
    // tolerance still drops points on a straight line. A NaN distance fails both tests, which
    // passes over points that are already empty.
    if (distance >= tolerance && distance > largest) {
      farthest = point;
      largest = distance;
    }
  }
  return farthest;
}

int Generalize(int count, WKSPoint* points, double tolerance) {
  if (count <= 2) return count;
  WKSPoint* last = points + count - 1;
  if (*points == *last) {
    // A closed ring has no chord to measure from, so its halves go first.
    const int middle = count / 2;
    // The halves share the middle point. The pass over the whole ring below then works on what
    // they left, may still drop the middle point, and alone gives the count.
    Generalize(middle + 1, points, tolerance);
    Generalize(count - middle, points + middle, tolerance);
  }
  return 2 + GeneralizeBetween(points, last, tolerance);
}

}  // namespace tabrinx
