// The values of a record as both formats write them.

#pragma once

#include "coordsys/database/flat_file/entry_layout.h"
#include "coordsys/runtime/utf_text.h"

namespace tabrinx {

// One value, without quotes or escapes. Of the options, KX_FF_MACRO and KX_FF_ALL_DIGITS count.
class FieldText {
 public:
  FieldText(const EntryLayout& layout, const EntryField& field, const kx_dbrec& record,
            uint32_t options);
  static FieldText OfParameterCode(int code, uint32_t options);
  static FieldText OfNumber(double value, uint32_t options);

  const char* c_str() const { return m_text; }

 private:
  FieldText() = default;

  char m_text[KX_UTF8_PER_UNIT * KX_MESSAGE_MAX];
};

// Whether every text of the record has only characters that the notation can carry.
bool HasWritableTexts(const EntryLayout& layout, Notation notation, const kx_dbrec& record);

// Whether `copy`, which was read from what was written of `original`, is the same definition. If
// so, its numbers get back the digits that the text lacked.
bool RestoreDigits(const EntryLayout& layout, const kx_dbrec& original, kx_dbrec* copy);

}  // namespace tabrinx
