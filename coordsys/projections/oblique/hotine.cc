// The oblique Mercator projection after Hotine, in its six forms. On the Gaussian sphere it is
// Mercator's projection with the centre line (centre_line.h) for equator: u runs along the line
// from the natural origin and v across it. The map is that plane, shifted by u0 and turned by
// theta:
//   x = v cos theta + (u - u0) sin theta,   y = (u - u0) cos theta - v sin theta
// The forms differ in how the line is given, in u0, and in theta.

#include "coordsys/projections/frame/method.h"
#include "coordsys/projections/oblique/centre_line.h"
#include "coordsys/projections/oblique/description.h"

namespace tabrinx {
namespace {

enum class Form {
  kAzimuth,        // theta is the azimuth at the centre
  kTwoPoint,       // the same, for a line through two points
  kRectifiedSkew,  // theta is XY_Plane_Rotation
};
enum class Origin { kCentre, kNatural };

CentreLine LineOf(Form form, const MapParameters& p) {
  return form == Form::kTwoPoint ? CentreLine::ByTwoPoints(p) : CentreLine::ByAzimuth(p);
}

class Hotine {
 public:
  Hotine(const MapParameters& p, Form form, Origin origin)
      : m_line(LineOf(form, p)),
        m_meridian(m_line.originLongitude),
        m_radius(m_line.sphere.radius() * p[KX_SLOT_SCALE_FACTOR]),
        m_shift(origin == Origin::kCentre ? m_line.centreArc : 0),
        m_turn(m_line.azimuth) {
    if (form != Form::kRectifiedSkew) return;
    // Two whole turns ask for the azimuth at the natural origin.
    const double rotation = p[KX_SLOT_XY_PLANE_ROTATION];
    m_turn = kx_double_eq(std::fabs(rotation), 2 * kTwoPi) ? m_line.skew : SinCos::Exact(rotation);
  }

  bool valid() const { return m_line.valid(); }

  XY Forward(LonLat point) const {
    // The point is the direction (cos lon, sin lon, tangent), here turned about its first axis.
    const SinCos lon = SinCos::Of(m_line.sphere.exponent() * m_meridian.DifferenceTo(point.lon));
    const double tangent = m_line.sphere.TangentOf(point.lat);
    const double along = tangent * m_line.skew.cos + lon.sin * m_line.skew.sin;
    const double across = lon.sin * m_line.skew.cos - tangent * m_line.skew.sin;
    const double u = m_radius * (std::atan2(along, lon.cos) - m_shift);
    const double v = m_radius * std::asinh(across / std::sqrt(along * along + lon.cos * lon.cos));
    return {v * m_turn.cos + u * m_turn.sin, u * m_turn.cos - v * m_turn.sin};
  }

  LonLat Inverse(XY point) const {
    const SinCos u = SinCos::Of((point.y * m_turn.cos + point.x * m_turn.sin) / m_radius + m_shift);
    const double across = std::sinh((point.x * m_turn.cos - point.y * m_turn.sin) / m_radius);
    const double east = u.sin * m_line.skew.sin + across * m_line.skew.cos;
    const double north = u.sin * m_line.skew.cos - across * m_line.skew.sin;
    return {m_meridian.LongitudeAt(std::atan2(east, u.cos) / m_line.sphere.exponent()),
            m_line.sphere.LatitudeOfTangent(north / std::hypot(east, u.cos))};
  }

 private:
  CentreLine m_line;
  CentralMeridian m_meridian;
  double m_radius;
  double m_shift;  // u0 as an angle
  SinCos m_turn;
};

template <Form kForm, Origin kOrigin>
struct HotineMap : Hotine {
  explicit HotineMap(const MapParameters& p) : Hotine(p, kForm, kOrigin) {}
};

// Whether the line is a meridian or the equator, and runs parallel to an axis of the map.
bool IsRegular(Form form, const MapParameters& p) {
  if (form == Form::kTwoPoint) {
    return IsStraight(p[KX_SLOT_LONGITUDE_OF_1ST_POINT] - p[KX_SLOT_LONGITUDE_OF_2ND_POINT]) ||
           (IsNearZero(p[KX_SLOT_STANDARD_PARALLEL_1]) &&
            IsNearZero(p[KX_SLOT_STANDARD_PARALLEL_2]));
  }
  const double azimuth = kx_angle_normalize(p[KX_SLOT_AZIMUTH]);
  const double turn =
      form == Form::kRectifiedSkew ? kx_angle_normalize(p[KX_SLOT_XY_PLANE_ROTATION]) : azimuth;
  return (IsStraight(azimuth) && IsStraight(turn)) ||
         (IsQuarterTurn(azimuth) && IsQuarterTurn(turn) &&
          IsNearZero(p[KX_SLOT_LATITUDE_OF_CENTER]));
}

// The pole fields; nothing for a map without a region.
std::optional<uint32_t> PolesOf(const MapParameters& p, const CentreLine& line) {
  // The cut reaches about as far north as the line is askew. Well away from the poles that spares
  // drawing the region, which takes a millisecond.
  constexpr double kSafeSkew = 85 * kRadiansPerDegree;
  if (line.valid() && std::fabs(line.skew.Radians()) < kSafeSkew &&
      std::fabs(line.sphere.LatitudeOfTangent(0)) < kRadiansPerDegree) {
    return BothPoles(KX_POLE_INSIDE, KX_POLE_POINT);
  }
  const OwnedHorizon region(kx_oblique_mercator_horizon(p, line));
  if (!region) return std::nullopt;
  return PolesOfRegion(*region);
}

template <Form kForm>
int Properties(kx_properties* properties, const kx_projcs*, const double* spheroid,
               double angularFactor, double* values) {
  const MapParameters p(spheroid, values);
  const CentreLine line = LineOf(kForm, p);
  const std::optional<uint32_t> poles = PolesOf(p, line);
  if (!poles) return -1;
  properties->pole_longitude = line.originLongitude / angularFactor;
  properties->flags |= *poles;
  if (IsRegular(kForm, p)) properties->flags |= KX_PROPERTY_REGULAR;
  return 0;
}

template <Form kForm>
kx_horizon* Region(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  return kx_oblique_mercator_horizon(p, LineOf(kForm, p));
}

template <Form kForm, Origin kOrigin>
kx_horizon* Outline(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  return ProjectOutline<HotineMap<kForm, kOrigin>>(
      kx_oblique_mercator_horizon_outline(p, LineOf(kForm, p)), p);
}

template <Form kForm, Origin kOrigin, class MapsParameters>
constexpr ProjectionMethod HotineMethod() {
  return MethodOf<HotineMap<kForm, kOrigin>, MapsParameters>({
      .horizon_gcs = Region<kForm>,
      .horizon_pcs = Outline<kForm, kOrigin>,
      .properties = Properties<kForm>,
  });
}

using TwoPointParameters =
    Parameters<Optional(KX_PAR_SCALE_FACTOR), Required(KX_PAR_LONGITUDE_OF_1ST_POINT),
               Required(KX_PAR_LONGITUDE_OF_2ND_POINT), Required(KX_PAR_LATITUDE_OF_1ST_POINT),
               Required(KX_PAR_LATITUDE_OF_2ND_POINT), Required(KX_PAR_LATITUDE_OF_CENTER)>;
using SkewParameters = CentreAndAzimuthParameters::And<Required(KX_PAR_XY_PLANE_ROTATION)>;

}  // namespace

extern constexpr ProjectionMethod kHotineAzimuthCenterMethod =
    HotineMethod<Form::kAzimuth, Origin::kCentre, CentreAndAzimuthParameters>();
extern constexpr ProjectionMethod kHotineAzimuthNaturalOriginMethod =
    HotineMethod<Form::kAzimuth, Origin::kNatural, CentreAndAzimuthParameters>();
extern constexpr ProjectionMethod kHotineTwoPointCenterMethod =
    HotineMethod<Form::kTwoPoint, Origin::kCentre, TwoPointParameters>();
extern constexpr ProjectionMethod kHotineTwoPointNaturalOriginMethod =
    HotineMethod<Form::kTwoPoint, Origin::kNatural, TwoPointParameters>();
extern constexpr ProjectionMethod kRectifiedSkewCenterMethod =
    HotineMethod<Form::kRectifiedSkew, Origin::kCentre, SkewParameters>();
extern constexpr ProjectionMethod kRectifiedSkewNaturalOriginMethod =
    HotineMethod<Form::kRectifiedSkew, Origin::kNatural, SkewParameters>();

}  // namespace tabrinx
