/*
 * Builds the words of a chunk: a tree that turns codes into word numbers, and a pool with the
 * atoms of the words. The tree is read first because longer words are themselves spelled with its
 * codes.
 */
#include "cdfutilitylib/decoders/older/dictionary.h"

namespace tabrinx::cdf {
namespace {

// Its entry, its rank and its node in the tree.
constexpr size_t kBytesForWord = 40;

}  // namespace

bool Dictionary9x0::Read(CdfRdBitStream& bits, Kind kind, size_t atomSize, SizeBudget& budget) {
  const uint32_t wordCount = bits.ReadVarUint();
  if (wordCount == 0) return false;
  const unsigned width = bits.ReadWidth();
  budget.Take(wordCount, kBytesForWord);
  m_tree.ReadTree(bits, wordCount);

  m_atomSize = atomSize;
  m_terminator.reset();
  // A length of 0 marks a word as not known yet, which SpellWord tests for.
  m_words.entries.assign(wordCount, {});
  m_words.pool.clear();
  if (kind == Kind::kFrequentWords) {
    ReadFrequentWords(bits, width, budget);
  } else {
    for (uint32_t word = 0; word < wordCount; ++word) AppendOnlyAtom(word, bits.ReadBits(width));
  }
  return true;
}

void Dictionary9x0::ReadFrequentWords(CdfRdBitStream& bits, unsigned rankBits, SizeBudget& budget) {
  constexpr uint32_t kNoWord = UINT32_MAX;
  const size_t wordCount = m_words.entries.size();
  std::vector<uint32_t> wordsByRank(wordCount, kNoWord);
  for (uint32_t word = 0; word < wordCount; ++word) {
    const uint32_t rank = bits.ReadBits(rankBits);
    // Ranks below the count and without duplicates fill every place, so no kNoWord is left to be
    // used as an index below.
    if (rank >= wordCount || wordsByRank[rank] != kNoWord) ThrowError("a word has a wrong rank");
    wordsByRank[rank] = word;
  }
  if (bits.ReadVarUint() != wordCount) ThrowError("incorrect strTableSize");
  CheckAtomSize(bits, m_atomSize);
  bits.ReadVarUint();  // The number of atoms; the pool grows by itself.

  // Carried from word to word, so lengths never fall with rank: 1, 0 and 2 one bits before three
  // words give the lengths 1, 1 and 3.
  size_t length = 0;
  for (const uint32_t word : wordsByRank) {
    while (bits.ReadBit()) ++length;
    budget.Take(length, 2 * m_atomSize);  // The pool grows by doubling.
    if (length == 1) {
      AppendOnlyAtom(word, bits.ReadBits(8 * m_atomSize));
    } else {
      SpellWord(bits, word, length);
    }
  }
}

void Dictionary9x0::AppendOnlyAtom(uint32_t word, uint32_t atom) {
  if (atom == 0) m_terminator = word;
  m_words.entries[word] = {static_cast<uint32_t>(m_words.pool.size()),
                           static_cast<uint32_t>(m_atomSize)};
  // Lowest byte first: with 2-byte atoms, 0x0041 is stored as 41 00.
  for (size_t i = 0; i < m_atomSize; ++i) {
    m_words.pool.push_back(static_cast<uint8_t>(atom >> 8 * i));
  }
}

// Only the first atom of each word named is copied, so the codes of "to" and "he" spell "th". The
// length grows with each atom, so from its second atom on a word can name itself.
void Dictionary9x0::SpellWord(CdfRdBitStream& bits, uint32_t word, size_t length) {
  std::vector<uint8_t>& pool = m_words.pool;
  m_words.entries[word].offset = static_cast<uint32_t>(pool.size());
  for (size_t atom = 0; atom < length; ++atom) {
    const auto source = m_words.entries[ReadWord(bits)];
    if (source.length == 0) ThrowError("a word is spelled with one that is not known yet");
    for (size_t i = 0; i < m_atomSize; ++i) pool.push_back(pool[source.offset + i]);
    m_words.entries[word].length += m_atomSize;
  }
}

void CheckAtomSize(CdfRdBitStream& bits, size_t atomSize) {
  if (bits.ReadVarUint() != atomSize) ThrowError("incorrect atomSize value");
}

}  // namespace tabrinx::cdf
