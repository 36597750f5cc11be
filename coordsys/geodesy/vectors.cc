/*
 * Vector products, planes through three points, and planar tests of points against a line, a
 * triangle and a ring. kx_point_in_triangle() builds on kx_point_orientation(), first to find how
 * the corners lie and then, if they are on one line, to place the point. The ring test and the
 * extent stand alone and read pairs (x, y).
 */
#include "coordsys/geodesy/vectors.h"

#include <algorithm>

#include "coordsys/geodesy/math.h"

namespace tabrinx {
namespace {

Vector3 Load(const double* a) { return {a[0], a[1], a[2]}; }

// The sign that gives a plane the positive orientation.
double OutwardSign(const double* plane) {
  // d is -n·p, so it is negative when n points away from the origin: the plane z = 2 with n = (0,
  // 0, 1) has d = -2 and keeps its sign.
  if (std::fabs(plane[3]) > KX_TOLERANCE) return -SignOf(plane[3]);
  return SignOf(std::fabs(plane[2]) > KX_TOLERANCE ? plane[2] : plane[1]);
}

int PlaceOnLine(double ax, double ay, double bx, double by, double px, double py) {
  int side, code;
  kx_point_orientation(ax, ay, bx, by, px, py, &side, &code);
  return code;
}

}  // namespace

void kx_vec3_cross(const double* a, const double* b, double* out) {
  if (!a || !b || !out) return;
  // Both factors are copied before the first write, which lets `out` be one of them.
  const Vector3 product = Cross(Load(a), Load(b));
  out[0] = product.x;
  out[1] = product.y;
  out[2] = product.z;
}

double kx_vec3_dot(const double* a, const double* b) { return a && b ? Dot(Load(a), Load(b)) : 0; }

double kx_vec3_norm(const double* a) { return a ? kx_hypot(kx_hypot(a[0], a[1]), a[2]) : 0; }

void kx_plane_from_points(const double* p0, const double* p1, const double* p2, double* plane,
                          bool normalize, int orientation) {
  const Vector3 normal = Cross(Load(p1) - Load(p0), Load(p2) - Load(p1));
  double terms[] = {normal.x, normal.y, normal.z, -Dot(normal, Load(p0))};
  // The norm reads only the first three terms, but d is divided too, or the plane would move.
  const double length = normalize ? kx_vec3_norm(terms) : 1;
  for (double& term : terms) term /= length;
  const double sign = orientation == 0 ? 1 : SignOf(orientation) * OutwardSign(terms);
  std::ranges::transform(terms, plane, [sign](double term) { return sign * term; });
}

void kx_point_orientation(double ax, double ay, double bx, double by, double vx, double vy,
                          int* side, int* code) {
  bx -= ax;
  by -= ay;
  vx -= ax;
  vy -= ay;
  *side = (bx * vy > vx * by) - (bx * vy < vx * by);
  // Squares are enough for comparing lengths. With A = (0, 0) and B = (4, 0), V = (6, 0) gives 16
  // < 36 and is beyond the end.
  const double toB = bx * bx + by * by;
  const double toV = vx * vx + vy * vy;
  if (*side != 0) {
    *code = KX_OFF_LINE;
  } else if (bx * vx < 0 || by * vy < 0) {
    *code = KX_BEHIND_START;
  } else if (toB < toV) {
    *code = KX_BEYOND_END;
  } else {
    *code = IsNearZero(toB) || IsNearZero(toV) ? KX_AT_START : KX_ON_SEGMENT;
  }
}

bool kx_point_in_triangle(double ax, double ay, double bx, double by, double vx, double vy,
                          double px, double py) {
  int side, code;
  kx_point_orientation(ax, ay, bx, by, vx, vy, &side, &code);
  // The factor `side` lets the corners run either way round, and >= admits the boundary.
  const auto inward = [&](double x1, double y1, double x2, double y2) {
    return side * ((x1 - px) * (y2 - py) - (y1 - py) * (x2 - px)) >= 0;
  };
  switch (code) {
    case KX_OFF_LINE:
      return inward(ax, ay, bx, by) && inward(bx, by, vx, vy) && inward(vx, vy, ax, ay);
    case KX_BEYOND_END:
      return PlaceOnLine(ax, ay, vx, vy, px, py) == KX_ON_SEGMENT;
    case KX_BEHIND_START:
      return PlaceOnLine(bx, by, vx, vy, px, py) == KX_ON_SEGMENT;
    default:
      return PlaceOnLine(ax, ay, bx, by, px, py) == code;
  }
}

// Counts the crossings to the right and to the left of the point apart: only on an edge do their
// parities differ.
int kx_point_in_polygon(double x, double y, const double* points, int count) {
  if (count < 1) return KX_OUTSIDE;
  bool oddRight = false;
  bool oddLeft = false;
  const double* const end = points + 2 * static_cast<size_t>(count);
  // Starting from the last pair makes the closing edge the first one.
  for (const double *from = end - 2, *to = points; to != end; from = to, to += 2) {
    const double x1 = from[0] - x, y1 = from[1] - y;
    const double x2 = to[0] - x, y2 = to[1] - y;
    if (x2 == 0 && y2 == 0) return KX_ON_VERTEX;
    // A vertex level with the point counts as below in the first test and as above in the second.
    // A level edge crosses in neither, so after the `continue` y1 and y2 differ and can be divided
    // by.
    const bool crossesAbove = (y1 > 0) != (y2 > 0);
    const bool crossesBelow = (y1 < 0) != (y2 < 0);
    if (!crossesAbove && !crossesBelow) continue;
    const double crossing = (x2 * y1 - x1 * y2) / (y1 - y2);
    oddRight ^= crossesAbove && crossing > 0;
    oddLeft ^= crossesBelow && crossing < 0;
  }
  // In the square from (0, 0) to (4, 4), the point (1, 1) has one crossing on each side and is
  // inside. For (4, 1) the right edge crosses at 0, which counts for neither side, and only the
  // left parity is odd.
  if (oddRight != oddLeft) return KX_ON_EDGE;
  return oddRight ? KX_INSIDE : KX_OUTSIDE;
}

void kx_points_extent(const double* points, int count, double* minimum, double* maximum) {
  if (!minimum || !maximum) return;
  if (!points) count = 0;
  for (int axis = 0; axis < 2; ++axis) {
    // A NaN here gives way to the first number that follows, and stays if there is none.
    double low = count > 0 ? points[axis] : 0;
    double high = low;
    // fmin and fmax pass over NaN, the mark of a point that could not be projected.
    for (int i = 1; i < count; ++i) {
      low = std::fmin(low, points[2 * static_cast<size_t>(i) + axis]);
      high = std::fmax(high, points[2 * static_cast<size_t>(i) + axis]);
    }
    minimum[axis] = low;
    maximum[axis] = high;
  }
}

}  // namespace tabrinx
