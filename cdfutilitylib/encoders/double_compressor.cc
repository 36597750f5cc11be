/*
 * Stores doubles either as integers scaled by a power of ten or, without loss, as their 52
 * fraction bits and their top 12 bits. A chunk looks for the fewest decimals that keep its values;
 * a column of keys skips that search. Both fill m_values first, and WriteValues then passes over
 * it twice: once to feed the streams, and once to write the values after the headers.
 */
#include "cdfutilitylib/encoders/double_compressor.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "cdfutilitylib/encoders/chunk_parts.h"

namespace tabrinx::cdf {
namespace {

constexpr int kFractionBits = 52;
constexpr uint64_t kFractionMask = (uint64_t{1} << kFractionBits) - 1;
constexpr uint32_t kMaxDecimals = 15;
constexpr double kScaledLimit = 0x1p52;
// The decimal form may change so many of the lowest bits of a value.
constexpr int kNoiseBits = 7;

double PowerOfTen(uint32_t exponent) {
  double power = 1;
  for (uint32_t i = 0; i < exponent; ++i) power *= 10;
  return power;
}

double Scaled(double value, double scale) { return std::floor(value * scale + 0.5); }

// NaN, the infinities and -0.0 survive no scale.
bool SurvivesScale(double value, double scale) {
  // The test is negated so that NaN, for which the comparison is false, is turned away too.
  if (!(std::abs(value * scale) < kScaledLimit)) return false;
  const double rounded = Scaled(value, scale) / scale;
  // The sum 0.1 + 0.2 differs from 0.3 only in its lowest three bits, so it survives a scale of
  // 10. Bits are compared, not distances: a tiny difference that carries into bit 7 fails.
  return (std::bit_cast<uint64_t>(value) ^ std::bit_cast<uint64_t>(rounded)) >> kNoiseBits == 0;
}

// Every value is tried at every number of decimals: one that needs few can overflow with more.
uint32_t FindPrecision(std::span<const std::optional<double>> values) {
  // For 1.5 and 0.25 this returns 2, since 0.25 fails with one decimal. Nulls pass everywhere, so
  // a column of nulls gets 0.
  for (uint32_t decimals = 0; decimals <= kMaxDecimals; ++decimals) {
    const auto survives = [scale = PowerOfTen(decimals)](std::optional<double> value) {
      return !value || SurvivesScale(*value, scale);
    };
    if (std::ranges::all_of(values, survives)) return decimals;
  }
  return CdfDoubleCompressor::kLosslessPrecision;
}

}  // namespace

uint64_t CdfDoubleCompressor::EstimateColumnBits(const KeyValues& keys) {
  return MeasureColumnBits(this, keys);
}

void CdfDoubleCompressor::EncodeColumn(const KeyValues& keys, CdfWrtBitStream* writer) {
  const auto values = std::get<std::span<const double>>(keys);
  m_values.assign(values.begin(), values.end());
  WriteValues(kLosslessPrecision, writer);
}

void CdfDoubleCompressor::WriteChunk(const Column& column, CdfWrtBitStream* writer) {
  m_values.clear();
  ForEachValue<std::vector<double>>(
      column, [&](std::optional<double> value) { m_values.push_back(value); });
  const uint32_t precision = m_lossless ? kLosslessPrecision : FindPrecision(m_values);
  m_lossless = precision == kLosslessPrecision;
  WriteValues(precision, writer);
}

void CdfDoubleCompressor::WriteValues(uint32_t precision, CdfWrtBitStream* writer) {
  const bool lossless = precision == kLosslessPrecision;
  const double scale = lossless ? 1 : PowerOfTen(precision);
  m_integers.Reset();
  m_exponents.Reset();
  for (const std::optional<double>& value : m_values) {
    if (!value) {
      m_integers.AddNull();
    } else if (lossless) {
      const auto bits = std::bit_cast<uint64_t>(*value);
      m_integers.Add(static_cast<int64_t>(bits & kFractionMask));
      // The shift leaves the sign and the 11 exponent bits, at most 4095. 1.0 gives 1023 here and
      // a fraction of 0.
      m_exponents.Add(static_cast<int32_t>(bits >> kFractionBits));
    } else {
      m_integers.Add(static_cast<int64_t>(Scaled(*value, scale)));
    }
  }

  writer->WriteUint32(0);
  writer->WriteVarUint(precision);
  m_integers.WriteHeader(writer);
  if (m_exponents.Count() != 0) {
    m_exponents.WriteHeader(writer);
  }
  writer->AlignToByte();
  for (const std::optional<double>& value : m_values) {
    // Each stream keeps its own place, so this loop must take the same turns as the one that
    // filled them.
    m_integers.EncodeNextValue(writer);
    if (value && lossless) m_exponents.EncodeNextValue(writer);
  }
}

}  // namespace tabrinx::cdf
