/*
 * Classifies a pair of standard parallels and supplies the checks, regions, extents and flags that
 * follow from them. FlagsOfWorldCone switches on Shape(), so the shape decides how each pole is
 * drawn and whether there is a map. CheckCone may exchange the values of the parameters it is
 * given, while the other functions leave their inputs alone and hand back a result.
 */
#include "coordsys/projections/conic/cone.h"

namespace tabrinx {

ConeShape StandardParallels::Shape() const {
  if (kx_double_eq(first, second) && IsPole(first)) return ConeShape::kPlane;
  if (kx_double_eq(first, -second)) {
    return IsPole(first) ? ConeShape::kOppositePoles : ConeShape::kCylinder;
  }
  return IsPole(first) || IsPole(second) ? ConeShape::kApexAtPole : ConeShape::kCone;
}

std::optional<double> StandardParallels::TangentConstant() const {
  constexpr double kClosest = 1e-5;
  // Nearly equal parallels make both differences of the usual quotient almost 0, and equal ones
  // give 0/0. The sine of their mean replaces it: 45° twice gives 0.7071.
  if (std::fabs(first - second) < kClosest) return std::sin(mean());
  return std::nullopt;
}

bool CheckCone(ParallelOrder order, bool originIsEnough, kx_parameter** parameters,
               const char* context, kx_err* err) {
  // Kept rather than returned at once, so that missing parallels are still reported.
  const bool complete =
      CheckParameters({Required(KX_PAR_CENTRAL_MERIDIAN), Optional(KX_PAR_LATITUDE_OF_ORIGIN)},
                      parameters, context, err);
  kx_parameter* first = parameters[KX_SLOT_STANDARD_PARALLEL_1];
  kx_parameter* second = parameters[KX_SLOT_STANDARD_PARALLEL_2];
  if (!first && !second && !(originIsEnough && parameters[KX_SLOT_LATITUDE_OF_ORIGIN])) {
    ReportMissingParameter(err, KX_SEVERITY_ERROR, context,
                           "Standard_Parallel_1/Standard_Parallel_2");
    return false;
  }

  const double a = kx_parameter_value(first);
  const double b = kx_parameter_value(second);
  // From the equator, 50° and 30° become 30° and 50°, and -50° and 30° become 30° and -50°. From
  // the south the latter pair stays.
  const bool outOfOrder = order == ParallelOrder::kFromSouth ? a > b : std::fabs(a) > std::fabs(b);
  if (first && second && outOfOrder) {
    kx_parameter_set_value(first, b);
    kx_parameter_set_value(second, a);
  }
  return complete;
}

kx_horizon* NewUncutRegion(double lat, double otherLat, double margin) {
  // One NaN makes the sum NaN, so a single test covers both latitudes.
  if (std::isnan(lat + otherLat)) return nullptr;
  return NewBoxHorizon({-kTwoPi - margin, std::min(lat, otherLat)},
                       {kTwoPi + margin, std::max(lat, otherLat)}, KX_WRAP_NONE);
}

kx_horizon* NewCutRegion(const MapParameters& p, double lat, double otherLat, double margin) {
  if (std::isnan(lat + otherLat)) return nullptr;
  return NewWorldBox(p[KX_SLOT_CENTRAL_MERIDIAN], std::min(lat, otherLat), std::max(lat, otherLat),
                     margin);
}

bool ExtentOfFan(const kx_projcs* projcs, double lat, double otherLat, double widest,
                 double* minimum, double* maximum) {
  // x = rho sin(n lon) peaks where n lon is 90°, at 120° for n = 0.75. The middle and the ends of
  // the arc bound y.
  const std::initializer_list<LonLat> points = {
      {-kPi, lat},      {-widest, lat},      {0, lat},      {widest, lat},      {kPi, lat},
      {-kPi, otherLat}, {-widest, otherLat}, {0, otherLat}, {widest, otherLat}, {kPi, otherLat}};
  return ExtentOfPoints(projcs, {KX_SLOT_CENTRAL_MERIDIAN}, points, minimum, maximum);
}

std::optional<uint32_t> FlagsOfWorldCone(const MapParameters& p, double constant) {
  constexpr uint32_t kFan = KX_PROPERTY_WHOLE_WORLD | KX_PROPERTY_POLE_LINES | KX_PROPERTY_REGULAR;
  const StandardParallels parallels(p);
  const double side = parallels.side();
  const uint32_t farPole = PoleOnSide(-side, KX_POLE_ON_OUTLINE, KX_POLE_CURVED_LINE);
  switch (parallels.Shape()) {
    case ConeShape::kPlane:
      return kConvexWorld | farPole | PoleOnSide(side, KX_POLE_INSIDE, KX_POLE_POINT);
    case ConeShape::kCylinder:
      return kConvexWorld | BothPoles(KX_POLE_ON_OUTLINE, KX_POLE_STRAIGHT_LINE);
    case ConeShape::kApexAtPole:
      return kFan | ConvexityOfFan(constant) | farPole |
             PoleOnSide(side, KX_POLE_ON_OUTLINE, KX_POLE_POINT);
    case ConeShape::kCone:
      return kFan | BothPoles(KX_POLE_ON_OUTLINE, KX_POLE_CURVED_LINE);
    default:
      return std::nullopt;
  }
}

}  // namespace tabrinx
