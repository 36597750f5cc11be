// The keys of a B-tree index file, as they are stored:
//
//   type          size             stored form                          class
//   mtTypeChar    1 to 160         one byte a character, blank-padded   0
//   mtTypeWChar   2 to 160         UTF-16, blank-padded                 1
//   mtTypeShort   2                signed integer                       2
//   mtTypeLong    4                signed integer                       2
//   mtTypeInt64   8                signed integer                       2
//   mtTypeFloat   4                IEEE single                          3
//   mtTypeDouble  8                IEEE double (dates too)              3
//
// The file names its keys by a descriptor: class * 8192 + size.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "system/objects/variant.h"

namespace tabrinx {

enum MTKeyType {
  mtTypeChar = 1,
  mtTypeWChar,
  mtTypeShort,
  mtTypeLong,
  mtTypeInt64,
  mtTypeFloat,
  mtTypeDouble,
};

inline constexpr size_t kMaxKeySize = 160;

// Room for one key in its stored form.
using MTKey = std::array<uint8_t, kMaxKeySize>;
// A stored key, in a page or an MTKey. A text key may lack some or all of its padding.
using MTKeyView = std::span<const uint8_t>;

// Type and size of the keys of one tree, and the one order in which they are loaded, inserted and
// searched: texts by code units once their trailing blanks are cut, numbers by value with NaN last.
class MTKeyFormat {
 public:
  using TextBuffer = std::array<char16_t, kMaxKeySize>;

  // `textLength` counts characters; below 1 it means any length. mtTypeChar is for GUID texts, and
  // so ignores the case of A to Z.
  explicit MTKeyFormat(MTKeyType type, int32_t textLength = 0);

  MTKeyType Type() const { return m_type; }
  size_t Size() const { return m_size; }
  bool IsText() const { return m_type == mtTypeChar || m_type == mtTypeWChar; }
  size_t TextLength() const { return m_size / UnitSize(); }
  // Whether a key may be only the start of its value.
  bool IsTruncated() const { return m_size == kMaxKeySize; }
  uint16_t Descriptor() const;

  // Converts the value to the type of the keys; mtTypeInt64 wants VT_I8.
  HRESULT Encode(const VARIANT& value, MTKey* key) const;
  void EncodeText(std::u16string_view text, MTKey* key) const;
  static MTKey EncodeInt64(int64_t value);

  Variant Decode(MTKeyView key) const;
  // Without the padding. The result lies in `buffer`.
  std::u16string_view DecodeText(MTKeyView key, TextBuffer* buffer) const;
  double DecodeNumber(MTKeyView key) const;

  MTKeyView View(const MTKey& key) const { return {key.data(), m_size}; }
  MTKeyView WithoutPadding(MTKeyView key) const;
  // The inverse of WithoutPadding.
  MTKey WithPadding(MTKeyView key) const;

  // Negative, zero or positive.
  int Compare(MTKeyView a, MTKeyView b) const;
  // The character as it counts in comparisons, here and in the row filter.
  char16_t Fold(char16_t c) const {
    return m_type == mtTypeChar && c >= u'a' && c <= u'z' ? c - u'a' + u'A' : c;
  }

 private:
  size_t UnitSize() const { return m_type == mtTypeWChar ? sizeof(char16_t) : 1; }
  char16_t UnitAt(MTKeyView key, size_t position) const;
  int CompareTexts(MTKeyView a, MTKeyView b) const;

  MTKeyType m_type;
  size_t m_size;
};

}  // namespace tabrinx
