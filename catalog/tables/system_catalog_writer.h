#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "storage/datafile.h"

namespace tabrinx {

// The fields of KVT_SystemCatalog. A table's id is the object id of its row.
enum SystemCatalogColumn { kTableIdColumn, kTableNameColumn, kFileFormatColumn };
inline constexpr int32_t kSystemCatalogId = 1;

// The Catalog's way to change KVT_SystemCatalog: holds its write lock, and has it open for writing,
// from Begin to the end of the scope. What is looked up in between stays true, and what was written
// is on the disk afterwards.
class SystemCatalogWriter {
 public:
  // `table` is null for a catalogue that is not open.
  SystemCatalogWriter(TableCatalog* catalog, Datafile* table);
  ~SystemCatalogWriter();

  HRESULT Begin();

  // Above all ids that are in use.
  int32_t GetNextTableId() const;
  HRESULT Insert(int32_t tableId, std::u16string_view name, DatafileFormat format);
  HRESULT SetName(int32_t tableId, std::u16string_view name);
  HRESULT SetFormat(int32_t tableId, DatafileFormat format);
  // Succeeds also when there is no such row.
  HRESULT Delete(int32_t tableId);
  // Waits until the rows are on the disk.
  HRESULT Sync() { return m_table->Flush(); }

 private:
  HRESULT Update(int32_t tableId, SystemCatalogColumn column, const Variant& value);

  Datafile* m_table;
  TableLockHolder m_lock;
  OpenMode m_previousMode = OpenMode::kReadOnly;
  bool m_begun = false;
};

}  // namespace tabrinx
