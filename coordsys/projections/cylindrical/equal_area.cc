// Cylindrical_Equal_Area, and Behrmann, whose standard parallels lie at 30 degrees:
//   x = k (lon - lon0),   y = (R² / k) sin beta
// with k the radius of the standard parallel, R the authalic radius and beta the authalic latitude.
// A y beyond the map gives the pole.

#include "coordsys/geodesy/auxiliary_latitudes.h"
#include "coordsys/projections/cylindrical/cylinder.h"

namespace tabrinx {
namespace {

class EqualArea : public Cylinder {
 public:
  explicit EqualArea(const MapParameters& p) : Cylinder(p, CylinderRadius(p)), m_e2(p.e2) {
    const double authalicRadius = kx_radius_authalic(p.a, p.e2);
    m_top = authalicRadius * (authalicRadius / radius());
    if (!IsSphere(m_e2)) kx_lat_authalic_coef(m_e2, m_authalic, KX_AUXLAT_ALL);
  }

  XY Forward(LonLat point) const {
    const double beta = kx_lat_geodetic_to_authalic_coef(m_e2, point.lat, m_authalic);
    return {X(point.lon), m_top * std::sin(beta)};
  }

  LonLat Inverse(XY point) const {
    const double sine = point.y / m_top;
    const double beta =
        kx_double_eq(std::fabs(sine), 1) ? SignOf(sine) * kHalfPi : ClampedAsin(sine);
    return {Longitude(point.x), kx_lat_authalic_to_geodetic_coef(m_e2, beta, m_authalic)};
  }

 private:
  double m_e2;
  double m_top;
  kx_auxlat_coef m_authalic = {};
};

struct Behrmann : EqualArea {
  explicit Behrmann(const MapParameters& p)
      : EqualArea(p.With(KX_SLOT_STANDARD_PARALLEL_1, kPi / 6)) {}
};

}  // namespace

extern constexpr ProjectionMethod kCylindricalEqualAreaMethod =
    RectangularWorldMethod<EqualArea, SecantParameters>(/*extent=*/nullptr);
extern constexpr ProjectionMethod kBehrmannMethod =
    RectangularWorldMethod<Behrmann, MeridianParameters>();

}  // namespace tabrinx
