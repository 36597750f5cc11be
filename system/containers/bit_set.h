#pragma once

#include <cstdint>
#include <vector>

namespace tabrinx {

// A dense set of a given number of bits. A set that is empty or full needs no words; they are made
// on first need. Bit i is the bit 1 << (i % 32) of word i / 32, the form in which files store it.
//
// A value type, used by one thread at a time. A bit number outside the set is reported to the
// assertion handler and otherwise ignored.
class BitSet {
 public:
  static constexpr int32_t kNone = -1;

  // The parts of a set, for storing it. `words` has `allocatedWords` entries; for a set without
  // words it is null and both word counts are 0.
  struct Raw {
    const uint32_t* words = nullptr;
    int32_t allocatedWords = 0;
    int32_t bitCount = 0;
    int32_t setCount = 0;
    int32_t usedWords = 0;
  };

  BitSet() = default;

  // `bitCount` bits, all clear.
  explicit BitSet(int32_t bitCount);

  // From stored parts, trusting no count but `bitCount`: WordsFor(bitCount) words are copied and
  // their bits counted anew. Without words the set is full if `setCount` says so, else empty.
  explicit BitSet(const Raw& raw);

  static constexpr int32_t WordsFor(int32_t bitCount) {
    return bitCount / kWordBits + (bitCount % kWordBits != 0);
  }

  int32_t GetSize() const { return m_nBits; }
  int32_t GetSetCount() const { return m_nBitsSet; }

  // The words stay valid until the set is changed.
  Raw GetRaw() const;

  bool IsSet(int32_t bit) const;
  void Set(int32_t bit);
  void Clear(int32_t bit);
  void SetAll();
  void ClearAll();

  // Both ends count; a `lastBit` beyond the end stops at the end.
  void SetRange(int32_t firstBit, int32_t lastBit);
  void ClearRange(int32_t firstBit, int32_t lastBit);

  // The number of set bits among 0..bit.
  int32_t CountSetUpTo(int32_t bit) const;

  // The nearest set bit above or below `bit`, or kNone. NextSetBit(-1) gives the first.
  int32_t NextSetBit(int32_t bit) const;
  int32_t PrevSetBit(int32_t bit) const;

  // New bits are clear.
  void SetSize(int32_t bitCount);
  void Grow(int32_t delta, bool setNew);

  // The other set must have at least as many bits as this one.
  void And(const BitSet& otherBitSet);
  void Or(const BitSet& otherBitSet);
  void ExclusiveOr(const BitSet& otherBitSet);
  void Invert();

  bool Equals(const BitSet& otherBitSet) const;

  // Gives back the words. A full set stays full; any other is empty afterwards.
  void FreeBits();

 private:
  static constexpr int32_t kWordBits = 32;

  bool IsEmpty() const { return m_nBitsSet == 0; }
  bool IsFull() const { return m_nBitsSet == m_nBits; }
  bool CheckBit(int32_t bit) const;
  int32_t UsedWords() const { return WordsFor(m_nBits); }

  // The mask of the bits of word `index` that belong to the set.
  uint32_t MaskOfWord(int32_t index) const;
  // Word `index`, whether or not the words exist.
  uint32_t Word(int32_t index) const;

  void MakeWords();
  void FillWords(uint32_t pattern);
  void AssignRange(int32_t firstBit, int32_t lastBit, bool value);
  template <class Operation>
  void Combine(const BitSet& otherBitSet, Operation operation);
  void Recount();

  std::vector<uint32_t> m_words;  // Every bit from m_nBits on is zero.
  int32_t m_nBits = 0;
  int32_t m_nBitsSet = 0;
};

}  // namespace tabrinx
