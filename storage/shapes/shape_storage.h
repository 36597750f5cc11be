#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "storage/shapes/blob_codec.h"
#include "storage/table_schema.h"

namespace tabrinx {

bool IsNullShape(std::span<const uint8_t> shape);

// The width and height of a blob's envelope are rounded by themselves, so the envelope can end just
// short of the shape's own points. This is `rectangle`, extended to the left and downwards until it
// meets the stored envelope of every shape of the table that has a point in it.
WKSEnvelope CandidateArea(const TableSchema& schema, const WKSEnvelope& rectangle);

// The form in which one table stores its shapes: as geometry blobs on the grid of its spatial
// reference, or as the shape buffers themselves. An immutable value.
//
// A result is a view of the input or of `scratch`, whose memory is reused from call to call.
class ShapeStorage {
 public:
  ShapeStorage() = default;
  ShapeStorage(const TableSchema& schema, const StorageOptions& options);

  // kErrRowBadValue for a shape that is malformed, of another type or outside the domain.
  HRESULT Encode(std::span<const uint8_t> shape, std::vector<uint8_t>* scratch,
                 std::span<const uint8_t>* stored) const;
  // What is wrong with a shape that Encode has refused.
  std::u16string_view ExplainRefusal(std::span<const uint8_t> shape) const;
  HRESULT Decode(std::span<const uint8_t> stored, std::vector<uint8_t>* scratch,
                 std::span<const uint8_t>* shape) const;
  // Reads no more than the head of the shape. S_FALSE and an empty envelope for the null shape,
  // E_FAIL for a damaged one.
  HRESULT ReadEnvelope(std::span<const uint8_t> stored, WKSEnvelope* envelope) const;

  // Like ReadEnvelope, but the envelope also holds every point; it takes decoding the shape.
  HRESULT ComputeEnvelope(std::span<const uint8_t> stored, WKSEnvelope* envelope) const;

  // Whether what `writer` has stored means the same to this one.
  bool CanRead(const ShapeStorage& writer) const;

 private:
  GeometryBlobCodec Codec() const { return {m_geometryType, m_grid}; }

  GeometryType m_geometryType = GeometryType::kNull;
  bool m_isCompressed = false;
  GeometryGrid m_grid;
};

}  // namespace tabrinx
