// The values of one field in one block: what a decoder makes of a chunk and an encoder makes a
// chunk of. Plain values; once filled, a column is only read, so threads can share it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "cdfutilitylib/format/datetime.h"
#include "platform/guid.h"

namespace tabrinx::cdf {

// Values of varying length in one pool. Records with equal values may share their elements.
template <typename Element>
struct PooledValues {
  struct Entry {
    uint32_t offset = 0;
    uint32_t length = 0;
  };

  std::span<const Element> At(size_t record) const {
    return std::span(pool).subspan(entries[record].offset, entries[record].length);
  }
  void Append(std::span<const Element> value) {
    entries.push_back({static_cast<uint32_t>(pool.size()), static_cast<uint32_t>(value.size())});
    pool.insert(pool.end(), value.begin(), value.end());
  }

  std::vector<Entry> entries;
  std::vector<Element> pool;
};

// UTF-16, without terminators.
struct Texts : PooledValues<char16_t> {
  std::u16string_view TextAt(size_t record) const {
    const std::span<const char16_t> text = At(record);
    return {text.data(), text.size()};
  }
};

// Blobs whose bytes lie in the chunk: those of the older format, and inline rasters.
struct InlineBlobs : PooledValues<uint8_t> {};

// Shape records of their exact size, laid out as docs/formats/geometry.md says. Not aligned.
struct Shapes : PooledValues<uint8_t> {};

// A blob of the current format, whose bytes follow the chunk in the table file.
struct BlobLocation {
  uint64_t offset = 0;  // from the end of the chunk
  uint64_t length = 0;
};

// The values of a column in which every record is null.
struct AllNull {};

struct Column {
  bool IsNull(size_t record) const {
    return std::holds_alternative<AllNull>(values) || (!nulls.empty() && nulls[record] != 0);
  }

  int32_t recordCount = 0;
  // One value for each record, null or not. The kind is the decoder's, not the field's: 16-bit
  // integers and raster identifiers come as 32 bits, floats as doubles.
  std::variant<AllNull, std::vector<int32_t>, std::vector<int64_t>, std::vector<double>,
               std::vector<datetime_t>, std::vector<GUID>, std::vector<BlobLocation>, Texts,
               InlineBlobs, Shapes>
      values;
  // Empty, or one byte for each record: not 0 for a null, whose value means nothing.
  std::vector<uint8_t> nulls;
};

// The memory that values hold beside their own object.
template <class T>
size_t HeapSizeOf(const std::vector<T>& values) {
  return values.capacity() * sizeof(T);
}
template <class Element>
size_t HeapSizeOf(const PooledValues<Element>& values) {
  return HeapSizeOf(values.entries) + HeapSizeOf(values.pool);
}
inline size_t HeapSizeOf(AllNull) { return 0; }

}  // namespace tabrinx::cdf
