/*
 * Answers from one projected definition, replaces it on a change and derives the default XY grid
 * from the extent of its map. Parts that take work to derive are made at the first need and kept
 * until NotifyChanged drops them. A change does not edit the definition in place: it builds a
 * changed copy and hands that to ReplaceDefinition. Both ways to a default grid, for high and for
 * low precision, end in SetXYOriginAndScale, which also looks after the tolerance.
 */
#include "system/references/projected_coordinate_system.h"

#include <algorithm>

#include "coordsys/geodesy/angles.h"
#include "coordsys/objects/systems/projcs.h"
#include "system/references/library_memory.h"
#include "system/references/named_parameters.h"
#include "system/references/unit_objects.h"
#include "system/result_codes.h"

namespace tabrinx {
namespace {

constexpr char kCentralMeridian[] = "Central_Meridian";

// Null for null and for a unit that is none of ours.
template <class UnitClass, class UnitInterface>
const kx_unit* LibraryUnitOf(UnitInterface* unit) {
  const InterfacePtr<UnitClass> own = unit;
  return own ? own->GetLibraryUnit() : nullptr;
}

}  // namespace

ProjectedCoordinateSystem::ProjectedCoordinateSystem(SpatialReferenceBlock* block,
                                                     IVerticalCoordinateSystem* vertical,
                                                     XYGrid grid)
    : Extends(block, vertical) {
  // The object has its final type by now, so virtual calls made from here reach the overrides of
  // this class. From a base constructor they would not.
  ApplyDefaults(grid);
}

// The geographic system is left out, because it is an object that callers can hold and change; the
// copy makes its own at need. The other two are plain values that follow from the definition.
ProjectedCoordinateSystem::ProjectedCoordinateSystem(const ProjectedCoordinateSystem& source)
    : Extends(static_cast<const DefinedSpatialReference&>(source)),
      m_horizon(source.m_horizon),
      m_properties(source.m_properties) {}

HRESULT ProjectedCoordinateSystem::Clone(IClone** copy) {
  return MakeObject<ProjectedCoordinateSystem>(*this).CopyTo(copy);
}

HRESULT ProjectedCoordinateSystem::IsEqualCoordinateSystemWithOption(IUnknown* other,
                                                                     VARIANT_BOOL compareVertical,
                                                                     VARIANT_BOOL* equal) {
  return VerdictAndOptionalFlag(equal, IsEqualTo(other, compareVertical));
}

HRESULT ProjectedCoordinateSystem::IsEqualIgnoringNames(IProjectedCoordinateSystem* other,
                                                        VARIANT_BOOL* equal) {
  const InterfacePtr<ProjectedCoordinateSystem> sibling = other;
  // A null or foreign `other` leaves `sibling` null and counts as different. The second comparison
  // sees the two definitions only, so it takes no account of the vertical systems.
  return VerdictAndOptionalFlag(
      equal, sibling && (IsEqualTo(other, /*compareVertical=*/true) ||
                         kx_projcs_parameters_eq(Definition(), sibling->Definition())));
}

// The parts of the definition

const kx_projcs* ProjectedCoordinateSystem::Definition() const {
  return ObjectAs<kx_projcs>(CoordSys());
}

double ProjectedCoordinateSystem::RadiansPerUnit() const {
  return Definition()->geogcs->angunit->factor;
}

double ProjectedCoordinateSystem::StandardUnitsPerUnit(ValueKind kind) {
  // Only XY is measured in the linear unit of the projection, for example 0.3048 metres for a
  // foot.
  if (kind != kXYValues) return DefinedSpatialReference::StandardUnitsPerUnit(kind);
  return Definition()->linunit->factor;
}

HRESULT ProjectedCoordinateSystem::get_CoordinateUnit(ILinearUnit** unit) {
  return MakeObject<LinearUnit>(CopyOfLibraryObject(Definition()->linunit)).CopyTo(unit);
}

GeographicCoordinateSystem& ProjectedCoordinateSystem::Geographic() {
  if (!m_geographicCS) {
    // The block takes over a copy of the library object, so the geographic system outlives a
    // replaced definition. Callers are given this same object until the cache is dropped.
    OwnedObject<kx_geogcs> geogcs = CopyOfLibraryObject(Definition()->geogcs);
    const BlockReference block(new SpatialReferenceBlock(geogcs.release()));
    m_geographicCS = MakeObject<GeographicCoordinateSystem>(block.get(), Vertical());
  }
  return *m_geographicCS.Get();
}

HRESULT ProjectedCoordinateSystem::get_GeographicCoordinateSystem(
    IGeographicCoordinateSystem** system) {
  Geographic();
  return m_geographicCS.CopyTo(system);
}

HRESULT ProjectedCoordinateSystem::GetGeographicAngles(double* halfTurn, double* angularTolerance) {
  return Geographic().GetHalfCircleAndTolerance(halfTurn, angularTolerance);
}

HRESULT ProjectedCoordinateSystem::SetVerticalCoordinateSystem(
    IVerticalCoordinateSystem* vertical) {
  m_geographicCS = nullptr;  // It has the former one.
  return DefinedSpatialReference::SetVerticalCoordinateSystem(vertical);
}

// Changes of the definition

HRESULT ProjectedCoordinateSystem::GetParameter(const char* name, double* value) {
  return GetNamedParameter(Definition()->parameters.slots(), name, value);
}

HRESULT ProjectedCoordinateSystem::SetParameter(const char* name, double value) {
  int code;
  RETURN_IF_FAILED(PrepareParameterChange(Definition()->parameters.slots(), name, value, &code));
  // The name and the value have passed their checks by now, so a refused change costs no copy and
  // leaves the object as it was.
  OwnedObject<kx_coordsys> changed(kx_projcs_clone(Definition()));
  if (!changed) return E_OUTOFMEMORY;
  kx_projcs_set_parameter_value(changed.get(), code, value);
  return ReplaceDefinition(std::move(changed));
}

HRESULT ProjectedCoordinateSystem::get_CentralMeridian(VARIANT_BOOL inDegrees, double* longitude) {
  RETURN_IF_FAILED(GetParameter(kCentralMeridian, longitude));
  // With degrees as the unit, a stored 190 comes back as -170. Without `inDegrees` the number is
  // returned as it is stored, in the geographic unit and not normalized.
  if (inDegrees) *longitude = kx_angle_normalize(*longitude * RadiansPerUnit()) / kRadiansPerDegree;
  return S_OK;
}

HRESULT ProjectedCoordinateSystem::put_CentralMeridian(VARIANT_BOOL inDegrees, double longitude) {
  // The inverse of the conversion above, without the normalizing. In a system of grads the factor
  // is 1 / 0.9, so 9 degrees are stored as 10.
  if (inDegrees) longitude *= kRadiansPerDegree / RadiansPerUnit();
  return SetParameter(kCentralMeridian, longitude);
}

HRESULT ProjectedCoordinateSystem::ChangeUnits(ILinearUnit* linear, IAngularUnit* angular) {
  const kx_unit* linunit = LibraryUnitOf<LinearUnit>(linear);
  const kx_unit* angunit = LibraryUnitOf<AngularUnit>(angular);
  // LibraryUnitOf gives null both for an absent unit, which means to keep the present one, and for
  // a foreign one. Only the second is an error.
  if ((linear && !linunit) || (angular && !angunit)) return E_INVALIDARG;
  OwnedObject<kx_coordsys> changed(kx_projcs_change_units(Definition(), linunit, angunit));
  return changed ? ReplaceDefinition(std::move(changed)) : E_OUTOFMEMORY;
}

HRESULT ProjectedCoordinateSystem::NotifyChanged() {
  m_geographicCS = nullptr;
  m_horizon.reset();
  m_properties.reset();
  return S_OK;
}

// Precision. Its doubles are stored in tables, so the order of operations matters.

HRESULT ProjectedCoordinateSystem::SetXYOriginAndScale(double x, double y, double scale) {
  RETURN_IF_FAILED(DefinedSpatialReference::SetXYOriginAndScale(x, y, scale));
  // The minimum follows the new scale, so it can be judged only after the grid is set. At a scale
  // of 1000 the resolution is 0.001 and the minimum 0.002: a tolerance of 0.001 is raised, one of
  // 0.01 stays.
  ToleranceValidity validity;
  GetXYToleranceValidity(&validity);
  return validity == ToleranceValidity::kValid ? S_OK : SetMinimumXYTolerance();
}

HRESULT ProjectedCoordinateSystem::SetDefaultXYDomain() {
  // Done first, so that the former grid does not survive when the map turns out to have no extent.
  m_precision.Unset(kXYValues);
  RETURN_IF_FAILED(LoadProperties(/*withExtent=*/true));
  if (!(m_properties->flags & KX_PROPERTY_HAS_EXTENT)) return kErrNotSupported;
  const WKSEnvelope extent(m_properties->xmin, m_properties->ymin, m_properties->xmax,
                           m_properties->ymax);
  if (!m_precision.IsHighPrecision()) return SetLowPrecisionDomain(extent);
  // The domain is a square, so the longer side sets the scale. A map of 40,000 by 20,000 km fills
  // the grid in x and half of it in y.
  const double range = std::max(extent.xmax - extent.xmin, extent.ymax - extent.ymin);
  return SetXYOriginAndScale(extent.xmin, extent.ymin, m_precision.GridExtent() / range);
}

// Steps of a millimetre reach some 2,000 km only. They are spent around the middle of the map, or
// from just outside its corner where it is smaller than that.
HRESULT ProjectedCoordinateSystem::SetLowPrecisionDomain(const WKSEnvelope& extent) {
  constexpr double kMarginInMeters = 100;
  const double unitsPerMeter = 1 / StandardUnitsPerUnit(kXYValues);
  const double meters = ResolutionOrDefault(0);
  // Half the width of the domain in map units, about 1,074 km at a millimetre.
  const double reach = m_precision.GridExtent() * (meters * 0.5 * unitsPerMeter);
  const WKSPoint centred((extent.xmin + extent.xmax) * 0.5 - reach,
                         (extent.ymin + extent.ymax) * 0.5 - reach);
  // On a map from 0 to 10,000 km the centred origin, near 3,926 km, is kept. On one from 0 to
  // 1,000 km it would be near -574 km, so the corner at 0 wins and gets the margin. The exact
  // comparison below is sound because max returns one of its arguments unchanged.
  WKSPoint origin(std::max(centred.x, extent.xmin), std::max(centred.y, extent.ymin));
  const double margin = origin == centred ? 0 : kMarginInMeters;
  SnapDomainToResolution(&origin, margin * unitsPerMeter, meters * unitsPerMeter);
  return SetXYOriginAndScale(origin.x, origin.y, 1 / (meters * unitsPerMeter));
}

HRESULT ProjectedCoordinateSystem::SetXYResolution(VARIANT_BOOL inStandardUnits,
                                                   double resolution) {
  if (resolution < 0) return E_INVALIDARG;
  // The default that 0 asks for is in metres, so it is converted whatever the flag says. In feet,
  // 0.01 metres become about 0.0328 units and the scale 30.48.
  const double factor =
      inStandardUnits || resolution == 0 ? 1 / StandardUnitsPerUnit(kXYValues) : 1;
  return SetXYScale(1 / (ResolutionOrDefault(resolution) * factor));
}

}  // namespace tabrinx
