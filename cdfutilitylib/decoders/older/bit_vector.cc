/*
 * Reads flags stored as plain bits or as alternating runs. Init must come first, as it keeps the
 * stream and the form that DecodeBits uses.
 */
#include "cdfutilitylib/decoders/older/bit_vector.h"

namespace tabrinx::cdf {

void CdfBitDecompressor::Init(CdfRdBitStream& bits) {
  m_bits = &bits;
  m_inRuns = bits.ReadBit();
  if (!m_inRuns) return;
  if (!bits.ReadBit()) ThrowError("multibit scheme is not supported");
  m_firstFlag = bits.ReadBit();
  m_runs.Init(bits);
}

std::vector<uint8_t> CdfBitDecompressor::DecodeBits(size_t count) {
  std::vector<uint8_t> flags;
  if (!m_inRuns) {
    m_bits->Require(count);
    flags.resize(count);
    for (uint8_t& flag : flags) flag = m_bits->ReadBit();
    return flags;
  }
  flags.reserve(count);
  // If the first flag is 1, the stored lengths 2 and 0 give 1, 1, 1, 0.
  for (bool flag = m_firstFlag; flags.size() < count; flag = !flag) {
    const size_t run = size_t{m_runs.NextCount()} + 1;
    if (run > count - flags.size()) ThrowError("Extra repeats in BitCompressorStream");
    flags.insert(flags.end(), run, flag);
  }
  return flags;
}

}  // namespace tabrinx::cdf
