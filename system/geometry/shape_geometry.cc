/*
 * Holds a shape as a view, m_shape, over either m_storage or the caller's bytes, and answers size,
 * extent, export and comparison from that view. Copying imports, Clone and Assign all pass through
 * HoldCopyOf, the one place that writes m_storage, while an attaching import only moves the view.
 * Nothing is parsed on import; an extent is read from the bytes at each request.
 */
#include "system/geometry/shape_geometry.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "system/geometry/envelope.h"
#include "system/objects/answer.h"
#include "system/planar/shape_layout.h"
#include "system/result_codes.h"

namespace tabrinx {

HRESULT ShapeGeometry::GetClassObjectID(CLSID* classId) const {
  switch (m_geometryType) {
    case GeometryType::kPoint:
      return StoreResult(classId, GuidConstant(u"{00A5CB41-52DA-11D0-A8F2-00608C85EDE5}"));
    case GeometryType::kMultipoint:
      return StoreResult(classId, GuidConstant(u"{00A5CB40-52DA-11D0-A8F2-00608C85EDE5}"));
    case GeometryType::kPolyline:
      return StoreResult(classId, GuidConstant(u"{30707210-52D5-11D0-A8F2-00608C85EDE5}"));
    case GeometryType::kPolygon:
      return StoreResult(classId, GuidConstant(u"{00A5CB42-52DA-11D0-A8F2-00608C85EDE5}"));
    default:
      return StoreResult(classId, GuidConstant(u"{F3C041C6-AE4D-11D2-9C93-00C04FB17838}"));
  }
}

HRESULT ShapeGeometry::IsEmpty(VARIANT_BOOL* empty) {
  // The null check is needed here because VerdictAndOptionalFlag accepts a missing output.
  return empty ? VerdictAndOptionalFlag(empty, m_isEmpty) : E_POINTER;
}

HRESULT ShapeGeometry::SetEmpty() {
  m_isEmpty = true;
  m_auxFlag = true;
  // Only the view is dropped; m_storage keeps its room for the next import.
  m_shape = {};
  return S_OK;
}

HRESULT ShapeGeometry::QueryEnvelope(IEnvelope* envelope) {
  if (!envelope) return E_POINTER;
  const ShapeExtent extent = ReadShapeExtent(m_shape, m_geometryType);
  envelope->PutSpatialReference(m_spatialReference);
  envelope->PutWKSCoords(&extent.xy);
  envelope->SetZMin(extent.z.min);
  envelope->SetZMax(extent.z.max);
  envelope->SetMMin(extent.m.min);
  envelope->SetMMax(extent.m.max);
  return S_OK;
}

HRESULT ShapeGeometry::GetEnvelope(IEnvelope** envelope) {
  RETURN_IF_FAILED(MakeObject<QARV::Envelope>().CopyTo(envelope));
  return QueryEnvelope(*envelope);
}

HRESULT ShapeGeometry::QueryWKSEnvelope(WKSEnvelope* extent) {
  return StoreResult(extent, ReadShapeExtent(m_shape, m_geometryType).xy);
}

HRESULT ShapeGeometry::SnapToPrecision() {
  // A point always succeeds, a multipatch only when its reference asks for no snapping, and the
  // other types never do.
  const bool done = m_geometryType == GeometryType::kPoint ||
                    (m_geometryType == GeometryType::kMultiPatch && !WantsSnapping());
  return done ? S_OK : E_NOTIMPL;
}

bool ShapeGeometry::WantsSnapping() const {
  if (!m_spatialReference || m_spatialReference->HasXYPrecision(nullptr) != S_OK) return false;
  const InterfacePtr<IControlPrecision> control = m_spatialReference;
  // A reference with XY precision but no IControlPrecision counts as wanting snapping.
  return !control || control->GetPrecisionFlag(nullptr) == S_OK;
}

HRESULT ShapeGeometry::GetShapeSizeEx(uint32_t flags, uint32_t* size) {
  if (!size) return E_POINTER;
  const bool needsZs = m_geometryType == GeometryType::kMultiPatch;
  // Flags above 4095 are refused, and `size` is then left unwritten.
  if (flags > kAllExportFlags || (needsZs && (flags & kExportWithoutZs))) return E_INVALIDARG;
  *size = static_cast<uint32_t>(m_shape.size());
  return S_OK;
}

HRESULT ShapeGeometry::ImportShapeEx(uint32_t flags, const uint32_t* size, const uint8_t* bytes) {
  // Null bytes are refused even for size 0. Size 0 with a valid pointer is an import like any
  // other and clears m_isEmpty.
  if (!size || !bytes) return E_POINTER;
  if (flags & kImportAttach) {
    m_shape = {bytes, *size};
  } else {
    // On failure HoldCopyOf has already emptied the object, so the flags below must not be
    // reached.
    RETURN_IF_FAILED(HoldCopyOf({bytes, *size}));
  }
  m_isEmpty = false;
  m_auxFlag = true;
  return S_OK;
}

HRESULT ShapeGeometry::HoldCopyOf(std::span<const uint8_t> shape) {
  try {
    // Grows but never shrinks: after shapes of 100 and 40 bytes the storage stays at 100 and
    // m_shape covers the first 40. Bytes lent from m_storage are never longer than it, so copying
    // them back causes no resize that would free them first.
    if (shape.size() > m_storage.size()) m_storage.resize(shape.size());
  } catch (const std::bad_alloc&) {
    SetEmpty();
    return E_OUTOFMEMORY;
  }
  // The source may be the bytes that this object has lent out.
  if (!shape.empty()) std::memmove(m_storage.data(), shape.data(), shape.size());
  m_shape = {m_storage.data(), shape.size()};
  return S_OK;
}

HRESULT ShapeGeometry::ExportShapeEx(uint32_t flags, uint32_t* size, uint8_t* bytes) {
  if (!bytes) return E_POINTER;
  RETURN_IF_FAILED(GetShapeSizeEx(flags, size));
  // The span is as long as the size just stored, so the E_FAIL for a small target cannot arise
  // here.
  return ExportShapeInto({bytes, *size}, size);
}

HRESULT ShapeGeometry::ExportShapeInto(std::span<uint8_t> target, uint32_t* size) {
  // Stored before the room is checked: a 48-byte shape and a 32-byte target give 48 and E_FAIL.
  RETURN_IF_FAILED(GetShapeSize(size));
  if (target.size() < m_shape.size()) return E_FAIL;
  if (!m_shape.empty()) std::memmove(target.data(), m_shape.data(), m_shape.size());
  return S_OK;
}

HRESULT ShapeGeometry::Clone(IClone** copy) {
  if (!copy) return E_POINTER;
  const InterfacePtr<ShapeGeometry> clone = CreateGeometry(m_geometryType);
  // The clone owns its bytes even when this object is only attached to the caller's.
  RETURN_IF_FAILED(clone->CopyFrom(*this));
  return clone.CopyTo(copy);
}

HRESULT ShapeGeometry::Assign(IClone* source) {
  if (!source) return E_POINTER;
  if (IsPoly() || m_geometryType == GeometryType::kMultiPatch) return E_NOTIMPL;
  // The cast is valid only because OfSameType has matched the type.
  const auto* other = static_cast<ShapeGeometry*>(OfSameType(source));
  return other ? CopyFrom(*other) : kErrGeometryTypeMismatch;
}

HRESULT ShapeGeometry::CopyFrom(const ShapeGeometry& source) {
  // Comes first because it can fail, which leaves this object empty with its old spatial
  // reference.
  RETURN_IF_FAILED(HoldCopyOf(source.m_shape));
  m_spatialReference = source.m_spatialReference;
  m_isEmpty = source.m_isEmpty;
  m_auxFlag = source.m_auxFlag;
  return S_OK;
}

HRESULT ShapeGeometry::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  GeometryBase* sibling = OfSameType(other);
  if (m_geometryType == GeometryType::kPoint) {
    // Points compare byte for byte, and their spatial references are not looked at.
    return VerdictAndOptionalFlag(equal,
                                  sibling && std::ranges::equal(m_shape, sibling->GetShapeBytes()));
  }
  *equal = VARIANT_FALSE;
  // A polyline or polygon can tell that another type differs, but not whether two of its own type
  // are equal.
  return IsPoly() && !sibling ? S_FALSE : E_NOTIMPL;
}

}  // namespace tabrinx
