// A chunk of dates:
//
//   32 bits          the chunk marker
//   1 bit            all are null
//   2 bits           3: the milliseconds have a stream of their own
//   stream headers   unless all are null: of the seconds (64 bits), and of the milliseconds
//   padding          to the next byte
//   values           unless all are null: a null, or the seconds and the milliseconds
#pragma once

#include "cdfutilitylib/encoders/compressor.h"

namespace tabrinx::cdf {

// Encodes columns of datetime_t.
class DatetimeCompressor final : public ICDFCompressor {
 public:
  CdfFieldType GetFieldType() const override { return CdfFieldType::kDateTime; }

 private:
  void WriteChunk(const Column& column, CdfWrtBitStream* writer) override;
};

}  // namespace tabrinx::cdf
