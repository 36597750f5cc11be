/*
 * Packs texts by joining them into one sequence of symbols, transforming it so that like symbols
 * gather, and coding the distances between them. EncodeColumn and WriteChunk both clear the
 * members, pass each value to Add and finish with WriteValues. Add keeps two sequences side by
 * side, one with every value and one without immediate repeats; if they differ, WriteValues codes
 * both and writes the cheaper.
 */
#include "cdfutilitylib/encoders/text_compressor.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "cdfutilitylib/encoders/chunk_parts.h"
#include "cdfutilitylib/encoders/text_transform.h"
#include "platform/unicode.h"

namespace tabrinx::cdf {
namespace {

constexpr int32_t kEndSymbol = 0;
constexpr int32_t kNullSymbol = 256;
constexpr size_t kMaxSymbols = std::numeric_limits<int32_t>::max() - 1;
constexpr size_t kMaxUtf8BytesPerUnit = 3;

// A sequence of symbols, ready to be written.
struct CodedText {
  // Only the distances are analysed here, as their cost is what the two forms are compared by. The
  // alphabet is analysed when its header is written.
  explicit CodedText(std::span<const int32_t> symbols) : symbolCount(symbols.size()) {
    const TransformedText transformed = TransformText(symbols);
    const DistanceCode code = EncodeDistances(transformed.symbols);
    primaryIndex = transformed.primaryIndex;
    alphabet.AddAll(code.alphabet);
    distances.AddAll(code.distances);
    cost = distances.Analyze();
  }

  size_t symbolCount;
  int32_t primaryIndex = 0;
  StreamEncoder<int32_t> alphabet;
  StreamEncoder<int32_t> distances;
  uint64_t cost = 0;
};

}  // namespace

uint64_t BWTCompressor::EstimateColumnBits(const KeyValues& keys) {
  return MeasureColumnBits(this, keys);
}

void BWTCompressor::EncodeColumn(const KeyValues& keys, CdfWrtBitStream* writer) {
  Clear();
  for (const std::u16string_view key : std::get<std::span<const std::u16string_view>>(keys)) {
    Add(key);
  }
  WriteValues(writer);
}

void BWTCompressor::WriteChunk(const Column& column, CdfWrtBitStream* writer) {
  Clear();
  if (std::holds_alternative<std::vector<GUID>>(column.values)) {
    ForEachValue<std::vector<GUID>>(column, [&](std::optional<GUID> guid) {
      guid ? Add(GuidToText(*guid)) : Add(std::nullopt);
    });
  } else {
    ForEachValue<Texts>(column, [&](std::optional<std::span<const char16_t>> text) {
      text ? Add(std::u16string_view(text->data(), text->size())) : Add(std::nullopt);
    });
  }
  WriteValues(writer);
}

void BWTCompressor::Clear() {
  m_allSymbols.clear();
  m_runSymbols.clear();
  m_repeats.clear();
  m_lastValueLength = 0;
  m_valueCount = 0;
  m_nullCount = 0;
}

void BWTCompressor::Add(std::optional<std::u16string_view> text) {
  const size_t start = m_allSymbols.size();
  if (text) {
    // Makes room for the worst case, then cuts back to the length really written. A surrogate pair
    // takes 4 bytes for two units, so 3 for each unit is enough.
    m_utf8.resize(kMaxUtf8BytesPerUnit * text->size());
    m_utf8.resize(EncodeUtf8(*text, m_utf8.data()));
    for (const char byte : m_utf8) {
      if (byte == kEndSymbol) ThrowError("a text holds the character U+0000");
      // The cast keeps bytes from 128 up positive where char is signed: 0xC3 becomes 195, not -61.
      m_allSymbols.push_back(static_cast<uint8_t>(byte));
    }
  } else {
    m_allSymbols.push_back(kNullSymbol);
    ++m_nullCount;
  }
  m_allSymbols.push_back(kEndSymbol);
  if (m_allSymbols.size() > kMaxSymbols) ThrowError("the texts are too long for one chunk");
  ++m_valueCount;

  const std::span<const int32_t> all = m_allSymbols;
  const std::span<const int32_t> value = all.subspan(start);
  // Compares whole values, end symbol included. For the first value the length is 0 and nothing
  // matches, so m_repeats has an element when it is raised. The texts a, a, b leave 97 0 98 0 in
  // m_runSymbols and 1, 0 in m_repeats.
  if (std::ranges::equal(value, all.first(start).last(m_lastValueLength))) {
    ++m_repeats.back();
    return;
  }
  m_runSymbols.insert(m_runSymbols.end(), value.begin(), value.end());
  m_repeats.push_back(0);
  m_lastValueLength = value.size();
}

void BWTCompressor::WriteValues(CdfWrtBitStream* writer) const {
  writer->WriteUint32(kChunkMarker);
  const bool allNull = m_nullCount == m_valueCount;
  // Each value adds at least its end symbol, so the sizes agree only if there is nothing else.
  // Without values both tests hold and 0 is written.
  const bool allEmpty = m_allSymbols.size() == m_valueCount;
  if (allNull || allEmpty) {
    writer->WriteVluint7(allNull ? 0 : 1);
    return;
  }

  // From here on the end symbol and at least one other occur, so the alphabet size written below
  // cannot be mistaken for the 0 or 1 above.
  CodedText text(m_allSymbols);
  StreamEncoder<int32_t> repeats;
  bool useRuns = false;
  // Without equal neighbours the second form is the first plus its repeat counts.
  if (m_repeats.size() < m_valueCount) {
    CodedText runs(m_runSymbols);
    repeats.AddAll(m_repeats);
    // The alphabets need no comparing, as leaving out repeated values removes no symbol
    // altogether.
    useRuns = runs.cost + repeats.Analyze() < text.cost;
    if (useRuns) text = std::move(runs);
  }

  writer->WriteVluint7(text.alphabet.Count());
  writer->WriteVluint7(text.primaryIndex);
  writer->WriteVluint7(text.symbolCount);
  writer->WriteVluint7(text.distances.Count());
  text.alphabet.WriteHeader(writer);
  writer->WriteBit(useRuns);
  text.distances.WriteHeader(writer);
  if (useRuns) repeats.WriteHeader(writer);
  writer->AlignToByte();
  text.alphabet.EncodeRemainingValues(writer);
  text.distances.EncodeRemainingValues(writer);
  if (useRuns) repeats.EncodeRemainingValues(writer);
}

}  // namespace tabrinx::cdf
