// Two cylindrical projections between Mercator and the equidistant one, both of the sphere of
// radius a:
//   Miller_Cylindrical   x = a (lon - lon0)         y = 1.25 a ln tan(pi/4 + 0.4 lat)
//   Gall_Stereographic   x = a (lon - lon0) / √2    y = a (1 + 1 / √2) tan(lat / 2)

#include <numbers>

#include "coordsys/projections/cylindrical/cylinder.h"
#include "coordsys/projections/frame/auxiliary_sphere.h"

namespace tabrinx {
namespace {

class Miller : public Cylinder {
 public:
  static constexpr bool kMadePerCall = true;

  explicit Miller(const MapParameters& p) : Cylinder(p, p.a), m_height(p.a / kSqueeze) {}

  XY Forward(LonLat point) const {
    return {X(point.lon), m_height * std::atanh(std::sin(kSqueeze * point.lat))};
  }
  LonLat Inverse(XY point) const {
    return {Longitude(point.x), std::atan(std::sinh(point.y / m_height)) / kSqueeze};
  }

 private:
  // A latitude is drawn where Mercator has this share of it.
  static constexpr double kSqueeze = 0.8;

  double m_height;
};

class GallStereographic : public Cylinder {
 public:
  explicit GallStereographic(const MapParameters& p)
      : Cylinder(p, p.a / std::numbers::sqrt2), m_height(p.a + p.a / std::numbers::sqrt2) {}

  XY Forward(LonLat point) const { return {X(point.lon), m_height * std::tan(point.lat / 2)}; }
  LonLat Inverse(XY point) const { return {Longitude(point.x), 2 * std::atan2(point.y, m_height)}; }

 private:
  double m_height;
};

}  // namespace

extern constexpr ProjectionMethod kMillerMethod =
    RectangularWorldMethod<Miller, MeridianParameters>();
extern constexpr ProjectionMethod kMillerAuxiliarySphereMethod =
    RectangularWorldMethod<OnAuxiliarySphere<Miller>, WithSphereType<MeridianParameters>>();
extern constexpr ProjectionMethod kGallStereographicMethod =
    RectangularWorldMethod<GallStereographic, MeridianParameters>();

}  // namespace tabrinx
