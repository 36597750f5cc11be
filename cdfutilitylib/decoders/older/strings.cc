/*
 * Decodes texts that are stored as codes of dictionary words, each text closed by the code of a
 * terminator. Read sets up the dictionary and null flags, then walks the records; ReadValue spells
 * one text into m_value as encoded bytes and converts it to UTF-16 at the end of the column's
 * pool. Entries point into that pool by offset and length. The GUID decoder runs the same path and
 * converts the finished texts.
 */
#include "cdfutilitylib/decoders/older/strings.h"

#include <algorithm>
#include <array>

#include "cdfutilitylib/decoders/guids.h"
#include "cdfutilitylib/format/string_encoding.h"

namespace tabrinx::cdf {
namespace {

// A text lies in the decoder's value and in the column's pool, which grow by doubling.
constexpr size_t kCopiesOfText = 4;

// A malformed text counts as far as it can be read.
GUID GuidFromLooseText(TextView text) {
  std::array<char16_t, kGuidTextLength> braced;
  size_t length = 0;
  char16_t separator = u'{';
  // Groups are cut by their number of digits and separators are put in anew, so both 01234567-89AB
  // and 0123456789AB begin as {01234567-89AB. A text that ends early just gives shorter groups.
  for (const size_t digits : {8, 4, 4, 4, 12}) {
    if (text.starts_with(separator)) text.remove_prefix(1);
    braced[length++] = separator;
    const size_t copied = text.copy(&braced[length], digits);
    text.remove_prefix(copied);
    length += copied;
    separator = u'-';
  }
  braced[length++] = u'}';
  GUID guid;
  ParseGuidText({braced.data(), length}, &guid);
  return guid;
}

}  // namespace

void StringDecompressor9x0::Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) {
  const size_t count = column->recordCount;
  const size_t atomSize = AtomSizeOfEncoding(m_encoding);
  if (m_hasRepeats) m_repeats.Init(bits);
  const bool hasNulls = bits.ReadBit();
  CheckAtomSize(bits, atomSize);
  const uint64_t atomCount = bits.ReadVarUint();
  if (hasNulls) m_nullFlags.Init(bits);
  const bool hasWords = m_dictionary.Read(bits, m_kind, atomSize, budget);
  if (!hasWords) return;
  if (!m_dictionary.Terminator()) ThrowError("nullTerminator not found");
  bits.AlignToByte();
  if (hasNulls) column->nulls = m_nullFlags.DecodeBits(count);

  // The announced number leaves out terminators, so one atom for each record is added: 10 atoms in
  // 3 records of 2 bytes each allow 26 bytes. ReadValue draws on this limit across the whole
  // column.
  m_bytesLeft = (atomCount + count) * atomSize;
  Texts& texts = StartValues<Texts>(column);
  texts.entries.resize(count);
  for (size_t record = 0; record < count;) {
    if (column->IsNull(record)) {
      ++record;
      continue;
    }
    const Texts::Entry entry = ReadValue(bits, budget, &texts.pool);
    const size_t end = EndOfRun(*column, record, m_hasRepeats ? m_repeats.NextCount() : 0);
    // A repeat holds over the null flags of the records that it covers.
    if (hasNulls) std::fill_n(&column->nulls[record], end - record, 0);
    // All records of a run share one entry, so a repeated text is in the pool once.
    std::fill_n(&texts.entries[record], end - record, entry);
    record = end;
  }
  texts.pool.shrink_to_fit();
}

Texts::Entry StringDecompressor9x0::ReadValue(CdfRdBitStream& bits, SizeBudget& budget,
                                              std::vector<char16_t>* pool) {
  const uint32_t terminator = *m_dictionary.Terminator();
  m_value.clear();
  for (uint32_t word; (word = m_dictionary.ReadWord(bits)) != terminator;) {
    const std::span<const uint8_t> bytes = m_dictionary.BytesOf(word);
    // Tested before the subtraction, which would otherwise wrap around and lift the limit.
    if (bytes.size() > m_bytesLeft) ThrowError("the texts of a column pass their size");
    m_bytesLeft -= bytes.size();
    budget.Take(bytes.size(), kCopiesOfText);
    for (const uint8_t byte : bytes) m_value.push_back(byte);
  }

  const size_t offset = pool->size();
  // The text is converted in place and the pool then cut to the length that came out. An offset
  // stays right when the pool moves as it grows; a pointer would not.
  pool->resize(offset + m_value.size() / sizeof(char16_t));
  const size_t length = ConvertEncodedText(m_value, m_encoding, pool->data() + offset);
  pool->resize(offset + length);
  return {static_cast<uint32_t>(offset), static_cast<uint32_t>(length)};
}

// The texts must be complete first, as the conversion works on the whole column.
void CdfGuid9x0::Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) {
  CdfSymbol9x0::Read(bits, budget, column);
  ConvertTextsToGuids(GuidFromLooseText, column);
}

}  // namespace tabrinx::cdf
