// The parallels of the two equal-area maps that Goode's homolosine is put together from.
#pragma once

#include "coordsys/projections/frame/meridian_arc.h"
#include "coordsys/projections/world/pseudocylinder.h"

namespace tabrinx {

// Sinusoidal: every parallel has its true length and its true distance from the equator, on an
// ellipsoid too.
class SinusoidalParallels {
 public:
  explicit SinusoidalParallels(const MapParameters& p) : m_a(p.a), m_e2(p.e2), m_arc(p.a, p.e2) {}

  Parallel AtLatitude(double lat) const { return {lat, m_arc.Of(lat), Scale(lat)}; }
  Parallel AtY(double y) const {
    const double lat = m_arc.ToLatitude(y);
    return {lat, y, Scale(lat)};
  }

 private:
  double Scale(double lat) const;

  double m_a;
  double m_e2;
  MeridianArc m_arc;
};

// Mollweide: the sphere of radius a in an ellipse twice as wide as high,
//   x = (2√2 / pi) a dlon cos theta,   y = √2 a sin theta,   2 theta + sin 2 theta = pi sin lat.
// A y beyond the map gives the pole.
class MollweideParallels {
 public:
  explicit MollweideParallels(const MapParameters& p) : m_top(std::numbers::sqrt2 * p.a) {}

  Parallel AtLatitude(double lat) const;
  Parallel AtY(double y) const;

  double top() const { return m_top; }

 private:
  double m_top;
};

}  // namespace tabrinx
