/*
 * Encodes values as bytes whose memcmp order is the order of the values. AppendSortKey writes a
 * tag and an ascending form chosen by the value's type, then inverts it for a descending column.
 * AppendValueDigest reuses that form where a value has an order and stores the full contents of
 * shapes and blobs. Both append to the buffer, so the keys of several columns can be joined.
 */
#include "storage/query/sort_element.h"

#include <bit>
#include <cmath>
#include <limits>

#include "platform/ole_date.h"
#include "sql/statements.h"
#include "storage/rows/value_codec.h"
#include "system/geometry/geometry.h"
#include "system/objects/memory_blob_stream.h"

namespace tabrinx {
namespace {

constexpr uint8_t kNullTag = 0;
constexpr uint8_t kValueTag = 1;

// First bytes do not overlap: 1 to 0x7F for one byte, 0x80 to 0xBF for two, 0xC0 for three, and 0
// for the end. Thus "a" is 62 00 and sorts before "ab", 62 63 00; U+00E9 becomes 80 E9 and U+4E2D
// becomes C0 4E 2D.
constexpr char16_t kOneByteLimit = 0x7F;
constexpr char16_t kTwoByteLimit = 0x4000;
constexpr uint8_t kTwoByteMark = 0x80;
constexpr uint8_t kThreeByteMark = 0xC0;
constexpr size_t kMostBytesPerUnit = 3;

template <class Unsigned>
void AppendBigEndian(Unsigned bits, std::vector<uint8_t>& out) {
  uint8_t* bytes = ByteWriter(&out).Extend(sizeof bits);
  for (size_t i = sizeof bits; i-- > 0; bits >>= 8) bytes[i] = static_cast<uint8_t>(bits);
}

// Inverting the sign bit puts negative numbers first: -1 becomes 7FFFFFFF, 0 becomes 80000000 and
// 1 becomes 80000001.
void AppendInteger(int32_t value, std::vector<uint8_t>& out) {
  constexpr uint32_t kSignBit = uint32_t{1} << 31;
  AppendBigEndian(static_cast<uint32_t>(value) ^ kSignBit, out);
}

void AppendDouble(double value, std::vector<uint8_t>& out) {
  constexpr uint64_t kSignBit = uint64_t{1} << 63;
  if (std::isnan(value)) return AppendBigEndian(std::numeric_limits<uint64_t>::max(), out);
  const auto bits = std::bit_cast<uint64_t>(value);
  // A larger magnitude must sort lower among negatives, hence the full inversion. As -0 is not
  // below 0, it takes the other branch, where setting its sign bit gives the same bytes as +0.
  AppendBigEndian(value < 0 ? ~bits : bits | kSignBit, out);
}

void AppendText(TextView text, bool foldCase, std::vector<uint8_t>& out) {
  // Room is made for the worst case, three bytes a unit and the end mark, and the unused rest is
  // cut off below.
  uint8_t* next = ByteWriter(&out).Extend(text.size() * kMostBytesPerUnit + 1);
  for (char16_t unit : text) {
    if (foldCase) unit = FoldCase(unit);
    if (unit < kOneByteLimit) {
      *next++ = static_cast<uint8_t>(unit + 1);
      continue;
    }
    if (unit >= kTwoByteLimit) *next++ = kThreeByteMark;
    *next++ = static_cast<uint8_t>(unit >> 8 | (unit < kTwoByteLimit ? kTwoByteMark : 0));
    *next++ = static_cast<uint8_t>(unit);
  }
  *next++ = 0;
  out.resize(next - out.data());
}

HRESULT AppendAscending(const Variant& value, Collation collation, std::vector<uint8_t>& out) {
  const bool isNull = value.vt == VT_NULL || value.vt == VT_EMPTY;
  // NULL sorts before all values, and after them once a descending key is inverted.
  out.push_back(isNull ? kNullTag : kValueTag);
  if (isNull) return S_OK;
  switch (value.vt) {
    case VT_I2:
    case VT_I4:
      AppendInteger(value.vt == VT_I2 ? value.iVal : value.lVal, out);
      return S_OK;
    case VT_R4:
    case VT_R8:
    case VT_DATE:
      AppendDouble(NumberToOrderBy(value), out);
      return S_OK;
    case VT_BSTR:
      if (collation != Collation::kGuidBytes) {
        AppendText(value.Text(), collation == Collation::kNoCase, out);
      } else {
        // Text that is no GUID counts as the null GUID and so compares equal to it.
        const GUID guid = GuidFromText(value.Text()).value_or(GUID_NULL);
        StoreGuid(ByteWriter(&out).Extend(kGuidBytes), guid);
      }
      return S_OK;
    default:
      return E_UNEXPECTED;
  }
}

HRESULT GetContents(const Variant& value, std::span<const uint8_t>* contents) {
  if (value.vt == kByteArrayType) return StoreResult(contents, value.Bytes());
  if (const InterfacePtr<IQARVShape2> shape = value.punkVal) {
    return StoreResult(contents, shape->GetShapeBytes());
  }
  const InterfacePtr<IMemoryBlobStream> blob = value.punkVal;
  if (blob == nullptr) return E_UNEXPECTED;
  uint8_t* bytes = nullptr;
  uint32_t size = 0;
  RETURN_IF_FAILED(blob->GetBuffer(&bytes, &size));
  *contents = {bytes, size};
  return S_OK;
}

}  // namespace

std::optional<SortOrder> SortOrder::Of(const SqlNodeSortSpecification& item) {
  const std::u16string& name = item.collation;
  if (name.empty() || StartsWithNoCase(name, u"BIN") || StartsWithNoCase(name, u"CASE")) {
    return SortOrder{Collation::kCodeUnits, item.isAscending};
  }
  if (StartsWithNoCase(name, u"NOCASE")) return SortOrder{Collation::kNoCase, item.isAscending};
  return std::nullopt;
}

double NumberToOrderBy(const Variant& value) {
  // An OLE date before day 0 counts its time of day away from zero: -1.25 is 06:00 on the day
  // before, which is -0.75 elapsed days. Raw dates would sort wrongly there.
  return value.vt == VT_DATE ? DateToElapsedDays(value.date) : value.ToDouble();
}

HRESULT AppendSortKey(const Variant& value, SortOrder order, std::vector<uint8_t>& out) {
  // Only this key's bytes may be inverted, since the buffer can already hold the keys of earlier
  // columns. After a failure it may have gained a lone tag, so the caller must not use it.
  const size_t start = out.size();
  RETURN_IF_FAILED(AppendAscending(value, order.collation, out));
  if (!order.isAscending) {
    for (uint8_t& byte : std::span(out).subspan(start)) byte = ~byte;
  }
  return S_OK;
}

HRESULT AppendValueDigest(const Variant& value, std::vector<uint8_t>& out) {
  if (value.vt != VT_UNKNOWN && value.vt != kByteArrayType) return AppendSortKey(value, {}, out);
  std::span<const uint8_t> contents;
  RETURN_IF_FAILED(GetContents(value, &contents));
  // The tag tells an empty blob from NULL, and the count before the contents keeps joined digests
  // from running into each other.
  out.push_back(kValueTag);
  ByteWriter writer(&out);
  AppendCounted(contents, writer);
  return S_OK;
}

}  // namespace tabrinx
