// Molodensky's differential formulas, in full and abridged. They give a translation of the
// ellipsoid to first order, and so does their inverse: there and back misses the start by
// centimetres in full and by decimetres abridged.

#include <algorithm>

#include "coordsys/geodesy/math.h"
#include "coordsys/geodesy/radii.h"
#include "coordsys/geodesy/vectors.h"
#include "coordsys/transformations/slots.h"

namespace tabrinx {
namespace {

double Flattening(const double* spheroid) { return 1 - std::sqrt(1 - spheroid[1]); }

template <bool kAbridged, bool kForward>
int Convert(const kx_geogtran*, const double* spheroid1, const double* spheroid2,
            const double* values, int n, double* points, double* heights) {
  const double* from = kForward ? spheroid1 : spheroid2;
  const double* to = kForward ? spheroid2 : spheroid1;
  const double* shift = values + KX_SLOT_TRANSLATION;
  const Vector3 translation = (kForward ? 1 : -1) * Vector3{shift[0], shift[1], shift[2]};
  const double a = from[0];
  const double e2 = from[1];
  const double axisRatio = std::sqrt(1 - e2);
  const double da = to[0] - a;
  const double df = Flattening(to) - Flattening(from);
  const double k = a * df + Flattening(from) * da;

  for (int i = 0; i < n; ++i, points += 2) {
    const SinCos lon = SinCos::Of(points[0]);
    const SinCos lat = SinCos::Of(points[1]);
    const double meridian = kx_radius_meridian(a, e2, points[1]);
    const double normal = kx_radius_prime_vertical(a, e2, points[1]);

    // The shift in metres: that of the centre, then what the change of shape adds.
    const double east = Dot(translation, {-lon.sin, lon.cos, 0});
    double north = Dot(translation, {-lat.sin * lon.cos, -lat.sin * lon.sin, lat.cos});
    double up = Dot(translation, {lat.cos * lon.cos, lat.cos * lon.sin, lat.sin});
    if constexpr (kAbridged) {
      north += 2 * k * lat.sin * lat.cos;
      up += k * Square(lat.sin) - da;
    } else {
      const double w = kx_radius_w(e2, points[1]);
      north += lat.sin * lat.cos * (e2 / w * da + (meridian / axisRatio + axisRatio * normal) * df);
      up += axisRatio * a / w * Square(lat.sin) * df - w * da;
    }

    const double height = heights && !kAbridged ? heights[i] : 0;
    const double turn = kx_double_eq(lat.cos, 0) ? 0 : east / ((normal + height) * lat.cos);
    points[0] = kx_angle_normalize(points[0] + turn);
    points[1] = std::clamp(points[1] + north / (meridian + height), -kHalfPi, kHalfPi);
    if (heights) heights[i] += up;
  }
  return n;
}

using Parameters =
    MethodParameters<KX_PAR_X_TRANSLATION, KX_PAR_Y_TRANSLATION, KX_PAR_Z_TRANSLATION>;

}  // namespace

constexpr GeographicMethod kMolodenskyMethod = {Convert<false, true>, Convert<false, false>,
                                                Parameters::List, Parameters::Check};
constexpr GeographicMethod kMolodenskyAbridgedMethod = {Convert<true, true>, Convert<true, false>,
                                                        Parameters::List, Parameters::Check};

}  // namespace tabrinx
