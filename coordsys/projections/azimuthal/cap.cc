/*
 * Works out where an azimuthal map is valid and how large its disc is. CapOfWorld settles the cap,
 * and FlagsOfWorld derives the pole and whole-world flags from it, so region and flags agree when
 * given the same radius.
 */
#include "coordsys/projections/azimuthal/cap.h"

#include "coordsys/objects/systems/projcs.h"

namespace tabrinx {
namespace {

constexpr double kPolarMargin = 2e-7;

// The fields of the north pole for a cap whose edge has come `reach` of the `distance` towards it.
// Both count from the equator, where the tolerance is finest.
uint32_t PositionOfPole(double reach, double distance) {
  // Tested first, so an edge within tolerance of the pole counts as touching it, not as enclosing
  // it.
  if (kx_double_eq(reach, distance)) return NorthPole(KX_POLE_ON_OUTLINE, KX_POLE_POINT);
  return reach > distance ? NorthPole(KX_POLE_INSIDE, KX_POLE_POINT) : 0;
}

}  // namespace

uint32_t ValidCap::PoleFlags() const {
  // With the centre at 60 degrees north and a radius of 100, this is 10 degrees: above -60, so the
  // north pole is inside, but below 60, so the south pole is not.
  const double beyondHemisphere = radius - kHalfPi;
  return PositionOfPole(beyondHemisphere, -centre.lat) |
         PositionOfPole(beyondHemisphere, centre.lat) << KX_SOUTH_POLE_POSITION_SHIFT;
}

bool IsCentredOnPole(const MapParameters& p) {
  return kHalfPi - std::fabs(OriginOfMap(p).lat) < kPolarMargin;
}

ValidCap CapOfWorld(const MapParameters& p, double radius) {
  if (!IsCentredOnPole(p)) return {OriginOfMap(p), radius};
  // The given radius is dropped, and the centre moves exactly onto the pole.
  return {{0, SignOf(OriginOfMap(p).lat) * kHalfPi}, kPi - kPolarMargin};
}

uint32_t FlagsOfWorld(const MapParameters& p, double radius) {
  const ValidCap cap = CapOfWorld(p, radius);
  const uint32_t flags = KX_PROPERTY_CONVEX | KX_PROPERTY_REGULAR | cap.PoleFlags();
  return cap.radius > kPi - kRadiansPerDegree ? flags | KX_PROPERTY_WHOLE_WORLD : flags;
}

bool ExtentOfDisc(const kx_projcs& projcs, double radius, double north, double* minimum,
                  double* maximum) {
  const ProjectionInputs inputs(projcs);
  const double centre[] = {inputs.values[KX_SLOT_FALSE_EASTING],
                           inputs.values[KX_SLOT_FALSE_NORTHING] + north};
  for (int axis = 0; axis < 2; ++axis) {
    minimum[axis] = (centre[axis] - std::fabs(radius)) / inputs.linearFactor;
    maximum[axis] = (centre[axis] + std::fabs(radius)) / inputs.linearFactor;
  }
  // A zero radius gives a finite box without area, hence its own test.
  return radius != 0 && IsFiniteBox(minimum, maximum);
}

double RadiusOfWorldDisc(const MapParameters& p) {
  return AuxiliaryRadius(p.a, p.e2, TruncateToInt(p[KX_SLOT_AUXILIARY_SPHERE_TYPE]));
}

}  // namespace tabrinx
