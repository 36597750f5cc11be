#pragma once

#include <optional>

#include "coordsys/projections/slots.h"
#include "system/planar/wks_envelope.h"
#include "system/references/geographic_coordinate_system.h"
#include "system/references/projected_interfaces.h"

namespace tabrinx {

// The spatial reference of coordinates on a map. By default its grid starts at the lower left
// corner of the map with a resolution of 0.1 mm, and its tolerance is a millimetre. A map without
// an extent has no XY grid until it is given one. Reference-counted; one thread at a time.
//
// projected_coordinate_system.cc has the definition and the precision, projected_map.cc the points
// and the shape of the map.
class ProjectedCoordinateSystem final
    : public Extends<DefinedSpatialReference, IProjectedCoordinateSystem5> {
 public:
  TABRINX_CLASS_WITH_ID(ProjectedCoordinateSystem,
                        GuidConstant(u"{2A626700-1DD2-11B2-BF51-08002022F573}"));

  // `block` holds a projected system. Adds references of its own.
  explicit ProjectedCoordinateSystem(SpatialReferenceBlock* block,
                                     IVerticalCoordinateSystem* vertical = nullptr,
                                     XYGrid grid = XYGrid::kDefault);
  ProjectedCoordinateSystem(const ProjectedCoordinateSystem& source);

  HRESULT get_DescriptiveText(BSTR* text) override { return StoreResult(text, nullptr); }
  HRESULT get_GeographicCoordinateSystem(IGeographicCoordinateSystem** system) override;
  HRESULT get_CoordinateUnit(ILinearUnit** unit) override;
  HRESULT GetGeographicAngles(double* halfTurn, double* angularTolerance) override;
  HRESULT SetVerticalCoordinateSystem(IVerticalCoordinateSystem* vertical) override;

  HRESULT GetParameter(const char* name, double* value) override;
  HRESULT SetParameter(const char* name, double value) override;
  HRESULT get_CentralMeridian(VARIANT_BOOL inDegrees, double* longitude) override;
  HRESULT put_CentralMeridian(VARIANT_BOOL inDegrees, double longitude) override;
  HRESULT ChangeUnits(ILinearUnit* linear, IAngularUnit* angular) override;
  HRESULT NotifyChanged() override;

  // Also raises a tolerance that is below the new minimum.
  HRESULT SetXYOriginAndScale(double x, double y, double scale) override;
  // kErrNotSupported, with XY unset, for a map without an extent.
  HRESULT SetDefaultXYDomain() override;
  HRESULT SetXYResolution(VARIANT_BOOL inStandardUnits, double resolution) override;

  HRESULT Forward(int32_t count, WKSPoint* points) override;
  HRESULT Inverse(int32_t count, WKSPoint* points) override;
  HRESULT InverseWithLeftLongitude(double leftLongitude, int32_t count, WKSPoint* points) override;

  HRESULT GetHorizon(WKSEnvelope* box, VARIANT_BOOL* inclusive, IUnknown** shape) override;
  HRESULT get_CentralLongitude(double* longitude) override;
  HRESULT GetNorthPole(WKSPoint* pole) override;
  HRESULT GetSouthPole(WKSPoint* pole) override;
  HRESULT get_NorthPoleKind(int32_t* position) override;
  HRESULT get_SouthPoleKind(int32_t* position) override;
  HRESULT get_PropertyBits2To3(int32_t* shape) override;
  HRESULT get_PropertyBits6To7(int32_t* shape) override;
  HRESULT get_PropertyFlag100(VARIANT_BOOL* interrupted) override;
  HRESULT get_PropertyFlag200(VARIANT_BOOL* convex) override;
  HRESULT get_PropertyFlag400(VARIANT_BOOL* wholeWorld) override;
  HRESULT get_PropertyFlag1000(VARIANT_BOOL* regular) override;
  HRESULT GetConvergenceAngle(double x, double y, VARIANT_BOOL westPositive,
                              double* degrees) override;

  HRESULT IsEqualIgnoringNames(IProjectedCoordinateSystem* other, VARIANT_BOOL* equal) override;
  HRESULT IsEqualCoordinateSystemWithOption(IUnknown* other, VARIANT_BOOL compareVertical,
                                            VARIANT_BOOL* equal) override;
  HRESULT Clone(IClone** copy) override;
  HRESULT Save(IStream* stream, bool) override { return stream ? E_NOTIMPL : E_POINTER; }

 private:
  double StandardUnitsPerUnit(ValueKind kind) override;

  const kx_projcs* Definition() const;
  double RadiansPerUnit() const;
  GeographicCoordinateSystem& Geographic();
  double HalfTurn();
  HRESULT SetLowPrecisionDomain(const WKSEnvelope& extent);

  // Fills m_properties, with a rounded extent if that is wanted and the map has one.
  HRESULT LoadProperties(bool withExtent);
  HRESULT GetPoleField(int shift, int32_t* field);
  HRESULT GetPropertyFlag(uint32_t bit, VARIANT_BOOL* set);
  HRESULT GetPole(int positionShift, double side, WKSPoint* pole);

  // Each is made at the first need and dropped when the definition changes.
  InterfacePtr<GeographicCoordinateSystem> m_geographicCS;
  std::optional<WKSEnvelope> m_horizon;
  std::optional<kx_properties> m_properties;
};

}  // namespace tabrinx
