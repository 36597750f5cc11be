#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/little_endian.h"
#include "storage/datafile.h"
#include "storage/rows/row_format.h"

namespace tabrinx {

// Turns values into the records of a row (row_layout.h has their bytes). A value of another type
// than its field's is converted or refused. VT_EMPTY and a geometry that holds nothing or the null
// shape are NULL; where the field is not nullable, VT_EMPTY is the zero of a number, date or text.
// A refusal is recorded with the field's name and, for texts and shapes, the reason.
//
// It keeps its working memory from row to row; one thread at a time.
class RowEncoder {
 public:
  // `format` outlives the encoder and may be replaced between rows.
  explicit RowEncoder(const RowFormat* format) : m_format(*format) {}

  // `values` has a slot for each field.
  HRESULT EncodeNewRow(const FieldValues& values, RowRecords* records);
  // `old`, wholly parsed, with the values that `newValues` has for each field; null keeps the old.
  // An out-of-line record that was not read into `old` and gets no new value is left empty.
  HRESULT EncodeUpdatedRow(const StoredRow& old, std::span<const Variant* const> newValues,
                           RowRecords* records);

  // Of the shape that the last call was given, as a reader will find it; empty when there was none.
  const ShapeExtent& LastShapeExtent() const { return m_shapeExtent; }

 private:
  void BeginRow(RowRecords* records);
  HRESULT SetFieldValue(const FieldLocator& locator, const Variant& value, RowRecords* records);
  // The Append members answer S_FALSE for a value that stands for NULL, and append nothing then.
  HRESULT AppendValue(const FieldLocator& locator, const Variant& value, ByteWriter& out);
  HRESULT AppendShape(IUnknown* object, ByteWriter& out);
  HRESULT AppendText(const FieldLocator& locator, TextView text, ByteWriter& out);

  const RowFormat& m_format;
  ShapeExtent m_shapeExtent;
  Variant m_converted;
  std::vector<uint8_t> m_shapeBuffer;
  // Why a value was refused, where there is more to tell than its field.
  std::u16string m_refusal;
};

}  // namespace tabrinx
