/*
 * Decodes integers stored as a class code and the bits that the class leaves open. Init reads the
 * header, builds the tree and turns each length code into masks, so that Read needs just a lookup,
 * an XOR and an addition. DecodeBlock and Next share Read and the same running state, so calls to
 * them can be mixed.
 */
#include "cdfutilitylib/decoders/streams/value_stream.h"

#include <algorithm>
#include <limits>

namespace tabrinx::cdf {
namespace {

constexpr unsigned kMaxLengthCodeWidth = 8;
// No two classes have the same length code.
constexpr uint32_t kMaxClasses = 1 << kMaxLengthCodeWidth;

template <class Int>
constexpr uint32_t kNullLengthCode = sizeof(Int) == sizeof(int32_t) ? 127 : 255;

void ReadZeroBit(CdfRdBitStream& bits) {
  if (bits.ReadBit()) ThrowError("a value stream has an unknown flag");
}

}  // namespace

// Length code 9 has length 2, sign 0 and lowest bit 1: fixedBits is 5 with one open bit, which
// gives 5 or 7. Length code 11 is its negative twin and gives -5 or -7.
template <class Int>
typename ValueStream<Int>::NLClass ValueStream<Int>::ClassOf(uint32_t lengthCode) {
  // Init gets here with this code only for a 32-bit stream of one class without the null flag. The
  // class then stands for the number 0, not for a null.
  if (lengthCode == kNullLengthCode<Int>) return {};
  const uint32_t length = lengthCode >> 2;
  const bool isNegative = (lengthCode & 2) != 0;
  if (length >= std::numeric_limits<Int>::digits) ThrowError("a class of values is too long");

  NLClass result;
  if (length > 0) {
    result.fixedBits = Unsigned{1} << length;
    result.openBits = static_cast<uint8_t>(length - 1);
    result.openMask = (Unsigned{1} << result.openBits) - 1;
  }
  // Flips all bits but the lowest, which is still 0 and is set below. The open bits become 1 here,
  // so the XOR in Read inverts the stored ones.
  if (isNegative) result.fixedBits ^= ~Unsigned{1};
  result.fixedBits |= lengthCode & 1;
  return result;
}

template <class Int>
void ValueStream<Int>::Init(CdfRdBitStream& bits) {
  constexpr bool kIsWide = sizeof(Int) == sizeof(int64_t);
  m_bits = &bits;
  m_lastWasNull = false;

  ReadZeroBit(bits);
  m_hasNullClass = bits.ReadBit();
  uint32_t nullClass = m_hasNullClass ? bits.ReadVarUint() : 0;
  const bool hasBase = bits.ReadBit();
  m_reference = 0;
  if (hasBase) m_reference = kIsWide ? bits.ReadVarUint64() : bits.ReadVarUint();
  // With a base the mask is 0 and Read leaves the reference alone; without one, each number is
  // added to it.
  m_summingMask = hasBase ? 0 : ~Unsigned{0};
  ReadZeroBit(bits);

  // A 32-bit stream of one class may call that none, and is not held to the null's length code.
  uint32_t classCount = bits.ReadVarUint();
  if (classCount == 0 && kIsWide) ThrowError("a value stream has no class");
  classCount = std::max(classCount, uint32_t{1});
  if (classCount > kMaxClasses) ThrowError("a value stream has too many classes");
  const bool checksNullCode = kIsWide || classCount > 1;
  // With one class the stored index is ignored, and the flag alone decides whether that class is
  // the null.
  if (classCount == 1) nullClass = 0;
  if (nullClass >= classCount) ThrowError("the null class of a value stream does not exist");
  const unsigned width = bits.ReadWidth();
  if (classCount > 1 && width > kMaxLengthCodeWidth) ThrowError("the length codes are too wide");

  m_tree.ReadTree(bits, classCount);
  m_classes.resize(classCount);
  for (uint32_t i = 0; i < classCount; ++i) {
    const uint32_t lengthCode = bits.ReadBits(width);
    const bool isNull = m_hasNullClass && i == nullClass;
    if (checksNullCode && isNull != (lengthCode == kNullLengthCode<Int>)) {
      ThrowError("the null class of a value stream has the wrong length code");
    }
    m_classes[i] = isNull ? NLClass{.isNull = true} : ClassOf(lengthCode);
  }

  // Among several classes a code has at least one bit. A single class has an empty code, so only
  // its open bits count, and they may be none.
  m_fewestBits = classCount > 1 ? 1 : m_classes[0].openBits;
  // A null adds the number 0 to the reference, so a base left here would show up as the value of
  // each null.
  if (IsAllNull()) m_reference = 0;
}

template <class Int>
void ValueStream<Int>::DecodeBlock(size_t count, std::vector<Int>* values,
                                   std::vector<uint8_t>* nulls) {
  // Comes before the resize, so that a count too large for the bits left fails before memory is
  // taken for it.
  Require(count);
  values->resize(count);
  if (nulls != nullptr) nulls->resize(count);
  Int* const valuesOut = values->data();
  uint8_t* const nullsOut = nulls != nullptr ? nulls->data() : nullptr;

  // The loop works on copies. If Read throws, m_reference and m_lastWasNull still hold what they
  // held before the block.
  CdfRdBitStream bits = *m_bits;
  Unsigned reference = m_reference;
  bool isNull = m_lastWasNull;
  for (size_t i = 0; i < count; ++i) {
    valuesOut[i] = Read(bits, reference, isNull);
    if (nullsOut != nullptr) nullsOut[i] = isNull;
  }
  *m_bits = bits;
  m_reference = reference;
  m_lastWasNull = isNull;
}

template class ValueStream<int32_t>;
template class ValueStream<int64_t>;

}  // namespace tabrinx::cdf
