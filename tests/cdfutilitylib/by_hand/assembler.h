// The tests of this folder lay out stored forms field by field, with nothing from the library or
// from the other tests. A round trip passes when encoder and decoder share a mistake; these do not.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string_view>
#include <vector>

namespace tabrinx::cdf::by_hand {

using Bytes = std::vector<uint8_t>;
using Value = std::optional<int64_t>;
inline constexpr std::nullopt_t kNull = std::nullopt;

// A stream of integers, with a base or else as running sums. Its classes are numbered as they first
// occur and hang in a comb, which is never the best tree for more than three.
struct Stream {
  int width = 32;
  Value base = {};

  int64_t last = 0;
  std::vector<int> lengthCodes = {};
};

// Fields are written at the end, because a header names the classes of values that come after it.
// The streams must live until then.
class Assembler {
 public:
  // Starts with the word that opens a chunk.
  static Assembler Chunk() { return Assembler().Bits(0x12345678, 32); }

  Assembler& Bits(uint64_t value, int count) {
    for (int i = 0; i < count; ++i) {
      m_steps.push_back([=](Output& out) { out.push_back(value >> i & 1); });
    }
    return *this;
  }

  // In the order of the stream; blanks are for the eye.
  Assembler& Flags(std::string_view digits) {
    for (const char digit : digits) Bits(digit == '1', digit == ' ' ? 0 : 1);
    return *this;
  }

  Assembler& Var(uint64_t value, int groupBits = 6) {
    const uint64_t rest = value >> (groupBits - 1);
    Bits(value, groupBits - 1).Bits(rest != 0, 1);
    return rest != 0 ? Var(rest, groupBits) : *this;
  }

  Assembler& Each(std::initializer_list<uint64_t> values, int bitsEach) {
    for (const uint64_t value : values) Bits(value, bitsEach);
    return *this;
  }
  Assembler& Words(std::initializer_list<uint64_t> values) { return Each(values, 32); }
  Assembler& Doubles(std::initializer_list<double> values) {
    for (const double value : values) Bits(std::bit_cast<uint64_t>(value), 64);
    return *this;
  }
  Assembler& Raw(std::string_view bytes) {
    for (const uint8_t byte : bytes) Bits(byte, 8);
    return *this;
  }

  Assembler& Align() {
    m_steps.push_back([](Output& out) { out.resize((out.size() + 7) / 8 * 8); });
    return *this;
  }

  // The shape of a comb, and the code of one of its leaves: 0, 10, 110 and so on to 11...1.
  Assembler& Comb(size_t leaves) {
    for (size_t node = 1; node < leaves; ++node) Flags(node + 1 < leaves ? "10" : "11");
    return *this;
  }
  Assembler& Leaf(size_t leaf, size_t leaves) {
    return Bits(~uint64_t{0}, static_cast<int>(leaf)).Bits(0, leaf + 1 < leaves ? 1 : 0);
  }

  Assembler& Header(const Stream& stream) {
    return Later([&stream](Assembler& a) {
      std::vector<int> codes = stream.lengthCodes;
      if (codes.empty()) codes.push_back(0);
      const size_t nullClass = std::ranges::find(codes, NullCode(stream)) - codes.begin();
      a.Flags("0").Bits(nullClass < codes.size(), 1);
      if (nullClass < codes.size()) a.Var(nullClass);
      a.Bits(stream.base.has_value(), 1);
      if (stream.base) a.Var(stream.width == 32 ? uint32_t(*stream.base) : uint64_t(*stream.base));
      a.Flags("0").Var(codes.size()).Var(8).Comb(codes.size());
      for (const int code : codes) a.Bits(code, 8);
    });
  }

  Assembler& Put(Stream& stream, std::vector<Value> values) {
    for (const Value value : values) {
      if (!value) {
        PutClass(stream, NullCode(stream));
        continue;
      }
      const int64_t stored = *value - stream.base.value_or(stream.last);
      stream.last = *value;
      const uint64_t half = static_cast<uint64_t>(stored < 0 ? ~stored : stored) / 2;
      const int length = static_cast<int>(std::bit_width(half));
      PutClass(stream, 4 * length + (stored < 0 ? 2 : 0) + static_cast<int>(stored & 1));
      Bits(half, length - 1);
    }
    return *this;
  }

  Bytes Finish() const {
    Output bits;
    Run(bits);
    Bytes bytes((bits.size() + 7) / 8);
    for (size_t i = 0; i < bits.size(); ++i) bytes[i / 8] |= bits[i] << i % 8;
    return bytes;
  }

 private:
  using Output = std::vector<bool>;

  static int NullCode(const Stream& stream) { return stream.width == 32 ? 127 : 255; }

  void Run(Output& out) const {
    for (const auto& step : m_steps) step(out);
  }

  Assembler& Later(std::function<void(Assembler&)> fields) {
    m_steps.push_back([fields](Output& out) {
      Assembler part;
      fields(part);
      part.Run(out);
    });
    return *this;
  }

  void PutClass(Stream& stream, int code) {
    std::vector<int>& codes = stream.lengthCodes;
    const size_t leaf = std::ranges::find(codes, code) - codes.begin();
    if (leaf == codes.size()) codes.push_back(code);
    Later([&codes, leaf](Assembler& a) { a.Leaf(leaf, codes.size()); });
  }

  std::vector<std::function<void(Output&)>> m_steps;
};

// The texts "ab" and "b" after a chunk's first word. Their symbols 97 98 0 98 0 are transformed to
// 98 98 0 0 97 with the whole text in row 2. So 0 first occurs at 2, and 97 after 3 free places;
// 98, at 0, is left out. The earliest last occurrence is 1. The run of 98 ends at 2, from where the
// next last occurrence is 1 away; that of 0 ends at 4, from where it is 0 away.
struct TwoTexts {
  void AppendTo(Assembler* chunk, std::vector<Value> repeatCounts = {}) {
    chunk->Each({3, 2, 5, 5}, 8).Header(alphabet).Bits(!repeatCounts.empty(), 1).Header(distances);
    if (!repeatCounts.empty()) chunk->Header(repeats);
    chunk->Align().Put(alphabet, {0, 97, 98}).Put(distances, {2, 3, 1, 1, 0});
    chunk->Put(repeats, repeatCounts);
  }

  Stream alphabet, distances = {32, 0}, repeats;
};

}  // namespace tabrinx::cdf::by_hand
