#include "storage/rows/table_files.h"

#include <algorithm>
#include <limits>
#include <set>
#include <utility>

#include "platform/guarded.h"
#include "storage/datafile.h"
#include "system/files/directory_cursor.h"
#include "system/files/file.h"
#include "system/files/replace_file.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

// As much of a record as is read before it is known that more is needed.
constexpr int32_t kRecordStartSize = 4096;

// Field names come from the table header, and must not lead out of the folder.
bool CanBePartOfFileName(std::u16string_view field) {
  return field.find_first_of(std::u16string_view(u"/\\\0", 3)) == field.npos;
}

Path Sibling(const Path& file, std::u16string_view name) {
  return Path(file.GetDirectory()) / name;
}

// The files of a record store, and those that are written aside to replace another.
bool CanBeLeftOver(std::u16string_view name) {
  constexpr std::u16string_view kEndings[] = {u".kvttable", u".kvttablx", u".subfile",
                                              u".subfilx",  u".freelist", u".new"};
  return HasTableFileEnding(name) &&
         std::ranges::any_of(kEndings, [&](auto ending) { return name.ends_with(ending); });
}

HRESULT OpenFailure(const TableSubfile& file) {
  switch (file.GetLastError()) {
    case kFileNotFound:
      return kErrFileNotFound;
    case kFileAccessDenied:
      return E_ACCESSDENIED;
    default:
      return E_FAIL;
  }
}

// Unlike TableSubfile::RowExists, this does not take a failure for a missing record.
HRESULT FindRecord(TableSubfile& file, int32_t objectId) {
  int64_t position = 0;
  if (!file.GetOffsetIndex().GetRecordPosition(objectId, &position)) return E_FAIL;
  return position != 0 ? S_OK : kNoRowAtObjectId;
}

HRESULT ReportFileFailure(int32_t error, std::u16string_view fileName) {
  ReportError(error == kFileDiskFull ? kErrDiskFull : kErrFileIo, fileName);
  return E_FAIL;
}

HRESULT ReportWriteFailure(const UndoFile& file) {
  return ReportFileFailure(file.GetLastError(), file.GetName());
}

}  // namespace

std::unique_ptr<TableSubfile> TableFiles::MakeFile(const Path& path) const {
  auto file = std::make_unique<TableSubfile>(path);
  file->SetOrdersWrites(m_ordersWrites);
  return file;
}

void TableFiles::SetOrdersWrites(bool on) {
  m_ordersWrites = on;
  for (const auto& file : m_files) file->SetOrdersWrites(on);
}

void TableFiles::SetMayBeTorn(bool on, std::optional<std::vector<int64_t>> syncedSizes) {
  m_mayBeTorn = on;
  m_syncedSizes = std::move(syncedSizes);
  for (size_t i = 0; i < m_files.size(); ++i) TellWhetherTorn(i);
}

void TableFiles::TellWhetherTorn(size_t tableFile) const {
  int64_t syncedSize = std::numeric_limits<int64_t>::max();
  if (m_syncedSizes) {
    syncedSize = tableFile < m_syncedSizes->size() ? (*m_syncedSizes)[tableFile] : 0;
  }
  m_files[tableFile]->SetMayBeTorn(m_mayBeTorn, syncedSize);
}

std::vector<Path> TableFiles::ListDataFiles() const {
  std::vector<Path> paths;
  for (const auto& file : m_files) paths.push_back(file->GetPath());
  return paths;
}

std::vector<int64_t> TableFiles::ListStoredEnds() const {
  std::vector<int64_t> ends;
  for (const auto& file : m_files) ends.push_back(file->GetStoredEnd());
  return ends;
}

bool TableFiles::HoldsSpaceBack() const {
  return std::ranges::any_of(m_files, [](const auto& file) { return file->HoldsSpaceBack(); });
}

bool TableFiles::HasMissedSync() const {
  return std::ranges::any_of(m_files, [](const auto& file) { return file->HasMissedSync(); });
}

bool TableFiles::MayBeTorn(int32_t objectId) const {
  return std::ranges::any_of(m_files, [=](const auto& file) { return file->MayBeTorn(objectId); });
}

HRESULT TableFiles::ForEachFile(const std::function<bool(TableSubfile&)>& step) {
  for (const auto& file : m_files) {
    if (!step(*file)) return ReportWriteFailure(*file);
  }
  return S_OK;
}

HRESULT TableFiles::GiveUpCounts() { return ForEachFile(&TableSubfile::GiveUpCounts); }

HRESULT TableFiles::FindLostSpace(bool afterKill) {
  return ForEachFile([=](TableSubfile& file) { return file.FindLostSpace(afterKill); });
}

HRESULT TableFiles::MarkHeldBack() { return ForEachFile(&TableSubfile::MarkHeldBack); }

HRESULT TableFiles::ListHeldBack() { return ForEachFile(&TableSubfile::ListHeldBack); }

HRESULT TableFiles::SyncDataFiles() { return ForEachFile(&TableSubfile::SyncDataFile); }

HRESULT TableFiles::SyncFreeLists() { return ForEachFile(&TableSubfile::SyncFreeList); }

// An update that was cut short stays so, as after a kill, and the next insertion or update takes it
// back. But what the undo file holds for no row has to go: once the repair is done it could count,
// and the id of a lost row can come again.
HRESULT TableFiles::Repair() {
  RETURN_IF_FAILED(ForEachFile(&TableSubfile::StoreDerivedCounts));
  if (!LoadUndo()) return ReportFileFailure(kFileReadFailed, m_undo.GetName());
  const int32_t objectId = m_undo.Pending().objectId;
  const HRESULT found = objectId != 0 ? FindRow(objectId) : kNoRowAtObjectId;
  RETURN_IF_FAILED(found);
  const bool isOfUse = found == S_OK || m_undo.IsEmpty();
  if (!isOfUse && !m_undo.Clear()) return ReportWriteFailure(m_undo);
  m_needsUndoSync = true;
  return DropRemains();
}

// What a lost row, or one that was never finished, still has in the other files. After a power cut,
// the next row with its id could be found with them.
HRESULT TableFiles::DropRemains() {
  for (size_t i = 1; i < m_files.size(); ++i) {
    for (int32_t objectId = 0;;) {
      if (!m_files[i]->FindNextObjectID(objectId, &objectId)) return E_FAIL;
      if (objectId == 0) break;
      const HRESULT found = FindRow(objectId);
      RETURN_IF_FAILED(found);
      if (found == kNoRowAtObjectId && !m_files[i]->DeleteRecord(objectId)) {
        return ReportWriteFailure(*m_files[i]);
      }
    }
  }
  return S_OK;
}

HRESULT TableFiles::Create(const Path& rowFile, std::span<const std::u16string> outOfLineFields,
                           int32_t offsetWidth) {
  if (!std::ranges::all_of(outOfLineFields, CanBePartOfFileName)) return kErrFieldNameInvalid;
  m_files.clear();
  m_files.push_back(MakeFile(rowFile));
  m_undo = UndoFile(Main());
  for (const std::u16string& field : outOfLineFields) {
    m_files.push_back(MakeFile(MakeSubfileName(rowFile, field)));
  }
  for (const auto& file : m_files) {
    if (!file->Create(eReadWrite, false, offsetWidth)) return ReportWriteFailure(*file);
  }
  return S_OK;
}

HRESULT TableFiles::OpenMain(const Path& rowFile, OpenMode mode) {
  m_files.clear();
  m_files.push_back(MakeFile(rowFile));
  m_undo = UndoFile(Main());
  TellWhetherTorn(0);
  if (Main().Open(mode == OpenMode::kReadWrite ? eReadWrite : eReadOnly)) return S_OK;
  return OpenFailure(Main());
}

HRESULT TableFiles::OpenOutOfLine(std::span<const std::u16string> fields) {
  if (!std::ranges::all_of(fields, CanBePartOfFileName)) return kErrFieldNameInvalid;
  for (size_t i = 1; i <= fields.size(); ++i) {
    const Path path = MakeSubfileName(Main().GetPath(), fields[i - 1]);
    if (i == m_files.size() || !EqualsNoCase(m_files[i]->GetPath().Text(), path.Text())) {
      // Made first: should memory run out, no place among the files may be empty.
      std::unique_ptr<TableSubfile> file = MakeFile(path);
      m_files.resize(i);
      m_files.push_back(std::move(file));
      TellWhetherTorn(i);
    }
    if (!m_files[i]->Open(Main().GetMode())) {
      const HRESULT result = OpenFailure(*m_files[i]);
      // The field may have come back in another case. The next attempt looks for that name.
      m_files.resize(i);
      return result;
    }
  }
  m_files.resize(1 + fields.size());
  // Without a lock, a writer may empty it just as it is read. Recover tries again.
  // What was pending must be forgotten even when the last of these fields has gone since.
  const bool mayBePending = !fields.empty() || m_undo.Pending().objectId != 0;
  if (mayBePending) LoadUndo();
  return S_OK;
}

void TableFiles::Close() {
  m_files.clear();
  m_undo = {};
}

HRESULT TableFiles::Recover() {
  for (const auto& file : m_files) {
    if (!file->Recover()) return ReportFileFailure(file->GetLastError(), file->GetPath());
  }
  return m_undo.IsLoaded() || LoadUndo() ? S_OK
                                         : ReportFileFailure(kFileReadFailed, m_undo.GetName());
}

HRESULT TableFiles::FinishUndo() {
  RETURN_IF_FAILED(ApplyUndo());
  return SyncUndo();
}

// Whoever has written to it. After a power cut, older contents would put their row back, so they
// must be gone from the disk before a later version of it counts as synced.
HRESULT TableFiles::SyncUndo() {
  if (!File::SyncContents(m_undo.GetName()) && File::MapLastError() != kFileNotFound) {
    return ReportFileFailure(File::MapLastError(), m_undo.GetName());
  }
  m_needsUndoSync = false;
  return S_OK;
}

// Can be cut short and begun again at any point.
HRESULT TableFiles::PutBack() {
  const auto& [objectId, records] = m_undo.Pending();
  const HRESULT found = FindRow(objectId);
  RETURN_IF_FAILED(found);
  for (const auto& [tableFile, record] : records) {
    if (found != S_OK || tableFile >= m_files.size()) continue;
    if (!Store(tableFile, objectId, record)) return ReportWriteFailure(*m_files[tableFile]);
  }
  return S_OK;
}

// A TableSubfile that has once failed to sync fails for good, and so would all later changes. Here
// the next attempt writes the records again.
HRESULT TableFiles::SyncByName() {
  const auto isSynced = [](const auto& file) {
    const Path& path = file->GetPath();
    return File::SyncContents(path) && File::SyncContents(RowOffsetIndex::PathFor(path));
  };
  const Path& rowFile = Main().GetPath();
  if (std::ranges::all_of(m_files, isSynced) && SyncName(rowFile) == S_OK) return S_OK;
  return ReportFileFailure(File::MapLastError(), rowFile);
}

HRESULT TableFiles::ApplyUndo() {
  if (m_undo.Pending().objectId == 0) return S_OK;
  RETURN_IF_FAILED(PutBack());
  // The row may have been closed since. A power cut must not leave it half changed after all.
  RETURN_IF_FAILED(SyncByName());
  if (!m_undo.Clear()) return ReportWriteFailure(m_undo);
  // If the row has gone, its id can come again.
  return SyncUndo();
}

HRESULT TableFiles::WriteHeaders() {
  // Ordered rows count as synced from here on.
  HRESULT result = m_ordersWrites && m_needsUndoSync ? SyncUndo() : S_OK;
  for (const auto& file : m_files) {
    if (!file->WriteHeaders()) result = ReportWriteFailure(*file);
  }
  return result;
}

HRESULT TableFiles::Sync() {
  HRESULT result = m_needsUndoSync ? SyncUndo() : S_OK;
  for (const auto& file : m_files) {
    if (!file->Sync()) result = ReportWriteFailure(*file);
  }
  return result;
}

HRESULT TableFiles::Reset(std::span<const uint8_t> tableHeader) {
  if (!Main().Reset(tableHeader)) return ReportWriteFailure(Main());
  // The rows are gone now. What a failure leaves in the other files belongs to none of them.
  Guarded([&] {
    for (size_t i = 1; i < m_files.size(); ++i) m_files[i]->Reset();
    return S_OK;
  });
  return S_OK;
}

HRESULT TableFiles::Compact() {
  HRESULT result = DropRemains();
  for (const auto& file : m_files) {
    if (!file->Compact()) result = FirstFailure(result, ReportWriteFailure(*file));
  }
  RemoveLeftovers();
  return result;
}

HRESULT TableFiles::CreateSubfile(std::u16string_view field, size_t source) {
  if (!CanBePartOfFileName(field)) return kErrFieldNameInvalid;
  TableSubfile file(MakeSubfileName(Main().GetPath(), field));
  if (!file.Remove()) return ReportWriteFailure(file);
  if (!file.Create(eReadWrite, false, Main().GetOffsetWidth(), /*isPrivate=*/true)) {
    return ReportWriteFailure(file);
  }
  file.CopyRightsFrom(Main());
  if (source != 0 && !m_files[source]->CopyTo(file)) return ReportWriteFailure(*m_files[source]);
  if (!file.Sync()) return ReportWriteFailure(file);
  if (File::SyncFolder(file.GetPath().GetDirectory())) return S_OK;
  return ReportFileFailure(File::MapLastError(), file.GetPath());
}

bool TableFiles::NeedsCompaction() const {
  return std::ranges::any_of(m_files, [](const auto& file) { return file->NeedsCompaction(); }) ||
         !FindLeftovers().empty();
}

std::vector<std::u16string> TableFiles::FindLeftovers() const {
  std::set<std::u16string> inUse;
  for (const auto& file : m_files) {
    const Path& path = file->GetPath();
    for (const Path& each : {path, RowOffsetIndex::PathFor(path), FreeList::PathFor(path)}) {
      inUse.insert(ToLower(each.GetFileName()));
    }
  }
  std::vector<std::u16string> names = ListTableFiles(Main().GetPath());
  std::erase_if(names, [&](const std::u16string& name) {
    return !CanBeLeftOver(name) || inUse.contains(ToLower(name));
  });
  return names;
}

void TableFiles::RemoveLeftovers() {
  for (const auto& file : m_files) {
    // Until then the row-offset file under the side name is the table's own.
    if (!file->FinishSwap()) return;
  }
  const std::vector<std::u16string> names = FindLeftovers();
  // After a power cut, an earlier header could miss the sub-files that it lists.
  if (names.empty() || !Main().Sync()) return;
  for (const std::u16string& name : names) File::Remove(Sibling(Main().GetPath(), name));
}

HRESULT TableFiles::FindRow(int32_t objectId) const { return FindRecord(Main(), objectId); }

HRESULT TableFiles::ReadLeadingFields(int32_t objectId, const RowLayout& layout,
                                      const RowPortion& portion, StoredRow* row) const {
  if (portion.FieldCount() < layout.FieldCount()) {
    const HRESULT result = ReadRecords(objectId, portion, kRecordStartSize, row);
    const bool mayBeCut = result == S_OK && row->records[0].size() == kRecordStartSize;
    if (!mayBeCut || SUCCEEDED(layout.Parse(row, portion.FieldCount()))) return result;
  }
  return ReadRow(objectId, portion, row);
}

int64_t TableFiles::CountBytesOfAllRows() const {
  int64_t bytes = 0;
  for (const auto& file : m_files) bytes += 2 * file->GetDataFileSize();
  // The file that these come from can have been cut since.
  for (const auto& [tableFile, record] : m_undo.Pending().records) bytes += std::ssize(record);
  return bytes;
}

int64_t TableFiles::CountBytesOutsideHoles() const {
  int64_t bytes = 0;
  for (const auto& file : m_files) bytes += tabrinx::CountBytesOutsideHoles(file->GetDescriptor());
  return bytes;
}

HRESULT TableFiles::TakeBytesOf(const StoredRow& row, int64_t* bytesLeft) const {
  for (const auto& record : row.records) *bytesLeft -= std::ssize(record);
  return *bytesLeft >= 0 ? S_OK : ReportFileFailure(kFileReadFailed, Main().GetPath());
}

std::span<const uint8_t> TableFiles::PeekAtRow(int32_t objectId) const {
  std::span<const uint8_t> start;
  const bool isAsStored = m_undo.IsLoaded() && objectId != m_undo.Pending().objectId;
  if (!isAsStored || !Main().ViewRecord(objectId, &start, kRecordStartSize)) return {};
  return start;
}

HRESULT TableFiles::ReadRecords(int32_t objectId, const RowPortion& portion, int32_t mainLimit,
                                StoredRow* row) const {
  row->objectId = objectId;
  row->records.resize(m_files.size());
  for (size_t i = 0; i < m_files.size(); ++i) {
    TableSubfile& file = *m_files[i];
    std::span<const uint8_t> record;
    const int32_t limit = i == 0 ? mainLimit : INT32_MAX;
    if (portion.HasTableFile(i) && !file.ViewRecord(objectId, &record, limit)) {
      if (file.GetLastError() == kFileNotOpen || FindRecord(file, objectId) != kNoRowAtObjectId) {
        return E_FAIL;
      }
      if (i == 0) return kNoRowAtObjectId;
      record = {};
    }
    // A copy, because any other use of the table ends the view.
    row->records[i].assign(record.begin(), record.end());
  }
  if (!m_undo.IsLoaded()) return E_FAIL;
  if (objectId == m_undo.Pending().objectId) [[unlikely]] {
    for (const auto& [i, record] : m_undo.Pending().records) {
      if (i < m_files.size() && portion.HasTableFile(i)) row->records[i] = record;
    }
  }
  return S_OK;
}

// Makes `record` the file's record for the id, whether or not it had one. Only a main record can
// be empty and exist.
bool TableFiles::Store(size_t tableFile, int32_t objectId, std::span<const uint8_t> record) {
  TableSubfile& file = *m_files[tableFile];
  // What cannot be looked up may exist, and must not pass for deleted.
  const bool exists = FindRecord(file, objectId) != kNoRowAtObjectId;
  if (tableFile > 0 && record.empty()) return !exists || file.DeleteRecord(objectId);
  return exists ? file.UpdateRecord(objectId, record) : file.WriteNewRecord(objectId, record);
}

// What is left after a failure belongs to no row, so none may make the change itself seem to fail.
void TableFiles::DeleteOutOfLine(int32_t objectId) {
  Guarded([&] {
    for (size_t i = 1; i < m_files.size(); ++i) Store(i, objectId, {});
    return S_OK;
  });
}

// An id can come again when its row has been deleted, or was never finished. It does not where it
// has had fields out of line: a power cut could bring those back, and the new row would have them.
int32_t TableFiles::GetNextObjectID() const {
  int32_t next = Main().GetNextObjectID();
  for (size_t i = 1; i < m_files.size() && next > 0; ++i) {
    next = std::max(next, m_files[i]->GetNextObjectID());
  }
  return next;
}

HRESULT TableFiles::InsertRow(int32_t objectId, const RowRecords& records) {
  if (objectId < 1) return ReportError(kErrTableSizeExceeded);
  RETURN_IF_FAILED(ApplyUndo());
  if (const HRESULT found = FindRow(objectId); found != kNoRowAtObjectId) {
    return FAILED(found) ? found : ReportError(kErrRowOidExists);
  }
  m_needsUndoSync |= m_files.size() > 1 && objectId <= Main().GetMaxObjectID();
  HRESULT result = S_OK;
  for (size_t i = 1; i < m_files.size() && result == S_OK; ++i) {
    if (!Store(i, objectId, records[i])) result = ReportWriteFailure(*m_files[i]);
  }
  if (result == S_OK && !Main().WriteNewRecord(objectId, records[0])) {
    result = ReportWriteFailure(Main());
  }
  if (FAILED(result)) DeleteOutOfLine(objectId);
  return result;
}

HRESULT TableFiles::ReplaceRow(int32_t objectId, const RowRecords& before,
                               const RowRecords& after) {
  RETURN_IF_FAILED(ApplyUndo());
  m_needsUndoSync |= m_files.size() > 1;
  size_t differences = 0;
  for (size_t i = 0; i < m_files.size(); ++i) differences += before[i] != after[i];
  if (differences <= 1) return StoreDifferences(objectId, before, after);

  RowUndo undo{objectId, {}};
  for (uint32_t i = 0; i < m_files.size(); ++i) {
    if (before[i] != after[i]) undo.records[i] = before[i];
  }
  if (!m_undo.Save(std::move(undo))) {
    const HRESULT result = ReportWriteFailure(m_undo);
    // It can lack nothing but the checksum, and would pass for one of an earlier version.
    m_undo.Clear();
    return result;
  }
  HRESULT result = StoreDifferences(objectId, before, after);
  if (SUCCEEDED(result) && !m_undo.Clear()) result = ReportWriteFailure(m_undo);
  // Should this fail too, the undo file keeps the row as it was.
  if (FAILED(result) && SUCCEEDED(PutBack())) m_undo.Clear();
  return result;
}

HRESULT TableFiles::StoreDifferences(int32_t objectId, const RowRecords& before,
                                     const RowRecords& after) {
  for (size_t i = 0; i < m_files.size(); ++i) {
    if (before[i] != after[i] && !Store(i, objectId, after[i]))
      return ReportWriteFailure(*m_files[i]);
  }
  return S_OK;
}

HRESULT TableFiles::DeleteRow(int32_t objectId) {
  if (!Main().DeleteRecord(objectId)) return ReportWriteFailure(Main());
  DeleteOutOfLine(objectId);
  return S_OK;
}

HRESULT ReportWriteFailure(const TableSubfile& file) {
  if (file.GetLastError() == kFileSeekError) return ReportError(kErrTableSizeExceeded);
  return ReportFileFailure(file.GetLastError(), file.GetPath());
}

Path MakeSubfileName(const Path& rowFile, std::u16string_view field) {
  return Sibling(rowFile, rowFile.GetBaseName() + u'.' + std::u16string(field) + u".subfile");
}

std::vector<std::u16string> ListTableFiles(const Path& rowFile) {
  const std::u16string prefix = rowFile.GetBaseName() + u'.';
  std::vector<std::u16string> names;
  for (DirectoryCursor cursor(rowFile.GetDirectory()); cursor.Next();) {
    if (StartsWithNoCase(cursor.GetFileName(), prefix) && !cursor.IsDots()) {
      names.push_back(cursor.GetFileName());
    }
  }
  const std::u16string rowFileName = rowFile.GetFileName();
  std::stable_partition(names.begin(), names.end(),
                        [&](const auto& name) { return EqualsNoCase(name, rowFileName); });
  return names;
}

bool IsLockFileName(std::u16string_view name) {
  constexpr std::u16string_view kEnding = u"lock";
  return name.size() >= kEnding.size() &&
         EqualsNoCase(name.substr(name.size() - kEnding.size()), kEnding);
}

bool HasTableFileEnding(std::u16string_view name) {
  constexpr std::u16string_view kUnfinished = u".new";
  constexpr std::u16string_view kEndings[] = {
      u".kvttable", u".kvttablx", u".subfile", u".subfilx", u".freelist", u".oldfreelist",
      u".undo",     u".unsynced", u".deleted", u".atx",     u".spx",      u".kvtindexes",
      u".cdf",      u".tqc",      u".tqc.prj", u".tqi",     u".blk",      u".kvttabidx"};
  const std::u16string lower = ToLower(name);
  std::u16string_view whole = lower;
  if (whole.ends_with(kUnfinished)) whole.remove_suffix(kUnfinished.size());
  return std::ranges::any_of(kEndings, [&](auto ending) { return whole.ends_with(ending); });
}

HRESULT MoveTableFiles(const Path& from, const Path& to) {
  const size_t baseLength = from.GetBaseName().size();
  std::vector<std::pair<Path, Path>> moved;
  for (const std::u16string& name : ListTableFiles(from)) {
    if (IsLockFileName(name)) continue;
    const Path source = Sibling(from, name);
    const Path target = EqualsNoCase(name, from.GetFileName())
                            ? to
                            : Sibling(to, to.GetBaseName() + name.substr(baseLength));
    if (!File::Move(source, target)) {
      for (const auto& [oldPath, newPath] : moved) File::Move(newPath, oldPath);
      return E_FAIL;
    }
    moved.emplace_back(source, target);
  }
  return moved.empty() ? E_FAIL : S_OK;
}

HRESULT DeleteTableFiles(const Path& rowFile) {
  if (!File::Delete(FindFileIgnoringCase(rowFile))) {
    const int32_t error = File::MapLastError();
    if (error == kFileSharingViolation) return kErrSchemaLockConflict;
    if (error != kFileNotFound) return E_FAIL;
  }
  for (const std::u16string& name : ListTableFiles(rowFile)) {
    if (!HasTableFileEnding(name)) continue;
    const Path entry = Sibling(rowFile, name);
    if (!File::Delete(entry) && entry.IsDirectory()) File::RemoveDirectoryTree(entry);
  }
  return S_OK;
}

}  // namespace tabrinx
