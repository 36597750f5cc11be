// The datum shifts that move, turn and scale the ellipsoid: each point goes to geocentric
// coordinates on one spheroid, through an affine map, and back on the other.

#include <algorithm>

#include "coordsys/geodesy/math.h"
#include "coordsys/geodesy/radii.h"
#include "coordsys/geodesy/vectors.h"
#include "coordsys/transformations/slots.h"

namespace tabrinx {
namespace {

// X' = scale R X + translation, where R is a rotation, given by its rows.
struct Similarity {
  Vector3 Turned(Vector3 p) const {
    return scale * Vector3{Dot(rows[0], p), Dot(rows[1], p), Dot(rows[2], p)};
  }
  Vector3 Forward(Vector3 p) const { return Turned(p) + translation; }
  // The inverse of a rotation is its transpose.
  Vector3 Inverse(Vector3 p) const {
    const Vector3 q = p - translation;
    return 1 / scale * (q.x * rows[0] + q.y * rows[1] + q.z * rows[2]);
  }

  Vector3 translation;
  double scale = 1;
  Vector3 rows[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
};

Vector3 Triple(const double* values, int slot) {
  return {values[slot], values[slot + 1], values[slot + 2]};
}

// The frame is turned about x, then y, then z, by the full matrix and not its small-angle form.
Similarity TurnedFrame(const double* values, Vector3 angles) {
  const SinCos x = SinCos::Of(angles.x);
  const SinCos y = SinCos::Of(angles.y);
  const SinCos z = SinCos::Of(angles.z);
  return {Triple(values, KX_SLOT_TRANSLATION),
          1 + values[KX_SLOT_SCALE_DIFFERENCE],
          {{y.cos * z.cos, x.cos * z.sin + x.sin * y.sin * z.cos,
            x.sin * z.sin - x.cos * y.sin * z.cos},
           {-y.cos * z.sin, x.cos * z.cos - x.sin * y.sin * z.sin,
            x.sin * z.cos + x.cos * y.sin * z.sin},
           {y.sin, -x.sin * y.cos, x.cos * y.cos}}};
}

Similarity Translation(const double* values) { return {Triple(values, KX_SLOT_TRANSLATION)}; }

Similarity CoordinateFrame(const double* values) {
  return TurnedFrame(values, Triple(values, KX_SLOT_ROTATION));
}

// The angles turn the point, which is to turn the frame the other way.
Similarity PositionVector(const double* values) {
  return TurnedFrame(values, -1 * Triple(values, KX_SLOT_ROTATION));
}

Similarity MolodenskyBadekas(const double* values) {
  Similarity map = CoordinateFrame(values);
  const Vector3 origin = Triple(values, KX_SLOT_ROTATION_ORIGIN);
  map.translation = map.translation + (origin - map.Turned(origin));
  return map;
}

template <Similarity (*Make)(const double*), bool kForward>
int Convert(const kx_geogtran*, const double* spheroid1, const double* spheroid2,
            const double* values, int n, double* points, double* heights) {
  const Similarity map = Make(values);
  const double* from = kForward ? spheroid1 : spheroid2;
  const double* to = kForward ? spheroid2 : spheroid1;
  for (int i = 0; i < n; ++i, points += 2) {
    double height = heights ? heights[i] : 0;
    Vector3 p;
    kx_geog_to_geocentric(from[0], from[1], points[1], points[0], height, &p.x, &p.y, &p.z);
    p = kForward ? map.Forward(p) : map.Inverse(p);
    kx_geocentric_to_geog(to[0], to[1], p.x, p.y, p.z, &points[1], &points[0], &height);
    points[0] = kx_angle_normalize(points[0]);
    points[1] = std::clamp(points[1], -kHalfPi, kHalfPi);
    if (heights) heights[i] = height;
  }
  return n;
}

template <Similarity (*Make)(const double*), int... kFurtherCodes>
constexpr GeographicMethod MethodOf() {
  using Parameters = MethodParameters<KX_PAR_X_TRANSLATION, KX_PAR_Y_TRANSLATION,
                                      KX_PAR_Z_TRANSLATION, kFurtherCodes...>;
  return {Convert<Make, true>, Convert<Make, false>, Parameters::List, Parameters::Check};
}

template <Similarity (*Make)(const double*), int... kOriginCodes>
constexpr GeographicMethod TurningMethodOf() {
  return MethodOf<Make, KX_PAR_X_ROTATION, KX_PAR_Y_ROTATION, KX_PAR_Z_ROTATION, kOriginCodes...,
                  KX_PAR_SCALE_DIFFERENCE>();
}

}  // namespace

constexpr GeographicMethod kGeocentricTranslationMethod = MethodOf<Translation>();
constexpr GeographicMethod kCoordinateFrameMethod = TurningMethodOf<CoordinateFrame>();
constexpr GeographicMethod kPositionVectorMethod = TurningMethodOf<PositionVector>();
constexpr GeographicMethod kMolodenskyBadekasMethod =
    TurningMethodOf<MolodenskyBadekas, KX_PAR_X_ROTATION_ORIGIN, KX_PAR_Y_ROTATION_ORIGIN,
                    KX_PAR_Z_ROTATION_ORIGIN>();

}  // namespace tabrinx
