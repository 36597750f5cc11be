/*
 * Turns cells of decoded columns into the engine's values and unpacks stored blobs. ConvertValue
 * picks the conversion by field type and takes numbers through IntegerOf and DoubleOf, while dates
 * pass through an OLE date. ReadBlob and ReadRaster find the stored bytes and hand them to Unpack
 * where they carry a size prefix. Nothing is kept between calls: the returned views point into the
 * cell or the caller's buffer, so they last only until either changes.
 */
#include "cdfutilitylib/reader/value_convertor.h"

#include <zlib.h>

#include <cmath>
#include <limits>
#include <utility>

#include "cdfutilitylib/format/error.h"
#include "platform/little_endian.h"
#include "platform/ole_date.h"

namespace tabrinx::cdf {
namespace {

constexpr int32_t kPresent = 1;
constexpr double kDaysInMillisecond = 1.1574074074074074e-8;
// No zlib stream grows by more.
constexpr uint64_t kHighestZlibRatio = 1032;

// Null when the column stores another type, which is how callers probe for the storage. The index
// itself must lie within the column.
template <class T>
const T* ValueIn(const Cell& cell) {
  const auto* values = std::get_if<std::vector<T>>(&cell.column.values);
  return values != nullptr ? &(*values)[cell.index] : nullptr;
}

[[noreturn]] void ThrowMisfit(const field_info_t& field) {
  ThrowError("field " + ToUtf8(field.name) + ": a value does not fit the type");
}

template <class T>
T NarrowIntegerOf(const field_info_t& field, const Cell& cell) {
  const int64_t value = IntegerOf(cell);
  // Compares before the cast, which would wrap: 40000 for an int16_t throws.
  if (!std::in_range<T>(value)) ThrowMisfit(field);
  return static_cast<T>(value);
}

float FloatOf(const field_info_t& field, const Cell& cell) {
  const double value = DoubleOf(cell);
  const auto narrow = static_cast<float>(value);
  // A finite 1e39 turns infinite as a float and throws, while a stored infinity or NaN passes
  // through.
  if (std::isinf(narrow) && !std::isinf(value)) ThrowMisfit(field);
  return narrow;
}

// The bytes of a stored blob, as a view of it or, where they are deflated, of `buffer`.
std::span<const uint8_t> Unpack(std::span<const uint8_t> blob, std::vector<uint8_t>* buffer) {
  ByteReader stored(blob);
  const auto size = stored.Read<uint32_t>();
  if (!stored.Ok()) ThrowError("a blob is cut short");
  const std::span<const uint8_t> body = stored.Rest();
  if (size == 0) return body;

  // Checked before the buffer grows, so a damaged size cannot demand up to 4 GiB: 10 bytes of
  // stream may claim at most 10320.
  if (size > body.size() * kHighestZlibRatio) ThrowError("a blob claims an impossible size");
  buffer->resize(size);
  uLongf length = size;
  const int status = uncompress(buffer->data(), &length, body.data(), body.size());
  // Running out of memory says nothing about the data, so it is kept apart from Error.
  if (status == Z_MEM_ERROR) throw std::bad_alloc();
  // A stream that ends early still returns Z_OK but lowers `length`; the rest of the buffer would
  // then not be blob data.
  if (status != Z_OK || length != size) ThrowError("a blob cannot be inflated");
  return *buffer;
}

}  // namespace

std::optional<double> ConvertDateTimeToDate(datetime_t time) {
  std::tm parts{};
  parts.tm_year = time.Year() - kFirstTmYear;
  parts.tm_mon = time.Month() - 1;
  parts.tm_mday = time.Day();
  parts.tm_hour = time.Hour();
  parts.tm_min = time.Minute();
  parts.tm_sec = time.Second();
  const std::optional<double> date = ConvertTmToDate(parts);
  if (!date) return std::nullopt;
  const double fraction = time.Millisecond() * kDaysInMillisecond;
  // Before day zero the fraction of an OLE date still counts forward in time: -1.25 is 6:00 on day
  // -1. Later milliseconds therefore move a negative date away from zero.
  return *date < 0 ? *date - fraction : *date + fraction;
}

std::optional<datetime_t> ConvertDateToDateTime(double date) {
  // Half a millisecond is added before the day is split off, so a positive date just short of
  // midnight carries over: 1.9999999999 becomes day 2, 0:00.
  const double moved = date + std::copysign(kDaysInMillisecond / 2, date);
  const double days = std::trunc(moved);
  const std::optional<std::tm> day = ConvertDateToTm(days);
  if (!day) return std::nullopt;
  const datetime_t midnight(day->tm_year + kFirstTmYear, day->tm_mon + 1, day->tm_mday, 0, 0, 0, 0);
  return datetime_t(midnight.value +
                    static_cast<int64_t>(std::abs(moved - days) * datetime_t::kDay));
}

int64_t IntegerOf(const Cell& cell) {
  if (const int32_t* value = ValueIn<int32_t>(cell)) return *value;
  if (const int64_t* value = ValueIn<int64_t>(cell)) return *value;
  const double value = *ValueIn<double>(cell);
  // Written as a negation so that NaN fails too. It must precede the cast, which is undefined
  // beyond the range of int64_t. 3.0 gives 3, 3.5 throws.
  if (!(std::abs(value) < 0x1p63) || value != std::trunc(value)) {
    ThrowError("an integer field holds a number that is none");
  }
  return static_cast<int64_t>(value);
}

double DoubleOf(const Cell& cell) {
  const double* value = ValueIn<double>(cell);
  return value != nullptr ? *value : static_cast<double>(IntegerOf(cell));
}

void ConvertValue(const field_info_t& field, const Cell& cell, Variant& value) {
  if (cell.IsNull()) return value.SetNull();
  using enum CdfFieldType;
  switch (field.type) {
    case kInt16:
      return value.SetShort(NarrowIntegerOf<int16_t>(field, cell));
    case kInt32:
    case kInt64:
    case kObjectId:
      // All three types end as 32 bits, so an id of 3,000,000,000 throws.
      return value.SetInteger(NarrowIntegerOf<int32_t>(field, cell));
    case kFloat:
      return value.SetFloat(FloatOf(field, cell));
    case kDouble:
      return value.SetDouble(DoubleOf(cell));
    case kDateTime: {
      const std::optional<double> date = ConvertDateTimeToDate(*ValueIn<datetime_t>(cell));
      if (!date) ThrowMisfit(field);
      return value.SetDate(*date);
    }
    case kGuid:
    case kGlobalId:
      return value.SetText(GuidToText(*ValueIn<GUID>(cell)));
    default:
      // From here the column's storage decides, not the field type: texts, then int32 ids, and
      // whatever else is left counts as present.
      if (const auto* texts = std::get_if<Texts>(&cell.column.values)) {
        return value.SetText(texts->TextAt(cell.index));
      }
      const int32_t* rasterId = ValueIn<int32_t>(cell);
      return value.SetInteger(rasterId != nullptr ? *rasterId : kPresent);
  }
}

std::span<const uint8_t> ReadBlob(const TableDriver& table, const Cell& cell,
                                  std::vector<uint8_t>* scratch, std::vector<uint8_t>* buffer) {
  const BlobLocation* location = ValueIn<BlobLocation>(cell);
  if (location == nullptr) return std::get<InlineBlobs>(cell.column.values).At(cell.index);
  // Unpack would throw here, as it expects at least the four bytes of the size.
  if (location->length == 0) return {};

  table.ReadAt(location->offset, location->length, scratch);
  const std::span<const uint8_t> bytes = Unpack(*scratch, buffer);
  const bool isInflated = bytes.data() == buffer->data();
  // The view points into `scratch` here. Swapping vectors keeps their elements in place, so the
  // view stays valid and now belongs to `buffer`, leaving `scratch` free for reuse. The two must
  // be different vectors.
  if (!isInflated) buffer->swap(*scratch);
  return bytes;
}

std::span<const uint8_t> ReadRaster(const Cell& cell, std::vector<uint8_t>* buffer) {
  const std::span<const uint8_t> stored = std::get<InlineBlobs>(cell.column.values).At(cell.index);
  // An empty entry has no size prefix, so it must not reach Unpack.
  if (stored.empty()) return {};
  return Unpack(stored, buffer);
}

}  // namespace tabrinx::cdf
