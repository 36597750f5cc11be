#pragma once

#include <optional>

#include "api/rows/row_binding.h"
#include "api/session.h"
#include "storage/datafile.h"

namespace tabrinx {

// What a Table holds: one reference to a table of the catalogue, and the write locks that were
// taken through it. Used under the folder's mutex.
class TableBinding final : public SessionMember {
 public:
  static HRESULT Open(const std::shared_ptr<Session>& session, TextView name,
                      std::unique_ptr<TableBinding>* binding);
  ~TableBinding();

  Datafile& Table() const { return *m_datafile; }

  HRESULT SetWriteLock();
  HRESULT FreeWriteLock();
  HRESULT IsEditable(bool* isEditable);

  // `row` is null for a Row that is not bound.
  HRESULT Insert(const RowBuffer* row);
  HRESULT Update(const RowBuffer* row);
  HRESULT Delete(const RowBuffer* row);

 private:
  using SessionMember::SessionMember;

  HRESULT GiveBack() override;
  HRESULT CheckWritable(const RowBuffer* row);
  template <class Write>
  HRESULT UnderWriteLock(Write write);
  HRESULT InsertResultRow(const RowBuffer& row, int32_t* objectId);

  Datafile* m_datafile = nullptr;
  int m_writeLocks = 0;
  std::optional<bool> m_isEditable;  // once it is known
};

}  // namespace tabrinx
