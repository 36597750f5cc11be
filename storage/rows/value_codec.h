// The stored form of numbers, texts and byte strings, which rows and default values share.

#pragma once

#include <cstring>
#include <span>

#include "platform/little_endian.h"
#include "storage/records/varint.h"
#include "system/objects/variant.h"

namespace tabrinx {

// `type` is VT_I2, VT_I4, VT_R4, VT_R8 or VT_DATE.
constexpr size_t NumberSize(VARTYPE type) {
  if (type == VT_I2) return sizeof(int16_t);
  return type == VT_I4 || type == VT_R4 ? sizeof(int32_t) : sizeof(double);
}

// The value is a VT_I2, VT_I4, VT_R4, VT_R8 or VT_DATE.
inline void AppendNumber(const VARIANT& value, ByteWriter& out) {
  switch (value.vt) {
    case VT_I2:
      return out.Write<int16_t>(value.iVal);
    case VT_I4:
      return out.Write<int32_t>(value.lVal);
    case VT_R4:
      return out.Write<float>(value.fltVal);
    case VT_DATE:
      return out.Write<double>(value.date);
    default:
      return out.Write<double>(value.dblVal);
  }
}

// `type` is VT_I2, VT_I4, VT_R4, VT_R8 or VT_DATE.
inline void LoadNumber(const uint8_t* bytes, VARTYPE type, Variant& value) {
  switch (type) {
    case VT_I2:
      return value.SetShort(LoadLittleEndian<int16_t>(bytes));
    case VT_I4:
      return value.SetInteger(LoadLittleEndian<int32_t>(bytes));
    case VT_R4:
      return value.SetFloat(LoadLittleEndian<float>(bytes));
    case VT_DATE:
      return value.SetDate(LoadLittleEndian<double>(bytes));
    default:
      return value.SetDouble(LoadLittleEndian<double>(bytes));
  }
}

// Appends a varuint count, and room for that many bytes, which it returns.
inline uint8_t* ExtendCounted(size_t count, ByteWriter& out) {
  return WriteVarUInt64(count, out.Extend(VarUInt64Size(count) + count));
}

inline void AppendCounted(std::span<const uint8_t> bytes, ByteWriter& out) {
  uint8_t* target = ExtendCounted(bytes.size(), out);
  if (!bytes.empty()) std::memcpy(target, bytes.data(), bytes.size());
}

// The bytes after a varuint count. Their address is null only after a failure of `in`.
inline std::span<const uint8_t> ReadCounted(ByteReader& in) {
  const std::span<const uint8_t> rest = in.Rest();
  uint32_t count = 0;
  const uint8_t* bytes = ReadVarUInt32(rest.data(), rest.data() + rest.size(), &count);
  if (bytes == nullptr) {
    in.Fail();
    return {};
  }
  in.Skip(bytes - rest.data());
  return in.ReadBytes(count);
}

inline void AppendCountedText(TextView text, bool utf8, ByteWriter& out) {
  if (utf8) {
    EncodeUtf8(text, reinterpret_cast<char*>(ExtendCounted(Utf8Length(text), out)));
  } else {
    AppendCounted({reinterpret_cast<const uint8_t*>(text.data()), text.size() * sizeof(char16_t)},
                  out);
  }
}

inline void LoadText(std::span<const uint8_t> bytes, bool utf8, Variant& value) {
  if (utf8) {
    const std::string_view narrow(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    const size_t length = DecodeUtf8(narrow, value.ResizeText(narrow.size()));
    if (length != narrow.size()) value.ResizeText(length);
  } else {
    const size_t length = bytes.size() / sizeof(char16_t);
    std::memcpy(value.ResizeText(length), bytes.data(), length * sizeof(char16_t));
  }
}

}  // namespace tabrinx
