// The kinds of line by number, and points along a line. The conventions are those of
// coordsys/geodesy/lines/geodesic.h.
#pragma once

namespace tabrinx {

// Any other number means the geodesic.
enum {
  KX_LINE_GEODESIC = 0,
  KX_LINE_RHUMB = 1,
  KX_LINE_GREAT_ELLIPSE = 2,
  KX_LINE_NORMAL_SECTION = 3,
};

void kx_geodesic_inverse_method(double a, double e2, double lon1, double lat1, double lon2,
                                double lat2, double* dist, double* az12, double* az21, int method);
void kx_geodesic_direct_method(double a, double e2, double lon1, double lat1, double dist,
                               double az, double* lon2, double* lat2, int method);
// See coordsys/geodesy/lines/line_extents.h.
int kx_geodesic_extent_method(double e2, double lon1, double lat1, double lon2, double lat2,
                              double* latMin, double* latMax, double* lonFrom, double* lonTo,
                              double* lonVertex, int method);

// Writes pairs (longitude, latitude) along the line, both ends included, and returns their number:
// one every `step`, or for a step that is not positive exactly `max` at equal distances. Unless
// `reflon` is 0, the longitudes come within half a turn of it.
//
// Nothing is written when the result is not positive. It is the negative of the number needed when
// that exceeds `max`, and 0 for coincident points, for `max` below 2 and when no int can count it.
int kx_geodesic_densify_core(double a, double e2, double lon1, double lat1, double lon2,
                             double lat2, double* points, double step, int max, double reflon,
                             int method);

inline int kx_geodesic_densify_method(double a, double e2, double lon1, double lat1, double lon2,
                                      double lat2, double* points, double step, int max,
                                      int method) {
  return kx_geodesic_densify_core(a, e2, lon1, lat1, lon2, lat2, points, step, max, 0, method);
}

// Defines kx_<line>_densify() and, with `reflon`, kx_<line>_densify_ext().
#define KX_DENSIFY(line, method)                                                                 \
  inline int kx_##line##_densify_ext(double a, double e2, double lon1, double lat1, double lon2, \
                                     double lat2, double* points, double step, int max,          \
                                     double reflon) {                                            \
    return kx_geodesic_densify_core(a, e2, lon1, lat1, lon2, lat2, points, step, max, reflon,    \
                                    method);                                                     \
  }                                                                                              \
  inline int kx_##line##_densify(double a, double e2, double lon1, double lat1, double lon2,     \
                                 double lat2, double* points, double step, int max) {            \
    return kx_geodesic_densify_method(a, e2, lon1, lat1, lon2, lat2, points, step, max, method); \
  }
KX_DENSIFY(geodesic, KX_LINE_GEODESIC)
KX_DENSIFY(rhumb, KX_LINE_RHUMB)
KX_DENSIFY(great_ellipse, KX_LINE_GREAT_ELLIPSE)
KX_DENSIFY(normal_section, KX_LINE_NORMAL_SECTION)
#undef KX_DENSIFY

}  // namespace tabrinx
