// Streams as texts of '0' and '1' in the order of writing, so that tests can spell them out.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "cdfutilitylib/encoders/compressor.h"
#include "cdfutilitylib/encoders/stream_encoder.h"
#include "tests/support/test_columns.h"

namespace tabrinx::cdf {

using Bytes = std::vector<uint8_t>;

inline Bytes FlushedBytes(CdfWrtBitStream& writer) {
  writer.Flush();
  return {writer.GetBuffer().begin(), writer.GetBuffer().end()};
}

inline std::string Field(uint64_t value, int width) {
  std::string bits;
  for (int i = 0; i < width; ++i) bits += (value >> i & 1) != 0 ? '1' : '0';
  return bits;
}

inline std::string BitsOf(std::span<const uint8_t> bytes) {
  std::string bits;
  for (const uint8_t byte : bytes) bits += Field(byte, 8);
  return bits;
}

inline std::string WrittenBits(CdfWrtBitStream& writer) {
  return BitsOf(FlushedBytes(writer)).substr(0, writer.GetBitPosition());
}

// Drops blanks, and pads to a whole byte at each '|'.
inline std::string Bits(std::string_view layout) {
  std::string bits;
  for (const char c : layout) {
    if (c == '|') {
      bits.resize((bits.size() + 7) / 8 * 8, '0');
    } else if (c != ' ') {
      bits += c;
    }
  }
  return bits;
}

inline std::string ChunkBits(ICDFCompressor& compressor, const Column& column) {
  CdfWrtBitStream writer;
  writer.WriteBits(5, 3);  // A chunk must replace what was there.
  compressor.Compress(column, &writer);
  return BitsOf(writer.GetBuffer());
}

inline const std::string kMarker = Field(0x00ABCDEF, 32);
inline const std::string kZeroWord = Field(0, 32);

// A number in groups of 6 bits.
inline std::string Groups(uint64_t value) {
  return value < 32 ? Field(value, 6) : Field(value, 5) + "1" + Groups(value >> 5);
}

// The header of a stream whose values all equal `base`, and so take no bits. Not for 1, -1 and -2,
// which a stream stores without a base.
inline std::string ConstantStream(uint64_t base) {
  return "0 0 1" + Groups(base) + "0" + Groups(1) + Groups(1) + "0";
}

// The header of a stream of nulls, for 7-bit or 8-bit categories.
inline std::string NullStream(int leafWidth) {
  return "0 1" + Groups(0) + "0 0" + Groups(1) + Groups(leafWidth) + std::string(leafWidth, '1');
}

// The header and the bits of each value of a stream, whose encoder has tests of its own.
struct Stream {
  std::string AllValues() const {
    std::string bits;
    for (const std::string& value : values) bits += value;
    return bits;
  }

  std::string header;
  std::vector<std::string> values;
};

template <typename T = int32_t>
Stream StreamOf(const Nullable<T>& values) {
  StreamEncoder<T> encoder;
  for (const std::optional<T>& value : values) value ? encoder.Add(*value) : encoder.AddNull();
  CdfWrtBitStream writer;
  encoder.WriteHeader(&writer);
  Stream stream = {WrittenBits(writer), {}};
  while (stream.values.size() < values.size()) {
    writer.Reset();
    encoder.EncodeNextValue(&writer);
    stream.values.push_back(WrittenBits(writer));
  }
  return stream;
}

}  // namespace tabrinx::cdf
