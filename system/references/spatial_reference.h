#pragma once

// The interfaces of spatial references, of their units and of their factory. The classes are
// UnknownCoordinateSystem, GeographicCoordinateSystem, ProjectedCoordinateSystem,
// VerticalCoordinateSystem and SpatialReferenceEnvironment.
//
// A question with a VARIANT_BOOL answers S_OK for true and S_FALSE for false. An unset number is
// NaN. Texts and objects that come back are the caller's. An object is for one thread at a time.
// ISpatialReference is a virtual base, so an object converts to it without ambiguity.
// The operations called Unimplemented or Unsupported have no meaning and no effect.

#include <cstdint>

#include "platform/automation.h"
#include "platform/interfaces.h"
#include "platform/unicode.h"

namespace tabrinx {

class SpatialReferenceBlock;
class SpatialReferencePrecision;
struct CoordinateReferenceRecord;
struct kx_vertcs;
struct WKSEnvelope;
struct WKSPoint;

struct ISpatialReferenceInfo : IUnknown {
  TABRINX_INTERFACE(ISpatialReferenceInfo, IUnknown);
  virtual HRESULT GetName(BSTR* name) = 0;
  virtual HRESULT GetAlias(BSTR* alias) = 0;
  virtual HRESULT GetAbbreviation(BSTR* abbreviation) = 0;
  virtual HRESULT GetRemarks(BSTR* remarks) = 0;
  // The well-known id; 0 for a definition that has none.
  virtual HRESULT GetFactoryCode(int32_t* code) = 0;
};

struct ISpatialReferenceAuthority : IUnknown {
  TABRINX_INTERFACE(ISpatialReferenceAuthority, IUnknown);
  virtual HRESULT GetAuthorityName(BSTR* name) = 0;
  virtual HRESULT GetAuthorityVersion(BSTR* version) = 0;
  virtual HRESULT GetAuthorityCode(int32_t* code) = 0;
  // A null text and the code 0 keep the present value.
  virtual HRESULT SetAuthority(const char16_t* name, int32_t code, const char16_t* version) = 0;
};

struct IUnit : ISpatialReferenceInfo {
  TABRINX_INTERFACE(IUnit, ISpatialReferenceInfo);
  // Radians or metres per unit.
  virtual HRESULT GetConversionFactor(double* factor) = 0;
};

struct IAngularUnit : IUnit {
  TABRINX_INTERFACE(IAngularUnit, IUnit);
  HRESULT GetRadiansPerUnit(double* radians) { return GetConversionFactor(radians); }
};

struct ILinearUnit : IUnit {
  TABRINX_INTERFACE(ILinearUnit, IUnit);
  HRESULT GetMetersPerUnit(double* meters) { return GetConversionFactor(meters); }
};

// The system of the Z values of a geographic or projected one.
struct IVerticalCoordinateSystem : ISpatialReferenceInfo {
  TABRINX_INTERFACE(IVerticalCoordinateSystem, ISpatialReferenceInfo);
  virtual HRESULT GetCoordinateUnit(ILinearUnit** unit) = 0;
  // Converts the shift to the new unit.
  virtual HRESULT SetCoordinateUnit(ILinearUnit* unit) = 0;
  virtual HRESULT get_DescriptiveText(BSTR* text) = 0;
  // kErrNotSupported where the definition lacks the parameter. The direction is 1 for heights and
  // -1 for depths.
  virtual HRESULT get_VerticalShift(double* shift) = 0;
  virtual HRESULT put_VerticalShift(double shift) = 0;
  virtual HRESULT get_ValueDirection(int32_t* direction) = 0;
  virtual HRESULT put_ValueDirection(int32_t direction) = 0;
  // Stays the object's.
  virtual kx_vertcs* GetLibraryObject() = 0;
};

// XY, Z and M values are each stored on a grid, given by an origin and a scale (steps per unit, at
// least 1). The domain reaches from the origin as far as the largest stored integer does; that of
// XY is a square.
struct ISpatialReference : ISpatialReferenceInfo {
  TABRINX_INTERFACE(ISpatialReference, ISpatialReferenceInfo);
  // Lends a part of the object; null for an unknown coordinate system.
  virtual HRESULT GetSpatialReferenceBlock(SpatialReferenceBlock** block) = 0;
  // Lends a part of the object.
  virtual HRESULT GetPrecisionBlock(CoordinateReferenceRecord** record) = 0;
  // Lends a part of the object.
  virtual HRESULT GetPrecisionData(SpatialReferencePrecision** precision) = 0;

  // The outputs may be null.
  virtual HRESULT HasXYPrecision(VARIANT_BOOL* has) = 0;
  virtual HRESULT HasZPrecision(VARIANT_BOOL* has) = 0;
  virtual HRESULT HasMPrecision(VARIANT_BOOL* has) = 0;
  virtual HRESULT IsPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) = 0;

  // A scale below 1 becomes 1, and a tolerance that is still unset becomes the minimum. Values
  // that give no finite grid are refused, except that NaN unsets Z or M.
  virtual HRESULT SetXYOriginAndScale(double x, double y, double scale) = 0;
  virtual HRESULT SetZOriginAndScale(double z, double scale) = 0;
  virtual HRESULT SetMOriginAndScale(double m, double scale) = 0;
  virtual HRESULT SetXYDomain(double xmin, double xmax, double ymin, double ymax) = 0;
  virtual HRESULT SetZDomain(double zmin, double zmax) = 0;
  virtual HRESULT SetMDomain(double mmin, double mmax) = 0;
  // Unset values are NaN: with S_OK for XY, with kErrNoZPrecision or kErrNoMPrecision otherwise.
  virtual HRESULT GetXYOriginAndScale(double* x, double* y, double* scale) = 0;
  virtual HRESULT GetZOriginAndScale(double* z, double* scale) = 0;
  virtual HRESULT GetMOriginAndScale(double* m, double* scale) = 0;
  virtual HRESULT GetXYDomain(double* xmin, double* xmax, double* ymin, double* ymax) = 0;
  virtual HRESULT GetZDomain(double* zmin, double* zmax) = 0;
  virtual HRESULT GetMDomain(double* mmin, double* mmax) = 0;

  // Null without a vertical coordinate system.
  virtual HRESULT GetZCoordinateUnit(ILinearUnit** unit) = 0;
  virtual HRESULT SetZCoordinateUnit(ILinearUnit* unit) = 0;
  // Has the object derive again what it keeps of its definition.
  virtual HRESULT NotifyChanged() = 0;
};

struct ISpatialReference2 : virtual ISpatialReference {
  TABRINX_INTERFACE(ISpatialReference2, ISpatialReference);
  // Whether origins and domains agree within a few resolution steps.
  virtual HRESULT IsXYPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) = 0;
  virtual HRESULT IsMPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) = 0;
  virtual HRESULT IsZPrecisionEqual(ISpatialReference* other, VARIANT_BOOL* equal) = 0;
  virtual HRESULT UnimplementedOperationA() { return E_NOTIMPL; }
  virtual HRESULT UnimplementedOperationB() { return E_NOTIMPL; }
};

// Not answered by the unknown coordinate system.
struct ISpatialReference3 : virtual ISpatialReference2 {
  TABRINX_INTERFACE(ISpatialReference3, ISpatialReference2);
  // Null is none.
  virtual HRESULT GetVerticalCoordinateSystem(IVerticalCoordinateSystem** vertical) = 0;
  virtual HRESULT SetVerticalCoordinateSystem(IVerticalCoordinateSystem* vertical) = 0;
  HRESULT UnimplementedOperationC() { return E_NOTIMPL; }
};

// Asking for this or one of the next interfaces tells the kind of a spatial reference.
struct IUnknownCoordinateSystem : virtual ISpatialReference {
  TABRINX_INTERFACE(IUnknownCoordinateSystem, ISpatialReference);
};

struct IGeographicCoordinateSystem : virtual ISpatialReference {
  TABRINX_INTERFACE(IGeographicCoordinateSystem, ISpatialReference);
  virtual HRESULT GetExtraText(BSTR* text) = 0;
  virtual HRESULT GetAngularUnit(IAngularUnit** unit) = 0;
  HRESULT UnimplementedOperationD(void** result) { return result ? E_NOTIMPL : E_POINTER; }
  HRESULT UnimplementedOperationE(void** result) { return result ? E_NOTIMPL : E_POINTER; }
};

// Defines get_<Name> and put_<Name> for the projection parameter called `text`.
#define TABRINX_PROJECTION_PARAMETER(Name, text)                          \
  HRESULT get_##Name(double* value) { return GetParameter(text, value); } \
  HRESULT put_##Name(double value) { return SetParameter(text, value); }

// Angles are in the unit of the geographic system, lengths in that of the projected one.
// projected_interfaces.h has the later versions.
struct IProjectedCoordinateSystem : virtual ISpatialReference {
  TABRINX_INTERFACE(IProjectedCoordinateSystem, ISpatialReference);
  virtual HRESULT get_DescriptiveText(BSTR* text) = 0;
  virtual HRESULT get_GeographicCoordinateSystem(IGeographicCoordinateSystem** system) = 0;
  virtual HRESULT get_CoordinateUnit(ILinearUnit** unit) = 0;

  // From longitude and latitude to x and y and back, in place. S_FALSE when a point has no image;
  // among others that have one it becomes empty.
  virtual HRESULT Forward(int32_t count, WKSPoint* points) = 0;
  virtual HRESULT Inverse(int32_t count, WKSPoint* points) = 0;

  // kErrNotSupported for a parameter that the definition lacks. A change leaves other objects and
  // the grids alone, and the system loses its well-known id.
  virtual HRESULT GetParameter(const char* name, double* value) = 0;
  virtual HRESULT SetParameter(const char* name, double value) = 0;
  // In degrees it comes back within [-180, 180].
  virtual HRESULT get_CentralMeridian(VARIANT_BOOL inDegrees, double* longitude) = 0;
  virtual HRESULT put_CentralMeridian(VARIANT_BOOL inDegrees, double longitude) = 0;
  // Gives 0 even when it fails.
  HRESULT get_FalseEasting(double* value) { return GetParameterOrZero("False_Easting", value); }
  // Gives 0 even when it fails.
  HRESULT get_FalseNorthing(double* value) { return GetParameterOrZero("False_Northing", value); }
  HRESULT put_FalseEasting(double value) { return SetParameter("False_Easting", value); }
  HRESULT put_FalseNorthing(double value) { return SetParameter("False_Northing", value); }
  TABRINX_PROJECTION_PARAMETER(LongitudeOfOrigin, "Longitude_of_Origin")
  TABRINX_PROJECTION_PARAMETER(LatitudeOf1stPoint, "Latitude_of_1st_Point")
  TABRINX_PROJECTION_PARAMETER(LatitudeOf2ndPoint, "Latitude_of_2nd_Point")
  TABRINX_PROJECTION_PARAMETER(CentralParallel, "Central_Parallel")
  TABRINX_PROJECTION_PARAMETER(StandardParallel1, "Standard_Parallel_1")
  TABRINX_PROJECTION_PARAMETER(StandardParallel2, "Standard_Parallel_2")
  TABRINX_PROJECTION_PARAMETER(LongitudeOf1stPoint, "Longitude_of_1st_Point")
  TABRINX_PROJECTION_PARAMETER(LongitudeOf2ndPoint, "Longitude_of_2nd_Point")
  TABRINX_PROJECTION_PARAMETER(ScaleFactor, "Scale_Factor")
  TABRINX_PROJECTION_PARAMETER(Azimuth, "Azimuth")

 private:
  HRESULT GetParameterOrZero(const char* name, double* value) {
    RETURN_IF_FAILED(StoreResult(value, 0.0));
    return GetParameter(name, value);
  }
};

// The one full circle in which longitudes are written. Angles are in the system's unit.
struct IGeographicCoordinateSystem2 : IGeographicCoordinateSystem {
  TABRINX_INTERFACE(IGeographicCoordinateSystem2, IGeographicCoordinateSystem);
  virtual HRESULT GetHalfCircleAndTolerance(double* halfCircle, double* angularTolerance) = 0;
  virtual HRESULT GetWorldExtent(WKSEnvelope* extent) = 0;
  // The factor that turns an angle in this system's unit into the other's.
  virtual HRESULT GetUnitRatio(IGeographicCoordinateSystem2* other, double* ratio) = 0;
  virtual HRESULT GetLeftLongitude(VARIANT_BOOL inDegrees, double* longitude) = 0;
  virtual HRESULT SetLeftLongitude(VARIANT_BOOL inDegrees, double longitude) = 0;
  virtual HRESULT GetRightLongitude(VARIANT_BOOL inDegrees, double* longitude) = 0;
  virtual HRESULT SetRightLongitude(VARIANT_BOOL inDegrees, double longitude) = 0;
  // Takes the first of [-180, 180], [0, 360] and [-360, 0] degrees that covers most of the extent.
  // Null returns to the first; an empty extent changes nothing.
  virtual HRESULT SetLongitudeRangeFromExtent(const WKSEnvelope* extent) = 0;
};

// Precision and tolerances take no part in these comparisons.
struct ICompareCoordinateSystems : IUnknown {
  TABRINX_INTERFACE(ICompareCoordinateSystems, IUnknown);
  // Compares the horizontal definitions only.
  virtual HRESULT IsEqualCoordinateSystem(IUnknown* other, VARIANT_BOOL* equal) = 0;
  // Also compares the longitude ranges of geographic systems.
  virtual HRESULT IsEqualCoordinateSystemWithOption(IUnknown* other, VARIANT_BOOL compareVertical,
                                                    VARIANT_BOOL* equal) = 0;
};

struct IControlPrecision : IUnknown {
  TABRINX_INTERFACE(IControlPrecision, IUnknown);
  // Whether geometries are to be snapped to the grid; set at first.
  virtual HRESULT GetPrecisionFlag(VARIANT_BOOL* flag) = 0;
  virtual HRESULT SetPrecisionFlag(VARIANT_BOOL flag) = 0;
};

struct IControlPrecision2 : IControlPrecision {
  TABRINX_INTERFACE(IControlPrecision2, IControlPrecision);
  // Stored integers of 53 bits, the default, or of 31. Switching keeps origins and scales.
  // The getter answers S_OK either way.
  virtual HRESULT GetIsHighPrecision(VARIANT_BOOL* high) = 0;
  virtual HRESULT SetIsHighPrecision(VARIANT_BOOL high) = 0;
};

// A resolution is 1 / scale; setting 0 asks for the default. The standard units are degrees and
// metres.
struct ISpatialReferenceResolution : IUnknown {
  TABRINX_INTERFACE(ISpatialReferenceResolution, IUnknown);
  virtual HRESULT SetDefaultXYDomain() = 0;
  virtual HRESULT SetXYResolution(VARIANT_BOOL inStandardUnits, double resolution) = 0;
  virtual HRESULT GetXYResolution(VARIANT_BOOL inStandardUnits, double* resolution) = 0;
  virtual HRESULT SetZResolution(VARIANT_BOOL inStandardUnits, double resolution) = 0;
  virtual HRESULT GetZResolution(VARIANT_BOOL inStandardUnits, double* resolution) = 0;
  virtual HRESULT SetMResolution(double resolution) = 0;
  virtual HRESULT GetMResolution(double* resolution) = 0;
  HRESULT SetDefaultXYResolution() { return SetXYResolution(VARIANT_TRUE, 0); }
  HRESULT SetDefaultZResolution() { return SetZResolution(VARIANT_TRUE, 0); }
  HRESULT SetDefaultMResolution() { return SetMResolution(0); }
};

enum class ToleranceValidity : int32_t { kUnset = 1, kBelowMinimum = 2, kValid = 3 };

// The distance within which two values count as one. Its minimum is twice the resolution; the
// setters do not enforce that.
struct ISpatialReferenceTolerance : IUnknown {
  TABRINX_INTERFACE(ISpatialReferenceTolerance, IUnknown);
  virtual HRESULT SetDefaultXYTolerance() = 0;
  virtual HRESULT SetMinimumXYTolerance() = 0;
  virtual HRESULT GetXYTolerance(double* tolerance) = 0;
  virtual HRESULT SetXYTolerance(double tolerance) = 0;
  virtual HRESULT SetDefaultZTolerance() = 0;
  virtual HRESULT SetMinimumZTolerance() = 0;
  virtual HRESULT GetZTolerance(double* tolerance) = 0;
  virtual HRESULT SetZTolerance(double tolerance) = 0;
  virtual HRESULT SetDefaultMTolerance() = 0;
  virtual HRESULT SetMinimumMTolerance() = 0;
  virtual HRESULT GetMTolerance(double* tolerance) = 0;
  virtual HRESULT SetMTolerance(double tolerance) = 0;
  virtual HRESULT GetXYToleranceValidity(ToleranceValidity* validity) = 0;
  virtual HRESULT GetZToleranceValidity(ToleranceValidity* validity) = 0;
  virtual HRESULT GetMToleranceValidity(ToleranceValidity* validity) = 0;
  // Exact; two unset tolerances are equal.
  virtual HRESULT IsXYToleranceEqual(IUnknown* other, VARIANT_BOOL* equal) = 0;
  virtual HRESULT IsMToleranceEqual(IUnknown* other, VARIANT_BOOL* equal) = 0;
  virtual HRESULT IsZToleranceEqual(IUnknown* other, VARIANT_BOOL* equal) = 0;
};

// The definition as text: well-known text, or the class identifier of the unknown coordinate
// system. It holds no precision. Byte counts are of UTF-16 with its NUL, and may be null.
struct IQARVSpatialReferenceGEN : IUnknown {
  TABRINX_INTERFACE(IQARVSpatialReferenceGEN, IUnknown);
  virtual HRESULT GetExportSize(int32_t* bytes) = 0;
  virtual HRESULT ImportFromText(TextView text, int32_t* bytesRead) = 0;
  virtual HRESULT ExportToText(BSTR* text, int32_t* bytes) = 0;
};

struct ISpatialReferenceFactory : IUnknown {
  TABRINX_INTERFACE(ISpatialReferenceFactory, IUnknown);
  // From well-known text, its XML form, or the text that an unknown coordinate system exports.
  // E_NOINTERFACE for a vertical system alone, E_FAIL for any other. `reserved` is not touched.
  virtual HRESULT CreateSpatialReference(TextView text, ISpatialReference** reference,
                                         int32_t* reserved = nullptr) = 0;
  // E_INVALIDARG for a code that is unknown or of another kind.
  virtual HRESULT CreateUnit(int32_t code, IUnit** unit) = 0;
  virtual HRESULT CreateProjectedCoordinateSystem(int32_t code,
                                                  IProjectedCoordinateSystem** system) = 0;
  virtual HRESULT CreateGeographicCoordinateSystem(int32_t code,
                                                   IGeographicCoordinateSystem** system) = 0;

  HRESULT UnsupportedOperationA() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationB() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationC() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationD() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationE() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationF() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationG() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationH() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationI(IUnknown* /*input*/, IUnknown** result) {
    RETURN_IF_FAILED(StoreResult(result, nullptr));
    return E_NOTIMPL;
  }
  HRESULT UnsupportedOperationJ() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationK() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationL() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationM() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationN() { return E_NOTIMPL; }
  HRESULT UnsupportedOperationO() { return E_NOTIMPL; }
};

// The default XY grid of a projected system comes from the extent of its map, which can take
// milliseconds to find. A caller who is about to set a stored grid spares that, and the new
// reference may then have no XY grid.
enum class XYGrid { kDefault, kSetByCaller };

// ISpatialReferenceFactory::CreateSpatialReference, for callers that need no factory of their own.
HRESULT CreateSpatialReference(TextView text, ISpatialReference** reference,
                               XYGrid grid = XYGrid::kDefault);

}  // namespace tabrinx
