#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/hresult.h"
#include "system/planar/nan_values.h"
#include "system/planar/shape_type.h"
#include "system/planar/wks_envelope.h"

namespace tabrinx {

// The grid of a table's spatial reference: a coordinate v is stored as the integer
// trunc((v - origin) * scale + 0.5). A dimension without precision stays NaN.
struct GeometryGrid {
  double xOrigin = NaNDouble;
  double yOrigin = NaNDouble;
  double xyScale = NaNDouble;
  double zOrigin = NaNDouble;
  double zScale = NaNDouble;
  double mOrigin = NaNDouble;
  double mScale = NaNDouble;
};

// Turns the shape buffers of one table into the compact blobs that its rows hold, and back. The
// layouts are in docs/formats/geometry.md. Neither kind of input is trusted. An immutable value,
// usable from any thread.
class GeometryBlobCodec {
 public:
  GeometryBlobCodec(GeometryType geometryType, const GeometryGrid& grid)
      : m_geometryType(geometryType), m_grid(grid) {}

  // Replaces the contents of `blob`. Answers 0x80040955 (invalid value) for a buffer that is empty,
  // the null shape, of another geometry type or shorter than its counts say, and for coordinates
  // that a blob cannot hold, such as those below the origin. E_FAIL for a geometry type that has no
  // blob format.
  HRESULT Encode(std::span<const uint8_t> shape, std::vector<uint8_t>* blob) const;

  // Writes the shape buffer and gives its length in `size`. When `shape` is too small: E_FAIL with
  // the room needed in `size`, and nothing written. A damaged blob gives E_FAIL with size 0.
  HRESULT Decode(std::span<const uint8_t> blob, std::span<uint8_t> shape, size_t* size) const;

  // Writes the shape buffer into a vector, which ends up as long as the shape. E_FAIL for a damaged
  // blob. A reused vector allocates only when a larger shape arrives.
  HRESULT Decode(std::span<const uint8_t> blob, std::vector<uint8_t>* shape) const;

  // Reads only the extent at the head of a blob; it is empty for an empty shape. E_FAIL for a
  // damaged blob, S_FALSE for a geometry type that has no blob format.
  HRESULT ReadEnvelope(std::span<const uint8_t> blob, WKSEnvelope* envelope) const;

 private:
  GeometryType m_geometryType;
  GeometryGrid m_grid;
};

}  // namespace tabrinx
