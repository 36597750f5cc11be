/*
 * Rewrites main records when one field of a table is added, deleted or altered. CanKeepRecords
 * tells whether that is needed at all. Convert parses a row by the old layout, then appends its
 * values in the order of the new one. Both use SourceOf to find where a new field was before.
 */
#include "storage/rows/row_converter.h"

#include "platform/guid.h"
#include "storage/rows/value_codec.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

bool HasNullBit(std::span<const uint8_t> record, const FieldLocator& locator) {
  return locator.nullByte < record.size() && (record[locator.nullByte] & locator.nullMask) != 0;
}

}  // namespace

RowConverter::RowConverter(const RowLayout* from, const RowLayout* to, int32_t position)
    : m_from(*from), m_to(*to), m_position(position), m_portion(*from) {
  // Only its own record tells for sure whether a field that is stored out of line is NULL.
  if (m_from.FieldCount() == m_to.FieldCount()) m_portion.Add(m_from, position);
}

// An added field is known by lying past the old ones, so it must come last. When field 2 of 5 is
// deleted, new fields 0 and 1 keep their numbers, and 2 and 3 come from 3 and 4.
int32_t RowConverter::SourceOf(int32_t field) const {
  if (field >= m_from.FieldCount()) return kNoField;
  const bool deletes = m_to.FieldCount() < m_from.FieldCount();
  return deletes && field >= m_position ? field + 1 : field;
}

bool RowConverter::CanKeepRecords(std::span<const uint8_t> sample) const {
  if (m_to.FieldCount() < m_from.FieldCount()) return false;
  const FieldLocator& changed = m_to.Locator(m_position);
  if (SourceOf(m_position) != kNoField) {
    // Gaining or losing a mask bit would shift the bits of all nullable fields behind this one.
    return changed.IsNullable() == m_from.Locator(m_position).IsNullable();
  }
  if (changed.storage == FieldStorage::kNone) return true;
  // The new field takes a spare bit of the mask, which says NULL already.
  return m_to.GetNullMaskByteCount() == m_from.GetNullMaskByteCount() &&
         HasNullBit(sample, changed);
}

// An out-of-line record that was not read looks NULL after Parse, so the mask bit answers for it.
bool RowConverter::WasNull(const StoredRow& row, int32_t source) const {
  const FieldLocator& locator = m_from.Locator(source);
  return m_portion.HasTableFile(locator.tableFile) ? row.IsNull(source)
                                                   : HasNullBit(row.records[0], locator);
}

HRESULT RowConverter::Convert(StoredRow* row, std::vector<uint8_t>* record) const {
  RETURN_IF_FAILED(m_from.Parse(row));
  // Every bit starts as NULL; the loop clears those of fields that get a value, and spare bits
  // stay set.
  record->assign(m_to.GetNullMaskByteCount(), RowLayout::kAllNull);
  ByteWriter out(record);
  for (int32_t field = 0; field < m_to.FieldCount(); ++field) {
    const FieldLocator& locator = m_to.Locator(field);
    const int32_t source = SourceOf(field);
    if (locator.storage == FieldStorage::kNone) continue;
    if (source == kNoField && locator.type == qarvFieldTypeGlobalID) {
      StoreGuid(out.Extend(kGuidBytes), CreateGuid());
      continue;
    }
    if (source == kNoField || WasNull(*row, source)) {
      if (!locator.IsNullable()) return ReportError(kErrFieldNotNullable, locator.name);
      continue;
    }
    if (locator.IsNullable()) (*record)[locator.nullByte] &= ~locator.nullMask;
    const std::span<const uint8_t> value = row->values[source];
    // An out-of-line value matches neither line: only its mask bit is carried over.
    if (locator.storage == FieldStorage::kFixed) out.WriteBytes(value.data(), value.size());
    if (locator.storage == FieldStorage::kVariable) AppendCounted(value, out);
  }
  return S_OK;
}

}  // namespace tabrinx
