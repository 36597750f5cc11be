/*
 * Turns a list of fields and values into the bytes of a chunk, and runs decoders on these bytes
 * and on damaged copies. The calls on TestChunk only record items; Bytes first replaces headers
 * and values by plain fields and then packs the fields, lowest bit first. DecodeAndDamage compares
 * columns through CheckedContents, which reads their whole contents and thereby touches whatever a
 * wrong offset would reach.
 */
#include "tests/cdfutilitylib/decoders/test_chunk.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "cdfutilitylib/format/error.h"
#include "system/planar/shape_layout.h"
#include "tests/support/test_columns.h"

namespace tabrinx::cdf {
namespace {

constexpr int kNullCode = -1;

// The complement keeps INT64_MIN in range, where a negation would overflow. 5 gives 2 and -3 gives
// 1.
uint64_t HighBitsOf(int64_t value) { return (value < 0 ? ~value : value) >> 1; }

int LengthCodeOf(std::optional<int64_t> value) {
  if (!value) return kNullCode;
  // Four codes share each bit length and tell apart the sign and the lowest bit: 5 is 4 * 2 + 1 =
  // 9 and -3 is 4 * 1 + 2 + 1 = 7.
  return 4 * std::bit_width(HighBitsOf(*value)) + (*value < 0 ? 2 : 0) + (*value & 1);
}

// The codes must be sorted and not empty. A null's -1 then comes first, which is why the null
// class is always written as the index 0. A single code is a tree without shape bits.
void WriteHeader(const std::vector<int>& codes, bool isWide, TestChunk* out) {
  const bool hasNull = codes[0] == kNullCode;
  out->Bits(hasNull ? "0 1 000000" : "0 0").Bits("1 000000 0").Var(codes.size()).Var(8);
  for (size_t node = 1; node < codes.size(); ++node) {
    out->Bits(node + 1 < codes.size() ? "10" : "11");
  }
  for (const int code : codes) out->Field(code != kNullCode ? code : isWide ? 255 : 127, 8);
}

void WriteValue(const std::vector<int>& codes, std::optional<int64_t> value, TestChunk* out) {
  const int code = LengthCodeOf(value);
  // As many ones as the place of the code, then a 0 unless it is the last. The high bits follow
  // without their leading one, which the code implies: for 5 they are 10, and only the 0 is
  // written.
  out->Field(~uint64_t{0}, std::ranges::find(codes, code) - codes.begin());
  if (code != codes.back()) out->Bits("0");
  if (code >= 4) out->Field(HighBitsOf(*value), code / 4 - 1);
}

// Checks what readers of a column rely on, and returns its contents for comparing.
std::string CheckedContents(const Column& column, size_t count) {
  EXPECT_EQ(column.recordCount, count);
  EXPECT_TRUE(column.nulls.empty() || column.nulls.size() == count);
  std::string contents(column.nulls.begin(), column.nulls.end());
  const auto append = [&](const auto& elements) {
    const auto bytes = std::as_bytes(std::span(elements));
    contents += std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  };
  const auto check = [&]<class Values>(const Values& values) {
    if constexpr (requires { values.pool; }) {
      ASSERT_EQ(values.entries.size(), count);
      for (const auto& entry : values.entries) {
        ASSERT_LE(size_t{entry.offset} + entry.length, values.pool.size());
      }
      append(values.entries);
      append(values.pool);
    } else if constexpr (!std::is_same_v<Values, AllNull>) {
      EXPECT_EQ(values.size(), count);
      append(values);
    }
  };
  std::visit(check, column.values);

  const Shapes* shapes = std::get_if<Shapes>(&column.values);
  for (size_t i = 0; shapes != nullptr && i < count; ++i) {
    if (column.IsNull(i)) continue;
    const auto type = ShapeTypeToGeometryType(LoadLittleEndian<uint32_t>(shapes->At(i).data()));
    EXPECT_TRUE(type == GeometryType::kPoint || ShapeParts::Of(shapes->At(i), type));
  }
  return contents;
}

}  // namespace

TestChunk& TestChunk::Bits(std::string_view bits) {
  for (const char bit : bits) {
    if (bit != ' ') Field(bit == '1', 1);
  }
  return *this;
}

TestChunk& TestChunk::Field(uint64_t value, int width) {
  m_items.push_back({Item::kField, width, value});
  return *this;
}

// 300 in groups of 8 bits is 0x2C with the bit for more, then 2 without it. Zero still takes one
// group.
TestChunk& TestChunk::Var(uint64_t value, int groupBits) {
  do {
    Field(value, groupBits - 1);
    value >>= groupBits - 1;
    Field(value != 0, 1);
  } while (value != 0);
  return *this;
}

TestChunk& TestChunk::Align() {
  m_items.push_back({Item::kAlign});
  return *this;
}

TestChunk& TestChunk::Header(int stream, bool isWide) {
  m_items.push_back({Item::kHeader, stream, isWide});
  return *this;
}

TestChunk& TestChunk::Values(int stream, std::initializer_list<std::optional<int64_t>> values) {
  for (const auto& value : values) m_items.push_back({Item::kValue, stream, value});
  return *this;
}

std::vector<int> TestChunk::LengthCodesOf(int stream) const {
  std::vector<int> codes;
  for (const Item& item : m_items) {
    if (item.kind != Item::kValue || item.widthOrStream != stream) continue;
    codes.push_back(LengthCodeOf(item.value));
  }
  std::ranges::sort(codes);
  codes.erase(std::unique(codes.begin(), codes.end()), codes.end());
  // A header needs a class even if the stream has no values; this one stands for zeros that take
  // no bits.
  if (codes.empty()) codes.push_back(0);
  return codes;
}

// Runs once the whole list is known, so a header can stand before values that were added after it
// and still describe their classes.
TestChunk TestChunk::WithStreamsAsFields() const {
  TestChunk out;
  for (const Item& item : m_items) {
    if (item.kind == Item::kHeader) {
      WriteHeader(LengthCodesOf(item.widthOrStream), *item.value, &out);
    } else if (item.kind == Item::kValue) {
      WriteValue(LengthCodesOf(item.widthOrStream), item.value, &out);
    } else {
      out.m_items.push_back(item);
    }
  }
  return out;
}

std::vector<uint8_t> TestChunk::Bytes() const {
  std::vector<uint8_t> bytes;
  size_t position = 0;
  const TestChunk fields = WithStreamsAsFields();
  for (const Item& item : fields.m_items) {
    // A byte is added with its first bit, so this is the next boundary, or the same place if
    // already on one: 10 bits fill 2 bytes, and the position becomes 16.
    if (item.kind == Item::kAlign) position = bytes.size() * 8;
    for (int bit = 0; bit < item.widthOrStream; ++bit, ++position) {
      if (position % 8 == 0) bytes.push_back(0);
      bytes.back() |= (*item.value >> bit & 1) << position % 8;
    }
  }
  bytes.shrink_to_fit();  // so that the sanitizer sees a read beyond the end
  return bytes;
}

Column DecodeAndDamage(ICDFDecompressor& decoder, const TestChunk& chunk, int32_t recordCount) {
  constexpr int kRandomChanges = 1000;
  const ByteList bytes = chunk.Bytes();
  const Column column = DecodeChunk(decoder, bytes, recordCount);
  const std::string contents = CheckedContents(column, recordCount);

  for (size_t size = 0; size < bytes.size(); ++size) {
    const ByteList cut(bytes.begin(), bytes.begin() + size);
    EXPECT_THROW(DecodeChunk(decoder, cut, recordCount), Error) << size << " of " << bytes.size();
  }

  // Only an Error may end the decoding of a changed chunk; another exception escapes and fails the
  // test. A column that still comes out must pass the same checks as an intact one.
  const auto tryChanged = [&](const ByteList& changed) {
    try {
      CheckedContents(DecodeChunk(decoder, changed, recordCount), recordCount);
    } catch (const Error&) {
      return;
    }
  };
  for (size_t bit = 0; bit < bytes.size() * 8; ++bit) {
    ByteList changed = bytes;
    changed[bit / 8] ^= 1 << bit % 8;
    tryChanged(changed);
  }
  // The same changes in every run, unless --gtest_shuffle asks for others.
  std::mt19937 random(testing::UnitTest::GetInstance()->random_seed() * GTEST_FLAG_GET(shuffle));
  for (int i = 0; i < kRandomChanges; ++i) {
    ByteList changed = bytes;
    // Writes one to four random bytes, by i % 4. The chunk must not be empty, or the remainder
    // would divide by zero.
    for (int n = 0; n <= i % 4; ++n) changed[random() % bytes.size()] = random();
    tryChanged(changed);
  }

  EXPECT_EQ(CheckedContents(DecodeChunk(decoder, bytes, recordCount), recordCount), contents);
  return column;
}

std::string ErrorOf(ICDFDecompressor& decoder, const TestChunk& chunk, int32_t recordCount) {
  try {
    DecodeChunk(decoder, chunk.Bytes(), recordCount);
  } catch (const Error& error) {
    return error.what();
  }
  return "";
}

}  // namespace tabrinx::cdf
