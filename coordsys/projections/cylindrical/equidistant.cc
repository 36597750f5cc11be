// The equidistant cylindrical projections, which keep the lengths along the meridians:
//   x = k (lon - lon0),   y = M(lat)
// with k the radius of the standard parallel and M the meridian arc. Only
// Equidistant_Cylindrical_Ellipsoidal heeds the flattening, and Plate_Carree touches the equator.
// A y beyond the map gives a latitude beyond the pole.

#include "coordsys/projections/cylindrical/cylinder.h"
#include "coordsys/projections/frame/auxiliary_sphere.h"
#include "coordsys/projections/frame/meridian_arc.h"

namespace tabrinx {
namespace {

class EquidistantEllipsoidal : public Cylinder {
 public:
  explicit EquidistantEllipsoidal(const MapParameters& p)
      : Cylinder(p, CylinderRadius(p)), m_arc(p.a, p.e2) {}

  XY Forward(LonLat point) const { return {X(point.lon), m_arc.Of(point.lat)}; }
  LonLat Inverse(XY point) const { return {Longitude(point.x), m_arc.ToLatitude(point.y)}; }

 private:
  MeridianArc m_arc;
};

class Equidistant : public Cylinder {
 public:
  static constexpr bool kMadePerCall = true;

  explicit Equidistant(const MapParameters& p)
      : Cylinder(p, CylinderRadius(p.OnSphere(p.a))), m_a(p.a) {}

  XY Forward(LonLat point) const { return {X(point.lon), m_a * point.lat}; }
  LonLat Inverse(XY point) const { return {Longitude(point.x), point.y / m_a}; }

 private:
  double m_a;
};

struct PlateCarree : Equidistant {
  explicit PlateCarree(const MapParameters& p)
      : Equidistant(p.With(KX_SLOT_STANDARD_PARALLEL_1, 0)) {}
};

}  // namespace

extern constexpr ProjectionMethod kPlateCarreeMethod =
    RectangularWorldMethod<PlateCarree, MeridianParameters>();
extern constexpr ProjectionMethod kEquidistantCylindricalMethod =
    RectangularWorldMethod<Equidistant, SecantParameters>();
extern constexpr ProjectionMethod kEquidistantCylindricalAuxiliarySphereMethod =
    RectangularWorldMethod<OnAuxiliarySphere<Equidistant>, WithSphereType<SecantParameters>>();
extern constexpr ProjectionMethod kEquidistantCylindricalEllipsoidalMethod =
    RectangularWorldMethod<EquidistantEllipsoidal, SecantParameters>();

}  // namespace tabrinx
