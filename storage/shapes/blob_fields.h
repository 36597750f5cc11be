#pragma once

// The fields that the blobs of all geometry types are made of, for the codec's own files.
// U and S are the unsigned and signed integers of storage/records/varint.h. A coordinate v is
// stored as q = trunc((v - origin) * scale + 0.5); "deltas" are each q less the one before, from 0.
// The Z and M values of shapes with several points may lie below their origin, so they are rounded
// down instead: trunc would bring them a step nearer to the origin each time they are stored.
//
//   envelope     U64 q of xmin, U64 q of ymin, U64 width and U64 height in grid steps
//   part sizes   U32 for each part but the last
//   points       S64 delta of x, S64 delta of y, for each point
//   Z or M array S64 -2 when the range is NaN, for "all values are NaN";
//                else S64 deltas, in which q = -1 is a NaN value. The value one step below the
//                origin counts as the origin, and the first cannot be two steps below.
//   ids          S32 for each point
//
// Both coders remember their first failure and do nothing harmful after it, so a format reads as
// the plain list of its fields.

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/little_endian.h"
#include "storage/records/varint.h"
#include "storage/shapes/blob_codec.h"
#include "system/planar/shape_layout.h"

namespace tabrinx::geometryblob {

inline constexpr int64_t kNaNValue = -1;
inline constexpr int64_t kAllValuesNaN = -2;

struct Axis {
  double Decode(int64_t stored) const { return static_cast<double>(stored) / scale + origin; }

  double origin;
  double scale;
};

struct Axes {
  explicit Axes(const GeometryGrid& grid)
      : x{grid.xOrigin, grid.xyScale},
        y{grid.yOrigin, grid.xyScale},
        z{grid.zOrigin, grid.zScale},
        m{grid.mOrigin, grid.mScale} {}

  const Axis x, y, z, m;
};

// Only the points of a multipoint may be empty; they are stored as (-1, -1).
enum class EmptyPoints { kRefused, kAllowed };

// Writes one blob. It lives for one call.
class Encoder : public Axes {
 public:
  Encoder(const GeometryGrid& grid, std::span<const uint8_t> shape, std::vector<uint8_t>* blob);

  // Cuts the blob to its length; false when anything failed.
  bool Finish();
  void Fail() { source.Fail(); }

  // Writes the shape type and the point count and moves `source` behind the points. Nothing when
  // the blob ends there, because the shape is empty or malformed.
  std::optional<ShapeParts> BeginMultiPointShape(GeometryType type);

  void PutUnsigned(uint64_t value) { m_out = WriteVarUInt64(value, m_out); }
  void PutSigned(int64_t value) { m_out = WriteVarInt64(value, m_out); }
  void PutDelta(int64_t value, int64_t* previous) {
    PutSigned(value - *previous);
    *previous = value;
  }
  // Fails for a value whose differences from others could overflow, NaN included.
  int64_t Quantize(double value, const Axis& axis);
  uint64_t QuantizeUnsigned(double value, const Axis& axis);
  // For the Z and M values that may lie below their origin.
  int64_t QuantizeDown(double value, const Axis& axis);

  void PutEnvelope(const WKSEnvelope& box);
  void PutPartSizes(const ShapeParts& parts);
  void PutPoints(const ShapeParts& parts, EmptyPoints emptyPoints);

  // The Copy members take their input from `source`.
  uint32_t CopyWord();
  void CopyBytes(uint64_t count);
  void CopyValueArray(uint32_t count, const Axis& axis);
  void CopyIds(uint32_t count);
  // The Z and the M array, as far as the shape type has them.
  void CopyValueArrays(const ShapeParts& parts);

  // What is left of the shape buffer.
  ByteReader source;

 private:
  int64_t ToStored(double steps, const Axis& axis);

  std::vector<uint8_t>* m_blob;
  uint8_t* m_out;
};

// What stands before the coordinates in every blob but that of a point.
struct BlobHead {
  uint32_t shapeType = 0;
  uint32_t pointCount = 0;  // With 0 the blob ends, and the rest stays as it is here.
  uint32_t shapeSize = 0;   // Multipatches only.
  uint32_t partCount = 0;
  uint32_t curveCount = 0;
  WKSEnvelope box{NaNDouble};
};

// Reads one blob. It lives for one call.
class Decoder : public Axes {
 public:
  Decoder(const GeometryGrid& grid, std::span<const uint8_t> blob)
      : Axes(grid), m_in(blob.data()), m_inEnd(blob.data() + blob.size()) {}

  bool Ok() const { return m_ok; }
  void Fail() {
    m_ok = false;
    m_in = m_inEnd;
    m_outEnd = m_out;
  }
  size_t Remaining() const { return m_inEnd - m_in; }

  // Of a point only the shape type.
  BlobHead GetHead(GeometryType type);
  uint32_t GetUnsigned32() { return Get(ReadVarUInt32); }
  uint64_t GetUnsigned64() { return Get(ReadVarUInt64); }
  int32_t GetSigned32() { return Get(ReadVarInt32); }
  // Wraps around where a damaged blob would overflow.
  int64_t GetNext(int64_t* running) {
    return *running = static_cast<uint64_t>(*running) + static_cast<uint64_t>(Get(ReadVarInt64));
  }

  // Everything below writes into `shape`, and fails at its end.
  void BeginShape(std::span<uint8_t> shape) {
    m_out = shape.data();
    m_outEnd = m_out + shape.size();
  }
  const uint8_t* Position() const { return m_out; }

  template <class T>
  void Put(std::type_identity_t<T> value) {
    if (uint8_t* field = Reserve(sizeof(T))) StoreLittleEndian<T>(field, value);
  }
  // From the shape type to the point count, and the part starts if the type has parts.
  void PutHead(const BlobHead& head, GeometryType type);

  uint32_t CopyWord();
  void CopyBytes(uint64_t count);
  // `count` offsets that begin with `first` and grow by stored sizes. Returns the last.
  uint32_t CopyOffsets(uint64_t count, uint32_t first);
  void CopyPoints(uint32_t count, EmptyPoints emptyPoints);
  // A Z or M block with its range. Without `withMarks`, -1 and -2 are values like any other.
  void CopyValues(uint32_t count, const Axis& axis, bool withMarks);
  void CopyValueArrays(const BlobHead& head);
  void CopyIds(uint32_t count);

 private:
  template <class T>
  T Get(const uint8_t* (*read)(const uint8_t*, const uint8_t*, T*)) {
    T value;
    if (const uint8_t* next = read(m_in, m_inEnd, &value)) {
      m_in = next;
      return value;
    }
    Fail();
    return 0;
  }

  uint8_t* Reserve(uint64_t count) {
    if (count > static_cast<uint64_t>(m_outEnd - m_out)) {
      Fail();
      return nullptr;
    }
    m_out += count;
    return m_out - count;
  }

  const uint8_t* m_in;
  const uint8_t* m_inEnd;
  uint8_t* m_out = nullptr;
  uint8_t* m_outEnd = nullptr;
  bool m_ok = true;
};

// The shape buffer's bytes from the points to the ids, without curves.
uint64_t PointBlocksSize(const BlobHead& head);

// The formats. Each ...ShapeSize is the room that its decoder asks for.
void EncodePoint(Encoder& out);
uint64_t PointShapeSize(uint32_t shapeType);
WKSPoint GetPointXY(Decoder& in);
void DecodePoint(Decoder& in, uint32_t shapeType);

void EncodeMultipoint(Encoder& out);
uint64_t MultipointShapeSize(const BlobHead& head);
void DecodeMultipoint(Decoder& in, const BlobHead& head);

void EncodePolyline(Encoder& out);
uint64_t PolylineShapeSize(const BlobHead& head);
void DecodePolyline(Decoder& in, const BlobHead& head);

void EncodeMultiPatch(Encoder& out);
uint64_t MultiPatchShapeSize(const BlobHead& head, size_t blobSize);
void DecodeMultiPatch(Decoder& in, const BlobHead& head);

}  // namespace tabrinx::geometryblob
