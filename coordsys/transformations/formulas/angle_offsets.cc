// The geographic methods that add a constant to the angles, or do nothing. Heights stay.

#include <algorithm>

#include "coordsys/geodesy/angles.h"
#include "coordsys/transformations/slots.h"

namespace tabrinx {
namespace {

// Points are pairs of longitude and latitude in radians. Longitude wraps round, but latitude stops
// at the pole, so the way back cannot always restore it: 1.57 + 0.01 is held at about 1.5708, and
// taking off 0.01 gives 1.5608.
template <int kSign>
int Offset(const kx_geogtran*, const double*, const double*, const double* values, int n,
           double* points, double*) {
  for (int i = 0; i < n; ++i, points += 2) {
    points[0] = kx_angle_normalize(points[0] + kSign * values[KX_SLOT_LONGITUDE_OFFSET]);
    points[1] = std::clamp(points[1] + kSign * values[KX_SLOT_LATITUDE_OFFSET], -kHalfPi, kHalfPi);
  }
  return n;
}

// Adds in both directions.
int Rotate(const kx_geogtran*, const double*, const double*, const double* values, int n,
           double* points, double*) {
  for (int i = 0; i < n; ++i, points += 2) {
    points[0] = kx_angle_normalize(points[0] + values[KX_SLOT_LONGITUDE_ROTATION]);
  }
  return n;
}

// Reports all n points as done and leaves them as they are, so that a caller can run this method
// like the others.
int Keep(const kx_geogtran*, const double*, const double*, const double*, int n, double*, double*) {
  return n;
}

using Offsets = MethodParameters<KX_PAR_LONGITUDE_OFFSET, KX_PAR_LATITUDE_OFFSET>;
using None = MethodParameters<>;

}  // namespace

// The function for the forward direction comes first, then its inverse, which differs only in the
// sign.
constexpr GeographicMethod kGeographicOffsetMethod = {Offset<1>, Offset<-1>, Offsets::List,
                                                      Offsets::Check};
constexpr GeographicMethod kLongitudeRotationMethod = {Rotate, Rotate, None::List, None::Check};
constexpr GeographicMethod kNullMethod = {Keep, Keep, None::List, None::Check};

}  // namespace tabrinx
