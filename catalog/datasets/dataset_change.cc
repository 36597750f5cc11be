#include "catalog/datasets/dataset_change.h"

#include "catalog/datasets/extended_catalog.h"
#include "catalog/datasets/settle.h"
#include "catalog/system_names.h"
#include "platform/guarded.h"
#include "system/objects/error_manager.h"
#include "xml/exception.h"

namespace tabrinx {
namespace {

using XMLImplementation::CatchXmlException;

// Whatever the steps throw, what follows them is due. Any success becomes S_OK.
HRESULT RunToTheEnd(const DatasetChange::Steps& steps) {
  return FirstFailure(Guarded([&] { return CatchXmlException(steps); }), S_OK);
}

HRESULT RunOperation(ExtendedCatalog* catalog, const DatasetOperation& operation) {
  DatasetChange change(catalog);
  RETURN_IF_FAILED(change.Begin());
  return CatchXmlException([&] { return operation(change); });
}

}  // namespace

DatasetChange::DatasetChange(ExtendedCatalog* catalog)
    : m_catalog(catalog),
      m_folder(catalog->GetPath()),
      m_editLock(catalog, kItemsTable, LockKind::kEdit),
      m_itemsLock(catalog, kItemsTable, LockKind::kWrite),
      m_relationshipsLock(catalog, kItemRelationshipsTable, LockKind::kWrite) {}

DatasetChange::~DatasetChange() { m_catalog->OfferSurvey(std::nullopt); }

HRESULT DatasetChange::Begin() {
  RETURN_IF_FAILED(OpenDatafile(m_catalog, kItemsTable, OpenMode::kReadOnly, &m_items));
  RETURN_IF_FAILED(
      OpenDatafile(m_catalog, kItemRelationshipsTable, OpenMode::kReadOnly, &m_relationships));
  RETURN_IF_FAILED(m_editLock.Acquire());
  const ErrorSilencer silencer;
  m_recoveryResult = Recover();
  return S_OK;
}

// Whoever writes a note holds the edit lock until it is gone, so these have no living owner.
HRESULT DatasetChange::Recover() {
  const FolderSurvey survey = FolderSurvey::Take(m_folder);
  if (!survey.mayHaveNotes && !survey.mayHaveDeletedTables) {
    m_catalog->OfferSurvey(survey);
    return S_OK;
  }
  HRESULT result = m_catalog->SweepDeletedTables();
  std::vector<ChangeNote> notes;
  RETURN_IF_FAILED(ListNotes(m_folder, &notes));
  for (const ChangeNote& note : notes) result = FirstFailure(result, Finish(note));
  return result;
}

HRESULT DatasetChange::Run(const ChangeNote& note, const Steps& steps) {
  RETURN_IF_FAILED(LockItemTables());
  HRESULT result = WriteNote(m_folder, note);
  if (SUCCEEDED(result)) result = RunToTheEnd(steps);
  const ErrorSilencer silencer;
  Guarded([&] {
    // First what has decided. A power cut could keep the item of a deleted feature dataset, and
    // lose the row that says where it lies.
    RETURN_IF_FAILED(SyncItemTables());
    return Finish(note);
  });
  return result;
}

HRESULT DatasetChange::RunWithoutNote(const Steps& steps) {
  RETURN_IF_FAILED(LockItemTables());
  const HRESULT result = RunToTheEnd(steps);
  // The row is written. A failure from here on does not take it back.
  const ErrorSilencer silencer;
  UnlockItemTables();
  return result;
}

HRESULT DatasetChange::Repair(const ChangeNote& note) {
  RETURN_IF_FAILED(WriteNote(m_folder, note));
  return Finish(note);
}

HRESULT DatasetChange::Finish(const ChangeNote& note) {
  RETURN_IF_FAILED(LockItemTables());
  const HRESULT settled = Settle(*m_catalog, note);
  // This waits for the disk. If the note went before, a power cut could keep that and lose the
  // rows.
  const HRESULT unlocked = UnlockItemTables();
  RETURN_IF_FAILED(settled);
  RETURN_IF_FAILED(unlocked);
  // A table that does not open holds nobody up, but is looked at again.
  if (settled == S_OK) DeleteNote(m_folder, note);
  return S_OK;
}

HRESULT DatasetChange::LockItemTables() {
  RETURN_IF_FAILED(m_itemsLock.Acquire());
  return m_relationshipsLock.Acquire();
}

HRESULT DatasetChange::UnlockItemTables() {
  const HRESULT relationships = m_relationshipsLock.Release();
  return FirstFailure(relationships, m_itemsLock.Release());
}

HRESULT DatasetChange::SyncItemTables() {
  const HRESULT relationships = m_relationships->Flush();
  return FirstFailure(relationships, m_items->Flush());
}

HRESULT ChangeDatasets(ExtendedCatalog* catalog, const DatasetOperation& operation) {
  return RunOperation(catalog, [&](DatasetChange& change) {
    const HRESULT recovered = change.GetRecoveryResult();
    if (FAILED(recovered)) {
      return ReportError(recovered, u"An earlier change of a dataset cannot be finished.");
    }
    return operation(change);
  });
}

HRESULT DeleteDatasets(ExtendedCatalog* catalog, const DatasetOperation& operation) {
  return RunOperation(catalog, operation);
}

}  // namespace tabrinx
