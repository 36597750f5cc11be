// One geodesic of an ellipsoid, followed on Bessel's auxiliary sphere. Not for callers.
//
// On the sphere of reduced latitudes a geodesic is a great circle with the same azimuths. With
// sigma the arc along it from where it crosses the equator northward at azimuth alpha0, and
//   w = sqrt(1 + k² sin² sigma),   k² = e'² cos² alpha0,
// the length on the ellipsoid is b times the integral of w, and the ellipsoid's longitude lags
// behind the sphere's by f sin(alpha0) times the integral of (2 - f) / (1 + (1 - f) w).
// (Bessel 1825, Helmert 1880; in this notation in Karney, Algorithms for geodesics, 2013.)
//
// Each integral is a steady growth plus a wave with a period of half a turn. On the Earth's
// ellipsoids both come from Fourier series, on flatter ones from Carlson's integrals.
#pragma once

#include <array>

#include "coordsys/geodesy/math.h"

namespace tabrinx {

// The shape of an ellipsoid in the forms that geodesics need. Lengths are in units of the
// semi-major axis.
struct EllipsoidShape {
  explicit EllipsoidShape(double squaredEccentricity)
      : e2(IsSphere(squaredEccentricity) ? 0 : squaredEccentricity),
        axisRatio(std::sqrt(1 - e2)),
        flattening(e2 / (1 + axisRatio)),
        secondE2(e2 / (1 - e2)) {}

  double e2;
  double axisRatio;
  double flattening;
  double secondE2;
};

// A value for one thread. The shape must outlive it.
class GeodesicLine {
 public:
  // The piece of the line from its start to some point, on the auxiliary sphere.
  struct Arc {
    double radians;  // any number of turns; negative against the start azimuth
    SinCos angle;    // the same
    SinCos end;      // sigma of the point
  };

  GeodesicLine(const EllipsoidShape& shape, SinCos reducedLat, SinCos azimuth);

  Arc ArcOf(double radians) const;
  // To the first point with that sigma, which lies at most half a turn ahead.
  Arc ArcTo(SinCos sigma) const;
  Arc ArcOfLength(double length) const;

  double Length(const Arc& arc) const;
  // How far the end moves sideways for each radian that the start azimuth turns. On the Earth's
  // ellipsoids only good enough to steer an iteration.
  double ReducedLength(const Arc& arc) const;

  // The longitude gained on the auxiliary sphere, as a vector of any length in that direction.
  SinCos SphereLongitude(const Arc& arc) const;
  // What the longitude gained on the ellipsoid falls short of that.
  double LongitudeLag(const Arc& arc) const;
  double Longitude(const Arc& arc) const {
    return SphereLongitude(arc).Radians() - LongitudeLag(arc);
  }

  double ReducedCosine(SinCos sigma) const {
    return std::sqrt(Square(m_node.sin) + Square(m_node.cos * sigma.cos));
  }
  double GeodeticLatitude(SinCos sigma) const {
    return std::atan2(m_node.cos * sigma.sin, m_shape.axisRatio * ReducedCosine(sigma));
  }
  // The direction of travel, as a vector of the length ReducedCosine().
  SinCos Heading(SinCos sigma) const { return {m_node.sin, m_node.cos * sigma.cos}; }

 private:
  enum class Integral { kLength, kLag, kSpread };  // kSpread is that of w - 1 / w

  // rate * sigma + the sum of wave[j] * sin(2 (j + 1) sigma).
  struct Series {
    double rate;
    std::array<double, 4> wave;
  };

  double Stretch(SinCos sigma) const { return std::sqrt(1 + m_k2 * Square(sigma.sin)); }
  double Integrate(Integral integral, const Arc& arc) const;
  Series SeriesOf(Integral integral) const;
  // From the node to a sigma within a quarter turn of it.
  double ClosedForm(Integral integral, SinCos sigma) const;

  const EllipsoidShape& m_shape;
  SinCos m_reducedLat;
  SinCos m_azimuth;
  SinCos m_node;   // alpha0, with the cosine not negative
  SinCos m_start;  // sigma of the start
  double m_k2;
  double m_epsilon;  // the small number of the series: k² = 4 epsilon / (1 - epsilon)²
};

}  // namespace tabrinx
