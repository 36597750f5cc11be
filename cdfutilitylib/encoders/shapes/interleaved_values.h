#pragma once

#include <cstdint>
#include <span>
#include <type_traits>
#include <variant>
#include <vector>

#include "cdfutilitylib/encoders/bit_writer.h"
#include "cdfutilitylib/encoders/stream_encoder.h"

namespace tabrinx::cdf {

// The values of a shape chunk come from many streams in turn, and none can be written before its
// stream has seen them all. This adds values to their streams and remembers the turns, so that the
// shapes are walked only once. It lives for one chunk, and the streams must stay where they are.
class InterleavedValues {
 public:
  template <typename T>
  void Add(StreamEncoder<T>* stream, std::type_identity_t<T> value) {
    stream->Add(value);
    m_turns.emplace_back(stream);
  }
  // A word of a shape record counts as signed, whatever the width of the stream.
  template <typename T>
  void AddWord(StreamEncoder<T>* stream, uint32_t word) {
    Add(stream, static_cast<int32_t>(word));
  }
  template <typename T>
  void AddNull(StreamEncoder<T>* stream) {
    stream->AddNull();
    m_turns.emplace_back(stream);
  }
  void AddBit(bool bit) { m_turns.emplace_back(bit); }
  // The bytes must stay until Write.
  void AddBytes(std::span<const uint8_t> bytes) {
    m_turns.emplace_back(RawBytes{});
    m_rawBytes.push_back(bytes);
  }

  // After the headers of all streams.
  void Write(CdfWrtBitStream* writer) const;

 private:
  struct RawBytes {};

  std::vector<std::variant<StreamEncoder<int32_t>*, StreamEncoder<int64_t>*, bool, RawBytes>>
      m_turns;
  std::vector<std::span<const uint8_t>> m_rawBytes;
};

}  // namespace tabrinx::cdf
