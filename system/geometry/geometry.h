#pragma once

// The interfaces of geometry objects. An object carries one shape buffer and its spatial reference
// between rows, tables and indexes; it knows the extent of the shape, but computes no geometry.
// Only the envelope has coordinates of its own.
//
// A question with a VARIANT_BOOL answers S_OK for true and S_FALSE for false. Objects that come
// back are the caller's. An object is for one thread at a time.
// The operations called Reserved have no meaning and no effect.

#include <cstdint>
#include <span>

#include "platform/automation.h"
#include "system/objects/interface_ptr.h"
#include "system/planar/shape_type.h"
#include "system/planar/wks_envelope.h"
#include "system/references/spatial_reference.h"

namespace tabrinx {

struct IEnvelope;

enum class GeometryDimension : int32_t { kPoints = 1, kLines = 2, kAreas = 4 };

struct IGeometry : IUnknown {
  TABRINX_INTERFACE(IGeometry, IUnknown);
  virtual HRESULT GetGeometryType(GeometryType* type) = 0;
  virtual HRESULT GetDimension(GeometryDimension* dimension) = 0;
  // Shared, not copied; null is none.
  virtual HRESULT GetSpatialReference(ISpatialReference** reference) = 0;
  virtual HRESULT PutSpatialReference(ISpatialReference* reference) = 0;
  // Empty means that nothing was imported, not that the shape has no points.
  virtual HRESULT IsEmpty(VARIANT_BOOL* empty) = 0;
  virtual HRESULT SetEmpty() = 0;
  // Into the caller's envelope, and as a new one.
  virtual HRESULT QueryEnvelope(IEnvelope* envelope) = 0;
  virtual HRESULT GetEnvelope(IEnvelope** envelope) = 0;
  // No geometry can be projected: E_NOTIMPL.
  virtual HRESULT Project(ISpatialReference* target) = 0;
  // Moves no coordinate; tables snap when they store.
  virtual HRESULT SnapToPrecision() = 0;
  HRESULT Reserved1() { return S_OK; }
  HRESULT Reserved2(double) { return S_OK; }
};

struct IGeometry2 : virtual IGeometry {
  TABRINX_INTERFACE(IGeometry2, IGeometry);
  HRESULT Reserved(ISpatialReference*, int32_t, IUnknown*, int32_t, double, double) {
    return E_NOTIMPL;
  }
};

struct IGeometry3 : IGeometry2 {
  TABRINX_INTERFACE(IGeometry3, IGeometry2);
  virtual HRESULT QueryWKSEnvelope(WKSEnvelope* extent) = 0;
};

struct IGeometry4 : IGeometry3 {
  TABRINX_INTERFACE(IGeometry4, IGeometry3);
  // Raised by SetEmpty and by every import; a table lowers it on the shapes that it has read.
  virtual HRESULT GetAuxFlag(VARIANT_BOOL* flag) = 0;
  virtual HRESULT SetAuxFlag(VARIANT_BOOL flag) = 0;
};

struct IGeometry5 : IGeometry4 {
  TABRINX_INTERFACE(IGeometry5, IGeometry4);
  // E_NOTIMPL, like Project.
  virtual HRESULT ProjectWithOption(ISpatialReference* target, int32_t option) = 0;
  virtual HRESULT ProjectWithParameters(ISpatialReference* target, int32_t direction,
                                        IUnknown* transformation, int32_t option) = 0;
  virtual HRESULT Reserved(void* argument) = 0;
};

// No geometry can test its relation to another: each of these stores false and answers E_NOTIMPL,
// and so does a spatial filter that needs more than the envelopes.
struct IRelationalOperator : IUnknown {
  TABRINX_INTERFACE(IRelationalOperator, IUnknown);
  HRESULT Relation1(IGeometry*, VARIANT_BOOL* holds) { return CannotTell(holds); }
  HRESULT Relation2(IGeometry*, VARIANT_BOOL* holds) { return CannotTell(holds); }
  HRESULT Relation3(IGeometry*, VARIANT_BOOL* holds) { return CannotTell(holds); }
  HRESULT Relation4(IGeometry*, VARIANT_BOOL* holds) { return CannotTell(holds); }
  HRESULT Relation5(IGeometry*, VARIANT_BOOL* holds) { return CannotTell(holds); }
  HRESULT Relation6(IGeometry*, VARIANT_BOOL* holds) { return CannotTell(holds); }
  HRESULT Relation7(IGeometry*, VARIANT_BOOL* holds) { return CannotTell(holds); }
  HRESULT RelationWithArgument(IGeometry*, const char16_t* /*pattern*/, VARIANT_BOOL* holds) {
    return CannotTell(holds);
  }

 private:
  static HRESULT CannotTell(VARIANT_BOOL* holds) {
    RETURN_IF_FAILED(StoreResult(holds, VARIANT_FALSE));
    return E_NOTIMPL;
  }
};

// The import flag with which the object refers to the caller's bytes instead of copying them. They
// must stay as they are until the next import, SetEmpty or the object's end.
inline constexpr uint32_t kImportAttach = 4;

// Export flags are checked, but never change the bytes.
enum ShapeExportFlag : uint32_t {
  kExportWithoutCurves = 2,
  kExportCurvesAsLines = 4,
  kExportUnmodified = 8,
  kExportWithoutZs = 16,  // Refused by a multipatch.
  kExportWithoutMs = 32,
  kExportWithoutIDs = 64,
  kExportWithoutTextures = 128,
  kExportWithoutNormals = 256,
  kExportWithoutMaterials = 512,
  kAllExportFlags = 0xFFF,
};

// One flag for each modifier bit of a shape type that is clear.
uint32_t ExportFlagsFromModifiers(uint32_t modifiers, GeometryType type);

// The shape buffer goes in and out unchanged and unchecked. An envelope neither takes nor gives
// one: it answers S_OK and leaves the caller's values alone.
struct IQARVShape : IUnknown {
  TABRINX_INTERFACE(IQARVShape, IUnknown);
  virtual HRESULT QueryShapeType(uint32_t* basicType, uint32_t* modifiers) = 0;
  virtual HRESULT GetShapeSize(uint32_t* size) = 0;
  virtual HRESULT GetShapeSizeForModifiers(uint32_t modifiers, uint32_t* size) = 0;
  virtual HRESULT ImportShape(const uint32_t* size, const uint8_t* bytes) = 0;
  virtual HRESULT AttachShape(const uint32_t* size, const uint8_t* bytes) = 0;
  HRESULT ImportShapeAlt(const uint32_t* size, const uint8_t* bytes) {
    return ImportShape(size, bytes);
  }
  // Trusts `bytes` to have room for GetShapeSize.
  virtual HRESULT ExportShape(uint32_t* size, uint8_t* bytes) = 0;
  // Trusts `bytes` to have room for GetShapeSize.
  virtual HRESULT ExportShapeForModifiers(uint32_t modifiers, VARIANT_BOOL modify, uint32_t* size,
                                          uint8_t* bytes) = 0;
  virtual HRESULT Reserved(uint32_t word, void* argument) = 0;
};

struct IQARVShape2 : IQARVShape {
  TABRINX_INTERFACE(IQARVShape2, IQARVShape);
  virtual HRESULT GetShapeSizeEx(uint32_t flags, uint32_t* size) = 0;
  virtual HRESULT ImportShapeEx(uint32_t flags, const uint32_t* size, const uint8_t* bytes) = 0;
  // Trusts `bytes` to have room; engine code uses ExportShapeInto or GetShapeBytes instead.
  virtual HRESULT ExportShapeEx(uint32_t flags, uint32_t* size, uint8_t* bytes) = 0;
  // E_FAIL with the room needed in `size`, and nothing written, when `target` is too small.
  virtual HRESULT ExportShapeInto(std::span<uint8_t> target, uint32_t* size) = 0;
  // The held bytes without a copy, valid until the object changes.
  virtual std::span<const uint8_t> GetShapeBytes() = 0;
};

// A rectangle with Z and M ranges, which are NaN when unset. Asking an empty one for a size or a
// side gives 0 or NaN with kErrValueNotSet.
struct IEnvelope : virtual IGeometry {
  TABRINX_INTERFACE(IEnvelope, IGeometry);
  virtual HRESULT GetWidth(double* width) = 0;
  virtual HRESULT SetWidth(double width) = 0;
  virtual HRESULT GetHeight(double* height) = 0;
  virtual HRESULT SetHeight(double height) = 0;
  virtual HRESULT GetXMin(double* x) = 0;
  virtual HRESULT GetYMin(double* y) = 0;
  virtual HRESULT SetYMin(double y) = 0;
  virtual HRESULT GetXMax(double* x) = 0;
  virtual HRESULT SetXMax(double x) = 0;
  virtual HRESULT GetYMax(double* y) = 0;
  virtual HRESULT SetYMax(double y) = 0;
  virtual HRESULT GetMMin(double* m) = 0;
  virtual HRESULT SetMMin(double m) = 0;
  virtual HRESULT GetMMax(double* m) = 0;
  virtual HRESULT SetMMax(double m) = 0;
  virtual HRESULT GetZMin(double* z) = 0;
  virtual HRESULT SetZMin(double z) = 0;
  virtual HRESULT GetZMax(double* z) = 0;
  virtual HRESULT SetZMax(double z) = 0;
  virtual HRESULT Intersect(IEnvelope* other) = 0;
  // Has no effect: searches use the very rectangle that the caller gave.
  virtual HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) = 0;
  virtual HRESULT DefineFromWKSPoints(int32_t count, const WKSPoint* points) = 0;
  virtual HRESULT QueryWKSCoords(WKSEnvelope* extent) = 0;
  virtual HRESULT PutWKSCoords(const WKSEnvelope* extent) = 0;
  virtual HRESULT PutCoords(double xmin, double ymin, double xmax, double ymax) = 0;
  virtual HRESULT QueryCoords(double* xmin, double* ymin, double* xmax, double* ymax) = 0;

  // The corner operations are reserved too.
  HRESULT QueryCorner(int /*index*/, IGeometry* point) { return point ? S_OK : E_POINTER; }
  HRESULT PutCorner(int /*index*/, IGeometry* /*point*/) { return S_OK; }
  HRESULT QueryCorner1(IGeometry* point) { return QueryCorner(0, point); }
  HRESULT PutCorner1(IGeometry* point) { return PutCorner(0, point); }
  HRESULT QueryCorner2(IGeometry* point) { return QueryCorner(1, point); }
  HRESULT PutCorner2(IGeometry* point) { return PutCorner(1, point); }
  HRESULT QueryCorner3(IGeometry* point) { return QueryCorner(2, point); }
  HRESULT PutCorner3(IGeometry* point) { return PutCorner(2, point); }
  HRESULT QueryCorner4(IGeometry* point) { return QueryCorner(3, point); }
  HRESULT PutCorner4(IGeometry* point) { return PutCorner(3, point); }
  HRESULT Reserved1(double) { return S_OK; }
  HRESULT Reserved2(double* result) { return result ? S_OK : E_POINTER; }
  HRESULT Reserved3(double) { return S_OK; }
  HRESULT Reserved4(void* result) { return result ? S_OK : E_POINTER; }
  HRESULT Reserved5(double, double) { return S_OK; }
  HRESULT Reserved6(double) { return S_OK; }
  HRESULT Reserved7(double) { return S_OK; }
  HRESULT Reserved8(double, int32_t) { return S_OK; }
  HRESULT Reserved9(double, int32_t) { return S_OK; }
  HRESULT Reserved10(int32_t, void*) { return S_OK; }
  HRESULT Reserved11(int32_t) { return S_OK; }
  HRESULT Reserved12(int32_t) { return S_OK; }
  HRESULT Reserved13(int32_t) { return S_OK; }
};

struct IEnvelope2 : IEnvelope {
  TABRINX_INTERFACE(IEnvelope2, IEnvelope);
  // The setters put the two values in order; the outputs may be null.
  virtual HRESULT SetZRange(double a, double b) = 0;
  virtual HRESULT QueryZRange(double* zmin, double* zmax) = 0;
  virtual HRESULT SetMRange(double a, double b) = 0;
  virtual HRESULT QueryMRange(double* mmin, double* mmax) = 0;
};

struct IGeometryFactory : IUnknown {
  TABRINX_INTERFACE(IGeometryFactory, IUnknown);
  // A new, empty geometry; E_INVALIDARG for a type that has no class.
  virtual HRESULT CreateGeometryByType(GeometryType type, IGeometry** geometry) = 0;
  HRESULT Reserved1(int32_t, int32_t, IGeometry** result) { return NoGeometry(result); }
  HRESULT Reserved2(int32_t, int32_t, IGeometry** result) { return NoGeometry(result); }
  HRESULT Reserved3(int32_t, IGeometry** result) { return NoGeometry(result); }
  HRESULT Reserved4(int32_t, int32_t, int32_t, int32_t, IGeometry** result, int32_t) {
    return NoGeometry(result);
  }
  HRESULT Reserved5(int32_t, IGeometry** result) { return NoGeometry(result); }

 private:
  static HRESULT NoGeometry(IGeometry** result) {
    RETURN_IF_FAILED(StoreResult(result, nullptr));
    return E_NOTIMPL;
  }
};

// A new, empty geometry for callers that need no factory of their own; null for a type that has no
// class.
InterfacePtr<IGeometry> CreateGeometry(GeometryType type);

}  // namespace tabrinx
