// An index file is a tree of pages of 8192 bytes. A leaf holds keys with their record numbers; an
// inner page holds the first entry of each of its children with the child's page number.
//
// In the current form the root is page 0, the leaves follow from 1, and then each level above them.
// An index without entries, whatever the table's format, is a root of this form with a count of 0.
//
//   4 bytes   "#FDC"
//   u8        0x10
//   u8        level, 0 for a leaf
//   u16       number of entries
//   bits      a column for each key field, one of record numbers, and on inner pages one of
//             children, without padding between them. A column of integers is a stream's header and
//             its values (decoders/streams/value_stream.h); one of doubles or texts is a chunk.
//
// The older form is in page_9x0.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "cdfutilitylib/encoders/compressor.h"
#include "cdfutilitylib/format/size_budget.h"
#include "cdfutilitylib/index/keys.h"

namespace tabrinx::cdf {

inline constexpr size_t kIndexPageSize = 8192;
inline constexpr uint32_t kMaxIndexLevel = 9;
inline constexpr size_t kMaxPageEntries = 65535;
// What a page may take while it is decoded, and how many bytes of UTF-8 always fit that.
inline constexpr size_t kMaxDecodedPageSize = size_t{64} << 20;
inline constexpr size_t kMaxPageText = size_t{3} << 20;

// A decoded page. On an inner page of the older form all record numbers are 0.
struct IndexPage {
  explicit IndexPage(const IndexLayout& layout) : entries(layout) {}

  // The memory that it holds.
  size_t ByteSize() const { return sizeof(*this) + entries.ByteSize(); }

  uint32_t number = 0;
  uint32_t level = 0;
  IndexEntries entries;
};

bool IsEmptyIndex(std::span<const uint8_t> firstPage);

// Of a page with entries. Throws Error for any other, where the bits run out or make no sense, and
// when the budget is not enough.
// Whether the entries fit the tree and the table is for the caller to see.
IndexPage DecodePage(std::span<const uint8_t> bytes, const IndexLayout& layout, SizeBudget& budget);

// Writes the pages of one index in either form. Owned by the build.
class PageEncoder {
 public:
  virtual ~PageEncoder() = default;

  // Makes `page` the header and data for the first `count` entries, without padding and even if
  // that is more than Capacity(). Throws Error for keys that the form cannot hold.
  virtual void Encode(const IndexEntries& entries, size_t count, uint32_t level,
                      std::vector<uint8_t>* page) = 0;
  virtual size_t Capacity() const = 0;
};

// The current form, which alone takes a count of 0.
class ColumnPageEncoder final : public PageEncoder {
 public:
  explicit ColumnPageEncoder(const IndexLayout& layout);

  void Encode(const IndexEntries& entries, size_t count, uint32_t level,
              std::vector<uint8_t>* page) override;
  size_t Capacity() const override;

 private:
  template <class Number>
  KeyValues FirstValues(const std::vector<Number>& numbers, size_t count) {
    return std::span(numbers).first(count);
  }
  KeyValues FirstValues(const Texts& texts, size_t count);

  std::vector<std::unique_ptr<ICDFIndexCompressor>> m_keyCompressors;
  std::unique_ptr<ICDFIndexCompressor> m_referenceCompressor;
  std::vector<std::u16string_view> m_texts;
  CdfWrtBitStream m_bits;
};

}  // namespace tabrinx::cdf
