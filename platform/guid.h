// 128-bit identifiers of datasets, rows, classes and interfaces.
//
// In files, 16 bytes: Data1 (uint32), Data2 and Data3 (uint16), little-endian, then Data4.
// As text, 38 characters: {B286C06B-0879-11D2-AACA-00C04FA33C20}.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tabrinx {

struct GUID {
  uint32_t Data1;
  uint16_t Data2;
  uint16_t Data3;
  uint8_t Data4[8];

  friend constexpr bool operator==(const GUID&, const GUID&) = default;
};
using IID = GUID;
using CLSID = GUID;

inline constexpr GUID GUID_NULL{};
inline constexpr int kGuidBytes = 16;
inline constexpr int kGuidTextLength = 38;

// A new random identifier (version 4).
GUID CreateGuid();

// The braced upper-case form.
std::u16string GuidToText(const GUID& guid);

// Reads exactly the braced form, with digits in either case.
constexpr std::optional<GUID> GuidFromText(std::u16string_view text) {
  constexpr std::u16string_view kShape = u"{xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx}";
  if (text.size() != kShape.size()) return std::nullopt;
  uint64_t halves[2] = {};
  int digits = 0;
  for (size_t i = 0; i < kShape.size(); ++i) {
    if (kShape[i] != u'x') {
      if (text[i] != kShape[i]) return std::nullopt;
      continue;
    }
    const char16_t letter = text[i] | 0x20;
    const bool isDigit = text[i] >= u'0' && text[i] <= u'9';
    if (!isDigit && (letter < u'a' || letter > u'f')) return std::nullopt;
    uint64_t& half = halves[digits++ / 16];
    half = half << 4 | (isDigit ? text[i] - u'0' : letter - u'a' + 10);
  }
  GUID guid{static_cast<uint32_t>(halves[0] >> 32),
            static_cast<uint16_t>(halves[0] >> 16),
            static_cast<uint16_t>(halves[0]),
            {}};
  for (int i = 0; i < 8; ++i) guid.Data4[i] = static_cast<uint8_t>(halves[1] >> (56 - 8 * i));
  return guid;
}

// A constant, checked by the compiler.
consteval GUID GuidConstant(std::u16string_view text) { return GuidFromText(text).value(); }

// The identifier of an interface or class that is compared in memory only and never stored.
consteval GUID GuidFromName(std::string_view name) {
  uint64_t hash = 0xCBF29CE484222325;  // FNV-1a
  for (char c : name) hash = (hash ^ static_cast<uint8_t>(c)) * 0x100000001B3;
  return {static_cast<uint32_t>(hash >> 32),
          static_cast<uint16_t>(hash >> 16),
          static_cast<uint16_t>(hash),
          {0x80, 't', 'a', 'b', 'r', 'i', 'n', 'x'}};
}

// The file form; `bytes` has room for kGuidBytes.
GUID LoadGuid(const uint8_t* bytes);
void StoreGuid(uint8_t* bytes, const GUID& guid);

}  // namespace tabrinx
