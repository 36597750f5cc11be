#pragma once

#include "system/objects/answer.h"
#include "system/objects/clone.h"
#include "system/objects/unknown.h"
#include "system/references/spatial_reference.h"
#include "system/references/spatial_reference_precision.h"

namespace tabrinx {

// Makes ISpatialReference2 a virtual base of the class below, so that its methods also serve the
// interfaces that derived classes add.
struct ISharedSpatialReference : virtual ISpatialReference2 {
  TABRINX_INTERFACE(ISharedSpatialReference, ISpatialReference2);
};

// The grids, resolutions and tolerances that every kind of spatial reference has. A derived class
// adds the definition and its own defaults. Reference-counted; one thread at a time.
class SpatialReferenceBase
    : public Implements<ISharedSpatialReference, ICompareCoordinateSystems, IControlPrecision2,
                        ISpatialReferenceResolution, ISpatialReferenceTolerance,
                        IQARVSpatialReferenceGEN, IClone, IPersistStream> {
 public:
  // Null, as are the abbreviation and the remarks: no definition carries them.
  HRESULT GetAlias(BSTR* alias) override { return StoreResult(alias, nullptr); }
  HRESULT GetAbbreviation(BSTR* text) override { return StoreResult(text, nullptr); }
  HRESULT GetRemarks(BSTR* remarks) override { return StoreResult(remarks, nullptr); }

  HRESULT GetPrecisionBlock(CoordinateReferenceRecord** record) override;
  HRESULT GetPrecisionData(SpatialReferencePrecision** precision) override;
  HRESULT HasXYPrecision(VARIANT_BOOL* has) override;
  HRESULT HasZPrecision(VARIANT_BOOL* has) override;
  HRESULT HasMPrecision(VARIANT_BOOL* has) override;
  HRESULT IsXYPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) override;
  HRESULT IsZPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) override;
  HRESULT IsMPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) override;

  HRESULT SetXYOriginAndScale(double x, double y, double scale) override;
  HRESULT SetZOriginAndScale(double z, double scale) override;
  HRESULT SetMOriginAndScale(double m, double scale) override;
  HRESULT SetXYDomain(double xmin, double xmax, double ymin, double ymax) override;
  HRESULT SetZDomain(double zmin, double zmax) override;
  HRESULT SetMDomain(double mmin, double mmax) override;
  HRESULT GetXYOriginAndScale(double* x, double* y, double* scale) override;
  HRESULT GetZOriginAndScale(double* z, double* scale) override;
  HRESULT GetMOriginAndScale(double* m, double* scale) override;
  HRESULT GetXYDomain(double* xmin, double* xmax, double* ymin, double* ymax) override;
  HRESULT GetZDomain(double* zmin, double* zmax) override;
  HRESULT GetMDomain(double* mmin, double* mmax) override;

  HRESULT GetPrecisionFlag(VARIANT_BOOL* flag) override;
  HRESULT SetPrecisionFlag(VARIANT_BOOL flag) override;
  HRESULT GetIsHighPrecision(VARIANT_BOOL* high) override;
  HRESULT SetIsHighPrecision(VARIANT_BOOL high) override;

  HRESULT GetXYResolution(VARIANT_BOOL inStandardUnits, double* resolution) override;
  HRESULT GetZResolution(VARIANT_BOOL inStandardUnits, double* resolution) override;
  HRESULT GetMResolution(double* resolution) override;
  HRESULT SetMResolution(double resolution) override;

  HRESULT SetDefaultXYTolerance() override { return SetDefaultTolerance(kXYValues); }
  HRESULT SetDefaultZTolerance() override { return SetDefaultTolerance(kZValues); }
  HRESULT SetDefaultMTolerance() override { return SetDefaultTolerance(kMValues); }
  HRESULT SetMinimumXYTolerance() override { return SetMinimumTolerance(kXYValues); }
  HRESULT SetMinimumZTolerance() override { return SetMinimumTolerance(kZValues); }
  HRESULT SetMinimumMTolerance() override { return SetMinimumTolerance(kMValues); }
  HRESULT GetXYTolerance(double* out) override { return StoreResult(out, m_tolerances[kXYValues]); }
  HRESULT GetZTolerance(double* out) override { return StoreResult(out, m_tolerances[kZValues]); }
  HRESULT GetMTolerance(double* out) override { return StoreResult(out, m_tolerances[kMValues]); }
  HRESULT SetXYTolerance(double tolerance) override { return SetTolerance(kXYValues, tolerance); }
  HRESULT SetZTolerance(double tolerance) override { return SetTolerance(kZValues, tolerance); }
  HRESULT SetMTolerance(double tolerance) override { return SetTolerance(kMValues, tolerance); }
  HRESULT GetXYToleranceValidity(ToleranceValidity* validity) override;
  HRESULT GetZToleranceValidity(ToleranceValidity* validity) override;
  HRESULT GetMToleranceValidity(ToleranceValidity* validity) override;
  HRESULT IsXYToleranceEqual(IUnknown* other, VARIANT_BOOL* equal) override;
  HRESULT IsZToleranceEqual(IUnknown* other, VARIANT_BOOL* equal) override;
  HRESULT IsMToleranceEqual(IUnknown* other, VARIANT_BOOL* equal) override;

  // A spatial reference is stored as its text and its numbers, never as a stream.
  HRESULT GetClassID(CLSID* classId) override { return Unknown::GetClassID(classId); }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream*) override { return E_NOTIMPL; }
  HRESULT Save(IStream*, bool) override { return E_NOTIMPL; }

 protected:
  // In metres where the values have a linear unit.
  static constexpr double kDefaultTolerance = 0.001;

  explicit SpatialReferenceBase(IUnknown* outer) : Implements(outer) {}

  // The last step of the constructor of the most derived class.
  void ApplyDefaults(XYGrid grid = XYGrid::kDefault);
  void CopyPrecisionFrom(const SpatialReferenceBase& source);

  // `resolution`, or for 0 the default one of the present mode.
  double ResolutionOrDefault(double resolution) const;
  double OriginOrDefault(ValueKind zOrM) const;
  // Sets the scale of Z or M and keeps the origin.
  HRESULT SetScaleFromResolution(ValueKind zOrM, double resolution);

  // How many degrees or metres make one unit of the values.
  virtual double StandardUnitsPerUnit(ValueKind) { return 1; }
  virtual double DefaultTolerance(ValueKind) { return kDefaultTolerance; }
  // Whether the grids of `other` are in terms that can be compared with this object's.
  virtual bool HasComparableGrids(ISpatialReference* /*other*/) { return true; }

  SpatialReferencePrecision m_precision;

 private:
  HRESULT AfterGridChange(ValueKind kind, HRESULT result);
  HRESULT ReturnGridValues(ValueKind zOrM, double* origin, double* out, double value) const;
  HRESULT GetResolution(ValueKind kind, VARIANT_BOOL inStandardUnits, double* resolution);
  HRESULT IsGridEqual(ValueKind kind, ISpatialReference* other, VARIANT_BOOL* equal);
  HRESULT SetTolerance(ValueKind kind, double tolerance);
  HRESULT SetDefaultTolerance(ValueKind kind);
  HRESULT SetMinimumTolerance(ValueKind kind);
  ToleranceValidity Validity(ValueKind kind) const;
  HRESULT IsToleranceEqual(ValueKind kind, IUnknown* other, VARIANT_BOOL* equal) const;

  ToleranceTriple m_tolerances = {NaNDouble, NaNDouble, NaNDouble};
};

}  // namespace tabrinx
