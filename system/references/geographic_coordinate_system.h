#pragma once

#include "system/references/defined_spatial_reference.h"

namespace tabrinx {

// The spatial reference of longitudes and latitudes. By default its grid starts at (-400, -400)
// degrees with a resolution of 1e-9 degree, and its tolerance is a millimetre on the equator.
// Reference-counted; one thread at a time.
class GeographicCoordinateSystem final
    : public Extends<DefinedSpatialReference, IGeographicCoordinateSystem2> {
 public:
  TABRINX_CLASS_WITH_ID(GeographicCoordinateSystem,
                        GuidConstant(u"{A6A87A80-1DD1-11B2-BF51-08002022F573}"));

  // `block` holds a geographic system. Adds references of its own.
  explicit GeographicCoordinateSystem(SpatialReferenceBlock* block,
                                      IVerticalCoordinateSystem* vertical = nullptr);
  GeographicCoordinateSystem(const GeographicCoordinateSystem& source);

  HRESULT GetExtraText(BSTR* text) override { return StoreResult(text, nullptr); }
  HRESULT GetAngularUnit(IAngularUnit** unit) override;
  // A change of the unit returns to the default longitude range.
  HRESULT NotifyChanged() override;

  HRESULT SetDefaultXYDomain() override;
  HRESULT SetXYResolution(VARIANT_BOOL inStandardUnits, double resolution) override;

  HRESULT GetHalfCircleAndTolerance(double* halfCircle, double* angularTolerance) override;
  HRESULT GetWorldExtent(WKSEnvelope* extent) override;
  HRESULT GetUnitRatio(IGeographicCoordinateSystem2* other, double* ratio) override;
  HRESULT GetLeftLongitude(VARIANT_BOOL inDegrees, double* longitude) override;
  HRESULT SetLeftLongitude(VARIANT_BOOL inDegrees, double longitude) override;
  HRESULT GetRightLongitude(VARIANT_BOOL inDegrees, double* longitude) override;
  HRESULT SetRightLongitude(VARIANT_BOOL inDegrees, double longitude) override;
  HRESULT SetLongitudeRangeFromExtent(const WKSEnvelope* extent) override;

  HRESULT ImportFromText(TextView text, int32_t* bytesRead) override;
  HRESULT IsEqualCoordinateSystemWithOption(IUnknown* other, VARIANT_BOOL compareVertical,
                                            VARIANT_BOOL* equal) override;
  HRESULT Clone(IClone** copy) override;

 private:
  double StandardUnitsPerUnit(ValueKind kind) override;
  double DefaultTolerance(ValueKind kind) override;

  double RadiansPerUnit() const;
  double AngularTolerance() const;
  double ToOwnUnit(VARIANT_BOOL fromDegrees, double angle) const;
  double FromOwnUnit(VARIANT_BOOL toDegrees, double angle) const;
  double ChooseLeftLongitude(double xmin, double xmax) const;

  // In the system's angular unit.
  double m_halfCircle = NaNDouble;
  double m_leftLongitude = NaNDouble;
  double m_rightLongitude = NaNDouble;
};

}  // namespace tabrinx
