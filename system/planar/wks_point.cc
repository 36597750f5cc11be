/*
 * Vector geometry of the plane: norms, directions, nearest points, a polygon test and segment
 * intersection. Cross and Dot do the work, the sign of a cross product telling the side or the
 * sense of a turn. NearestPointOnParts walks a path and hands each segment to
 * NearestPointOnSegment, with flags that SegmentFlags has cut down to the ends of the part.
 */
#include "system/planar/wks_point.h"

#include <algorithm>
#include <cfloat>
#include <cstdio>
#include <numbers>

#include "platform/debug_output.h"
#include "system/assertion.h"

namespace tabrinx {
namespace {

// An absolute tolerance in radians, used by AngularPosition alone.
constexpr double kSameDirection = 1e-8;

// Only the two ends of a part may be prolonged.
int SegmentFlags(int partFlags, int segment, int segmentCount) {
  // With kExtendBoth and three segments, the first gets kExtendStart, the second nothing and the
  // third kExtendEnd. A single segment keeps both.
  const int ends =
      (segment == 0 ? kExtendStart : kExtendNone) | (segment + 1 == segmentCount ? kExtendEnd : 0);
  return partFlags & ends;
}

}  // namespace

void WKSPoint::QueryCoords(double* xOut, double* yOut) const {
  if (xOut) *xOut = x;
  if (yOut) *yOut = y;
}

void WKSPoint::Dump() const {
  char text[1024] = "       === point empty ===";
  if (!IsEmpty()) std::snprintf(text, sizeof text, "x%14.8f,  y%14.8f", x, y);
  WriteDebugOutput(text);
}

double WKSPoint::Norm(int p) const {
  if (p < 0 || IsEmpty()) return NaNDouble;
  switch (p) {
    case 0:
      return std::max(std::abs(x), std::abs(y));
    case 1:
      return std::abs(x) + std::abs(y);
    case 2:
      return std::sqrt(SquaredLength());
    default:
      return std::pow(std::pow(std::abs(x), p) + std::pow(std::abs(y), p), 1.0 / p);
  }
}

double WKSPoint::Angle() const { return IsEmptyOrZero() ? NaNDouble : std::atan2(y, x); }

double WKSPoint::AngleTo(const WKSPoint& other) const {
  if (IsEmptyOrZero() || other.IsEmptyOrZero()) return NaNDouble;
  // Cross and Dot share the factor of both lengths, so neither vector needs to be normalized and
  // no difference of angles has to be wrapped.
  return std::atan2(Cross(other), Dot(other));
}

double WKSPoint::AngularPosition(const WKSPoint& from, const WKSPoint& to) const {
  if (IsEmptyOrZero() || from.IsEmptyOrZero() || to.IsEmptyOrZero()) return NaNDouble;
  const double start = from.Angle();
  // Lifts angles below the start by a full turn, so that a sweep may pass the negative x axis:
  // from 170 to -170 degrees the end becomes 190, and a direction of 180 gives 0.5.
  const auto afterStart = [start](double angle) {
    return start > angle ? angle + 2 * std::numbers::pi : angle;
  };
  const double end = afterStart(to.Angle());
  const double own = afterStart(Angle());
  // The order matters: a direction equal to the start gives 0 even when there is no sweep, and the
  // third test keeps the division from a divisor near 0.
  if (std::abs(own - start) < kSameDirection) return 0;
  if (std::abs(own - end) < kSameDirection) return 1;
  if (std::abs(end - start) < kSameDirection) return -1;
  return (own - start) / (end - start);
}

int WKSPoint::Quadrant() const {
  if (x > 0) return y >= 0 ? 0 : 3;
  if (x < 0) return y <= 0 ? 2 : 1;
  return y > 0 ? 1 : y < 0 ? 3 : 0;
}

WKSPoint WKSPoint::Rotate(double angle) const {
  const double cosine = std::cos(angle);
  const double sine = std::sin(angle);
  return {x * cosine - y * sine, x * sine + y * cosine};
}

WKSPoint WKSPoint::ScaledToLength(double length) const {
  const double norm = Norm(2);
  // The norm of an empty point is NaN and fails this test too, so it is handled like the zero
  // vector. A negative length reverses the direction.
  if (norm > 0) return *this * (length / norm);
  TABRINX_ASSERT(length == 0);
  return length == 0 ? *this : EmptyPoint();
}

WKSPoint WKSPoint::Normalized(int p) const {
  const double norm = Norm(p);
  TABRINX_ASSERT(norm > 0);
  return norm > 0 ? *this / norm : EmptyPoint();
}

WKSPoint WKSPoint::NearestPointOnSegment(const WKSPoint& a, const WKSPoint& b, int flags, double* t,
                                         bool* rightSide, double* distance) const {
  const WKSPoint delta = b - a;
  const WKSPoint offset = *this - a;
  const double squaredLength = delta.SquaredLength();
  const bool atStart = squaredLength == 0 || *this == a;
  // The parameter is not clamped. For a = (0, 0), b = (4, 0) and this point (6, -3) it is 24 / 16
  // = 1.5, the point lies on the right and the line is 3 away; the result is b, or (6, 0) with
  // kExtendEnd.
  const double along = atStart ? 0 : delta.Dot(offset) / squaredLength;

  if (t) *t = along;
  if (rightSide) *rightSide = !atStart && offset.Cross(delta) >= 0;
  if (distance) *distance = (offset - along * delta).Norm(2);

  if (atStart || (along <= 0 && !(flags & kExtendStart))) return a;
  if (along >= 1 && !(flags & kExtendEnd)) return b;
  return a + along * delta;
}

WKSPoint WKSPoint::NearestPointOnParts(int flags, int partCount, const int* partSizes,
                                       const WKSPoint* points, bool asRatio, double* distanceAlong,
                                       bool* rightSide, double* totalLength) const {
  // These values stay when no candidate wins, as for an empty point or a path without points;
  // rightSide is then not written.
  WKSPoint best;
  double bestDistance = DBL_MAX;
  double bestAlong = NaNDouble;
  double length = 0;
  for (int part = 0; part < partCount; ++part) {
    const int size = partSizes[part];
    if (size <= 0) continue;
    // A part of one point counts as one segment of no length.
    const int segmentCount = std::max(size - 1, 1);
    for (int i = 0; i < segmentCount; ++i) {
      const WKSPoint& a = points[i];
      const WKSPoint& b = points[std::min(i + 1, size - 1)];
      double t;
      bool side;
      const WKSPoint candidate =
          NearestPointOnSegment(a, b, SegmentFlags(flags, i, segmentCount), &t, &side, nullptr);
      const double segmentLength = size == 1 ? 0 : (a - b).Norm(2);
      if (const double distance = Distance(candidate); distance < bestDistance) {
        best = candidate;
        bestDistance = distance;
        bestAlong = segmentLength * t + length;
        if (rightSide) *rightSide = side;
      }
      length += segmentLength;
    }
    // Parts lie back to back in one array, so this step must follow the loop over the whole part.
    points += size;
  }
  if (distanceAlong) *distanceAlong = asRatio && length != 0 ? bestAlong / length : bestAlong;
  if (totalLength) *totalLength = length;
  return best;
}

// Counts the edges that a ray to the right crosses, and one to the left. One ray passes just above
// the vertices at its height and the other just below, so the counts disagree only on an edge.
bool WKSPoint::IsInPolygon(int partCount, const int* partSizes, const WKSPoint* points,
                           bool* onBoundary) const {
  bool oddToRight = false;
  bool oddToLeft = false;
  bool isVertex = false;
  for (int part = 0; part < partCount; points += partSizes[part++]) {
    for (int i = 0; i + 1 < partSizes[part]; ++i) {
      const WKSPoint& a = points[i];
      const WKSPoint& b = points[i + 1];
      // At a vertex both rays can miss: at (2, 0) of the square 0..2 neither counts an edge.
      // Testing the first end is enough because a closed ring repeats its first point.
      isVertex |= a == *this;
      // Positive when the edge's line passes to the right of this point.
      const double side = b.y > a.y ? (b - a).Cross(*this - a) : (a - b).Cross(*this - b);
      // A point on a sloping edge has side 0 there, so neither ray counts that edge. A closed ring
      // passes a height an even number of times, so the two parities then differ.
      if ((a.y > y) != (b.y > y) && side > 0) oddToRight = !oddToRight;
      if ((a.y < y) != (b.y < y) && side < 0) oddToLeft = !oddToLeft;
    }
  }
  const bool isOnEdge = isVertex || oddToRight != oddToLeft;
  if (onBoundary) *onBoundary = isOnEdge;
  return isOnEdge || oddToRight;
}

bool SegmentIntersection(const WKSPoint& a1, const WKSPoint& a2, const WKSPoint& b1,
                         const WKSPoint& b2, double* tA, double* tB) {
  // Zero for parallel segments, even overlapping ones; the NaN set below then fails the range
  // tests. For (0, 0)-(4, 0) and (1, -1)-(1, 3) it is 16, and both parameters are 4 / 16 = 0.25.
  const double turn = (a2 - a1).Cross(b2 - b1);
  const double alongA = turn != 0 ? (b1 - a1).Cross(b2 - b1) / turn : NaNDouble;
  const double alongB = turn != 0 ? (b1 - a1).Cross(a2 - a1) / turn : NaNDouble;
  if (tA) *tA = alongA;
  if (tB) *tB = alongB;
  return alongA >= 0 && alongA <= 1 && alongB >= 0 && alongB <= 1;
}

int ComparePoints(const WKSPoint* a, const WKSPoint* b) {
  // The difference of two comparisons is -1, 0 or 1. An empty point compares as 0 with any other,
  // so it has no fixed place in a sorted array.
  if (a->x != b->x) return (a->x > b->x) - (a->x < b->x);
  return (a->y > b->y) - (a->y < b->y);
}

}  // namespace tabrinx
