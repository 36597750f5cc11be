/*
 * Collects the failures of all threads in one bounded list and turns result codes into fixed
 * English texts. A report goes through AddError, which looks up the text, appends the detail,
 * stores the record under the mutex and hands the code back. Readers ask for the count and then
 * for records by index, under the same mutex. Two thread-local counters stand beside the shared
 * list: one suppresses recording on its thread, the other tells how many records that thread has
 * added.
 */
#include "system/objects/error_manager.h"

#include <algorithm>

#include "system/objects/error_count.h"

namespace tabrinx {
namespace {

struct ErrorDescription {
  HRESULT code;
  const char16_t* text;
};

// Searched from the top, so the first row would win if a code appeared twice. A code that is
// missing here makes GetErrorDescription answer S_FALSE with an empty text.
constexpr ErrorDescription kErrorDescriptionTable[] = {
    {S_OK, u"Operation successful."},
    {E_FAIL, u"General function failure."},
    {E_INVALIDARG, u"Invalid function arguments."},
    {E_NOTIMPL, u"Function not implemented."},
    {E_OUTOFMEMORY, u"Out of memory."},
    {E_POINTER, u"Invalid pointer function parameter."},
    {E_NOINTERFACE, u"Interface not supported."},
    {E_UNEXPECTED, u"Unexpected operation."},
    {E_ACCESSDENIED, u"Access denied."},
    {kErrFileNotFound, u"The system cannot find the file specified."},
    {kErrPathNotFound, u"The system cannot find the path specified."},
    {kErrCannotMakeFile, u"The directory or file cannot be created."},
    {kErrSeekFailed, u"The drive cannot locate a specific area or track on the disk."},
    {kErrInvalidHandle, u"The handle is invalid."},
    {kErrFileExists, u"The file exists."},
    {kErrDiskFull, u"The disk is full."},
    {kErrNotSupported, u"The operation is not supported by this implementation."},
    {kErrNoPermission, u"The user does not have permission to execute the operation."},
    {kErrInvalidSql, u"An invalid SQL statement was used."},
    {kErrFileIo, u"File read/write error occurred."},
    {kErrSchemaLockConflict, u"Cannot acquire a schema lock because of an existing lock."},
    {kErrNoSchemaLock, u"Object has no schema locks."},
    {kErrWorkspaceExists, u"The workspace already exists."},
    {kErrDatasetNameInvalid, u"The dataset name is invalid."},
    {kErrDatasetExists, u"The dataset already exists."},
    {kErrTableNotFound, u"The table was not found."},
    {kErrTableNameInvalid, u"The table name is invalid."},
    {kErrTableExists, u"The table already exists."},
    {kErrTableHasNoOidField, u"The table does not have an OID Field."},
    {kErrFieldNameInvalid,
     u"The name of the Field is invalid: valid names may contain letters, numbers or underscores."},
    {kErrFieldNotFound, u"An expected Field was not found or could not be retrieved properly."},
    {kErrFieldExists, u"The Field already exists."},
    {kErrFieldTypeInvalid, u"The Field type is invalid or unsupported for the operation."},
    {kErrFieldsEmpty, u"The Fields collection is empty."},
    {kErrMultipleOidFields, u"The Fields collection contained multiple OID fields."},
    {kErrMultipleGeometryFields, u"The Fields collection contained multiple geometry fields."},
    {kErrMultipleRasterFields, u"The Fields collection contained multiple Raster fields."},
    {kErrMultipleGlobalIdFields, u"The Fields collection contained multiple Global ID fields."},
    {kErrIndexNotFound, u"The index was not found."},
    {kErrRowNotFound, u"A requested row object could not be located."},
    {kErrRowBadValue, u"The row contains a bad value."},
    {kErrRowOidExists, u"A row with this OID already exists."},
    {kErrGridSizeInvalid, u"The spatial index grid size is invalid."},
    {kErrSpatialReferenceInvalid, u"Invalid spatial reference."},
    {kErrSpatialFilterGeometryInvalid, u"The geometry property of the spatial filter is invalid."},
    {kErrFieldNotEditable, u"Field is not editable."},
    {kErrReleaseInvalid, u"This release of the CartoVault is either invalid or out of date."},
    {kErrNotEditing, u"The workspace is not being edited."},
    {kErrDomainNotFound, u"The domain was not found."},
    {kErrFieldNotNullable, u"The field is not nullable."},
    {kErrValueTypeMismatch, u"The value type is incompatible with the field type."},
    {kErrDomainNameInUse, u"Domain name already in use."},
    {kErrFieldRequired, u"The field is required and cannot be deleted."},
    {kErrXmlParse, u"The XML being loaded could not be parsed."},
    {kErrWorkspaceReadOnly, u"Workspace or data source is read only."},
    {kErrEditOperationRequired, u"An edit operation is required."},
    {kErrNoSpatialReference, u"No spatial reference exists."},
    {kErrGridSizeRatio,
     u"Each grid size must be at least three times larger than the preceding grid size."},
    {kErrCompressedParticipant,
     u"Cannot edit a feature class in a feature dataset or relationship class if any of the "
     u"participating feature classes are compressed. You must uncompress all participating feature "
     u"classes before you can edit."},
    {kErrCompressedTable,
     u"Cannot update a compressed file cartovault feature class or table. You must uncompress the "
     u"data before you can update it."},
    {kErrDomainNameInvalid, u"The domain name is invalid."},
    {kErrTableSizeExceeded, u"The maximum table size has been exceeded."},
    {kErrCompressionNotInstalled, u"Tabrinx compression is not installed."},
    {kErrLockConflict, u"Cannot acquire a lock."},
    {kErrItemNotFound, u"The item was not found."},
    {kErrItemVisibility, u"Cannot change the visibility of an existing item."},
    {kErrRelationshipNotFound, u"The item relationship was not found."},
    {kErrNegativeFid, u"FIDs must not be negative"},
};

// Null for a code without a row.
const char16_t* StandardText(HRESULT code) {
  const auto* row = std::ranges::find(kErrorDescriptionTable, code, &ErrorDescription::code);
  return row != std::end(kErrorDescriptionTable) ? row->text : nullptr;
}

// Made while the program starts: the first failure to report may be that there is no memory.
[[maybe_unused]] const VymErrorManager& g_manager = VymErrorManager::Global();

// A depth rather than a flag, so that silencers can nest: with two alive it is 2, and recording
// resumes when both are gone.
thread_local int t_silencers = 0;
// Goes up with each stored record. Neither ClearErrors nor the dropping of old records lowers it,
// so the difference between two readings stays meaningful.
thread_local uint64_t t_recordCount = 0;

}  // namespace

// The language guarantees that the static is initialised once, even when several threads make the
// first call together.
VymErrorManager& VymErrorManager::Global() {
  // Never destroyed: destructors of the host's own globals may still report.
  static auto* const manager = new VymErrorManager;
  return *manager;
}

// Reads constant data and therefore takes no lock. The caller owns the string and frees it with
// SysFreeString, also after S_FALSE.
HRESULT VymErrorManager::GetErrorDescription(HRESULT code, BSTR* description) const {
  if (description == nullptr) return E_POINTER;
  const char16_t* text = StandardText(code);
  *description = SysAllocString(text != nullptr ? text : u"");
  return text != nullptr ? S_OK : S_FALSE;
}

// A caller that reads 7 before an operation and 8 after it knows that its own thread added one
// record.
uint64_t CountErrorsOfThisThread() { return t_recordCount; }

HRESULT VymErrorManager::AddError(HRESULT code, ErrorDetail detail) noexcept {
  // Leaves before the text is built and the lock is taken. The record counter stays as it is, so a
  // silenced failure counts as unexplained.
  if (t_silencers > 0) return code;
  try {
    String text = StandardText(code);
    // The detail "roads" with kErrTableNotFound gives "The table was not found. [roads]". A detail
    // that is present but empty still gets its brackets.
    if (detail.present) text = text + u" [" + detail.text + u"]";
    // Taken once the text is complete, so that other threads do not wait while strings are joined.
    const std::lock_guard lock(m_mutex);
    // Making room first keeps the list from exceeding kMaxRecords. Dropping the oldest record
    // moves each remaining one down by one index.
    if (m_records.size() == kMaxRecords) m_records.pop_front();
    m_records.push_back({code, std::move(text)});
    // Reached after the record is stored, so one that failed for lack of memory is not counted.
    ++t_recordCount;
  } catch (const std::bad_alloc&) {
    // The caller still gets the code, which matters more than the record.
  }
  return code;
}

// The count may be out of date on return, because other threads can add or clear records.
// GetErrorRecord therefore checks its index itself.
HRESULT VymErrorManager::GetErrorRecordCount(int32_t* count) const {
  const std::lock_guard lock(m_mutex);
  return StoreResult(count, static_cast<int32_t>(m_records.size()));
}

HRESULT VymErrorManager::GetErrorRecord(int32_t index, HRESULT* code, BSTR* description) const {
  if (code == nullptr || description == nullptr) return E_POINTER;
  const std::lock_guard lock(m_mutex);
  const bool exists = index >= 0 && static_cast<size_t>(index) < m_records.size();
  // With three records the indexes 0 to 2 exist; for -1 or 3 a substitute record supplies both
  // outputs. The record is copied while the lock is held.
  const ErrorRecord record = exists ? m_records[index] : ErrorRecord{E_FAIL, {}};
  *code = record.code;
  *description = record.description.AllocSysString();
  return exists ? S_OK : E_INVALIDARG;
}

// Drops the records of all threads, not just those of the caller.
HRESULT VymErrorManager::ClearErrors() {
  const std::lock_guard lock(m_mutex);
  m_records.clear();
  return S_OK;
}

// Each silencer must be destroyed on the thread that made it, since both steps change the counter
// of the thread they run on.
ErrorSilencer::ErrorSilencer() { ++t_silencers; }
ErrorSilencer::~ErrorSilencer() { --t_silencers; }

}  // namespace tabrinx
