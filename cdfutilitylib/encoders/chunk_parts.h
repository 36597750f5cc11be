// What the encoders of the several kinds of column have in common.
#pragma once

#include <cassert>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "cdfutilitylib/encoders/compressor.h"
#include "cdfutilitylib/encoders/stream_encoder.h"
#include "cdfutilitylib/format/column.h"
#include "cdfutilitylib/format/error.h"

namespace tabrinx::cdf {

// The first word of a chunk. Chunks of numbers have 0 instead; no decoder looks at it.
inline constexpr uint32_t kChunkMarker = 0x00ABCDEF;

template <typename T>
T ValueAt(const std::vector<T>& values, size_t record) {
  assert(record < values.size());
  return values[record];
}
template <typename Element>
std::span<const Element> ValueAt(const PooledValues<Element>& values, size_t record) {
  assert(record < values.entries.size());
  return values.At(record);
}

// Calls `visit` for each record, with an optional that is empty for a null. Throws Error unless the
// column holds `Values` or is all null.
template <typename Values, typename Visit>
void ForEachValue(const Column& column, Visit visit) {
  const Values* values = std::get_if<Values>(&column.values);
  if (values == nullptr && !std::holds_alternative<AllNull>(column.values)) {
    ThrowError("the values are not of the kind that their field stores");
  }
  using Value = std::optional<decltype(ValueAt(*values, 0))>;
  for (int32_t record = 0; record < column.recordCount; ++record) {
    const bool isNull = values == nullptr || column.IsNull(record);
    visit(isNull ? Value() : Value(ValueAt(*values, record)));
  }
}

// Makes the integers and nulls of `column` the sequence of `stream`.
template <typename T>
void LoadIntegers(const Column& column, StreamEncoder<T>* stream) {
  stream->Reset();
  ForEachValue<std::vector<T>>(column, [&](std::optional<T> value) {
    if (value) {
      stream->Add(*value);
    } else {
      stream->AddNull();
    }
  });
}

// The size of a key column, found by writing it, and rounded up to whole bytes.
inline uint64_t MeasureColumnBits(ICDFIndexCompressor* compressor, const KeyValues& keys) {
  CdfWrtBitStream trial;
  compressor->EncodeColumn(keys, &trial);
  trial.AlignToByte();
  return trial.GetBitPosition();
}

}  // namespace tabrinx::cdf
