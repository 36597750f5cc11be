// A column of texts or GUIDs in the older format:
//
//   header   repeat counts; only if the field's method has them
//   1 bit    has nulls
//   var      the atom size of the table's string encoding
//   var      the number of atoms in all values, without their terminators
//   the header of the null flags (bit_vector.h); only with nulls
//   a dictionary (dictionary.h)
//   align
//   the null flags; only with nulls
//   for each value that is not null, the codes of its words and of the terminator, and with repeats
//     how many more records have it
#pragma once

#include <cstdint>
#include <vector>

#include "cdfutilitylib/decoders/bit_stream_decompressor.h"
#include "cdfutilitylib/decoders/older/bit_vector.h"
#include "cdfutilitylib/decoders/older/dictionary.h"

namespace tabrinx::cdf {

// Makes columns of Texts.
class StringDecompressor9x0 : public BitStreamDecompressor {
 protected:
  StringDecompressor9x0(Dictionary9x0::Kind kind, bool hasRepeats, StringEncoding encoding)
      : m_kind(kind), m_hasRepeats(hasRepeats), m_encoding(encoding) {}

  void Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) override;

 private:
  Texts::Entry ReadValue(CdfRdBitStream& bits, SizeBudget& budget, std::vector<char16_t>* pool);

  const Dictionary9x0::Kind m_kind;
  const bool m_hasRepeats;
  const StringEncoding m_encoding;
  ValueStream<int32_t> m_repeats;
  CdfBitDecompressor m_nullFlags;
  Dictionary9x0 m_dictionary;
  uint64_t m_bytesLeft = 0;  // of those that the chunk has announced
  std::vector<uint8_t> m_value;
};

// Texts that are spelled in frequent words.
class CdfFreqword9x0 final : public StringDecompressor9x0 {
 public:
  CdfFreqword9x0(bool hasRepeats, StringEncoding encoding)
      : StringDecompressor9x0(Dictionary9x0::Kind::kFrequentWords, hasRepeats, encoding) {}
};

// Texts that are spelled character by character.
class CdfSymbol9x0 : public StringDecompressor9x0 {
 public:
  explicit CdfSymbol9x0(StringEncoding encoding)
      : StringDecompressor9x0(Dictionary9x0::Kind::kSymbols, /*hasRepeats=*/false, encoding) {}
};

// Makes columns of GUID from such texts, in which the braces and each dash may be missing.
class CdfGuid9x0 final : public CdfSymbol9x0 {
 public:
  using CdfSymbol9x0::CdfSymbol9x0;

 private:
  void Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) override;
};

}  // namespace tabrinx::cdf
