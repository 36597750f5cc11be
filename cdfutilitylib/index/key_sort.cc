// While it is sorted, a key is a run of bytes that memcmp puts in order: its fields, its record
// number, and on inner levels its child. All is big-endian; integers have their sign bit turned,
// doubles are their OrderValue, and texts are their 16-bit units and a 0.

#include "cdfutilitylib/index/key_sort.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <cstring>
#include <limits>
#include <type_traits>
#include <utility>

#include "cdfutilitylib/index/page_9x0.h"
#include "platform/guid.h"

namespace tabrinx::cdf {
namespace {

// The sort of the leaves takes one key for each record kept, while an inner level takes one for
// each page below it, so the inner sorts get by with a sixteenth of this budget.
constexpr int32_t kSortBudget = 64 << 20;
constexpr int32_t kInnerSortBudget = 4 << 20;
constexpr int32_t kMaxSortRuns = 128;

// Turns a failing HRESULT of the sort into an exception. Success codes other than S_OK pass
// through, which AppendNext relies on to see the end.
void Check(HRESULT result) {
  if (FAILED(result)) throw WriteError(result);
}

// For an unsigned type the least value is 0, and nothing is turned.
template <class Int>
void Put(Int value, std::vector<uint8_t>* bytes) {
  // Turning the sign bit puts negative numbers below the others when bytes are compared: as
  // int32_t, -1 becomes 7F FF FF FF and 5 becomes 80 00 00 05.
  const auto image =
      static_cast<std::make_unsigned_t<Int>>(value ^ std::numeric_limits<Int>::min());
  for (size_t i = sizeof(Int); i-- > 0;) bytes->push_back(static_cast<uint8_t>(image >> 8 * i));
}

// The inverse of Put. It moves the caller's pointer past the bytes, so successive calls must ask
// for the same types in the same order as they were put.
template <class Int>
Int Take(const uint8_t** bytes) {
  uint64_t image = 0;
  for (size_t i = 0; i < sizeof(Int); ++i) image = image << 8 | *(*bytes)++;
  return static_cast<Int>(static_cast<Int>(image) ^ std::numeric_limits<Int>::min());
}

// Values that are equal as keys get the same bits.
void PutDouble(double value, std::vector<uint8_t>* bytes) {
  // NaNs come with many bit patterns. They count as equal keys, so they must share one pattern, or
  // their bytes would decide the order before the record number could.
  if (std::isnan(value)) value = std::numeric_limits<double>::quiet_NaN();
  // This is not idle: -0.0 also equals 0, and is replaced by +0.0 here.
  if (value == 0) value = 0;
  Put(OrderValue(std::bit_cast<int64_t>(value)), bytes);
}

// The closing 0 puts a text before its own continuations: "ab" meets "abc" with 0 against 'c'. It
// also marks where the text ends for TakeField, which is why a 0 inside a text is refused.
void PutText(std::u16string_view text, std::vector<uint8_t>* bytes) {
  // Pages hold UTF-8, in which half a pair becomes U+FFFD. It must be sorted as that.
  std::u16string stored;
  // Whole pairs survive the trip through UTF-8 unchanged, and texts without surrogates are spared
  // it.
  if (std::ranges::any_of(text,
                          [](char16_t c) { return IsHighSurrogate(c) || IsLowSurrogate(c); })) {
    stored = FromUtf8(ToUtf8(text));
    text = stored;
  }
  for (const char16_t unit : text) {
    if (unit == 0) ThrowError("a text holds the character U+0000");
    Put<uint16_t>(unit, bytes);
  }
  Put<uint16_t>(0, bytes);
}

[[noreturn]] void ThrowWrongKind() { ThrowError("a column is not of its field's kind"); }

// Converts to the field's integer type, dropping a fraction, or throws. Nothing is wrapped or
// clamped.
template <class Int, class Number>
Int ToInteger(Number number) {
  bool fits;
  if constexpr (std::is_integral_v<Number>) {
    fits = std::in_range<Int>(number);
  } else {
    constexpr auto kLeast = static_cast<double>(std::numeric_limits<Int>::min());
    // The upper limit is -kLeast, a power of two that a double holds exactly, which the greatest
    // int64_t is not. For int16_t, 32767.9 passes and gives 32767, -32768.5 gives -32768, and
    // 32768 is refused. A NaN fails the comparison and is refused too.
    fits = std::trunc(number) >= kLeast && number < -kLeast;
  }
  if (!fits) ThrowError("a number does not fit its field");
  return static_cast<Int>(number);
}

template <class Number>
void PutNumber(CdfFieldType type, Number number, std::vector<uint8_t>* bytes) {
  switch (type) {
    case CdfFieldType::kInt16:
      // The range is that of 16 bits but four bytes are put, because the key column of such a
      // field holds int32_t and TakeField will take four.
      return Put<int32_t>(ToInteger<int16_t>(number), bytes);
    case CdfFieldType::kInt32:
    case CdfFieldType::kObjectId:
      return Put(ToInteger<int32_t>(number), bytes);
    case CdfFieldType::kInt64:
      return Put(ToInteger<int64_t>(number), bytes);
    case CdfFieldType::kFloat:
      // Rounding to float first gives the key that the field can really hold: 0.1 is sorted as the
      // float nearest to it, widened again.
      return PutDouble(static_cast<float>(number), bytes);
    case CdfFieldType::kDouble:
      return PutDouble(static_cast<double>(number), bytes);
    default:
      ThrowWrongKind();
  }
}

// The branch is picked at compile time from the way the column holds its values, and the field's
// type is then checked at run time. GUIDs are sorted as their text, since that is what the index
// stores for a GlobalID.
template <class Values>
void PutField(CdfFieldType type, const Values& values, size_t record, std::vector<uint8_t>* bytes) {
  if constexpr (std::is_same_v<Values, Texts>) {
    if (type != CdfFieldType::kString && type != CdfFieldType::kGlobalId) ThrowWrongKind();
    PutText(values.TextAt(record), bytes);
  } else if constexpr (std::is_same_v<Values, std::vector<GUID>>) {
    if (type != CdfFieldType::kGlobalId) ThrowWrongKind();
    PutText(GuidToText(values[record]), bytes);
  } else if constexpr (std::is_same_v<Values, std::vector<datetime_t>>) {
    if (type != CdfFieldType::kDateTime) ThrowWrongKind();
    Put(values[record].value, bytes);
  } else if constexpr (requires { values[record] + 0; }) {
    PutNumber(type, values[record], bytes);
  } else {
    ThrowWrongKind();
  }
}

// What TakeField gives.
template <class Int>
void PutFirst(const std::vector<Int>& values, std::vector<uint8_t>* bytes) {
  // These values came out of TakeField, so they are already in the field's range and form, and
  // putting them again gives the same bytes as on the leaves.
  Put(values[0], bytes);
}
void PutFirst(const std::vector<double>& values, std::vector<uint8_t>* bytes) {
  PutDouble(values[0], bytes);
}
void PutFirst(const Texts& texts, std::vector<uint8_t>* bytes) { PutText(texts.TextAt(0), bytes); }

template <class Int>
void TakeField(const uint8_t** bytes, std::vector<Int>* values) {
  values->push_back(Take<Int>(bytes));
}

void TakeField(const uint8_t** bytes, std::vector<double>* values) {
  // OrderValue undoes itself, so the same call leads back to the bits of the double.
  values->push_back(std::bit_cast<double>(OrderValue(Take<int64_t>(bytes))));
}

void TakeField(const uint8_t** bytes, Texts* texts) {
  const auto offset = static_cast<uint32_t>(texts->pool.size());
  while (const uint16_t unit = Take<uint16_t>(bytes)) texts->pool.push_back(unit);
  // The length leaves out the 0 that ended the loop, and that 0 is not in the pool either.
  texts->entries.push_back({offset, static_cast<uint32_t>(texts->pool.size()) - offset});
}

}  // namespace

KeySort::KeySort(IndexLayout layout, Level level) : m_layout(std::move(layout)), m_level(level) {
  const int32_t budget = level == Level::kLeaves ? kSortBudget : kInnerSortBudget;
  Check(m_sort.Init(ExternalSort::CompareKeyBytes, budget, kMaxSortRuns));
}

void KeySort::Add(const KeyBlock& block) {
  assert(block.columns.size() == m_layout.keyTypes.size());
  for (int32_t record = 0; record < block.columns[0]->recordCount; ++record) {
    const auto isNull = [record](const auto& column) { return column->IsNull(record); };
    // One null field is enough to leave the record out, so Count() can be less than the number of
    // records given.
    if (std::ranges::any_of(block.columns, isNull)) continue;

    m_bytes.clear();
    for (size_t field = 0; field < block.columns.size(); ++field) {
      const CdfFieldType type = m_layout.keyTypes[field];
      std::visit([&](const auto& values) { PutField(type, values, record, &m_bytes); },
                 block.columns[field]->values);
    }
    // The record number follows the fields, so that equal keys come in the order of their records.
    // It is the number within the table, not within the block.
    Put<int32_t>(block.firstRecord + record, &m_bytes);
    AddBytes();
  }
}

void KeySort::AddFirst(const IndexEntries& entries, int32_t child) {
  m_bytes.clear();
  for (const KeyColumn& column : entries.keys) {
    std::visit([&](const auto& values) { PutFirst(values, &m_bytes); }, column);
  }
  Put(entries.records[0], &m_bytes);
  // The child stands last, where it can decide the order only between entries that agree in both
  // key and record.
  Put(child, &m_bytes);
  AddBytes();
}

void KeySort::AddBytes() {
  // No page could hold it. The exact bound, which is lower, is that of the build.
  if (m_bytes.size() > 3 * kMaxPageText) ThrowError("a text is too long for an index");
  Check(m_sort.Add(static_cast<uint32_t>(m_bytes.size()), m_bytes.data()));
  ++m_count;
}

// Must come after the last Add or AddFirst and before the first AppendNext.
void KeySort::Finish() { Check(m_sort.EndInput()); }

bool KeySort::AppendNext(IndexEntries* entries) {
  uint32_t size;
  const uint8_t* bytes;
  const HRESULT result = m_sort.Next(&size, &bytes);
  Check(result);
  // Failures have been thrown by now, so a result other than S_OK is a success code that says
  // there are no more keys.
  if (result != S_OK) return false;
  // The bytes carry no types or lengths of their own. The entries must therefore have been made
  // from the same layout, whose columns tell how much each field takes.
  for (KeyColumn& column : entries->keys) {
    std::visit([&](auto& values) { TakeField(&bytes, &values); }, column);
  }
  TakeField(&bytes, &entries->records);
  if (m_level == Level::kInner) TakeField(&bytes, &entries->children);
  return true;
}

}  // namespace tabrinx::cdf
