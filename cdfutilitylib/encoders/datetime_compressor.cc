/*
 * Splits each date into whole seconds and a millisecond part, gathers both in streams, and only
 * then writes the flags, the stream headers and the values in turn. A null goes to the seconds
 * alone.
 */
#include "cdfutilitylib/encoders/datetime_compressor.h"

#include "cdfutilitylib/encoders/chunk_parts.h"

namespace tabrinx::cdf {
namespace {

constexpr uint32_t kMillisecondsInStream = 3;
constexpr int kMillisecondModeBits = 2;

}  // namespace

void DatetimeCompressor::WriteChunk(const Column& column, CdfWrtBitStream* writer) {
  StreamEncoder<int64_t> seconds;
  StreamEncoder<int32_t> milliseconds;
  ForEachValue<std::vector<datetime_t>>(column, [&](std::optional<datetime_t> date) {
    if (!date) return seconds.AddNull();
    // Division truncates toward zero, so a negative date with a remainder is moved down by one:
    // -1.5 seconds would give -1 and is stored as -2.
    const bool roundDown = date->value % datetime_t::kSecond < 0;
    seconds.Add(date->value / datetime_t::kSecond - (roundDown ? 1 : 0));
    milliseconds.Add(date->Millisecond());
  });

  const bool allNull = milliseconds.Count() == 0;
  writer->WriteUint32(kChunkMarker);
  writer->WriteBit(allNull);
  writer->WriteBits(kMillisecondsInStream, kMillisecondModeBits);
  if (allNull) return;

  seconds.WriteHeader(writer);
  milliseconds.WriteHeader(writer);
  writer->AlignToByte();
  for (size_t record = 0; record < seconds.Count(); ++record) {
    seconds.EncodeNextValue(writer);
    if (!seconds.IsNull(record)) milliseconds.EncodeNextValue(writer);
  }
}

}  // namespace tabrinx::cdf
