/*
 * Rebuilds doubles from a stream of mantissas and a stream of exponents that alternate in the
 * bits. In the scaled form, mantissa 125 with exponent -2 gives 1.25.
 */
#include "cdfutilitylib/decoders/older/numbers.h"

#include <cstdlib>
#include <vector>

#include "cdfutilitylib/decoders/doubles.h"

namespace tabrinx::cdf {
namespace {

constexpr unsigned kModeBits = 4;
constexpr uint32_t kRawMode = 15;

// By squaring and not with pow: the writer has chosen its mantissas for exactly this double.
double PowerOfTen(int32_t exponent) {
  // For exponent 5, binary 101, the power takes the squares 10 and 10000 and skips 100.
  double power = 1;
  double square = 10;
  // Widened first, because the lowest int32_t has no positive counterpart.
  for (int64_t rest = std::abs(int64_t{exponent}); rest != 0; rest >>= 1) {
    if (rest & 1) power *= square;
    square *= square;
  }
  return exponent < 0 ? 1 / power : power;
}

}  // namespace

void DoubleStream9x0::Init(CdfRdBitStream& bits) {
  m_isRaw = bits.ReadBits(kModeBits) == kRawMode;
  m_mantissas.Init(bits);
  m_exponents.Init(bits);
}

double DoubleStream9x0::Next() {
  const int64_t mantissa = m_mantissas.Next();
  // The mantissa must be read first: a null has no exponent in the stream, and reading one would
  // take bits of the next record.
  const int32_t exponent = LastWasNull() ? 0 : m_exponents.Next();
  if (m_isRaw) return JoinRawDouble(mantissa, exponent);
  return static_cast<double>(mantissa) * PowerOfTen(exponent);
}

void DoubleDecompressor9x0::Read(CdfRdBitStream& bits, SizeBudget& /*budget*/, Column* column) {
  const bool isAllNull = bits.ReadBit();
  if (isAllNull) return;
  m_doubles.Init(bits);
  bits.AlignToByte();

  auto& values = StartValues<std::vector<double>>(column);
  values.resize(column->recordCount);
  for (size_t record = 0; record < values.size(); ++record) {
    values[record] = m_doubles.Next();
    if (m_doubles.LastWasNull()) SetNull(column, record);
  }
}

}  // namespace tabrinx::cdf
