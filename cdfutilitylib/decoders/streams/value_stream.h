// The value stream, of which nearly every column is made: integers of 32 or 64 bits, each as the
// code of its class and the bits that the class leaves open. Several streams can share one bit
// reader; their values then lie in the order in which they are asked for. The header:
//
//   1 bit    0
//   1 bit    has a null class; then var: its index
//   1 bit    has a base; then var: the base
//   1 bit    0
//   var      class count n
//   var      width w
//   tree     of n leaves (huffman_tree.h)
//   w bits   n times, the length code of each class
//
// A length code is 4 L + 2 s + b; that of the null class is 127, in a 64-bit stream 255. The class
// holds the numbers with the sign s and the lowest bit b that have L + 1 significant bits, a
// negative one after its bits are inverted. Its code is followed by the L - 1 bits between the
// highest and the lowest, inverted alike. So the length codes 0 to 3 are 0, 1, -2 and -1.
//
// A value is its number plus the base, or without a base the sum of all numbers so far. A null
// counts as the number 0.
#pragma once

#include <cstdint>
#include <span>
#include <type_traits>
#include <vector>

#include "cdfutilitylib/decoders/streams/bit_reader.h"
#include "cdfutilitylib/decoders/streams/huffman_tree.h"

namespace tabrinx::cdf {

// Reads one stream of int32_t or int64_t. It can be used from Init on, for as long as the bit
// reader lives, and again after the next Init. All members throw Error for damaged bits.
template <class Int>
class ValueStream {
 public:
  // Reads the header.
  void Init(CdfRdBitStream& bits);

  bool HasNullClass() const { return m_hasNullClass; }
  bool IsAllNull() const { return m_hasNullClass && m_classes.size() == 1; }

  Int Next() { return Read(*m_bits, m_reference, m_lastWasNull); }
  bool LastWasNull() const { return m_lastWasNull; }

  // The next value as a number of things: neither negative nor beyond 31 bits.
  uint32_t NextCount() {
    const Int value = Next();
    if (value < 0 || value > INT32_MAX) ThrowError("a count is out of range");
    return static_cast<uint32_t>(value);
  }

  // Throws when the bits that are left cannot hold so many values. A stream of one class can make
  // values from no bits at all, so the caller needs a limit of its own too.
  void Require(uint64_t count) const { m_bits->Require(count * m_fewestBits); }

  // The next `count` values. `nulls`, if given, gets a byte for each, 1 for a null.
  void DecodeBlock(size_t count, std::vector<Int>* values, std::vector<uint8_t>* nulls = nullptr);

 private:
  using Unsigned = std::make_unsigned_t<Int>;

  struct NLClass {
    Unsigned fixedBits = 0;  // the number whose open bits are stored as 0
    Unsigned openMask = 0;
    uint8_t openBits = 0;
    bool isNull = false;
  };

  static NLClass ClassOf(uint32_t lengthCode);

  // The state is passed in so that a loop can keep its own copy in registers.
  [[gnu::always_inline]] Int Read(CdfRdBitStream& bits, Unsigned& reference, bool& isNull) const {
    const uint64_t lookAhead = bits.Peek();
    const HuffTreeReader::Match match = m_tree.Find(lookAhead);
    const NLClass& valueClass = m_classes[match.leaf];
    const unsigned length = match.codeLength + valueClass.openBits;
    Unsigned open;
    if (length <= CdfRdBitStream::kPeekBits) [[likely]] {
      open = static_cast<Unsigned>(lookAhead >> match.codeLength) & valueClass.openMask;
      bits.Skip(length);
    } else {
      bits.Skip(match.codeLength);
      open = static_cast<Unsigned>(bits.ReadBits64(valueClass.openBits));
    }
    const Unsigned number = valueClass.fixedBits ^ open << 1;
    const Unsigned value = reference + number;
    reference += number & m_summingMask;
    isNull = valueClass.isNull;
    return static_cast<Int>(value);
  }

  CdfRdBitStream* m_bits = nullptr;
  HuffTreeReader m_tree;
  std::vector<NLClass> m_classes;
  Unsigned m_reference = 0;    // the base, or the sum so far
  Unsigned m_summingMask = 0;  // all ones without a base
  unsigned m_fewestBits = 0;   // no value is shorter
  bool m_hasNullClass = false;
  bool m_lastWasNull = false;
};

extern template class ValueStream<int32_t>;
extern template class ValueStream<int64_t>;

using CDFAuxNL32Decompressor = ValueStream<int32_t>;
using CDFAuxNL64Decompressor = ValueStream<int64_t>;

}  // namespace tabrinx::cdf
