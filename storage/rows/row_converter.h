#pragma once

#include <span>
#include <vector>

#include "storage/rows/row_layout.h"

namespace tabrinx {

// Lays main records out anew for a table of which one field is added, deleted or altered. Values
// are copied as they are stored, so a field that stays must keep its type. Made for one change.
class RowConverter {
 public:
  // `position` is that of the field in the layout that has it. Both layouts outlive the converter.
  RowConverter(const RowLayout* from, const RowLayout* to, int32_t position);

  // What Convert needs of a row.
  const RowPortion& Portion() const { return m_portion; }
  // Whether the main records can stay as they are, judging by one of them.
  bool CanKeepRecords(std::span<const uint8_t> sample) const;
  // A new field is NULL, or a new GlobalID. kErrFieldNotNullable for a NULL that may no longer be.
  HRESULT Convert(StoredRow* row, std::vector<uint8_t>* record) const;

 private:
  // kNoField for the new field.
  int32_t SourceOf(int32_t field) const;
  bool WasNull(const StoredRow& row, int32_t source) const;

  const RowLayout& m_from;
  const RowLayout& m_to;
  const int32_t m_position;
  RowPortion m_portion;
};

}  // namespace tabrinx
