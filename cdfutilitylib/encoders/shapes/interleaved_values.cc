/*
 * Replays the remembered turns in order, so that values, bits and bytes come out just as they were
 * added.
 */
#include "cdfutilitylib/encoders/shapes/interleaved_values.h"

namespace tabrinx::cdf {

void InterleavedValues::Write(CdfWrtBitStream* writer) const {
  struct TurnWriter {
    void operator()(StreamEncoder<int32_t>* stream) const { stream->EncodeNextValue(writer); }
    void operator()(StreamEncoder<int64_t>* stream) const { stream->EncodeNextValue(writer); }
    void operator()(bool bit) const { writer->WriteBit(bit); }
    void operator()(RawBytes) { writer->WriteBytes(*nextBytes++); }

    CdfWrtBitStream* writer;
    const std::span<const uint8_t>* nextBytes;
  };
  // One writer object serves all turns, because its nextBytes must move on from one byte string to
  // the next.
  TurnWriter write = {writer, m_rawBytes.data()};
  for (const auto& turn : m_turns) std::visit(write, turn);
}

}  // namespace tabrinx::cdf
