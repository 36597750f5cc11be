// How a TableSubfile replaces both of its files, although only one can be renamed at a time.
//
//   1. The new pair is built under side names: "a.new.kvttable" and "a.new.kvttablx". Its data file
//      has the version 0x10003, which says that its row-offset file may still have the side name.
//   2. Both are synced, the free-space list of the old file is discarded, and the folder is synced.
//   3. The data file is renamed over the old one. This step decides.
//   4. The folder is synced, the row-offset file is renamed, the folder is synced, and the version
//      becomes 3 and is synced.
//
// A reader that finds that version looks for the side file first, and so has nothing to repair.
// The next writer does step 4. Without any one of the syncs, a power cut could pair the data file
// of one generation with the row-offset file or the free-space list of another.

#include "platform/guarded.h"
#include "storage/records/table_subfile.h"
#include "system/files/directory_cursor.h"

namespace tabrinx {

Path TableSubfile::SidePath() const {
  Path path = m_path;
  path.SetExtension(u"new" + m_path.GetExtension());
  return path;
}

bool TableSubfile::SyncFolder() {
  return File::SyncFolder(m_path.GetDirectory()) || Fail(File::MapLastError());
}

bool TableSubfile::Rewrite(const std::function<bool(TableSubfile&)>& fill) {
  // This finishes an earlier swap, before which the side row-offset file must not be touched.
  if (!BeginChange()) return false;
  if (!WriteHeaders()) return false;
  // Whoever finished that swap may have died before its last sync. The version that is on the disk
  // would then lead to the side file that is about to be made.
  if (!m_records.Flush()) return FailInDataFile();

  TableSubfile side(SidePath());
  bool isSwapped = BuildSideFiles(side, fill);
  side.Close();
  if (isSwapped) isSwapped = SwapDataFile();
  if (!isSwapped) {
    side.Remove();
    return false;
  }

  // What fails from here on is left to Recover and to the next change.
  m_loaded = false;
  Guarded([&] {
    if (Load()) FinishSwap();
    return S_OK;
  });
  return true;
}

bool TableSubfile::BuildSideFiles(TableSubfile& side,
                                  const std::function<bool(TableSubfile&)>& fill) {
  const auto failAside = [&] { return Fail(side.GetLastError()); };
  // A reader without a lock may have opened leftovers, and may sit on them for ever.
  if (!side.Remove()) return failAside();
  if (!side.Create(eReadWrite, false, GetOffsetWidth(), /*isPrivate=*/true)) return failAside();
  // Others may have to use the row-offset file under its side name.
  side.CopyRightsFrom(*this);

  m_lastError = kFileOtherError;
  if (!fill(side)) return side.GetLastError() == kFileOk ? false : failAside();
  if (!side.WriteHeaders()) return failAside();
  if (!side.m_records.WriteVersion(FileHeader::kVersionDuringSwap)) {
    return Fail(side.m_records.GetLastError());
  }
  return side.Sync() || failAside();
}

bool TableSubfile::SwapDataFile() {
  if (const int32_t error = FreeList::Discard(m_path)) return Fail(error);
  if (!SyncFolder()) return false;
  return File::Replace(SidePath(), m_path) || Fail(File::MapLastError());
}

// Can be cut short and begun again at any point.
bool TableSubfile::FinishSwap() {
  if (!m_loaded) return Fail(kFileNotOpen);
  if (!m_swapIsUnfinished) return true;
  if (!SyncFolder()) return false;
  if (m_offsetsAreAside) {
    // Whoever has the old file open would go on with it if the new one got a name of another case.
    const std::optional<Path> old = SearchFileIgnoringCase(RowOffsetIndex::PathFor(m_path));
    if (!old) return Fail(kFileOtherError);
    const bool isRenamed = File::Replace(SideOffsetFilePath(), *old);
    if (!isRenamed && File::MapLastError() != kFileNotFound) return Fail(File::MapLastError());
    if (!SyncFolder()) return false;
  }
  if (!m_records.WriteVersion(FileHeader::kCurrentVersion)) return FailInDataFile();
  if (!m_records.Flush()) return FailInDataFile();
  return Load();
}

bool TableSubfile::Reset(std::span<const uint8_t> tableHeader) {
  if (!m_open && !Open(eReadWrite, m_share == FileShare::kReadWrite)) return false;
  const bool isReset = Rewrite([&](TableSubfile& copy) {
    return tableHeader.empty() || copy.WriteTableHeader(tableHeader);
  });
  if (isReset) m_offsets.ClearReserved();
  return isReset;
}

bool TableSubfile::Compact() {
  if (!FinishSwap()) return false;
  // A writer that died may have left the file too long, and its repair only cuts that off.
  if (m_needsRepair && m_header.version == FileHeader::kCurrentVersion) {
    if (!BeginChange()) return false;
  }
  if (m_header.freeSpace == 0 && m_header.version == FileHeader::kCurrentVersion) return true;
  return Rewrite([&](TableSubfile& copy) { return CopyTo(copy); });
}

bool TableSubfile::CopyTo(TableSubfile& copy) {
  // A power cut can have left a record under two ids. In a file from elsewhere it may have
  // thousands, and the copy would fill the disk.
  const int64_t maxSize = 2 * m_records.GetSize();
  if (m_header.tableHeaderPosition != 0) {
    std::vector<uint8_t> tableHeader;
    if (!ReadTableHeader(&tableHeader)) return false;
    if (!copy.WriteTableHeader(tableHeader)) return Fail(copy.GetLastError());
  }
  for (int32_t objectId = 0;;) {
    if (!FindNextObjectID(objectId, &objectId)) return false;
    if (objectId == 0) return true;
    // A row that cannot be read must not pass for deleted: it may be readable tomorrow.
    std::span<const uint8_t> record;
    if (!ViewRecord(objectId, &record)) return Fail(kFileReadFailed);
    if (copy.m_header.fileSize + std::ssize(record) > maxSize) return Fail(kFileReadFailed);
    if (!copy.WriteNewRecord(objectId, record)) return Fail(copy.GetLastError());
  }
}

}  // namespace tabrinx
