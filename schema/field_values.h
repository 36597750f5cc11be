#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "schema/interfaces.h"
#include "system/objects/variant.h"

namespace tabrinx {

// One slot of a row. The value has the type that FieldTypeToVarType gives for its field (a blob is
// a MemoryBlobStream), or is VT_NULL, or is VT_EMPTY while nothing has written it.
struct ValueRecord {
  Variant value;
  bool changed = false;  // An update writes only the values that are marked so.
};

// A row on its way through the engine: a fixed number of slots, and a map from each field to its
// slot. It is made once for a cursor or a statement and refilled for every row. Fill it through
// Variant's setters (SetInteger, SetText, ResizeText) without clearing it in between: they reuse
// what the slot holds, so a row costs no allocation.
//
// Movable, not copyable; one thread at a time. Slot and field numbers are not checked.
class FieldValues {
 public:
  // The map entry of a field that has no slot.
  static constexpr int32_t kNoSlot = -1;

  // Empty slots, field i in slot i.
  explicit FieldValues(int32_t count);
  // One slot for each field; `fillDefaults` runs SetDefaultValues and drops its result.
  FieldValues(IFields* fields, bool fillDefaults);
  FieldValues(FieldValues&&) = default;
  FieldValues& operator=(FieldValues&&) = default;

  int32_t Count() const { return static_cast<int32_t>(m_records.size()); }

  // By slot, not through the map.
  ValueRecord& operator[](int32_t slot) { return m_records[slot]; }
  const ValueRecord& operator[](int32_t slot) const { return m_records[slot]; }
  std::span<ValueRecord> Records() { return m_records; }
  std::span<const ValueRecord> Records() const { return m_records; }

  // Marks the slot as changed and returns its value: `values.Change(2).SetText(name)`.
  Variant& Change(int32_t slot) {
    m_records[slot].changed = true;
    return m_records[slot].value;
  }

  // For each field its slot, or kNoSlot. The owner may rewrite the entries.
  std::span<int32_t> Map() { return m_map; }
  std::span<const int32_t> Map() const { return m_map; }

  // The state of a table's schema that the slots were laid out for, so that the table can refuse
  // them once its fields have changed; 0 while they are bound to no table.
  uint64_t SchemaGeneration() const { return m_schemaGeneration; }
  void SetSchemaGeneration(uint64_t generation) { m_schemaGeneration = generation; }

  // Gives slot i what field i holds in a new row: an empty geometry, else the field's default, else
  // null, else the zero of its type. E_FAIL when a geometry cannot be made; E_INVALIDARG when
  // `fields` has another count.
  HRESULT SetDefaultValues(IFields* fields);

  // Makes every value VT_EMPTY. The map and the changed marks stay.
  void Clear();

 private:
  std::vector<ValueRecord> m_records;
  std::vector<int32_t> m_map;
  uint64_t m_schemaGeneration = 0;
};

}  // namespace tabrinx
