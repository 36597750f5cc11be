// Where the transverse Mercator projection is valid, and what its map looks like.

#include "coordsys/geodesy/lines/geodesic.h"
#include "coordsys/objects/systems/projcs.h"
#include "coordsys/projections/transverse/gauss_kruger.h"

namespace tabrinx {
namespace {

// A full circle takes 1440 of these, and ten degrees take 40.
constexpr double kStep = 0.25 * kRadiansPerDegree;

// Two discs around the points at infinity, joined by a thin strip along the far half of the
// equator.
kx_horizon* NewCutOfSphere(double a, double meridian) {
  constexpr int kDiscPoints = 1440;
  constexpr double kDiscRadius = kRadiansPerDegree;
  constexpr double kStripHalfWidth = 2e-7;
  const auto [west, east, wrap] = FarEquator(meridian, kDiscRadius);

  // Two discs of 1439 points, four ends of the strip and the closing point: 2883.
  RingBuilder ring(2 * kDiscPoints + 3, wrap);
  // Clockwise, without the point in the direction of the strip.
  const auto addDisc = [&](double centre, double stripAzimuth) {
    for (int i = 1; i < kDiscPoints; ++i) {
      LonLat point;
      // Each disc is drawn around longitude 0 on the equator and then shifted by `centre`, which
      // is right because both centres lie on the equator.
      kx_geodesic_direct(a, 0, 0, 0, a * kDiscRadius, stripAzimuth + i * kStep, &point.lon,
                         &point.lat);
      ring.Add({centre + point.lon, point.lat});
    }
  };
  addDisc(west, kHalfPi);
  // The northern edge leads east to the second disc, whose points start from its western side; the
  // southern edge leads back. Changing this order would make the ring cross itself.
  ring.Add({west + kDiscRadius, kStripHalfWidth});
  ring.Add({east - kDiscRadius, kStripHalfWidth});
  addDisc(east, -kHalfPi);
  ring.Add({east - kDiscRadius, -kStripHalfWidth});
  ring.Add({west + kDiscRadius, -kStripHalfWidth});
  ring.Close();
  return ring.Finish();
}

// The zone of the series, which narrows in two steps towards the poles. Clockwise from the north.
kx_horizon* NewSteppedZone() {
  // The pole, 40 + 20 + 40 + 40 + 279 steps and the point on the equator.
  constexpr int kQuarterPoints = 421;
  constexpr LonLat kEast = {kStep, 0};
  constexpr LonLat kSouth = {0, -kStep};
  RingBuilder builder(kQuarterPoints);
  builder.Add({0, kHalfPi});
  LonLat last = builder.AddSteps({30 * kRadiansPerDegree, kHalfPi}, 40, kSouth);
  last = builder.AddSteps(last, 20, kEast);  // to 35 degrees, at 80 north
  last = builder.AddSteps(last, 40, kSouth);
  last = builder.AddSteps(last, 40, kEast);  // to 45 degrees, at 70 north
  builder.AddSteps(last, 279, kSouth);
  // The 279 steps from 70 degrees come down to 0.25; the equator is added exactly, not as a sum of
  // steps.
  builder.Add({kZoneHalfWidth, 0});
  const OwnedHorizon quarter(builder.Finish());
  if (!quarter) return nullptr;

  constexpr int kLast = kQuarterPoints - 1;
  RingBuilder ring(4 * kLast + 1);
  // The quarters follow as north-east, south-east, south-west and north-west. Those with equal
  // signs run from pole to equator, the others backwards, and each omits its last point because
  // the next one starts there.
  for (const LonLat mirror : {LonLat{1, 1}, LonLat{1, -1}, LonLat{-1, -1}, LonLat{-1, 1}}) {
    const bool fromPole = mirror.lon == mirror.lat;
    for (int i = 0; i < kLast; ++i) {
      const LonLat point = PointOf(*quarter, fromPole ? i : kLast - i);
      ring.Add({mirror.lon * point.lon, mirror.lat * point.lat});
    }
  }
  ring.Close();
  return ring.Finish();
}

}  // namespace

FarEquator::FarEquator(double meridian, double overhang) {
  meridian = kx_angle_normalize(meridian);
  // For a meridian of 10 degrees the half runs from -260 to -80, for -10 from 80 to 260; west may
  // thus lie below -180 and east above 180.
  west = meridian >= 0 ? meridian - 3 * kHalfPi : meridian + kHalfPi;
  east = west + kPi;
  wrap = meridian >= 0 ? KX_WRAP_WEST : KX_WRAP_EAST;
  // With an overhang of one degree this holds from 89 degrees on.
  if (std::fabs(meridian) >= kHalfPi - overhang) wrap = KX_WRAP_BOTH;
}

kx_horizon* kx_gauss_kruger_horizon_gcs(const double* spheroid, double* values) {
  const double meridian = values[KX_SLOT_CENTRAL_MERIDIAN];
  // The sphere's ring encloses what is left out, the ellipsoid's what is valid.
  if (IsSphere(spheroid[1])) return AsExcluded(NewCutOfSphere(spheroid[0], meridian));
  return NewZoneHorizon(meridian, {kZoneHalfWidth, kHalfPi});
}

kx_horizon* kx_gauss_kruger_horizon_pcs(const double* spheroid, double* values) {
  const MapParameters p = MapParameters(spheroid, values).Centred();
  // The ring around the cut is reversed so that it bounds the rest of the sphere. Both outlines
  // are drawn about longitude 0, hence the centred parameters.
  return ProjectOutline<GaussKruger>(
      IsSphere(p.e2) ? ReversedRing(NewCutOfSphere(p.a, 0)) : NewSteppedZone(), p);
}

uint32_t GaussKrugerFlags(const MapParameters& p) {
  if (IsSphere(p.e2)) return kConvexWorld | BothPoles(KX_POLE_INSIDE, KX_POLE_POINT);
  return KX_PROPERTY_POLE_LINES | KX_PROPERTY_REGULAR |
         BothPoles(KX_POLE_ON_OUTLINE, KX_POLE_POINT);
}

bool kx_gauss_kruger_extent(const kx_projcs* projcs, double* minimum, double* maximum) {
  constexpr double kBelowEquator = -2e-10;
  if (!projcs) return false;
  if (IsSphere(kx_spheroid_e2(projcs->geogcs->datum->spheroid.get()))) {
    // On the far meridian y jumps from R pi on the equator to -R pi just south of it, so these two
    // points give the top and bottom, and those at 90 degrees the sides.
    return ExtentOfPoints(projcs, {KX_SLOT_CENTRAL_MERIDIAN},
                          {{-kHalfPi, 0}, {kPi, 0}, {kHalfPi, 0}, {kPi, kBelowEquator}}, minimum,
                          maximum);
  }
  return ExtentOfPoints(projcs, {KX_SLOT_CENTRAL_MERIDIAN},
                        {{-kZoneHalfWidth, 0}, {0, kHalfPi}, {kZoneHalfWidth, 0}, {0, -kHalfPi}},
                        minimum, maximum);
}

}  // namespace tabrinx
