// What the four kinds of line between two points have in common: the answers for pairs that fix no
// line, the azimuths at the poles, and the meridians, along which all but the rhumb line agree.
// Not for callers; coordsys/geodesy/lines/geodesic.h tells the conventions.
#pragma once

#include <optional>

#include "coordsys/geodesy/math.h"

namespace tabrinx {

struct LonLat {
  // With both angles in their ranges; a latitude beyond a pole is folded over it.
  static LonLat Normalized(double lon, double lat) {
    kx_lonlat_normalize(&lon, &lat);
    return {lon, lat};
  }

  void Store(double* lonOut, double* latOut) const {
    StoreIfWanted(lonOut, lon);
    StoreIfWanted(latOut, lat);
  }

  double lon;
  double lat;
};

// The answer to an inverse problem.
struct LineMeasure {
  void Store(double* distOut, double* az12Out, double* az21Out) const {
    StoreIfWanted(distOut, dist);
    StoreIfWanted(az12Out, az12);
    StoreIfWanted(az21Out, az21);
  }

  double dist;
  double az12;
  double az21;
};

inline constexpr LonLat kNowhere = {kx_nan(), kx_nan()};
inline constexpr LineMeasure kNoMeasure = {kx_nan(), kx_nan(), kx_nan()};

// Eastward from the first to the second, the shorter way round.
inline double LongitudeStep(LonLat from, LonLat to) {
  return kx_angle_normalize(to.lon - from.lon);
}

inline bool AreCoincident(LonLat p1, LonLat p2) {
  return kx_double_eq(p1.lat, p2.lat) && (IsNearZero(LongitudeStep(p1, p2)) || IsPole(p1.lat));
}

// The azimuth at a pole of the meridian `angle`, and equally the meridian of the azimuth `angle`.
inline double TurnAtPole(double poleLat, double angle) {
  return kx_angle_normalize(poleLat > 0 ? kPi - angle : angle);
}

// The azimuth that points back along a direction of travel. Due north gives pi, not -pi.
inline double BackAzimuth(SinCos travel) { return std::atan2(0.0 - travel.sin, -travel.cos); }

inline bool IsAlongMeridian(double az) { return IsNearZero(az) || IsHalfTurn(az); }

// The reduced latitude, that of the sphere which the ellipsoid is when stretched along its axis.
inline SinCos ReducedLatitude(double axisRatio, double lat) {
  return SinCos::Towards(axisRatio * std::sin(lat), std::cos(lat));
}

// The inverse problem of two normalized points that coincide or share a meridian, be it across a
// pole. Nothing for any other pair of numbers.
std::optional<LineMeasure> MeasureAlongMeridian(double a, double e2, LonLat p1, LonLat p2);

// The direct problem of a normalized start at a pole, or of a normalized azimuth due north or
// south. Nothing for any other.
std::optional<LonLat> TravelAlongMeridian(double a, double e2, LonLat start, double dist,
                                          double az);

}  // namespace tabrinx
