// A column of texts. The values are joined as UTF-8, each with a 0 after it and a null as the
// symbol 256 and a 0. That text is stored by the distances (distance_coding.h) of its
// Burrows-Wheeler transform: of the symbol before each suffix, with the suffixes in sorted order.
//
//   var8     size of the alphabet S; with 0 all values are null, with 1 empty, and nothing follows
//   var8     the row of the whole text among the sorted suffixes
//   var8     length of the text
//   var8     number of distances M
//   header   alphabet
//   1 bit    has repeats
//   header   distances
//   header   repeat counts; only with repeats
//   align
//   S symbols, M distances, and with repeats for each value how many more records have it
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "cdfutilitylib/decoders/bit_stream_decompressor.h"
#include "cdfutilitylib/decoders/streams/value_stream.h"

namespace tabrinx::cdf {

// Makes columns of Texts.
class BWTDecompressor final : public BitStreamDecompressor {
 private:
  struct Header {
    uint32_t alphabetSize = 0;
    uint32_t primaryRow = 0;
    uint32_t textLength = 0;
    uint32_t distanceCount = 0;
    bool hasRepeats = false;
  };

  void Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) override;
  Header ReadHeader(CdfRdBitStream& bits);
  void BuildStrings(const Header& header, std::span<const uint16_t> transformed,
                    std::span<const uint32_t> next, Column* column);

  ValueStream<int32_t> m_alphabetStream;
  ValueStream<int32_t> m_distanceStream;
  ValueStream<int32_t> m_repeatStream;

  std::vector<int32_t> m_alphabet;
  std::vector<int32_t> m_distances;
  std::string m_value;
};

}  // namespace tabrinx::cdf
