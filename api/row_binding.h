#pragma once

#include <memory>
#include <string>
#include <vector>

#include "schema/field_set.h"
#include "schema/field_values.h"

namespace tabrinx {

// The values of a row together with what they mean. A cursor has one for all its rows and shares it
// with the Rows that it binds, so that these can outlive it. One thread at a time.
struct RowBuffer {
  // The value record of a field; null when the position is out of range or has none.
  ValueRecord* Record(int32_t position) const {
    if (position < 0 || position >= fields->Count()) return nullptr;
    const int32_t slot = values->Map()[position];
    return slot != FieldValues::kNoSlot ? &(*values)[slot] : nullptr;
  }

  InterfacePtr<FieldSet> fields;
  std::shared_ptr<FieldValues> values;
  // The row file of the table that the row belongs to; it stays the same when that is reopened.
  std::u16string table;
  // The slots of that table's fields, and the schema generation for which they were found. Finding
  // them for a wide row takes far longer than writing it.
  mutable std::vector<int32_t> map = {};
  mutable uint64_t mapGeneration = 0;
};

// What a Row holds. Unbinding keeps the buffer, so that a cursor's next row costs no counting.
class RowBinding {
 public:
  // Null while the Row is unbound.
  const RowBuffer* Buffer() const { return m_bound ? m_buffer.get() : nullptr; }

  void Bind(const std::shared_ptr<const RowBuffer>& buffer) {
    if (m_buffer != buffer) m_buffer = buffer;
    m_bound = true;
  }
  void Unbind() { m_bound = false; }

 private:
  std::shared_ptr<const RowBuffer> m_buffer;
  bool m_bound = false;
};

inline const RowBuffer* BufferOf(const std::unique_ptr<RowBinding>& binding) {
  return binding != nullptr ? binding->Buffer() : nullptr;
}

inline void SetupRow(std::unique_ptr<RowBinding>& binding,
                     const std::shared_ptr<const RowBuffer>& buffer) {
  if (binding == nullptr) binding = std::make_unique<RowBinding>();
  binding->Bind(buffer);
}

}  // namespace tabrinx
