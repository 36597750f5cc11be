// Where Krovak's projection is valid, as a list of what it is not: the cap around the antipode of
// the apex, strips along the two meridians on which the map is slit, and a thin band at a pole.

#include "coordsys/projections/azimuthal/cap.h"
#include "coordsys/projections/conic/cone.h"
#include "coordsys/projections/conic/krovak.h"
#include "coordsys/projections/frame/gaussian_sphere.h"

namespace tabrinx {
namespace {

constexpr double kSlitHalfWidth = 2e-7;

// How far from the apex the map reaches.
double ReachOf(double parallel) {
  return (179 + 46 * std::fabs(parallel) / kHalfPi) * kRadiansPerDegree - std::fabs(parallel);
}

// Up the side of `corner` first.
kx_horizon* NewExcludedBox(LonLat corner, LonLat opposite, int wrap) {
  RingBuilder ring(5, wrap);
  ring.Add(corner);
  ring.Add({corner.lon, opposite.lat});
  ring.Add(opposite);
  ring.Add({opposite.lon, corner.lat});
  ring.Close();
  return AsExcluded(ring.Finish());
}

kx_horizon* NewStrip(double meridian, double halfWidth, double south, double north) {
  const double west = meridian - halfWidth;
  const double east = meridian + halfWidth;
  const int wrap = west * east <= 0 ? KX_WRAP_BOTH : west <= 0 ? KX_WRAP_WEST : KX_WRAP_EAST;
  return NewExcludedBox({west, south}, {east, north}, wrap);
}

// Of a ring that runs around a pole for two turns, the one turn between the antimeridians. Null
// when it does not reach them.
kx_horizon* NewSingleTurn(const kx_horizon& band) {
  const double side = SignOf(PointOf(band, 0).lat);
  // Along the ring, side * longitude falls.
  const auto along = [&](int index) { return side * PointOf(band, index).lon; };
  const auto crossing = [&](int before, double limit) {
    const double share = (along(before) - limit) / (along(before) - along(before + 1));
    return LonLat{side * limit,
                  std::lerp(PointOf(band, before).lat, PointOf(band, before + 1).lat, share)};
  };
  const int end = band.npoints - 2;
  int first = 1;
  while (first < end && !(along(first) >= kPi && along(first + 1) < kPi)) ++first;
  int last = end;
  while (last > first && !(along(last) <= -kPi && along(last - 1) > -kPi)) --last;
  if (last <= first) return nullptr;

  RingBuilder ring(last - first + 4, KX_WRAP_BOTH);
  ring.Add({side * kPi, side * kHalfPi});
  ring.Add(crossing(first, kPi));
  for (int i = first + 1; i < last; ++i) ring.Add(PointOf(band, i));
  ring.Add(crossing(last - 1, -kPi));
  ring.Add({-side * kPi, side * kHalfPi});
  ring.Close();
  return AsExcluded(ring.Finish());
}

// The parts of the horizon of one map. A local value.
class Exclusions {
 public:
  explicit Exclusions(const MapParameters& p)
      : m_sphere(p.a, p.e2, CentreOfMap(p).lat),
        m_e2(p.e2),
        m_meridian(kx_angle_normalize(CentreOfMap(p).lon)),
        m_polarCentre(IsPole(CentreOfMap(p).lat)),
        m_parallel(p[KX_SLOT_STANDARD_PARALLEL_1]),
        m_azimuth(kx_angle_normalize(p[KX_SLOT_AZIMUTH])),
        m_tilt(std::fabs(m_azimuth)),
        m_reach(ReachOf(m_parallel)) {}

  kx_horizon* NewList() const {
    std::array<OwnedHorizon, 4> parts;
    int count = 0;
    parts[count++].reset(NewFarCap());
    if (!(IsHalfTurn(m_tilt) && m_polarCentre)) parts[count++].reset(NewFarSlit());
    if (!IsNearZero(m_tilt)) parts[count++].reset(NewCentreSlit());
    if (const double side = SideOfBand(); side != 0) parts[count++].reset(NewPolarBand(side));

    OwnedHorizon list(kx_horizon_new(count));
    for (int i = 0; i < count; ++i) {
      if (!list || !parts[i]) return nullptr;
      // The points pass to the list.
      list.get()[i] = *parts[i];
      list.get()[i].nparts = count;
      parts[i]->points = nullptr;
    }
    return list.release();
  }

 private:
  double FromSphere(double lat) const {
    return IsSphere(m_e2) || IsPole(lat) ? lat : m_sphere.LatitudeOfTangent(std::tan(lat));
  }

  kx_horizon* LatitudesFromSphere(kx_horizon* list) const {
    return ChangeLatitudes(list, [this](double lat) { return FromSphere(lat); });
  }

  kx_horizon* NewFarCap() const {
    const LonLat apex = {m_azimuth >= 0 ? 0 : kPi,
                         SignOf(std::sin(m_parallel)) * (kHalfPi - m_tilt)};
    if (IsPole(apex.lat)) {
      return LatitudesFromSphere(
          NewExcludedBox({-kTwoPi, apex.lat > 0 ? -kHalfPi : m_reach - kHalfPi},
                         {kTwoPi, apex.lat > 0 ? kHalfPi - m_reach : kHalfPi}, KX_WRAP_NONE));
    }
    if (IsSphere(m_e2)) return ValidCap{{m_meridian + apex.lon, apex.lat}, m_reach}.Region();

    OwnedHorizon cap(LatitudesFromSphere(ValidCap{apex, m_reach}.Region()));
    if (!cap) return nullptr;
    const bool holdsPole = std::fabs(PointOf(*cap, 0).lon) == kTwoPi;
    const double antipode = kPi - apex.lon;
    const double shift = !holdsPole && antipode != 0 && m_meridian > 0 ? kTwoPi : 0;
    for (int i = 0; i < cap->npoints; ++i) {
      // Whole turns stay whole turns.
      double& lon = cap->points[2 * i];
      const double withinTurn = kx_angle_normalize(lon);
      lon = lon - withinTurn + withinTurn / m_sphere.exponent() + m_meridian - shift;
    }
    if (holdsPole) return NewSingleTurn(*cap);
    cap->wrap = WrapAround(antipode + m_meridian - shift);
    return cap.release();
  }

  // Whether the slit of the cone meets the centre's meridian from the south.
  bool IsSlitInSouth() const { return m_azimuth * m_parallel <= 0; }

  // On an ellipsoid it also covers the longitudes for which the sphere has no room.
  kx_horizon* NewFarSlit() const {
    constexpr double kMargin = 2e-6;
    const double halfWidth =
        IsSphere(m_e2) ? kSlitHalfWidth : kPi - kPi / m_sphere.exponent() + kMargin;
    double south = -kHalfPi;
    double north = kHalfPi;
    if (m_polarCentre && IsSlitInSouth()) north = FromSphere(kHalfPi - m_tilt);
    if (m_polarCentre && !IsSlitInSouth()) south = FromSphere(m_tilt - kHalfPi);
    return NewStrip(kx_angle_normalize(m_meridian + kPi), halfWidth, south, north);
  }

  kx_horizon* NewCentreSlit() const {
    if (IsSlitInSouth()) {
      return NewStrip(m_meridian, kSlitHalfWidth, -kHalfPi, FromSphere(m_tilt - kHalfPi));
    }
    return NewStrip(m_meridian, kSlitHalfWidth, FromSphere(kHalfPi - m_tilt), kHalfPi);
  }

  // The sign of the pole that a slit runs through inside the map; 0 for none.
  double SideOfBand() const {
    if (IsNearZero(m_tilt)) return 0;
    if (IsPole(m_parallel)) {
      return m_sphere.exponent() != 1 && m_tilt <= m_reach ? SignOf(m_parallel) : 0;
    }
    const bool inReach = m_azimuth > 0 ? m_tilt <= m_reach : m_tilt >= kPi - m_reach;
    return inReach ? SignOf(m_parallel * m_azimuth) : 0;
  }

  static kx_horizon* NewPolarBand(double side) {
    constexpr double kEdge = kHalfPi - 2e-5;
    return NewExcludedBox({-side * kTwoPi, side * kEdge}, {side * kTwoPi, side * kHalfPi},
                          KX_WRAP_NONE);
  }

  GaussianSphere m_sphere;
  double m_e2;
  double m_meridian;
  bool m_polarCentre;
  double m_parallel;
  double m_azimuth;
  double m_tilt;  // of the apex from its pole
  double m_reach;
};

bool IsConvex(const MapParameters& p) {
  const double parallel = p[KX_SLOT_STANDARD_PARALLEL_1];
  const double azimuth = p[KX_SLOT_AZIMUTH];
  const bool narrow = ConvexityOfFan(std::sin(parallel)) != 0;
  if (!IsSphere(p.e2) && !IsPole(CentreOfMap(p).lat)) return narrow && IsNearZero(azimuth);
  if (IsPole(parallel)) return true;
  return narrow && (azimuth >= -KX_TOLERANCE || std::fabs(azimuth) + ReachOf(parallel) < kPi);
}

uint32_t PoleFlags(const MapParameters& p) {
  const double parallel = p[KX_SLOT_STANDARD_PARALLEL_1];
  const double azimuth = p[KX_SLOT_AZIMUTH];
  const double tilt = std::fabs(azimuth);
  const double reach = ReachOf(parallel);
  const bool plane = IsPole(parallel);
  const auto positionAt = [reach](double distance) -> uint32_t {
    if (kx_double_eq(distance, reach)) return KX_POLE_ON_OUTLINE;
    return distance < reach ? KX_POLE_INSIDE : KX_POLE_OFF_MAP;
  };

  // Of the pole on the side of the parallel, and of the other.
  uint32_t near = KX_POLE_OFF_MAP;
  uint32_t far = KX_POLE_OFF_MAP;
  if (IsNearZero(azimuth)) {
    near = plane ? KX_POLE_INSIDE : KX_POLE_ON_OUTLINE;
  } else if (IsPole(CentreOfMap(p).lat)) {
    if (plane || azimuth < 0) near = positionAt(tilt);
    if (plane || azimuth > 0) far = positionAt(kPi - tilt);
  } else {
    if (azimuth < 0 && tilt <= reach) near = KX_POLE_ON_OUTLINE;
    if (tilt >= kPi - reach) far = KX_POLE_ON_OUTLINE;
  }
  const auto fields = [](double side, uint32_t position) {
    return position == KX_POLE_OFF_MAP ? 0 : PoleOnSide(side, position, KX_POLE_POINT);
  };
  return fields(SignOf(parallel), near) | fields(-SignOf(parallel), far);
}

// An upright cone with x eastward and y northward.
bool IsRegular(const MapParameters& p) {
  return kx_double_eq(p[KX_SLOT_X_SCALE], -1) && kx_double_eq(p[KX_SLOT_Y_SCALE], 1) &&
         kx_double_eq(p[KX_SLOT_XY_PLANE_ROTATION], kHalfPi) && IsNearZero(p[KX_SLOT_AZIMUTH]);
}

}  // namespace

kx_horizon* kx_krovak_horizon_gcs(const double* spheroid, double* values) {
  return Exclusions(MapParameters(spheroid, values)).NewList();
}

int kx_krovak_properties(kx_properties* properties, const kx_projcs*, const double* spheroid,
                         double angularFactor, double* values) {
  const MapParameters p(spheroid, values);
  if (IsNearZero(p[KX_SLOT_STANDARD_PARALLEL_1])) return -1;
  properties->flags |= PoleFlags(p);
  if (IsConvex(p)) properties->flags |= KX_PROPERTY_CONVEX;
  if (IsRegular(p)) properties->flags |= KX_PROPERTY_REGULAR;
  properties->pole_longitude = CentreOfMap(p).lon / angularFactor;
  return 0;
}

}  // namespace tabrinx
