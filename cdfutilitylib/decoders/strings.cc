/*
 * Decodes a column of texts by undoing a Burrows-Wheeler transform and cutting the result into
 * values. Read checks the header, charges the budget and decodes the alphabet and the distances
 * into the transform. BuildNext links its rows, and BuildStrings follows the links from the
 * primary row. The repeat counts are read from the same bit reader as each value ends, so both
 * blocks must be decoded before that.
 */
#include "cdfutilitylib/decoders/strings.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "cdfutilitylib/decoders/distance_coding.h"
#include "platform/unicode.h"

namespace tabrinx::cdf {
namespace {

constexpr uint16_t kEndOfValue = 0;
// Lies above all byte values, so no byte of a text can be taken for it.
constexpr uint16_t kNullMark = 256;
// In the pool, and in the present value, whose memory grows by doubling.
constexpr size_t kBytesForSymbol = sizeof(char16_t) + 3;

// Gives each row that of the suffix one symbol shorter.
void BuildNext(std::span<const uint16_t> text, uint32_t primaryRow, std::span<uint32_t> next) {
  std::array<uint32_t, kTextSymbolCount> rows{};
  for (const uint16_t symbol : text) ++rows[symbol];
  // Each symbol now has the first row of the suffixes that begin with it. For the text a b 0 the
  // transform is b 0 a with primary row 1, and next becomes 1 2 0. From row 1 the walk visits rows
  // 2, 0 and 1 and reads a, b, 0.
  std::exclusive_scan(rows.begin(), rows.end(), rows.begin(), uint32_t{0});

  // The primary row holds the last symbol of the text. That symbol alone is a suffix, which sorts
  // before all others that begin with it.
  next[rows[text[primaryRow]]++] = primaryRow;
  for (uint32_t row = 0; row < text.size(); ++row) {
    if (row != primaryRow) next[rows[text[row]]++] = row;
  }
}

}  // namespace

void BWTDecompressor::Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) {
  const Header header = ReadHeader(bits);
  if (header.alphabetSize == 0) return;
  if (header.alphabetSize == 1) {
    // Each value ends with the end mark, so a lone symbol must be that mark and all values are
    // empty.
    StartValues<Texts>(column).entries.resize(column->recordCount);
    return;
  }
  budget.Take(header.textLength, kBytesForSymbol);
  const std::span<uint16_t> transformed = budget.MakeScratch<uint16_t>(header.textLength);
  const std::span<uint32_t> next = budget.MakeScratch<uint32_t>(header.textLength);
  // Charged before DecodeBlock sizes m_distances by it. The alphabet is not charged, as ReadHeader
  // limits it to kTextSymbolCount.
  budget.Take(header.distanceCount, sizeof(int32_t));

  m_alphabetStream.DecodeBlock(header.alphabetSize, &m_alphabet);
  m_distanceStream.DecodeBlock(header.distanceCount, &m_distances);
  DecodeDistances(m_alphabet, m_distances, transformed);
  BuildNext(transformed, header.primaryRow, next);
  BuildStrings(header, transformed, next, column);
}

BWTDecompressor::Header BWTDecompressor::ReadHeader(CdfRdBitStream& bits) {
  Header header;
  header.alphabetSize = bits.ReadVarUint8();
  if (header.alphabetSize <= 1) return header;
  header.primaryRow = bits.ReadVarUint8();
  header.textLength = bits.ReadVarUint8();
  header.distanceCount = bits.ReadVarUint8();
  // The test of the primary row also rejects a text of length 0. The sum is taken in 64 bits so
  // that it cannot wrap.
  if (header.alphabetSize > kTextSymbolCount || header.primaryRow >= header.textLength ||
      header.distanceCount > uint64_t{header.textLength} + header.alphabetSize) {
    ThrowError("the counts of a text column do not agree");
  }

  m_alphabetStream.Init(bits);
  header.hasRepeats = bits.ReadBit();
  m_distanceStream.Init(bits);
  if (header.hasRepeats) m_repeatStream.Init(bits);
  bits.AlignToByte();
  // DecodeBlock is called without a vector for nulls, so a null here would pass for a number.
  if (m_alphabetStream.HasNullClass() || m_distanceStream.HasNullClass()) {
    ThrowError("a text column has null symbols or distances");
  }
  return header;
}

void BWTDecompressor::BuildStrings(const Header& header, std::span<const uint16_t> transformed,
                                   std::span<const uint32_t> next, Column* column) {
  Texts& texts = StartValues<Texts>(column);
  texts.entries.resize(column->recordCount);
  texts.pool.resize(header.textLength);  // no byte gives more than one unit
  uint32_t poolSize = 0;

  uint32_t row = header.primaryRow;
  uint32_t symbolsLeft = header.textLength;
  for (size_t record = 0; record < texts.entries.size();) {
    m_value.clear();
    bool isNull = false;
    while (true) {
      // The links in next run in cycles, so a text with too few end marks would be walked again
      // without end. The limit also keeps the units written within the pool, which has room for
      // textLength.
      if (symbolsLeft-- == 0) ThrowError("a text column has too few values");
      row = next[row];
      const uint16_t symbol = transformed[row];
      if (symbol == kEndOfValue) break;
      // Set anew by each symbol, so the one just before the end mark decides.
      isNull = symbol == kNullMark;
      if (!isNull) m_value.push_back(static_cast<char>(symbol));
    }

    // The end is exclusive: a count of 2 at record 5 covers records 5 to 7. Without repeats each
    // value covers one record.
    const size_t end =
        EndOfRun(*column, record, header.hasRepeats ? m_repeatStream.NextCount() : 0);
    if (isNull) {
      SetNulls(column, record, end);
    } else {
      const auto length = static_cast<uint32_t>(DecodeUtf8(m_value, texts.pool.data() + poolSize));
      // All records of a run share one stretch of the pool, so poolSize grows once for each value.
      std::fill_n(&texts.entries[record], end - record, Texts::Entry{poolSize, length});
      poolSize += length;
    }
    record = end;
  }
  texts.pool.resize(poolSize);
}

}  // namespace tabrinx::cdf
