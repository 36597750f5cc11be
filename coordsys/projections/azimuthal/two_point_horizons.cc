// Where Two_Point_Equidistant is valid: everywhere but in a band of 100 metres on each side of the
// arc between the antipodes of the control points. Its edge, clockwise, is the outline of the map.

#include <vector>

#include "coordsys/geodesy/lines/geodesic.h"
#include "coordsys/projections/azimuthal/cap.h"
#include "coordsys/projections/azimuthal/two_point.h"
#include "coordsys/projections/frame/cuts.h"

namespace tabrinx {
namespace {

constexpr int kArcPoints = 720;
// The round ends of the band have a point every ten degrees.
constexpr int kQuarterTurnSteps = 9;
constexpr double kEndStep = kHalfPi / kQuarterTurnSteps;
// The step of the arc that ends at a pole is divided further.
constexpr int kPolarSteps = 10;

LineMeasure Measure(LonLat from, LonLat to) {
  LineMeasure line = {};
  kx_geodesic_inverse(1, 0, from.lon, from.lat, to.lon, to.lat, &line.dist, &line.az12, nullptr);
  return line;
}

LonLat AntipodeOf(LonLat point) { return LonLat::Normalized(point.lon + kPi, -point.lat); }

// Evenly spaced, both ends among them.
LonLatPath PointsBetween(LonLat from, LonLat to, int count) {
  const LineMeasure line = Measure(from, to);
  LonLatPath path = {from};
  for (int i = 1; i < count - 1; ++i) {
    path.push_back(EndOfArc(from, line.az12, line.dist * i / (count - 1)));
  }
  path.push_back(to);
  return path;
}

// The arc without its end, with more points where it swings around a pole.
LonLatPath RefinedArc(LonLat from, LonLat to) {
  constexpr double kLongArc = 150 * kRadiansPerDegree;
  constexpr double kWidestStep = 0.25;  // degrees of longitude
  constexpr double kPointsPerDegree = 10;
  const double length = Measure(from, to).dist;
  double limit = 85 * kRadiansPerDegree;
  if (length > kLongArc) limit -= (kTwoPi - length - kLongArc) / 2;

  const LonLatPath arc = PointsBetween(from, to, kArcPoints);
  LonLatPath refined;
  for (int i = 0; i < kArcPoints - 1; ++i) {
    const double degrees = std::fabs(LongitudeStep(arc[i], arc[i + 1])) / kRadiansPerDegree;
    const bool swings = std::fabs(arc[i].lat) > limit && degrees > kWidestStep;
    const LonLatPath step = PointsBetween(
        arc[i], arc[i + 1], swings ? TruncateToInt(degrees * kPointsPerDegree + 1) : 2);
    refined.insert(refined.end(), step.begin(), step.end() - 1);
  }
  return refined;
}

// Where a ring jumps across the antimeridian, leads it along the pole instead.
LonLatPath CutAtAntimeridian(const LonLatPath& ring) {
  LonLatPath cut = {ring.front()};
  for (size_t i = 1; i < ring.size(); ++i) {
    const LonLat point = ring[i];
    const LonLat last = cut.back();
    if (std::fabs(point.lon - last.lon) > kPi) {
      const double edge = SignOf(last.lon) * kPi;
      const double pole = SignOf(point.lat) * kHalfPi;
      const double lat = std::fabs(last.lat) <= std::fabs(point.lat) ? last.lat : point.lat;
      cut.insert(cut.end(), {{edge, lat}, {edge, pole}, {-edge, pole}, {-edge, lat}});
    }
    cut.push_back(point);
  }
  return cut;
}

// Draws the band with a given half width in radians. Longitudes count from a meridian of the arc.
class Band {
 public:
  explicit Band(double halfWidth) : m_halfWidth(halfWidth) {}

  // Around an arc that meets no pole.
  LonLatPath Around(LonLat from, LonLat to) {
    const LonLatPath arc = RefinedArc(from, to);
    AddEnd(from, Measure(from, to).az12 + kHalfPi, 2 * kQuarterTurnSteps);
    for (size_t i = 0; i + 1 < arc.size(); ++i) Add(arc[i], Measure(arc[i], to).az12 - kHalfPi);
    AddEnd(to, Measure(to, from).az12 + kHalfPi, 2 * kQuarterTurnSteps);
    for (size_t i = arc.size() - 1; i > 0; --i) Add(arc[i], Measure(arc[i], from).az12 - kHalfPi);
    m_path.push_back(m_path.front());
    return CutAtAntimeridian(m_path);
  }

  // Around the meridian 0 from `lat` to a pole, and on to `farLat` of the opposite meridian where
  // there is one. `side` is the sign of the pole. One half is drawn, the other is its mirror image.
  LonLatPath AlongMeridian(double side, double lat, std::optional<double> farLat) {
    const double pole = side * kHalfPi;
    const double across = side * kHalfPi;
    const LonLat besidePole = EndOfArc({0, pole}, across, m_halfWidth);
    m_path = {{-side * kPi, pole}, {side * kPi, pole}};
    if (farLat) {
      AddEnd({kPi, *farLat}, -across - kHalfPi, kQuarterTurnSteps + 1);
      m_path[2].lon = side * kPi;
      const std::vector<double> lats = LatitudesFromPole(pole, *farLat);
      for (auto it = lats.rbegin() + 2; it != lats.rend(); ++it) Add({kPi, *it}, -across);
    } else {
      m_path.push_back({side * kPi, besidePole.lat});
    }
    m_path.push_back(besidePole);
    for (const double along : LatitudesFromPole(pole, lat)) Add({0, along}, across);
    AddEnd({0, lat}, across + kEndStep, kQuarterTurnSteps);

    for (size_t i = m_path.size() - 2; i >= 2; --i)
      m_path.push_back({-m_path[i].lon, m_path[i].lat});
    m_path.push_back(m_path.front());
    return m_path;
  }

 private:
  // Without the pole itself.
  static std::vector<double> LatitudesFromPole(double pole, double end) {
    const double step = (end - pole) / (kArcPoints - 1);
    std::vector<double> lats;
    for (int i = 1; i < kPolarSteps; ++i) lats.push_back(pole + i * step / kPolarSteps);
    for (int i = 1; i < kArcPoints; ++i) lats.push_back(pole + i * step);
    return lats;
  }

  void Add(LonLat onArc, double azimuth) {
    m_path.push_back(EndOfArc(onArc, azimuth, m_halfWidth));
  }
  void AddEnd(LonLat end, double firstAzimuth, int count) {
    for (int i = 0; i < count; ++i) Add(end, firstAzimuth + i * kEndStep);
  }

  double m_halfWidth;
  LonLatPath m_path;
};

kx_horizon* NewRing(const LonLatPath& path, double meridian, int wrap) {
  RingBuilder ring(static_cast<int>(path.size()), wrap);
  for (const LonLat point : path) ring.Add({point.lon + meridian, point.lat});
  return ring.Finish();
}

int WrapOf(const LonLatPath& path, double meridian) {
  const auto [west, east] = std::ranges::minmax(path, {}, &LonLat::lon);
  if (east.lon + meridian <= 0) return KX_WRAP_WEST;
  return west.lon + meridian < 0 ? KX_WRAP_BOTH : KX_WRAP_EAST;
}

kx_horizon* NewBand(const ControlPoints& points, double a) {
  // On a small globe 100 metres would be no thin band.
  constexpr double kHalfWidthMetres = 100;
  constexpr double kGreatestHalfWidth = 1e-3;
  Band band(std::min(kGreatestHalfWidth, kHalfWidthMetres / a));
  LonLat from = AntipodeOf(points.second);
  LonLat to = AntipodeOf(points.first);
  const LonLat middle = AntipodeOf(points.middle);

  LonLatPath path;
  double meridian;
  if (IsPole(from.lat) || IsPole(to.lat)) {
    if (IsPole(from.lat)) std::swap(from, to);
    meridian = from.lon;
    path = band.AlongMeridian(SignOf(to.lat), from.lat, std::nullopt);
  } else if (IsHalfTurn(LongitudeStep(from, to))) {
    if (std::fabs(to.lon) < std::fabs(from.lon)) std::swap(from, to);
    meridian = from.lon;
    path = band.AlongMeridian(SignOf(middle.lat), from.lat, to.lat);
  } else {
    meridian = middle.lon;
    path =
        band.Around({LongitudeStep(middle, from), from.lat}, {LongitudeStep(middle, to), to.lat});
  }
  return NewRing(path, meridian, WrapOf(path, meridian));
}

ValidCap CapAround(const ControlPoints& points) {
  constexpr double kMargin = 2e-7;
  return {points.middle, kPi - kMargin};
}

}  // namespace

kx_horizon* kx_two_point_equidistant_horizon_gcs(const double* spheroid, double* values) {
  const ControlPoints points(MapParameters(spheroid, values));
  if (!points.valid()) return nullptr;
  return points.coincide() ? CapAround(points).Region() : AsExcluded(NewBand(points, spheroid[0]));
}

kx_horizon* NewTwoPointOutline(const MapParameters& p) {
  const ControlPoints points(p);
  if (!points.valid()) return nullptr;
  if (points.coincide()) return CapAround(points).Outline();
  const OwnedHorizon band(NewBand(points, p.a));
  if (!band) return nullptr;
  // The run along a pole belongs to the map of longitudes and latitudes only.
  RingBuilder ring(band->npoints);
  for (int i = band->npoints - 1; i > 0; --i) {
    const LonLat point = PointOf(*band, i);
    if (!IsPole(point.lat)) ring.Add(point);
  }
  ring.Close();
  return ring.Finish();
}

int kx_two_point_equidistant_properties(kx_properties* properties, const kx_projcs*,
                                        const double* spheroid, double angularFactor,
                                        double* values) {
  const OwnedHorizon region(kx_two_point_equidistant_horizon_gcs(spheroid, values));
  if (!region) return -1;
  properties->flags |= PolesOfRegion(*region);

  const ControlPoints points(MapParameters(spheroid, values));
  double longitude = points.middle.lon;
  if (points.coincide()) {
    longitude = points.first.lon;
  } else if (IsPole(points.middle.lat)) {
    longitude =
        kx_angle_normalize((points.middle.lat > 0 ? points.second : points.first).lon + kHalfPi);
  }
  properties->pole_longitude = longitude / angularFactor;
  return 0;
}

}  // namespace tabrinx
