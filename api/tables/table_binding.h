#pragma once

#include <functional>
#include <optional>

#include "api/rows/row_binding.h"
#include "api/session.h"
#include "storage/datafile.h"

namespace tabrinx {

// What a Table holds: one reference to a table of the catalogue, and the write locks that were
// taken through it. Used under the folder's mutex.
class TableBinding final : public SessionMember {
 public:
  // `obtain` opens or creates the table. Nothing can fail after it has.
  static HRESULT Make(const std::shared_ptr<Session>& session,
                      const std::function<HRESULT(Datafile**)>& obtain,
                      std::unique_ptr<TableBinding>* binding);
  ~TableBinding();

  Datafile& Table() const { return *m_datafile; }
  ExtendedCatalog& Catalog() const { return GetSession()->Catalog(); }

  HRESULT SetWriteLock();
  HRESULT FreeWriteLock();
  HRESULT IsEditable(bool* isEditable);

  // `row` is null for a Row that is not bound.
  HRESULT Insert(const RowBuffer* row);
  HRESULT Update(const RowBuffer* row);
  HRESULT Delete(const RowBuffer* row);

 private:
  using SessionMember::SessionMember;

  const Datafile& HeldTable() const override { return *m_datafile; }
  HRESULT GiveBack() override;
  void FreeLocksOn(const Datafile& deletedTable) override;
  HRESULT CheckWritable(const RowBuffer* row);
  template <class Write>
  HRESULT UnderWriteLock(Write write);
  HRESULT InsertResultRow(const RowBuffer& row, int32_t* objectId);

  Datafile* m_datafile = nullptr;
  int m_writeLocks = 0;
  std::optional<bool> m_isEditable;  // once it is known
  // As last found. Asking takes a lock of the whole process, which is too dear for each row.
  std::shared_ptr<const TableIdentity> m_identity;
};

// The frame of a member of Table that reads: `read` gets the TableBinding. Fields, indexes, counts
// and extents are up to date only under a lock.
template <class Read>
int UnderReadLock(const std::unique_ptr<TableBinding>& binding, Read read) {
  return WhenSetup(binding, [&](const TableBinding& bound) {
    Datafile& table = bound.Table();
    TableLockHolder lock(table.GetCatalog(), table.GetName(), LockKind::kRead);
    RETURN_IF_FAILED(lock.Acquire());
    // The lock refreshes only an open table, and an earlier failure can have closed this one.
    if (!table.IsOpen()) RETURN_IF_FAILED(table.Open(OpenMode::kReadOnly));
    return read(bound);
  });
}

}  // namespace tabrinx
