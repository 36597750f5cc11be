/*
 * Keeps the numbers of a spatial reference: a grid (origin and scale) and a tolerance for XY, Z
 * and M values. Many of the public methods just pick a ValueKind and hand over to a helper shared
 * by the three kinds. Grid setters pass through AfterGridChange, which fills in a tolerance that
 * is still unset, NaN being the mark for that. Resolutions are not stored here but worked out as 1
 * / scale. ApplyDefaults calls virtual methods, so it has to run once the most derived class is in
 * place.
 */
#include "system/references/spatial_reference_base.h"

#include <cmath>

#include "system/objects/answer.h"
#include "system/result_codes.h"

namespace tabrinx {
namespace {

// What a resolution of 0 stands for in ResolutionOrDefault. For Z and M these give scales of 10000
// and 1000.
constexpr double kHighPrecisionResolution = 0.0001;
constexpr double kLowPrecisionResolution = 0.001;
constexpr double kDefaultValueOrigin = -100000;  // Of Z and M.

}  // namespace

// The tolerances come first: the XY one is held against the grid of the default domain, and the
// others against none.
void SpatialReferenceBase::ApplyDefaults(XYGrid grid) {
  if (grid == XYGrid::kDefault) SetDefaultXYDomain();
  // Once set, a tolerance is no longer NaN, so grid changes that go through AfterGridChange later
  // do not replace it with the minimum.
  SetDefaultXYTolerance();
  SetDefaultZTolerance();
  SetDefaultMTolerance();
  // XY is left without a grid unless the step above or the derived constructor has given it one.
  if (m_precision.Has(kXYValues)) SetDefaultXYResolution();
  SetDefaultZResolution();
  SetDefaultMResolution();
}

void SpatialReferenceBase::CopyPrecisionFrom(const SpatialReferenceBase& source) {
  m_precision.Assign(source.m_precision);
  // Copied as they are, so a tolerance that is unset in the source is unset here too and no
  // minimum is filled in.
  m_tolerances = source.m_tolerances;
}

// Grids

HRESULT SpatialReferenceBase::GetPrecisionBlock(CoordinateReferenceRecord** record) {
  RETURN_IF_FAILED(StoreResult(record, m_precision.GetBlock()));
  // A null block is stored as well; the result code then tells the caller that there is none.
  return *record ? S_OK : kErrValueNotSet;
}

HRESULT SpatialReferenceBase::GetPrecisionData(SpatialReferencePrecision** precision) {
  // Hands out the address of the member, not a copy. It is valid only while this object lives, and
  // changes made through it bypass AfterGridChange, so an unset tolerance stays unset.
  return StoreResult(precision, &m_precision);
}

HRESULT SpatialReferenceBase::HasXYPrecision(VARIANT_BOOL* has) {
  return VerdictAndOptionalFlag(has, m_precision.Has(kXYValues));
}

HRESULT SpatialReferenceBase::HasZPrecision(VARIANT_BOOL* has) {
  return VerdictAndOptionalFlag(has, m_precision.Has(kZValues));
}

HRESULT SpatialReferenceBase::HasMPrecision(VARIANT_BOOL* has) {
  return VerdictAndOptionalFlag(has, m_precision.Has(kMValues));
}

HRESULT SpatialReferenceBase::IsXYPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) {
  return IsGridEqual(kXYValues, other, equal);
}

HRESULT SpatialReferenceBase::IsZPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) {
  return IsGridEqual(kZValues, other, equal);
}

HRESULT SpatialReferenceBase::IsMPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) {
  return IsGridEqual(kMValues, other, equal);
}

HRESULT SpatialReferenceBase::IsGridEqual(ValueKind kind, ISpatialReference* other,
                                          VARIANT_BOOL* equal) {
  if (!other) return E_POINTER;
  SpatialReferencePrecision* precision = nullptr;
  RETURN_IF_FAILED(other->GetPrecisionData(&precision));
  // Whether the grids are comparable is asked first: equal numbers mean nothing if a derived class
  // finds that the two systems measure in different terms.
  return VerdictAndOptionalFlag(
      equal, HasComparableGrids(other) && m_precision.IsKindEqual(kind, *precision));
}

HRESULT SpatialReferenceBase::SetXYOriginAndScale(double x, double y, double scale) {
  return AfterGridChange(kXYValues, m_precision.SetXYOriginAndScale(x, y, scale));
}

HRESULT SpatialReferenceBase::SetXYDomain(double xmin, double xmax, double ymin, double ymax) {
  return AfterGridChange(kXYValues, m_precision.SetXYDomain(xmin, xmax, ymin, ymax));
}

HRESULT SpatialReferenceBase::SetZOriginAndScale(double z, double scale) {
  return AfterGridChange(kZValues, m_precision.SetOriginAndScale(kZValues, z, scale));
}

HRESULT SpatialReferenceBase::SetMOriginAndScale(double m, double scale) {
  return AfterGridChange(kMValues, m_precision.SetOriginAndScale(kMValues, m, scale));
}

HRESULT SpatialReferenceBase::SetZDomain(double zmin, double zmax) {
  return AfterGridChange(kZValues, m_precision.SetDomain(kZValues, zmin, zmax));
}

HRESULT SpatialReferenceBase::SetMDomain(double mmin, double mmax) {
  return AfterGridChange(kMValues, m_precision.SetDomain(kMValues, mmin, mmax));
}

// The grid has already been changed when this runs, since the outcome is its argument. A tolerance
// that was set earlier is kept even if the new grid makes it too small; Validity then reports
// kBelowMinimum. After a failed change the tolerance is left alone.
HRESULT SpatialReferenceBase::AfterGridChange(ValueKind kind, HRESULT result) {
  if (SUCCEEDED(result) && std::isnan(m_tolerances[kind])) SetMinimumTolerance(kind);
  return result;
}

HRESULT SpatialReferenceBase::GetXYOriginAndScale(double* x, double* y, double* scale) {
  // Checked together before anything is written, so a null pointer leaves the other outputs
  // untouched.
  if (!x || !y || !scale) return E_POINTER;
  const SpatialReferencePrecision::Grid grid = m_precision.GetGrid(kXYValues);
  grid.origin.QueryCoords(x, y);
  *scale = grid.scale;
  return S_OK;
}

HRESULT SpatialReferenceBase::GetXYDomain(double* xmin, double* xmax, double* ymin, double* ymax) {
  if (!xmin || !xmax || !ymin || !ymax) return E_POINTER;
  // The domain starts at the grid's origin, so its lower corner needs no calculation.
  m_precision.GetGrid(kXYValues).origin.QueryCoords(xmin, ymin);
  m_precision.DomainEnd(kXYValues).QueryCoords(xmax, ymax);
  return S_OK;
}

HRESULT SpatialReferenceBase::GetZOriginAndScale(double* z, double* scale) {
  return ReturnGridValues(kZValues, z, scale, m_precision.GetGrid(kZValues).scale);
}

HRESULT SpatialReferenceBase::GetMOriginAndScale(double* m, double* scale) {
  return ReturnGridValues(kMValues, m, scale, m_precision.GetGrid(kMValues).scale);
}

HRESULT SpatialReferenceBase::GetZDomain(double* zmin, double* zmax) {
  return ReturnGridValues(kZValues, zmin, zmax, m_precision.DomainEnd(kZValues).x);
}

HRESULT SpatialReferenceBase::GetMDomain(double* mmin, double* mmax) {
  return ReturnGridValues(kMValues, mmin, mmax, m_precision.DomainEnd(kMValues).x);
}

// Serves both pairs, origin with scale and domain start with domain end, as the two share their
// first value. Z and M have one dimension, which is kept in the x of the origin.
HRESULT SpatialReferenceBase::ReturnGridValues(ValueKind zOrM, double* origin, double* out,
                                               double value) const {
  if (!origin || !out) return E_POINTER;
  *origin = m_precision.GetGrid(zOrM).origin.x;
  *out = value;
  // Both outputs have been written by now, even for a kind without a grid; the error code is what
  // marks them as not set.
  if (m_precision.Has(zOrM)) return S_OK;
  return zOrM == kZValues ? kErrNoZPrecision : kErrNoMPrecision;
}

HRESULT SpatialReferenceBase::GetPrecisionFlag(VARIANT_BOOL* flag) {
  return VerdictAndOptionalFlag(flag, m_precision.GetPrecisionFlag());
}

HRESULT SpatialReferenceBase::SetPrecisionFlag(VARIANT_BOOL flag) {
  // Only VARIANT_TRUE, which is -1, sets the flag, and a plain 1 clears it. SetIsHighPrecision
  // below differs: there, any value but VARIANT_FALSE counts as true.
  m_precision.SetPrecisionFlag(flag == VARIANT_TRUE);
  return S_OK;
}

HRESULT SpatialReferenceBase::GetIsHighPrecision(VARIANT_BOOL* high) {
  return StoreResult(high, ToVariantBool(m_precision.IsHighPrecision()));
}

HRESULT SpatialReferenceBase::SetIsHighPrecision(VARIANT_BOOL high) {
  m_precision.SetIsHighPrecision(high != VARIANT_FALSE);
  return S_OK;
}

// Resolutions

HRESULT SpatialReferenceBase::GetXYResolution(VARIANT_BOOL inStandardUnits, double* resolution) {
  return GetResolution(kXYValues, inStandardUnits, resolution);
}

HRESULT SpatialReferenceBase::GetZResolution(VARIANT_BOOL inStandardUnits, double* resolution) {
  return GetResolution(kZValues, inStandardUnits, resolution);
}

HRESULT SpatialReferenceBase::GetMResolution(double* resolution) {
  return GetResolution(kMValues, VARIANT_FALSE, resolution);
}

HRESULT SpatialReferenceBase::GetResolution(ValueKind kind, VARIANT_BOOL inStandardUnits,
                                            double* resolution) {
  // A scale of 10000 gives a resolution of 0.0001. If one unit is 0.3048 metres, the same grid
  // gives 0.00003048 in standard units.
  const double inOwnUnits = 1 / m_precision.GetGrid(kind).scale;
  return StoreResult(resolution, inOwnUnits * (inStandardUnits ? StandardUnitsPerUnit(kind) : 1));
}

HRESULT SpatialReferenceBase::SetMResolution(double resolution) {
  return SetScaleFromResolution(kMValues, resolution);
}

HRESULT SpatialReferenceBase::SetScaleFromResolution(ValueKind zOrM, double resolution) {
  // Zero is let through because it asks for the default. In high precision and without an earlier
  // grid it leads to origin -100000 and scale 1 / 0.0001 = 10000.
  if (resolution < 0) return E_INVALIDARG;
  return AfterGridChange(zOrM, m_precision.SetOriginAndScale(zOrM, OriginOrDefault(zOrM),
                                                             1 / ResolutionOrDefault(resolution)));
}

double SpatialReferenceBase::OriginOrDefault(ValueKind zOrM) const {
  // An existing origin is kept, so that a new resolution does not shift the start of the domain.
  return m_precision.Has(zOrM) ? m_precision.GetGrid(zOrM).origin.x : kDefaultValueOrigin;
}

double SpatialReferenceBase::ResolutionOrDefault(double resolution) const {
  // Replacing 0 here also keeps SetScaleFromResolution from dividing by it.
  if (resolution != 0) return resolution;
  return m_precision.IsHighPrecision() ? kHighPrecisionResolution : kLowPrecisionResolution;
}

// Tolerances

HRESULT SpatialReferenceBase::SetTolerance(ValueKind kind, double tolerance) {
  // Stored unchecked: a value below the grid's minimum is accepted and shows up in Validity, and
  // NaN makes the tolerance unset again.
  m_tolerances[kind] = tolerance;
  return S_OK;
}

// The default is raised to what the grid can support: with a default of 0.001 and a minimum of
// 0.002 the tolerance becomes 0.002.
HRESULT SpatialReferenceBase::SetDefaultTolerance(ValueKind kind) {
  // fmax passes over the NaN of a grid that is not set.
  return SetTolerance(kind, std::fmax(DefaultTolerance(kind), m_precision.MinimumTolerance(kind)));
}

HRESULT SpatialReferenceBase::SetMinimumTolerance(ValueKind kind) {
  // Without a grid there is no minimum to take, and the present tolerance stays.
  if (!m_precision.Has(kind)) return kErrValueNotSet;
  return SetTolerance(kind, m_precision.MinimumTolerance(kind));
}

HRESULT SpatialReferenceBase::GetXYToleranceValidity(ToleranceValidity* validity) {
  return StoreResult(validity, Validity(kXYValues));
}

HRESULT SpatialReferenceBase::GetZToleranceValidity(ToleranceValidity* validity) {
  return StoreResult(validity, Validity(kZValues));
}

HRESULT SpatialReferenceBase::GetMToleranceValidity(ToleranceValidity* validity) {
  return StoreResult(validity, Validity(kMValues));
}

ToleranceValidity SpatialReferenceBase::Validity(ValueKind kind) const {
  if (std::isnan(m_tolerances[kind])) return ToleranceValidity::kUnset;
  // A tolerance equal to the minimum is valid. Without a grid the minimum is NaN, the comparison
  // is false, and any tolerance that is set counts as valid.
  return m_precision.MinimumTolerance(kind) > m_tolerances[kind] ? ToleranceValidity::kBelowMinimum
                                                                 : ToleranceValidity::kValid;
}

HRESULT SpatialReferenceBase::IsXYToleranceEqual(IUnknown* other, VARIANT_BOOL* equal) {
  return IsToleranceEqual(kXYValues, other, equal);
}

HRESULT SpatialReferenceBase::IsZToleranceEqual(IUnknown* other, VARIANT_BOOL* equal) {
  return IsToleranceEqual(kZValues, other, equal);
}

HRESULT SpatialReferenceBase::IsMToleranceEqual(IUnknown* other, VARIANT_BOOL* equal) {
  return IsToleranceEqual(kMValues, other, equal);
}

HRESULT SpatialReferenceBase::IsToleranceEqual(ValueKind kind, IUnknown* other,
                                               VARIANT_BOOL* equal) const {
  if (!other || !equal) return E_POINTER;
  // The private tolerances of the other object are read directly, which needs the class and not
  // just the interface. An object that yields no sibling counts as unequal.
  const InterfacePtr<SpatialReferenceBase> sibling =
      InterfacePtr<ISpatialReferenceTolerance>(other);
  return VerdictAndOptionalFlag(
      equal,
      sibling && CompareDoublesNaN(m_tolerances[kind], sibling->m_tolerances[kind], true) == 0);
}

}  // namespace tabrinx
