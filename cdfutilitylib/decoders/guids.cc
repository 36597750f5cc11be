/*
 * Turns a column of texts into a column of GUIDs. The string decoder fills the column first; then
 * each text that is not null is parsed from its front, and the results replace the texts while the
 * null flags stay. The conversion is passed as a function, so the caller decides what a malformed
 * text becomes.
 */
#include "cdfutilitylib/decoders/guids.h"

#include <utility>
#include <vector>

namespace tabrinx::cdf {
namespace {

bool TakeCharacter(TextView& text, char16_t c) {
  if (!text.starts_with(c)) return false;
  text.remove_prefix(1);
  return true;
}

// Takes as many hexadecimal digits as there are and `number` holds; true if that fills it.
template <class Number>
bool TakeDigits(TextView& text, Number* number) {
  for (size_t i = 0; i < 2 * sizeof(Number); ++i) {
    if (text.empty()) return false;
    // Setting this bit makes an upper-case letter lower-case, so one range test serves both.
    const char16_t letter = text[0] | 0x20;
    if (!IsDigit(text[0]) && (letter < u'a' || letter > u'f')) return false;
    const int digit = IsDigit(text[0]) ? text[0] - u'0' : letter - u'a' + 10;
    *number = static_cast<Number>(*number << 4 | digit);
    text.remove_prefix(1);
  }
  return true;
}

}  // namespace

bool ParseGuidText(TextView text, GUID* guid) {
  *guid = GUID_NULL;
  if (text.empty()) return true;
  if (!TakeCharacter(text, u'{')) return false;
  TakeCharacter(text, u'{');

  // The result is ignored to allow short groups: "1F-" gives 0x1F. A ninth digit stays in the text
  // and fails the test for the hyphen.
  TakeDigits(text, &guid->Data1);
  if (!TakeCharacter(text, u'-')) return false;
  TakeDigits(text, &guid->Data2);
  if (!TakeCharacter(text, u'-')) return false;
  TakeDigits(text, &guid->Data3);
  for (size_t i = 0; i < sizeof guid->Data4; ++i) {
    // The fourth group is bytes 0 and 1, the last one bytes 2 to 7, so a hyphen precedes bytes 0
    // and 2.
    const bool beginsGroup = i == 0 || i == 2;
    if (beginsGroup && !TakeCharacter(text, u'-')) return false;
    if (!TakeDigits(text, &guid->Data4[i])) return false;
  }
  return TakeCharacter(text, u'}') && text.empty();
}

void ConvertTextsToGuids(GUID (*convert)(TextView), Column* column) {
  const Texts* texts = std::get_if<Texts>(&column->values);
  if (texts == nullptr) return;
  std::vector<GUID> guids(column->recordCount);
  for (size_t record = 0; record < guids.size(); ++record) {
    if (!column->IsNull(record)) guids[record] = convert(texts->TextAt(record));
  }
  // This destroys what `texts` points to, so it must follow the loop.
  column->values = std::move(guids);
}

void GuidDecompressor::Read(CdfRdBitStream& bits, SizeBudget& budget, Column* column) {
  *column = m_texts.DecodeFrom(bits, column->recordCount, budget);
  // A malformed text counts as far as it can be read: it may lack no more than its closing brace.
  const auto parse = [](TextView text) {
    GUID guid;
    ParseGuidText(text, &guid);
    return guid;
  };
  ConvertTextsToGuids(parse, column);
}

}  // namespace tabrinx::cdf
