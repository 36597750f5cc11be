// Goode_Homolosine, of the sphere of radius a: sinusoidal up to the latitude at which Mollweide's
// parallel is equally long, and beyond it Mollweide, moved towards the equator to close the gap.
// Option 1 cuts the oceans open and 2 the continents, into lobes with meridians of their own.

#include <span>

#include "coordsys/projections/frame/cuts.h"
#include "coordsys/projections/world/homolosine.h"

namespace tabrinx {
namespace {

// In degrees from the central meridian. A lobe ends where the next begins.
struct Lobe {
  double west;
  // The longitude that is drawn straight and upright in this lobe.
  double meridian;
};

// From west to east.
struct Lobes {
  std::span<const Lobe> north;
  std::span<const Lobe> south;
};

// In each row the first lobe begins at -180 and the last one ends at 180; LobeMeridian relies on
// the order from west to east.
constexpr Lobe kWhole[] = {{-180, 0}};
constexpr Lobe kLandNorth[] = {{-180, -100}, {-40, 30}};
constexpr Lobe kLandSouth[] = {{-180, -160}, {-100, -60}, {-20, 20}, {80, 140}};
constexpr Lobe kOceanNorth[] = {{-180, -140}, {-100, -10}, {60, 130}};
constexpr Lobe kOceanSouth[] = {{-180, -110}, {-60, 20}, {100, 140}};
// Indexed by the option, so the order of the rows matters.
constexpr Lobes kModes[] = {{kWhole, kWhole}, {kLandNorth, kLandSouth}, {kOceanNorth, kOceanSouth}};
constexpr int kUninterrupted = 0;

int ModeOf(const MapParameters& p) {
  const int mode = ChoiceOf(p[KX_SLOT_OPTION]);
  // An option outside the table gives the uninterrupted map, not an error.
  return mode >= 0 && mode < std::ssize(kModes) ? mode : kUninterrupted;
}

class Goode {
 public:
  // m_gap is computed from m_mollweide and so must stay declared after it. It is how much farther
  // from the equator Mollweide puts the joining parallel than the sinusoidal map does.
  explicit Goode(const MapParameters& p)
      : m_meridian(p),
        m_radius(p.a),
        m_mode(ModeOf(p)),
        m_sinusoidal(p.OnSphere(p.a)),
        m_mollweide(p),
        m_gap(m_mollweide.AtLatitude(kJoin).y - p.a * kJoin) {}

  XY Forward(LonLat point) const {
    const double difference = m_meridian.DifferenceTo(point.lon);
    const double lobe = LobeMeridian(difference, point.lat >= 0);
    const bool polar = std::fabs(point.lat) > kJoin;
    const Parallel parallel =
        polar ? m_mollweide.AtLatitude(point.lat) : m_sinusoidal.AtLatitude(point.lat);
    // A lobe's meridian keeps the x it has on the equator, and the rest is scaled about it. In
    // option 1, a northern point at -150 belongs to the lobe of -100, so x is -50 degrees times
    // the scale, less 100 degrees times the radius.
    return {parallel.scale * (difference - lobe) + m_radius * lobe,
            parallel.y - (polar ? SignOf(point.lat) * m_gap : 0)};
  }

  // A point between the lobes is not refused: it gets a longitude of the neighbouring lobe.
  LonLat Inverse(XY point) const {
    if (std::fabs(SnapToRim(point.x / m_radius)) > kPi) return kNoLonLat;
    if (std::fabs(SnapToOne(point.y / m_mollweide.top())) > 1) return kNoLonLat;
    // A lobe narrows towards its own meridian and so stays between its ends on the equator, where
    // x / radius is the longitude; that makes x enough to find the lobe.
    const double lobe = LobeMeridian(point.x / m_radius, point.y >= 0);
    const double x = point.x - m_radius * lobe;
    const Parallel parallel = AtY(point.y);
    double difference = parallel.DifferenceAt(x) + lobe;
    // Parallels shorten towards the poles, so rounding in y can push a point of the rim just past
    // 180 degrees. If the parallel at the slightly altered y still holds the point, it is put on
    // the rim.
    if (std::fabs(difference) > kPi &&
        std::fabs(AtY(point.y * kLowerByRounding).DifferenceAt(x) + lobe) <= kPi) {
      difference = std::copysign(kPi, difference);
    }
    return {m_meridian.LongitudeAt(difference), parallel.lat};
  }

 private:
  static constexpr double kJoin = 40.736662189751414 * kRadiansPerDegree;

  Parallel AtY(double y) const {
    // The sinusoidal y is radius times latitude, so the join lies at this y on the map. Beyond it
    // the gap that Forward took off is added again before Mollweide is inverted.
    const bool polar = std::fabs(y) > m_radius * kJoin;
    return polar ? m_mollweide.AtY(y + SignOf(y) * m_gap) : m_sinusoidal.AtY(y);
  }

  // Searches from the east for the first lobe that begins at or west of the longitude; lobe 0
  // takes whatever is left. On the south of option 1, -30 passes the lobes at 80 and -20 and stops
  // at -100, whose meridian is -60. A longitude within kCutRounding west of a cut counts as east
  // of it.
  double LobeMeridian(double difference, bool north) const {
    const std::span<const Lobe> lobes = north ? kModes[m_mode].north : kModes[m_mode].south;
    size_t i = lobes.size() - 1;
    while (i > 0 && difference < lobes[i].west * kRadiansPerDegree - kCutRounding) --i;
    return lobes[i].meridian * kRadiansPerDegree;
  }

  CentralMeridian m_meridian;
  double m_radius;
  int m_mode;
  SinusoidalParallels m_sinusoidal;
  MollweideParallels m_mollweide;
  double m_gap;
};

kx_horizon* Region(const double* spheroid, double* values) {
  const int mode = ModeOf(MapParameters(spheroid, values));
  if (mode == kUninterrupted) return kx_horizon_world(spheroid, values);
  const double meridian = kx_angle_normalize(values[KX_SLOT_CENTRAL_MERIDIAN]);
  HorizonParts cuts;
  // The outer edge of the map is cut from pole to pole, the inner edges in one hemisphere each.
  cuts.Add(NewMeridianCut(kx_angle_normalize(meridian + kPi)));
  for (const double pole : {kHalfPi, -kHalfPi}) {
    // The first lobe is skipped because its western end is the edge already cut. Option 1 so gets
    // one half cut in the north and three in the south.
    for (const Lobe& lobe : (pole > 0 ? kModes[mode].north : kModes[mode].south).subspan(1)) {
      const double lon = kx_angle_normalize(meridian + lobe.west * kRadiansPerDegree);
      cuts.Add(NewHalfMeridianCut(lon, pole));
    }
  }
  return cuts.Finish();
}

// Clockwise from the pole of the south-western lobe.
kx_horizon* NewLobesOutline(const Lobes& lobes) {
  // Each lobe has its own image of the pole, so the pole is entered once per lobe, at that lobe's
  // meridian.
  LonLatPath ring = {{lobes.south.front().meridian * kRadiansPerDegree, -kHalfPi}};
  // The margin keeps the two outer edges apart, as -180 and 180 are the same meridian.
  AppendMeridian(&ring, -kPi + kCutMargin, -kHalfPi, kHalfPi);
  for (size_t i = 0; i < lobes.north.size(); ++i) {
    if (i > 0) AppendNotch(&ring, lobes.north[i].west * kRadiansPerDegree, kHalfPi);
    ring.push_back({lobes.north[i].meridian * kRadiansPerDegree, kHalfPi});
  }
  AppendMeridian(&ring, kPi - kCutMargin, kHalfPi, -kHalfPi);
  // Back from east to west, with the pole of each lobe before the notch on its western side. Lobe
  // 0 is left out since its pole opened the ring and closes it below.
  for (size_t i = lobes.south.size() - 1; i > 0; --i) {
    ring.push_back({lobes.south[i].meridian * kRadiansPerDegree, -kHalfPi});
    AppendNotch(&ring, lobes.south[i].west * kRadiansPerDegree, -kHalfPi);
  }
  ring.push_back(ring.front());
  return NewValidRing(ring);
}

kx_horizon* Outline(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  const int mode = ModeOf(p);
  // The lobes are given relative to the central meridian, so the outline is projected with centred
  // parameters.
  return ProjectOutline<Goode>(
      mode == kUninterrupted ? PointedWorld<kCutMargin>() : NewLobesOutline(kModes[mode]),
      p.Centred());
}

uint32_t Flags(const MapParameters& p) {
  constexpr uint32_t kAlways =
      KX_PROPERTY_WHOLE_WORLD | BothPoles(KX_POLE_ON_OUTLINE, KX_POLE_POINT);
  return ModeOf(p) == kUninterrupted ? kAlways : kAlways | KX_PROPERTY_INTERRUPTED;
}

bool Extent(const kx_projcs* projcs, double* minimum, double* maximum) {
  // These four points serve for the interrupted maps too: lobes keep their places along the
  // equator, and y does not depend on the longitude.
  return ExtentOfPoints(projcs, {KX_SLOT_CENTRAL_MERIDIAN},
                        {{-kPi, 0}, {0, kHalfPi}, {kPi, 0}, {0, -kHalfPi}}, minimum, maximum);
}

}  // namespace

extern constexpr ProjectionMethod kGoodeHomolosineMethod =
    MethodOf<Goode, Parameters<Optional(KX_PAR_OPTION), Required(KX_PAR_CENTRAL_MERIDIAN)>>({
        .horizon_gcs = Region,
        .horizon_pcs = Outline,
        .properties = PropertiesBy<Flags>,
        .extent = Extent,
    });

}  // namespace tabrinx
