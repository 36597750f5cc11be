// Lambert_Conformal_Conic and Ney_Modified_Conic. With both standard parallels at one pole each is
// the polar stereographic projection, and with symmetric ones Lambert's is Mercator's.

#include "coordsys/projections/conic/conformal.h"

#include <variant>

#include "coordsys/projections/azimuthal/stereographic.h"
#include "coordsys/projections/cylindrical/mercator.h"

namespace tabrinx {
namespace {

using Meridians = ConformalCone::Meridians;

// The plane touches at the pole beside the parallels, whatever origin the caller chose. That
// origin comes back as a shift in y, in the constructor of ConformalConic.
MapParameters CentredOnApex(const MapParameters& p) {
  return p.With(KX_SLOT_LATITUDE_OF_ORIGIN, StandardParallels(p).side() * kHalfPi);
}

// The cone or the limit that takes its place.
template <Meridians kMeridians>
class ConformalConic {
 public:
  // A cone counts from its origin and applies the scale factor itself, so it leaves early with
  // scale 1 and shift 0.
  explicit ConformalConic(const MapParameters& p) : m_map(Choose(p)) {
    if (std::holds_alternative<ConformalCone>(m_map)) return;
    // Forward() runs here while the shift is 0 and the scale 1, so it yields the bare y of the
    // origin. Were the scale 0.5 set first, a bare y of 1000 would be stored as 500, and the
    // origin would land at 250 instead of 0.
    m_originY = Forward(OriginOfMap(p)).y;
    if (std::holds_alternative<Mercator>(m_map)) m_scale = p[KX_SLOT_SCALE_FACTOR];
  }

  // For a cone the shift stays 0 and the map alone decides. A limit also fails when its origin has
  // no finite y.
  bool valid() const {
    return std::isfinite(m_originY) && std::visit([](auto& map) { return map.valid(); }, m_map);
  }

  XY Forward(LonLat point) const {
    const XY onMap = std::visit([point](auto& map) { return map.Forward(point); }, m_map);
    return {m_scale * onMap.x, m_scale * (onMap.y - m_originY)};
  }

  LonLat Inverse(XY point) const {
    // Undoes Forward() in reverse: the scale goes first, because the shift is stored unscaled.
    const XY onMap = {point.x / m_scale, point.y / m_scale + m_originY};
    return std::visit([onMap](auto& map) { return map.Inverse(onMap); }, m_map);
  }

 private:
  using Map = std::variant<ConformalCone, Stereographic, Mercator>;

  // The plane is tested first, as its parallels have a mean of ±90° and would otherwise pass on to
  // the cone. Lambert's cone gives way to Mercator by the mean of the parallels, not by Shape(),
  // so that almost symmetric ones are caught too. Ney's has no such limit.
  static Map Choose(const MapParameters& p) {
    const StandardParallels parallels(p);
    if (parallels.Shape() == ConeShape::kPlane) return Stereographic(CentredOnApex(p));
    if (kMeridians == Meridians::kLambert && parallels.IsFlat()) return Mercator(p);
    return ConformalCone(p, kMeridians);
  }

  Map m_map;
  // What the limits do not apply themselves.
  double m_scale = 1;
  // The y of the origin on a limit, before m_scale.
  double m_originY = 0;
};

using Lambert = ConformalConic<Meridians::kLambert>;
using Ney = ConformalConic<Meridians::kNey>;

// The parallel at which a cone or a plane ends, on its way to the pole at infinity.
double LastParallel(const MapParameters& p) {
  const StandardParallels parallels(p);
  const double side = parallels.side();
  if (parallels.Shape() == ConeShape::kPlane) return side * (kHalfPi - StereographicCap(p).radius);
  // The width grows from 89° for a mean on the equator towards 135° for one at a pole, so the last
  // parallel stays short of the far pole. Parallels of 30° and 60° have the mean 45° and the width
  // 112°, which ends the map at -67°.
  const double width = (89 + 46 * std::fabs(parallels.mean()) / kHalfPi) * kRadiansPerDegree;
  return parallels.mean() - side * width;
}

// Ney's cone closes to a disc, as the plane of both projections does.
bool IsDisc(const MapParameters& p) {
  // The other shapes have no disc, and the functions below answer them with null, false or no
  // flags.
  const ConeShape shape = StandardParallels(p).Shape();
  return shape == ConeShape::kPlane || shape == ConeShape::kCone;
}

kx_horizon* DiscRegion(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  if (!IsDisc(p)) return nullptr;
  return NewUncutRegion(LastParallel(p), StandardParallels(p).side() * kHalfPi);
}

kx_horizon* DiscOutline(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  if (!IsDisc(p)) return nullptr;
  const double side = StandardParallels(p).side();
  // The radius is counted from the pole at the apex: a last parallel of -67° in the north, or 67°
  // in the south, gives 157°.
  const ValidCap cap = {{0, side * kHalfPi}, kHalfPi - side * LastParallel(p)};
  // Ney serves for Lambert's plane as well, since Choose() gives both the same stereographic map
  // there.
  return ProjectOutline<Ney>(cap.Outline(), p.Centred());
}

bool ExtentOfWholeTurn(const kx_projcs* projcs, double* minimum, double* maximum) {
  if (!projcs) return false;
  const MapParameters p = ParametersOf(*projcs);
  const double lat = LastParallel(p);
  // One circle bounds the disc, hence the same latitude twice. Angles around the apex equal
  // longitude differences here, so the map is widest at 90°.
  return IsDisc(p) && ExtentOfFan(projcs, lat, lat, kHalfPi, minimum, maximum);
}

std::optional<uint32_t> DiscFlags(const MapParameters& p) {
  if (!IsDisc(p)) return std::nullopt;
  const StandardParallels parallels(p);
  const uint32_t flags = KX_PROPERTY_CONVEX | KX_PROPERTY_REGULAR |
                         PoleOnSide(parallels.side(), KX_POLE_INSIDE, KX_POLE_POINT);
  return parallels.Shape() == ConeShape::kCone ? flags | KX_PROPERTY_POLE_LINES : flags;
}

// The cone is cut opposite the central meridian because its fan leaves a gap there, while the
// plane closes and needs no cut.
kx_horizon* LambertRegion(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  const StandardParallels parallels(p);
  switch (parallels.Shape()) {
    case ConeShape::kPlane:
      return DiscRegion(spheroid, values);
    case ConeShape::kApexAtPole:
      return nullptr;
    case ConeShape::kCone:
      return NewCutRegion(p, LastParallel(p), parallels.side() * kHalfPi);
    default:
      return kx_mercator_horizon_gcs(spheroid, values);
  }
}

bool ExtentOfCone(const kx_projcs* projcs, const MapParameters& p, double* minimum,
                  double* maximum) {
  // The extent is taken at points of the outline.
  constexpr double kStep = kTwoPi / (kParallelPoints - 1);
  const double constant = ConformalCone(p).constant();
  // Rounded to the spacing of the outline's points, so that the extent is taken at one of them and
  // not slightly outside the chords.
  const double widest = std::round(WidestLongitude(constant) / kStep) * kStep;
  const double apex = StandardParallels(p).side() * kHalfPi;
  const double lat = LastParallel(p);
  // From 0.5 on the fan spans half a turn or more and can be widest before its ends. Below that
  // the apex, the two ends and the middle of the last parallel suffice: at 0.4 the ends lie 72°
  // from the middle, where the sine is still rising.
  if (std::fabs(constant) >= 0.5) return ExtentOfFan(projcs, apex, lat, widest, minimum, maximum);
  return ExtentOfPoints(projcs, {KX_SLOT_CENTRAL_MERIDIAN},
                        {{0, apex}, {-kPi, lat}, {0, lat}, {kPi, lat}}, minimum, maximum);
}

bool LambertExtent(const kx_projcs* projcs, double* minimum, double* maximum) {
  if (!projcs) return false;
  const MapParameters p = ParametersOf(*projcs);
  switch (StandardParallels(p).Shape()) {
    case ConeShape::kPlane:
      return ExtentOfWholeTurn(projcs, minimum, maximum);
    case ConeShape::kCylinder:
      return kx_mercator_extent(projcs, minimum, maximum);
    case ConeShape::kCone:
      return ExtentOfCone(projcs, p, minimum, maximum);
    default:
      return false;
  }
}

std::optional<uint32_t> LambertFlags(const MapParameters& p) {
  const StandardParallels parallels(p);
  switch (parallels.Shape()) {
    case ConeShape::kPlane:
      return DiscFlags(p);
    case ConeShape::kApexAtPole:
      return std::nullopt;
    case ConeShape::kCone:
      // The whole-world flag and the far pole are left out, because the map stops at
      // LastParallel().
      return KX_PROPERTY_POLE_LINES | KX_PROPERTY_REGULAR |
             ConvexityOfFan(ConformalCone(p).constant()) |
             PoleOnSide(parallels.side(), KX_POLE_ON_OUTLINE, KX_POLE_POINT);
    default:
      return KX_PROPERTY_CONVEX | KX_PROPERTY_REGULAR;
  }
}

// Without a standard parallel the cone touches at the latitude of origin.
void LambertFixup(kx_parameter* const* parameters, double* values) {
  // Tests whether the parameters are present, not their values, as 0 is a proper latitude.
  // LambertParameters accepts a missing pair only with a latitude of origin, so there is one to
  // copy.
  if (!parameters[KX_SLOT_STANDARD_PARALLEL_1] && !parameters[KX_SLOT_STANDARD_PARALLEL_2]) {
    values[KX_SLOT_STANDARD_PARALLEL_1] = values[KX_SLOT_LATITUDE_OF_ORIGIN];
  }
}

using LambertParameters = ConeParameters<ParallelOrder::kFromEquator, true, KX_PAR_SCALE_FACTOR>;
using NeyParameters = ConeParameters<ParallelOrder::kFromSouth, false, KX_PAR_SCALE_FACTOR>;

}  // namespace

ConformalCone::ConformalCone(const MapParameters& p, Meridians meridians)
    : m_meridian(p), m_isometric(p.e2) {
  const StandardParallels parallels(p);
  const double r1 = RadiusOfParallel(p.a, p.e2, parallels.first);
  const double r2 = RadiusOfParallel(p.a, p.e2, parallels.second);
  const double psi1 = m_isometric.Of(parallels.first);
  const double psi2 = m_isometric.Of(parallels.second);
  // On a sphere 30° and 60° give ln(0.8660 / 0.5) / (1.3170 - 0.5493) = 0.7155. The quotient is
  // worked out even when the tangent constant is used, and a 0/0 from equal parallels is then
  // dropped.
  m_constant = parallels.TangentConstant().value_or(std::log(r1 / r2) / (psi2 - psi1));
  // Ney keeps just the sign of the constant, so its meridians spread by a full turn.
  m_spread = meridians == Meridians::kLambert ? m_constant : SignOf(m_constant);
  m_highest = meridians == Meridians::kLambert ? kAlmostPole : kHalfPi;
  // The radius where the isometric latitude is 0. It takes the sign of the constant, and a scale
  // factor of 0 makes it 0, which the test below turns away.
  m_equatorRadius = p[KX_SLOT_SCALE_FACTOR] * r1 / m_constant * std::exp(m_constant * psi1);

  const double origin = p[KX_SLOT_LATITUDE_OF_ORIGIN];
  if (parallels.Shape() != ConeShape::kCone || m_equatorRadius == 0) {
    m_originRadius = kx_nan();
  } else if (meridians == Meridians::kNey && origin > 0 && m_constant > 0) {
    // Even the north pole, which a flat cone draws as a circle some way from the apex.
    m_originRadius = RadiusAt(std::min(origin, kHalfPi));
  } else if (IsPole(origin)) {
    // The pole on the side of the apex is the apex itself, at radius 0. The opposite one lies at
    // infinity: -90° with a constant of 0.7 gives a negative product, hence NaN.
    m_originRadius = origin * m_constant > 0 ? 0 : kx_nan();
  } else {
    m_originRadius = RadiusAt(origin);
  }
}

kx_horizon* kx_lambert_conformal_conic_horizon_pcs(const double* spheroid, double* values) {
  // Just short of 180°, so that the two edges of the cut remain distinct longitudes.
  constexpr double kSeam = kPi - 2e-13;
  const MapParameters p = MapParameters(spheroid, values).Centred();
  const StandardParallels parallels(p);
  switch (parallels.Shape()) {
    case ConeShape::kPlane:
      // Gets the caller's values, as DiscOutline centres them itself.
      return DiscOutline(spheroid, values);
    case ConeShape::kCylinder:
      return ProjectOutline<Lambert>(
          NewBoxHorizon({-kSeam, -kMercatorTop}, {kSeam, kMercatorTop}, KX_WRAP_NONE), p);
    case ConeShape::kCone: {
      // Room for the parallel, the apex and the closing point. The start longitude and the apex
      // change sign together in the south, since mirroring the latitude alone would reverse the
      // ring.
      RingBuilder ring(kParallelPoints + 2);
      AddWholeParallel(ring, {parallels.side() * kSeam, LastParallel(p)});
      ring.Add({0, parallels.side() * kHalfPi});
      ring.Close();
      return ProjectOutline<Lambert>(ring.Finish(), p);
    }
    default:
      return nullptr;
  }
}

// Equality includes the scale factor, as cones that differ in it alone give different coordinates.
extern constexpr ProjectionMethod kLambertConformalConicMethod =
    MethodOf<Lambert, LambertParameters>({
        .equal = SameCone<KX_SLOT_SCALE_FACTOR>,
        .fixup = LambertFixup,
        .horizon_gcs = LambertRegion,
        .horizon_pcs = kx_lambert_conformal_conic_horizon_pcs,
        .properties = ConeProperties<LambertFlags>,
        .extent = LambertExtent,
    });

// Needs no fixup, since NeyParameters does not accept the latitude of origin in place of a
// standard parallel.
extern constexpr ProjectionMethod kNeyModifiedConicMethod = MethodOf<Ney, NeyParameters>({
    .equal = SameCone<KX_SLOT_SCALE_FACTOR>,
    .horizon_gcs = DiscRegion,
    .horizon_pcs = DiscOutline,
    .properties = ConeProperties<DiscFlags>,
    .extent = ExtentOfWholeTurn,
});

}  // namespace tabrinx
