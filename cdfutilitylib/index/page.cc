/*
 * Decodes and encodes index pages of the current form: a header of 8 bytes, then one column after
 * another in a single run of bits. Reading and writing go through the columns in the same order,
 * the key fields, the record numbers and, above the leaves, the children. Since nothing in the
 * page tells where a column begins, that order is what holds the two sides together. Each column
 * is read by an overload picked from the type that the layout gave it, and a null in any of them
 * makes the page an error.
 */
#include "cdfutilitylib/index/page.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <utility>

#include "cdfutilitylib/decoders/doubles.h"
#include "cdfutilitylib/decoders/streams/value_stream.h"
#include "cdfutilitylib/decoders/strings.h"
#include "cdfutilitylib/format/error.h"
#include "platform/little_endian.h"

namespace tabrinx::cdf {
namespace {

constexpr std::array<uint8_t, 5> kSignature = {'#', 'F', 'D', 'C', 0x10};
constexpr size_t kLevelOffset = 5;
constexpr size_t kCountOffset = 6;
constexpr size_t kHeaderSize = 8;
// Writers leave the last bytes of a page free, though readers would take them.
constexpr size_t kMaxDataSize = 8176;

size_t CountOf(std::span<const uint8_t> page) {
  return LoadLittleEndian<uint16_t>(&page[kCountOffset]);
}

[[noreturn]] void ThrowNull() { ThrowError("an index page holds a null"); }

template <class Int>
void ReadColumn(CdfRdBitStream& bits, size_t count, SizeBudget& budget, std::vector<Int>* values) {
  ValueStream<Int> stream;
  stream.Init(bits);
  if (stream.HasNullClass()) ThrowNull();
  // The count comes from the page, so the memory is charged to the budget before the values are
  // decoded.
  budget.Take(count, sizeof(Int));
  stream.DecodeBlock(count, values);
}

template <class Decompressor, class Values>
void ReadChunk(CdfRdBitStream& bits, size_t count, SizeBudget& budget, Values* values) {
  // The word in front of the chunk is read just to move past it.
  bits.ReadWord32();
  Column column = Decompressor().DecodeFrom(bits, static_cast<int32_t>(count), budget);
  // A column that comes back with values of another type is refused here, before std::get could
  // fail on it.
  if (!std::holds_alternative<Values>(column.values)) ThrowNull();
  // Null flags may be present as long as all of them are 0.
  if (std::ranges::any_of(column.nulls, [](uint8_t null) { return null != 0; })) ThrowNull();
  *values = std::get<Values>(std::move(column.values));
}

void ReadColumn(CdfRdBitStream& bits, size_t count, SizeBudget& budget,
                std::vector<double>* values) {
  ReadChunk<DblDecompressor>(bits, count, budget, values);
}

void ReadColumn(CdfRdBitStream& bits, size_t count, SizeBudget& budget, Texts* values) {
  ReadChunk<BWTDecompressor>(bits, count, budget, values);
}

}  // namespace

// Only here is the signature looked at: a page of zeros, or the head of a file of the older form,
// must not pass for an index that says "no such record".
bool IsEmptyIndex(std::span<const uint8_t> firstPage) {
  return std::ranges::equal(firstPage.first(kSignature.size()), kSignature) &&
         firstPage[kLevelOffset] == 0 && CountOf(firstPage) == 0;
}

IndexPage DecodePage(std::span<const uint8_t> bytes, const IndexLayout& layout,
                     SizeBudget& budget) {
  const size_t count = CountOf(bytes);
  // An index without entries has to be recognised by IsEmptyIndex first; here a count of 0 is an
  // error.
  if (count == 0) ThrowError("an index page is empty");
  IndexPage page(layout);
  page.level = bytes[kLevelOffset];

  CdfRdBitStream bits(bytes.subspan(kHeaderSize));
  // All columns share this one reader, and each begins at the bit where the last one ended.
  for (KeyColumn& column : page.entries.keys) {
    std::visit([&](auto& values) { ReadColumn(bits, count, budget, &values); }, column);
  }
  ReadColumn(bits, count, budget, &page.entries.records);
  if (page.level > 0) ReadColumn(bits, count, budget, &page.entries.children);
  return page;
}

ColumnPageEncoder::ColumnPageEncoder(const IndexLayout& layout)
    : m_referenceCompressor(CreateIndexCompressor(CdfFieldType::kInt32)) {
  for (const CdfFieldType type : layout.keyTypes) {
    m_keyCompressors.push_back(CreateIndexCompressor(type));
  }
}

// 8 + 8176 = 8184 bytes, which is 8 less than a page.
size_t ColumnPageEncoder::Capacity() const { return kHeaderSize + kMaxDataSize; }

void ColumnPageEncoder::Encode(const IndexEntries& entries, size_t count, uint32_t level,
                               std::vector<uint8_t>* page) {
  assert(count <= kMaxPageEntries && level <= kMaxIndexLevel);
  // Replaces whatever the caller's buffer held, so one buffer can serve for many pages.
  page->assign(kSignature.begin(), kSignature.end());
  ByteWriter writer(page);
  writer.Write<uint8_t>(static_cast<uint8_t>(level));
  writer.Write<uint16_t>(static_cast<uint16_t>(count));
  // The page of an empty index is the header alone, and no compressor sees an empty column.
  if (count == 0) return;

  m_bits.Reset();
  const auto firstValues = [&](const auto& values) { return FirstValues(values, count); };
  for (size_t field = 0; field < entries.keys.size(); ++field) {
    m_keyCompressors[field]->EncodeColumn(std::visit(firstValues, entries.keys[field]), &m_bits);
  }
  // Record numbers and children are both int32_t, so one compressor does for both, one after the
  // other.
  m_referenceCompressor->EncodeColumn(firstValues(entries.records), &m_bits);
  if (level > 0) m_referenceCompressor->EncodeColumn(firstValues(entries.children), &m_bits);
  // The last bits may not fill a byte, and have to be flushed before the size is asked for.
  m_bits.Flush();
  writer.WriteBytes(m_bits.GetBuffer().data(), m_bits.GetSize());
}

// The span refers to m_texts, which the next text column overwrites, and the views in it refer to
// the entries' own units. Encode finishes with each column before it asks for another, so several
// text fields can share the buffer.
KeyValues ColumnPageEncoder::FirstValues(const Texts& texts, size_t count) {
  m_texts.resize(count);
  for (size_t i = 0; i < count; ++i) m_texts[i] = texts.TextAt(i);
  return std::span<const std::u16string_view>(m_texts);
}

}  // namespace tabrinx::cdf
