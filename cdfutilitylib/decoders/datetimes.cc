/*
 * Decodes a column of dates by joining each record's seconds with its milliseconds, if the column
 * has them. Two flags at the start choose whether these come from a second value stream, from raw
 * bits, or not at all.
 */
#include "cdfutilitylib/decoders/datetimes.h"

#include <vector>

namespace tabrinx::cdf {
namespace {

constexpr unsigned kRawFractionBits = 10;

}  // namespace

void DatetimeDecompressor::Read(CdfRdBitStream& bits, SizeBudget& /*budget*/, Column* column) {
  const bool isAllNull = bits.ReadBit();
  if (isAllNull) return;
  const bool hasFractions = bits.ReadBit();
  const bool hasFractionStream = hasFractions && bits.ReadBit();
  m_seconds.Init(bits);
  if (hasFractionStream) m_fractions.Init(bits);
  bits.AlignToByte();

  auto& values = StartValues<std::vector<datetime_t>>(column);
  values.resize(column->recordCount);
  for (size_t record = 0; record < values.size(); ++record) {
    // Unsigned arithmetic, so that damaged seconds wrap instead of overflowing a signed number.
    uint64_t milliseconds = static_cast<uint64_t>(m_seconds.Next()) * datetime_t::kSecond;
    if (m_seconds.LastWasNull()) {
      SetNull(column, record);
      // A null has no milliseconds in the stream; reading some here would take bits of the next
      // record.
      continue;
    }
    if (hasFractionStream) {
      milliseconds += static_cast<uint64_t>(m_fractions.Next());
    } else if (hasFractions) {
      milliseconds += bits.ReadBits(kRawFractionBits);
    }
    values[record] = datetime_t(static_cast<int64_t>(milliseconds));
  }
}

}  // namespace tabrinx::cdf
