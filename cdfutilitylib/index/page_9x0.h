// The index files of tables in the older format. They have one key field. Page 0 is the file's
// header; the leaves follow, then each level above them, the root, and last the directory. Whole
// numbers are big-endian here; bits are packed as everywhere (decoders/streams/bit_reader.h).
//
//   header      u32 1, 12 zeros, "STRG", u32 1, u32 page of the directory
//   directory   u32 2, u32 24 + L, 8 zeros, u32 number of entries, and for each:
//               u32 L, L bytes of the field's name, tag (0 if not in use), u32 root, 8 zeros
//   tree page   tag, u32 8176, 8 zeros, u32 number of entries, u32 level, 4 zeros, data
//   tag         the bytes 0, key type (1 int16, 2 int32, 3 int64, 4 float, 5 double, 6 text), 1, 1
//
// Each entry has a reference: its record number or, on an inner page, its child. It is stored in r
// bits, less the page's base. The data for numbers, with doubles as their OrderValue:
//
//   u8 v, u8 r, u64 first key, u64 base
//   the first reference; for each further entry v bits to add to the key before, and the reference
//
// The data for texts, which are narrow and end in a 0:
//
//   u8 r, u64 base, u8 A, the A bytes that occur (none if A is 255), u16 length P of the prefix
//   the symbols of the first text, and its reference
//   for each further entry a 1 for each byte after the prefix that is as in the text before; unless
//   the last of those was the 0, a 0 bit and the symbols of the rest; the reference
//
// A symbol is a byte's place among the A, in as few bits as hold A - 1, or else the byte itself.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "cdfutilitylib/index/page.h"
#include "platform/unicode.h"

namespace tabrinx::cdf {

inline constexpr size_t kMaxKeyBytes9x0 = 1022;

// Turns the bits of a double into an integer that is ordered as the doubles are, and back.
constexpr int64_t OrderValue(int64_t bits) { return bits < 0 ? bits ^ INT64_MAX : bits; }

// Throws Error for a damaged page.
uint32_t ReadDirectoryNumber9x0(std::span<const uint8_t> header);
// Throws Error for a damaged page.
uint32_t ReadRootNumber9x0(std::span<const uint8_t> directory);
// Throws Error for a damaged page. A page of the tree may have no entries.
IndexPage DecodePage9x0(std::span<const uint8_t> bytes, const IndexLayout& layout,
                        SizeBudget& budget);

// Without padding, as PageEncoder gives its pages.
std::vector<uint8_t> MakeFileHeader9x0(uint32_t directoryNumber);
std::vector<uint8_t> MakeDirectory9x0(CdfFieldType keyType, TextView fieldName,
                                      uint32_t rootNumber);

class KeyPageCompressor9x0 final : public PageEncoder {
 public:
  explicit KeyPageCompressor9x0(CdfFieldType keyType) : m_keyType(keyType) {}

  void Encode(const IndexEntries& entries, size_t count, uint32_t level,
              std::vector<uint8_t>* page) override;
  size_t Capacity() const override { return kIndexPageSize; }

 private:
  CdfFieldType m_keyType;
  CdfWrtBitStream m_bits;
};

}  // namespace tabrinx::cdf
