#pragma once

#include <vector>

#include "system/geometry/geometry_base.h"

namespace tabrinx {

// A geometry that holds one shape buffer, its own copy or the caller's bytes. Reference-counted;
// one thread at a time.
class ShapeGeometry : public GeometryBase {
 public:
  HRESULT GetClassObjectID(CLSID* classId) const override;

  HRESULT IsEmpty(VARIANT_BOOL* empty) override;
  HRESULT SetEmpty() override;
  HRESULT QueryEnvelope(IEnvelope* envelope) override;
  HRESULT GetEnvelope(IEnvelope** envelope) override;
  HRESULT SnapToPrecision() override;
  HRESULT QueryWKSEnvelope(WKSEnvelope* extent) override;
  HRESULT GetAuxFlag(VARIANT_BOOL* flag) override {
    return StoreResult(flag, ToVariantBool(m_auxFlag));
  }
  HRESULT SetAuxFlag(VARIANT_BOOL flag) override { return StoreResult(&m_auxFlag, flag != 0); }

  HRESULT GetShapeSizeEx(uint32_t flags, uint32_t* size) override;
  HRESULT ImportShapeEx(uint32_t flags, const uint32_t* size, const uint8_t* bytes) override;
  HRESULT ExportShapeEx(uint32_t flags, uint32_t* size, uint8_t* bytes) override;
  HRESULT ExportShapeInto(std::span<uint8_t> target, uint32_t* size) override;
  std::span<const uint8_t> GetShapeBytes() override { return m_shape; }

  HRESULT Clone(IClone** copy) override;
  // Only points and multipoints can be assigned, and only points compared.
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;

 protected:
  explicit ShapeGeometry(GeometryType type) : GeometryBase(type, nullptr) {}

 private:
  HRESULT HoldCopyOf(std::span<const uint8_t> shape);
  HRESULT CopyFrom(const ShapeGeometry& source);
  bool WantsSnapping() const;

  bool m_isEmpty = true;
  bool m_auxFlag = false;
  std::span<const uint8_t> m_shape;  // The start of m_storage, or the caller's bytes.
  std::vector<uint8_t> m_storage;    // Outlasts imports, so that a scan allocates nothing per row.
};

template <GeometryType kType>
class ShapeGeometryOf final : public ShapeGeometry {
 public:
  ShapeGeometryOf() : ShapeGeometry(kType) {}
};

namespace QARV {

using Point = ShapeGeometryOf<GeometryType::kPoint>;
using Multipoint = ShapeGeometryOf<GeometryType::kMultipoint>;
using Polyline = ShapeGeometryOf<GeometryType::kPolyline>;
using Polygon = ShapeGeometryOf<GeometryType::kPolygon>;
using MultiPatch = ShapeGeometryOf<GeometryType::kMultiPatch>;

}  // namespace QARV
}  // namespace tabrinx
