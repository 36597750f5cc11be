/*
 * Picks the functions for a kind of line by its number and passes calls on to them. Densifying
 * solves the inverse problem once, for the length and the azimuth at the start, then places each
 * inner point by a direct problem from that start.
 */
#include "coordsys/geodesy/lines/line_methods.h"

#include <algorithm>
#include <climits>

#include "coordsys/geodesy/lines/geodesic.h"
#include "coordsys/geodesy/lines/line_extents.h"
#include "coordsys/geodesy/lines/plane_sections.h"
#include "coordsys/geodesy/lines/rhumb_line.h"
#include "coordsys/geodesy/math.h"

namespace tabrinx {
namespace {

// Takes its types from the geodesic, so the functions of the other kinds must have the same
// parameters, even those they ignore, as the rhumb extent does with its first.
struct LineMethod {
  decltype(&kx_geodesic_inverse) inverse;
  decltype(&kx_geodesic_direct) direct;
  decltype(&kx_geodesic_extent) extent;
};

LineMethod MethodOf(int number) {
  switch (number) {
    case KX_LINE_RHUMB:
      return {kx_rhumb_inverse, kx_rhumb_direct, kx_rhumb_extent};
    case KX_LINE_GREAT_ELLIPSE:
      return {kx_great_ellipse_inverse, kx_great_ellipse_direct, kx_great_ellipse_extent};
    case KX_LINE_NORMAL_SECTION:
      return {kx_normal_section_inverse, kx_normal_section_direct, kx_normal_section_extent};
    default:
      return {kx_geodesic_inverse, kx_geodesic_direct, kx_geodesic_extent};
  }
}

}  // namespace

void kx_geodesic_inverse_method(double a, double e2, double lon1, double lat1, double lon2,
                                double lat2, double* dist, double* az12, double* az21, int method) {
  MethodOf(method).inverse(a, e2, lon1, lat1, lon2, lat2, dist, az12, az21);
}

void kx_geodesic_direct_method(double a, double e2, double lon1, double lat1, double dist,
                               double az, double* lon2, double* lat2, int method) {
  MethodOf(method).direct(a, e2, lon1, lat1, dist, az, lon2, lat2);
}

int kx_geodesic_extent_method(double e2, double lon1, double lat1, double lon2, double lat2,
                              double* latMin, double* latMax, double* lonFrom, double* lonTo,
                              double* lonVertex, int method) {
  return MethodOf(method).extent(e2, lon1, lat1, lon2, lat2, latMin, latMax, lonFrom, lonTo,
                                 lonVertex);
}

int kx_geodesic_densify_core(double a, double e2, double lon1, double lat1, double lon2,
                             double lat2, double* points, double step, int max, double reflon,
                             int method) {
  const LineMethod line = MethodOf(method);
  lon1 = kx_angle_normalize(lon1);
  lon2 = kx_angle_normalize(lon2);
  double length, az;
  line.inverse(a, e2, lon1, lat1, lon2, lat2, &length, &az, nullptr);
  // Negated so that a NaN length is turned away too.
  if (!(length > KX_TOLERANCE) || std::isinf(length) || max < 2) return 0;

  int count = max;
  if (step > 0) {
    // However long the step, both ends are needed.
    const double needed = std::max(std::ceil(length / step + 1), 2.0);
    // Checked before the cast, which is undefined for a value that int cannot hold. A length of 10
    // at step 3 needs ceil(4.33) = 5 points, at 0, 3, 6, 9 and 10.
    if (needed > INT_MAX) return 0;
    count = static_cast<int>(needed);
    if (count > max) return -count;
  } else {
    step = length / (max - 1);
  }

  for (int i = 0; i < count; ++i, points += 2) {
    // The ends are copied, not computed, so the last point carries no rounding from the direct
    // problem. Inner points are overwritten below.
    points[0] = i == 0 ? lon1 : lon2;
    points[1] = i == 0 ? lat1 : lat2;
    // Measured from the start each time, so that errors do not add up from point to point.
    if (i > 0 && i < count - 1)
      line.direct(a, e2, lon1, lat1, i * step, az, &points[0], &points[1]);
    if (std::fabs(reflon) > KX_TOLERANCE) points[0] = kx_angle_normalize_near(points[0], reflon);
  }
  return count;
}

}  // namespace tabrinx
