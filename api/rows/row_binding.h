#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "schema/field_set.h"
#include "schema/field_values.h"

namespace tabrinx {

class Datafile;
class TableIdentity;
struct ResultColumns;
struct TableSchema;

// Where a geometry field and the Double fields that are named after it lie among some fields or
// columns; kNoPosition for those that are missing.
struct ShapePositions {
  int32_t shape = kNoPosition;
  int32_t length = kNoPosition;
  int32_t area = kNoPosition;
};

// How the columns of a row fit one state of its table.
struct TableLayout {
  uint64_t generation = 0;
  // For each column the position of its field, or kNoPosition.
  std::vector<int32_t> fieldOfColumn;
  ShapePositions shapeFields;
};

// The values of a row together with what they mean. A cursor has one for all its rows and shares it
// with the Rows that it binds, so that these can outlive it. One thread at a time.
class RowBuffer {
 public:
  // For a new row of the table.
  RowBuffer(const Datafile& source, std::shared_ptr<FieldValues> rowValues);
  // For the rows of a query on it.
  RowBuffer(const Datafile& source, const ResultColumns& columns,
            std::shared_ptr<FieldValues> rowValues);

  // The value record of a column; null when the position is out of range or has none.
  ValueRecord* Record(int32_t position) const {
    if (position < 0 || position >= fields->Count()) return nullptr;
    const int32_t slot = values->Map()[position];
    return slot != FieldValues::kNoSlot ? &(*values)[slot] : nullptr;
  }
  // The position of the first column of that name, in whatever case; kNoPosition without one.
  int32_t FindColumn(const std::wstring& name) const;
  // Of several columns of one field only the one that was set last keeps the mark.
  void MarkChanged(int32_t position) const;

  // Columns and layout are found once: for a wide row that takes far longer than writing it.
  const ShapePositions& ShapeColumns() const;
  const TableLayout& LayoutIn(const TableSchema& schema) const;

  const InterfacePtr<FieldSet> fields;
  const std::shared_ptr<FieldValues> values;
  // The table that the row belongs to; it stays the same when that is reopened.
  const std::shared_ptr<const TableIdentity> table;

 private:
  const Field* SourceOf(int32_t column) const;

  // The table's fields as they were when the row was made, and for each column the position there
  // of the field that it shows, or kNoPosition. Later states of the table are matched by name.
  const InterfacePtr<FieldSet> m_sourceFields;
  std::vector<int32_t> m_sourceOfColumn;
  bool m_hasRepeats = false;

  // Callers ask each row for the same names in the same order. These are the names that were found,
  // as they were spelled and in that order, and the index after that of the last one asked for.
  struct AskedName {
    std::wstring name;
    int32_t position;
  };
  mutable std::vector<AskedName> m_askedNames;
  mutable size_t m_nextAskedName = 0;

  mutable std::optional<ShapePositions> m_shapeColumns;
  mutable TableLayout m_layout;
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
