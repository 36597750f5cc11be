/*
 * Decodes a column of floating-point numbers. The number of decimals at its start selects one of
 * two forms for all records: a scaled integer, or the two halves of a double's bit pattern.
 */
#include "cdfutilitylib/decoders/doubles.h"

#include <cstdlib>
#include <vector>

namespace tabrinx::cdf {
namespace {

constexpr int64_t kRawDecimals = 127;

// Step by step and not with pow: the writer has chosen its mantissas for exactly this double.
double StepOf(int64_t decimals) {
  double power = 1;
  for (int64_t i = 0; i < decimals; ++i) power *= 10;
  return 1 / power;
}

}  // namespace

void DblDecompressor::Read(CdfRdBitStream& bits, SizeBudget& /*budget*/, Column* column) {
  // Widened before std::abs, because the magnitude of the lowest 32-bit number does not fit in 32
  // bits.
  const int64_t decimals = std::abs(int64_t{static_cast<int32_t>(bits.ReadVarUint())});
  const bool isRaw = decimals >= kRawDecimals;
  m_mantissas.Init(bits);
  if (isRaw && !m_mantissas.IsAllNull()) m_exponents.Init(bits);
  bits.AlignToByte();
  if (m_mantissas.IsAllNull()) return;

  const double step = isRaw ? 0 : StepOf(decimals);
  auto& values = StartValues<std::vector<double>>(column);
  values.resize(column->recordCount);
  for (size_t record = 0; record < values.size(); ++record) {
    const int64_t mantissa = m_mantissas.Next();
    if (m_mantissas.LastWasNull()) {
      SetNull(column, record);
    } else if (isRaw) {
      // For example, mantissa 0 and exponent 0x3FF join to 1.0.
      values[record] = JoinRawDouble(mantissa, m_exponents.Next());
    } else {
      // With 2 decimals, mantissa 1234 becomes 1234 * 0.01, about 12.34. Dividing by 100 instead
      // could round to a neighbouring double.
      values[record] = static_cast<double>(mantissa) * step;
    }
  }
}

}  // namespace tabrinx::cdf
