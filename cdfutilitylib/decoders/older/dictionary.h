// The words in which the older format spells texts and blobs. A word is made of atoms of 1, 2 or 4
// bytes, and the word that is the single atom 0 ends a text.
//
//   var      word count W; with 0 all values are null, and nothing follows
//   var      width V
//   tree     of W leaves (../streams/huffman_tree.h)
//   V bits   W times
//
// In a dictionary of symbols each word is one atom, which those bits are. In one of frequent words
// they are the word's rank, and this follows:
//
//   var      W again
//   var      the atom size
//   var      the number of atoms in all words
//   for each word, by rank:
//     a 1 bit for each atom that it is longer than the word before, and a 0 bit
//     if it has one atom, the bits of that; else for each atom the code of a word that begins so
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "cdfutilitylib/decoders/streams/huffman_tree.h"
#include "cdfutilitylib/format/column.h"
#include "cdfutilitylib/format/size_budget.h"

namespace tabrinx::cdf {

// Belongs to a decoder, which reads it anew for each chunk. Throws Error for damage.
class Dictionary9x0 {
 public:
  enum class Kind { kSymbols, kFrequentWords };

  // False when it has no word, and cannot be used.
  bool Read(CdfRdBitStream& bits, Kind kind, size_t atomSize, SizeBudget& budget);

  uint32_t ReadWord(CdfRdBitStream& bits) const { return m_tree.ReadLeaf(bits); }
  // In the byte order of the table's string encoding.
  std::span<const uint8_t> BytesOf(uint32_t word) const { return m_words.At(word); }
  std::optional<uint32_t> Terminator() const { return m_terminator; }

 private:
  void ReadFrequentWords(CdfRdBitStream& bits, unsigned rankBits, SizeBudget& budget);
  void AppendOnlyAtom(uint32_t word, uint32_t atom);
  void SpellWord(CdfRdBitStream& bits, uint32_t word, size_t length);

  size_t m_atomSize = 1;
  HuffTreeReader m_tree;
  PooledValues<uint8_t> m_words;
  std::optional<uint32_t> m_terminator;
};

// Reads a var, which must repeat the atom size of the table.
void CheckAtomSize(CdfRdBitStream& bits, size_t atomSize);

}  // namespace tabrinx::cdf
