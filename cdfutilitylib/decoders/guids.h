// A column of GUIDs is a column of their texts (strings.h).
#pragma once

#include "cdfutilitylib/decoders/bit_stream_decompressor.h"
#include "cdfutilitylib/decoders/strings.h"
#include "platform/guid.h"
#include "platform/unicode.h"

namespace tabrinx::cdf {

// More lenient than GuidFromText: the opening brace may be doubled, the first three groups may lack
// leading zeros, and the empty text is the null GUID. After a failure `guid` holds what was read up
// to there, and zeros for the rest.
bool ParseGuidText(TextView text, GUID* guid);

// Turns the Texts of a column into GUIDs; a column that is all null stays so.
void ConvertTextsToGuids(GUID (*convert)(TextView), Column* column);

// Makes columns of GUID.
class GuidDecompressor final : public BitStreamDecompressor {
 private:
  void Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) override;

  BWTDecompressor m_texts;
};

}  // namespace tabrinx::cdf
