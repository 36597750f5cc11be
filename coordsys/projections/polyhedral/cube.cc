#include "coordsys/projections/polyhedral/cube.h"

#include "coordsys/projections/frame/corner_extent.h"
#include "coordsys/projections/frame/cuts.h"
#include "coordsys/projections/frame/method.h"
#include "coordsys/projections/polyhedral/plane.h"

namespace tabrinx {
namespace {

// Rounding does not take a value out of the range.
bool IsWithin(double value, double low, double high) {
  return (low < value && value < high) || kx_double_eq(value, low) || kx_double_eq(value, high);
}

// The diagonals cut a cap into a triangle for each face of the band. One is worked out as if the
// cap were attached to its own face, and then turned about the pole to its place.
class Cube {
 public:
  static constexpr bool kMadePerCall = true;

  explicit Cube(const MapParameters& p) : m_meridian(p), m_radius(p.a), m_layout(p) {}

  XY Forward(LonLat point) const {
    const double difference = m_meridian.DifferenceTo(point.lon);
    const double pole = CapAt(point.lat);
    if (pole == 0) return {m_radius * difference, m_radius * point.lat};

    const int face = std::clamp(TruncateToInt(difference / kHalfPi + 2), 0, 3);
    const double distance = kHalfPi - pole * point.lat;
    const XY inTriangle = {(difference - MiddleOfFace(face)) * distance / kCubeEdge,
                           -pole * distance};
    const XY inCap = Turned(inTriangle, TurnOf(face, pole));
    return {m_radius * (inCap.x + MiddleOfFace(m_layout.FaceOf(pole))),
            m_radius * (inCap.y + pole * kHalfPi)};
  }

  LonLat Inverse(XY point) const {
    const double x = point.x / m_radius;
    const double y = point.y / m_radius;
    const double pole = CapAt(y);
    if (pole == 0) return {m_meridian.LongitudeAt(x), y};

    const double middle = MiddleOfFace(m_layout.FaceOf(pole));
    const double reach = m_layout.onlyPole ? kPi - kCutMargin : kCubeEdge;
    if (!IsWithin(x, middle - reach, middle + reach)) return kNoLonLat;

    const XY inCap = {x - middle, y - pole * kHalfPi};
    const double distance = std::max(std::fabs(inCap.x), std::fabs(inCap.y));
    const double lat = pole * (kHalfPi - distance);
    if (IsPole(lat)) return {kPi, lat};
    // From the east, so that the antimeridian comes back as +180.
    for (int face = 3; face >= 0; --face) {
      const XY inTriangle = TurnedBack(inCap, TurnOf(face, pole));
      if (-pole * inTriangle.y != distance) continue;
      return {m_meridian.LongitudeAt(MiddleOfFace(face) + kCubeEdge * inTriangle.x / distance),
              lat};
    }
    return kNoLonLat;
  }

 private:
  // 1 or -1 for a latitude, or a y, that belongs to a cap; 0 in the band.
  double CapAt(double lat) const {
    if (m_layout.onlyPole) return m_layout.onlyPole;
    return IsWithin(lat, -kCubeEdge, kCubeEdge) ? 0 : SignOf(lat);
  }

  SinCos TurnOf(int face, double pole) const {
    constexpr SinCos kQuarterTurns[] = {{0, 1}, {1, 0}, {0, -1}, {-1, 0}};
    const SinCos turn = kQuarterTurns[(face - m_layout.FaceOf(pole) + 4) % 4];
    return {pole * turn.sin, turn.cos};
  }

  CentralMeridian m_meridian;
  double m_radius;
  CubeLayout m_layout;
};

// A single square is measured by the hemisphere of its pole.
std::vector<XY> Corners(const MapParameters& p) {
  const CubeLayout layout(p);
  if (layout.onlyPole) {
    const double middle = MiddleOfFace(layout.FaceOf(layout.onlyPole));
    return {{p.a * (middle - kHalfPi), 0}, {p.a * (middle + kHalfPi), p.a * layout.onlyPole * kPi}};
  }
  // The outer edge of a cap is the image of no point: its parallel belongs to the band.
  constexpr double kTop = 3 * kCubeEdge - 2e-10;
  return {{-p.a * kPi, -p.a * kTop}, {p.a * kPi, p.a * kTop}};
}

constexpr uint32_t kFlags = BothPoles(KX_POLE_INSIDE, KX_POLE_POINT) | KX_PROPERTY_INTERRUPTED |
                            KX_PROPERTY_WHOLE_WORLD | KX_PROPERTY_POLE_LINES | KX_PROPERTY_CUBE;

}  // namespace

CubeLayout::CubeLayout(const MapParameters& p) {
  constexpr int kNorthSquare = 901;
  constexpr int kSouthSquare = 902;
  const int option = ChoiceOf(p[KX_SLOT_OPTION]);
  if (option == kNorthSquare || option == kSouthSquare) {
    onlyPole = option == kNorthSquare ? 1 : -1;
    return;
  }
  const int net = std::clamp(option, 0, 15);
  north = net / 4;
  south = net % 4;
}

extern constexpr ProjectionMethod kCubeMethod =
    MethodOf<Cube, Parameters<Optional(KX_PAR_OPTION), Required(KX_PAR_CENTRAL_MERIDIAN)>>({
        .horizon_gcs = CubeRegion,
        .horizon_pcs = CubeOutline,
        .face_gcs = CubeFacesOnGlobe,
        .face_pcs = CubeFacesOnMap,
        .properties = kFixedProperties<kFlags>,
        .extent = ExtentByCorners<Corners>,
    });

}  // namespace tabrinx
