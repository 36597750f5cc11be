// The frame in which every change of a dataset runs.
//
// A dataset lies in several files, and there are no transactions. So each fact has one home, and
// each change has one deciding step, which writes that home:
//
//   whether a table exists, and its name    the list of tables
//   a table's fields                        the table's file
//   where a dataset lies                    its containment row in KVT_ItemRelationships
//   which domains a table uses              its definition
//
// All else is derived from these by Settle (settle.h), after success and after failure alike. A
// note (change_note.h) stands in the folder until that is done, so that after a kill the next user
// does it. A change may therefore write before its deciding step only what Settle takes back.
// docs/durability.md lists the steps of each operation.
#pragma once

#include <functional>

#include "catalog/datasets/change_note.h"
#include "catalog/tables/datafile_ptr.h"

namespace tabrinx {

class ExtendedCatalog;

// The sole right to change the datasets of a workspace, which is the edit lock on KVT_Items.
// Readers pass, except while rows are written. ChangeDatasets makes one and lends it to an
// operation, whose checks stay true for as long as it lasts.
class DatasetChange {
 public:
  using Steps = std::function<HRESULT()>;

  explicit DatasetChange(ExtendedCatalog* catalog);
  ~DatasetChange();

  // Takes the right, and finishes all changes that were cut short. It succeeds even if they cannot
  // be finished: see GetRecoveryResult.
  HRESULT Begin();
  // After a failure some item may still bear the name that its table had earlier.
  HRESULT GetRecoveryResult() const { return m_recoveryResult; }

  // Runs `steps`, of which the last decides, under the note and the item tables' write locks. Then
  // it settles the item. The result is that of the steps: a failure to settle only leaves the note.
  HRESULT Run(const ChangeNote& note, const Steps& steps);
  // For a change that is a single write to an item table.
  HRESULT RunWithoutNote(const Steps& steps);
  // Settles an item that was found to be out of step, and tells whether that could be done.
  HRESULT Repair(const ChangeNote& note);

  // For steps whose deciding one writes another table: a power cut must not keep that and lose
  // what came first.
  HRESULT SyncItemTables();
  // SyncItemTables for steps whose deciding one may take long: also lets the readers of the item
  // tables in.
  HRESULT UnlockItemTables();

 private:
  HRESULT Recover();
  HRESULT LockItemTables();
  HRESULT Finish(const ChangeNote& note);

  ExtendedCatalog* const m_catalog;
  const Path m_folder;
  // Held so that the managers do not open and close them for every row.
  DatafilePtr m_items;
  DatafilePtr m_relationships;
  TableLockHolder m_editLock;
  TableLockHolder m_itemsLock;
  TableLockHolder m_relationshipsLock;
  HRESULT m_recoveryResult = S_OK;
};

using DatasetOperation = std::function<HRESULT(DatasetChange&)>;

// Runs an operation in a DatasetChange, once all earlier changes are finished. An XmlException
// becomes its code.
HRESULT ChangeDatasets(ExtendedCatalog* catalog, const DatasetOperation& operation);
// Runs a deletion in a DatasetChange, also when earlier changes cannot be finished: it may be what
// makes room for that. An XmlException becomes its code.
HRESULT DeleteDatasets(ExtendedCatalog* catalog, const DatasetOperation& operation);

}  // namespace tabrinx
