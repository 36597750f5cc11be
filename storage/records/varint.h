#pragma once

// Variable-length integers, lowest bits first. Bit 7 of a byte says that another one follows.
//
//   unsigned   every byte:  more:1  value:7
//   signed     first byte:  more:1  negative:1  magnitude:6      then as unsigned
//
// The signed form is sign and magnitude, so the most negative value of a width has no encoding.
//
// Writers return the position after the value; the caller provides the room. Readers return the
// position after the value, or null when it runs past `end` or does not fit its type.

#include <bit>
#include <cstddef>
#include <cstdint>
#include <limits>

namespace tabrinx {

inline constexpr size_t kMaxVarInt32Size = 5;
inline constexpr size_t kMaxVarInt64Size = 10;

namespace varint {

inline constexpr uint8_t kMore = 0x80;
inline constexpr uint8_t kNegative = 0x40;
inline constexpr uint8_t kGroupMask = 0x7F;
inline constexpr uint8_t kFirstGroupMask = 0x3F;
inline constexpr int kGroupBits = 7;
inline constexpr int kFirstGroupBits = 6;

inline uint64_t Magnitude(int64_t value) {
  return value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
}

// Adds the groups at `in` above the `shift` bits that `value` has so far; `bits` is their limit.
inline const uint8_t* ReadGroups(const uint8_t* in, const uint8_t* end, int shift, int bits,
                                 uint64_t* value) {
  for (; in < end && shift < bits; shift += kGroupBits) {
    const uint8_t byte = *in++;
    const uint64_t group = byte & kGroupMask;
    *value |= group << shift;
    if (byte < kMore) return bits - shift < kGroupBits && group >> (bits - shift) ? nullptr : in;
  }
  return nullptr;
}

template <typename Unsigned>
const uint8_t* ReadUnsigned(const uint8_t* in, const uint8_t* end, Unsigned* value) {
  uint64_t wide = 0;
  in = ReadGroups(in, end, 0, std::numeric_limits<Unsigned>::digits, &wide);
  *value = static_cast<Unsigned>(wide);
  return in;
}

template <typename Signed>
const uint8_t* ReadSigned(const uint8_t* in, const uint8_t* end, Signed* value) {
  *value = 0;
  if (in >= end) return nullptr;
  const uint8_t first = *in++;
  uint64_t magnitude = first & kFirstGroupMask;
  if (first & kMore) {
    in = ReadGroups(in, end, kFirstGroupBits, std::numeric_limits<Signed>::digits, &magnitude);
  }
  *value = static_cast<Signed>(first & kNegative ? 0 - magnitude : magnitude);
  return in;
}

}  // namespace varint

inline size_t VarUInt64Size(uint64_t value) {
  return (std::bit_width(value | 1) + varint::kGroupBits - 1) / varint::kGroupBits;
}
inline size_t VarUInt32Size(uint32_t value) { return VarUInt64Size(value); }
// The sign takes the place of one more bit of the magnitude.
inline size_t VarInt64Size(int64_t value) { return VarUInt64Size(varint::Magnitude(value) << 1); }
inline size_t VarInt32Size(int32_t value) { return VarInt64Size(value); }

inline uint8_t* WriteVarUInt64(uint64_t value, uint8_t* out) {
  for (; value >= varint::kMore; value >>= varint::kGroupBits) {
    *out++ = static_cast<uint8_t>(value | varint::kMore);
  }
  *out++ = static_cast<uint8_t>(value);
  return out;
}
inline uint8_t* WriteVarUInt32(uint32_t value, uint8_t* out) { return WriteVarUInt64(value, out); }

inline uint8_t* WriteVarInt64(int64_t value, uint8_t* out) {
  const uint64_t magnitude = varint::Magnitude(value);
  const uint64_t rest = magnitude >> varint::kFirstGroupBits;
  *out++ = static_cast<uint8_t>((rest ? varint::kMore : 0) | (value < 0 ? varint::kNegative : 0) |
                                (magnitude & varint::kFirstGroupMask));
  return rest ? WriteVarUInt64(rest, out) : out;
}
inline uint8_t* WriteVarInt32(int32_t value, uint8_t* out) { return WriteVarInt64(value, out); }

[[nodiscard]] inline const uint8_t* ReadVarUInt32(const uint8_t* in, const uint8_t* end,
                                                  uint32_t* value) {
  return varint::ReadUnsigned(in, end, value);
}
[[nodiscard]] inline const uint8_t* ReadVarUInt64(const uint8_t* in, const uint8_t* end,
                                                  uint64_t* value) {
  return varint::ReadUnsigned(in, end, value);
}
[[nodiscard]] inline const uint8_t* ReadVarInt32(const uint8_t* in, const uint8_t* end,
                                                 int32_t* value) {
  return varint::ReadSigned(in, end, value);
}
[[nodiscard]] inline const uint8_t* ReadVarInt64(const uint8_t* in, const uint8_t* end,
                                                 int64_t* value) {
  return varint::ReadSigned(in, end, value);
}

}  // namespace tabrinx
