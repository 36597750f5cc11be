/*
 * Reads what both geometry forms share: the flags, the marks, and Z, M and ids. ReadFlags starts
 * m_blockMarks afresh for each chunk, and the later calls look there for which headers and values
 * the stream holds, so it must come first. ReadValues decodes whole lists, and TakeValues hands
 * out spans into them, which the next ReadValues makes invalid.
 */
#include "cdfutilitylib/decoders/older/shape_block.h"

#include <bit>

namespace tabrinx::cdf {

bool ShapeBlock9x0::ReadFlags(CdfRdBitStream& bits) {
  m_blockMarks = 0;
  // The second bit is in the stream only if the first is set, so the short circuit decides how
  // much is read.
  const bool isAllNull = ReadFlag(bits, kMarkNull) && bits.ReadBit();
  if (isAllNull) return false;
  if (ReadFlag(bits, kMarkZ) && bits.ReadBit()) ThrowError("zRleFlag currently not supported");
  ReadFlag(bits, kMarkM);
  ReadFlag(bits, kMarkIDs);
  return true;
}

bool ShapeBlock9x0::ReadFlag(CdfRdBitStream& bits, ShapeMark mark) {
  if (bits.ReadBit()) m_blockMarks |= mark;
  return Has(mark);
}

void ShapeBlock9x0::InitMarks(CdfRdBitStream& bits) {
  if (m_blockMarks != 0) m_markFlags.Init(bits);
}

void ShapeBlock9x0::InitValues(CdfRdBitStream& bits) {
  if (Has(kMarkZ)) m_zStream.Init(bits);
  // Also true for a block without M, so that ReadValues needs only this one test.
  m_everyMIsNaN = !Has(kMarkM) || bits.ReadBit();
  if (!m_everyMIsNaN) m_mStream.Init(bits);
  if (Has(kMarkIDs)) m_idStream.Init(bits);
}

std::vector<uint8_t> ShapeBlock9x0::ReadMarks(size_t recordCount) {
  std::vector<uint8_t> marks(recordCount);
  if (m_blockMarks == 0) return marks;
  // A block with nulls and M has marks 1 + 4, so popcount gives two flags a record. The flags 0 1,
  // 1 0, 0 0 then make the marks 4, 1 and 0 of three records.
  const std::vector<uint8_t> flags =
      m_markFlags.DecodeBits(recordCount * std::popcount(m_blockMarks));
  auto flag = flags.begin();
  for (uint8_t& recordMarks : marks) {
    for (uint8_t mark = kMarkNull; mark <= kMarkMultiPatch; mark <<= 1) {
      // The flag moves on only for marks that the block has; the order of the two tests matters.
      if ((m_blockMarks & mark) != 0 && *flag++ != 0) recordMarks |= mark;
    }
  }
  return marks;
}

void ShapeBlock9x0::ReadValues(size_t zCount, size_t mCount, size_t idCount) {
  m_zs.assign(zCount, NaNDouble);
  if (Has(kMarkZ)) {
    for (double& z : m_zs) {
      const auto code = static_cast<double>(m_zStream.Next());
      if (!m_zStream.LastWasNull()) z = code * m_zResolution + m_zOrigin;
    }
  }
  m_ms.assign(mCount, NaNDouble);
  if (!m_everyMIsNaN) {
    for (double& m : m_ms) {
      const double value = m_mStream.Next();
      if (!m_mStream.LastWasNull()) m = value;
    }
  }
  if (Has(kMarkIDs)) m_idStream.DecodeBlock(idCount, &m_ids);

  m_zsLeft = m_zs;
  m_msLeft = m_ms;
  m_idsLeft = m_ids;
}

void ShapeBlock9x0::TakeValues(uint8_t marks, ShapeContent* shape) {
  const size_t count = shape->points.size();
  if (marks & kMarkZ) shape->zs = TakeFirst(m_zsLeft, count);
  if (marks & kMarkM) shape->ms = TakeFirst(m_msLeft, count);
  if (marks & kMarkIDs) shape->ids = TakeFirst(m_idsLeft, count);
}

}  // namespace tabrinx::cdf
