#include "system/references/geographic_coordinate_system.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "coordsys/geodesy/angles.h"
#include "coordsys/geodesy/lines/geodesic.h"
#include "coordsys/objects/systems/geogcs.h"
#include "system/objects/answer.h"
#include "system/planar/wks_envelope.h"
#include "system/references/library_memory.h"
#include "system/references/unit_objects.h"

namespace tabrinx {
namespace {

constexpr double kHalfCircleInDegrees = 180;
constexpr double kHalfCircleInGrads = 200;
constexpr double kAngularToleranceInRadians = 2e-7;

// In degrees.
constexpr double kDomainHalfSize = 400;
constexpr double kHighPrecisionResolution = 1e-9;
constexpr double kLowPrecisionResolution = 1.0 / 1800000;

// Unit factors have only 15 digits in well-known text.
double HalfCircle(double radiansPerUnit) {
  const double halfCircle = kPi / radiansPerUnit;
  for (const double exact : {kHalfCircleInDegrees, kHalfCircleInGrads}) {
    if (std::abs(halfCircle - exact) < 1e-10) return exact;
  }
  return halfCircle;
}

}  // namespace

GeographicCoordinateSystem::GeographicCoordinateSystem(SpatialReferenceBlock* block,
                                                       IVerticalCoordinateSystem* vertical)
    : Extends(block, vertical) {
  NotifyChanged();
  ApplyDefaults();
}

GeographicCoordinateSystem::GeographicCoordinateSystem(const GeographicCoordinateSystem& source)
    : Extends(static_cast<const DefinedSpatialReference&>(source)),
      m_halfCircle(source.m_halfCircle),
      m_leftLongitude(source.m_leftLongitude),
      m_rightLongitude(source.m_rightLongitude) {}

HRESULT GeographicCoordinateSystem::Clone(IClone** copy) {
  return MakeObject<GeographicCoordinateSystem>(*this).CopyTo(copy);
}

HRESULT GeographicCoordinateSystem::ImportFromText(TextView text, int32_t* bytesRead) {
  RETURN_IF_FAILED(DefinedSpatialReference::ImportFromText(text, bytesRead));
  return SetLongitudeRangeFromExtent(nullptr);
}

HRESULT GeographicCoordinateSystem::NotifyChanged() {
  const double previous = std::exchange(m_halfCircle, HalfCircle(RadiansPerUnit()));
  const bool rangeHolds = previous == m_halfCircle && !std::isnan(m_leftLongitude);
  return rangeHolds ? S_OK : SetLongitudeRangeFromExtent(nullptr);
}

HRESULT GeographicCoordinateSystem::IsEqualCoordinateSystemWithOption(IUnknown* other,
                                                                      VARIANT_BOOL compareVertical,
                                                                      VARIANT_BOOL* equal) {
  if (!IsEqualTo(other, compareVertical)) return VerdictAndOptionalFlag(equal, false);
  double otherLeft;
  InterfacePtr<IGeographicCoordinateSystem2>(other)->GetLeftLongitude(VARIANT_FALSE, &otherLeft);
  // A range that is not set differs from none.
  const bool rangesDiffer = std::abs(m_leftLongitude - otherLeft) > AngularTolerance();
  return VerdictAndOptionalFlag(equal, !rangesDiffer);
}

// The unit

HRESULT GeographicCoordinateSystem::GetAngularUnit(IAngularUnit** unit) {
  const kx_geogcs* definition = ObjectAs<kx_geogcs>(CoordSys());
  return MakeObject<AngularUnit>(CopyOfLibraryObject(definition->angunit)).CopyTo(unit);
}

double GeographicCoordinateSystem::RadiansPerUnit() const {
  return kx_unit_factor(kx_geogcs_angunit(CoordSys()));
}

double GeographicCoordinateSystem::StandardUnitsPerUnit(ValueKind kind) {
  if (kind != kXYValues) return DefinedSpatialReference::StandardUnitsPerUnit(kind);
  return RadiansPerUnit() * kHalfCircleInDegrees / kPi;
}

double GeographicCoordinateSystem::AngularTolerance() const {
  return kAngularToleranceInRadians / RadiansPerUnit();
}

double GeographicCoordinateSystem::ToOwnUnit(VARIANT_BOOL fromDegrees, double angle) const {
  return fromDegrees ? angle * m_halfCircle / kHalfCircleInDegrees : angle;
}

double GeographicCoordinateSystem::FromOwnUnit(VARIANT_BOOL toDegrees, double angle) const {
  return toDegrees ? angle * kHalfCircleInDegrees / m_halfCircle : angle;
}

HRESULT GeographicCoordinateSystem::GetHalfCircleAndTolerance(double* halfCircle,
                                                              double* angularTolerance) {
  RETURN_IF_FAILED(StoreResult(halfCircle, m_halfCircle));
  return StoreResult(angularTolerance, AngularTolerance());
}

HRESULT GeographicCoordinateSystem::GetUnitRatio(IGeographicCoordinateSystem2* other,
                                                 double* ratio) {
  if (!other) return E_POINTER;
  double otherHalfCircle;
  double tolerance;
  RETURN_IF_FAILED(other->GetHalfCircleAndTolerance(&otherHalfCircle, &tolerance));
  return StoreResult(ratio, otherHalfCircle / m_halfCircle);
}

// Default precision. Its doubles are stored in tables, so the order of operations matters.

HRESULT GeographicCoordinateSystem::SetDefaultXYDomain() {
  const double half = kDomainHalfSize * (kPi / (RadiansPerUnit() * kHalfCircleInDegrees));
  RETURN_IF_FAILED(SetXYOriginAndScale(-half, -half, m_precision.GridExtent() / (2 * half)));
  return m_precision.IsHighPrecision() ? S_OK : SetDefaultXYResolution();
}

HRESULT GeographicCoordinateSystem::SetXYResolution(VARIANT_BOOL inStandardUnits,
                                                    double resolution) {
  if (resolution < 0) return E_INVALIDARG;
  if (resolution == 0) {
    resolution = m_precision.IsHighPrecision() ? kHighPrecisionResolution : kLowPrecisionResolution;
    inStandardUnits = VARIANT_TRUE;
  }
  if (inStandardUnits) resolution *= kRadiansPerDegree * (1 / RadiansPerUnit());
  return SetXYScale(1 / resolution);
}

double GeographicCoordinateSystem::DefaultTolerance(ValueKind kind) {
  if (kind != kXYValues) return DefinedSpatialReference::DefaultTolerance(kind);
  const kx_spheroid* spheroid = kx_datum_spheroid(kx_geogcs_datum(CoordSys()));
  const double flattening = kx_spheroid_flattening(spheroid);
  WKSPoint end;
  kx_geodesic_direct(kx_spheroid_axis(spheroid), (2 - flattening) * flattening, 0, 0,
                     kDefaultTolerance, kHalfPi, &end.x, &end.y);
  return (end * (1 / RadiansPerUnit())).Norm(2);
}

// The longitude range

HRESULT GeographicCoordinateSystem::GetWorldExtent(WKSEnvelope* extent) {
  return StoreResult(extent, WKSEnvelope(m_leftLongitude, -m_halfCircle / 2,
                                         m_leftLongitude + 2 * m_halfCircle, m_halfCircle / 2));
}

HRESULT GeographicCoordinateSystem::GetLeftLongitude(VARIANT_BOOL inDegrees, double* longitude) {
  return StoreResult(longitude, FromOwnUnit(inDegrees, m_leftLongitude));
}

HRESULT GeographicCoordinateSystem::GetRightLongitude(VARIANT_BOOL inDegrees, double* longitude) {
  return StoreResult(longitude, FromOwnUnit(inDegrees, m_rightLongitude));
}

HRESULT GeographicCoordinateSystem::SetLeftLongitude(VARIANT_BOOL inDegrees, double longitude) {
  m_leftLongitude = ToOwnUnit(inDegrees, longitude);
  m_rightLongitude = m_leftLongitude + 2 * m_halfCircle;
  return S_OK;
}

HRESULT GeographicCoordinateSystem::SetRightLongitude(VARIANT_BOOL inDegrees, double longitude) {
  m_rightLongitude = ToOwnUnit(inDegrees, longitude);
  m_leftLongitude = m_rightLongitude - 2 * m_halfCircle;
  return S_OK;
}

HRESULT GeographicCoordinateSystem::SetLongitudeRangeFromExtent(const WKSEnvelope* extent) {
  if (!extent) return SetLeftLongitude(VARIANT_FALSE, -m_halfCircle);
  if (extent->IsEmpty()) return S_OK;
  return SetLeftLongitude(VARIANT_FALSE, ChooseLeftLongitude(extent->xmin, extent->xmax));
}

// The first candidate that covers anything, unless a later one covers more by more than the
// tolerance.
double GeographicCoordinateSystem::ChooseLeftLongitude(double xmin, double xmax) const {
  std::optional<double> chosen;
  double bestOverlap = 0;
  for (const double left : {-m_halfCircle, 0.0, -2 * m_halfCircle}) {
    const double overlap = std::min(left + 2 * m_halfCircle, xmax) - std::max(xmin, left);
    if (overlap > bestOverlap + AngularTolerance()) {
      bestOverlap = overlap;
      chosen = left;
    } else if (!chosen && overlap != 0 && overlap >= -AngularTolerance()) {
      chosen = left;
    }
  }
  return chosen.value_or(-m_halfCircle);
}

}  // namespace tabrinx
