// How a TableSubfile survives the death of its writer.
//
// Records and their entries go to the files at once; the counts in the two headers and the
// free-space list follow when the run of changes ends. For all that time the data file is longer
// than its header says. Whoever finds it so believes the entries alone and derives the rest: a
// reader in memory (DeriveHeader), and the next writer in the files, too (Repair). He also finds
// the free space again, between the records (HoldBackGaps).
//
// What else a power cut can leave is the subject of table_subfile_power_cuts.cc.

#include <algorithm>

#include "platform/guarded.h"
#include "platform/little_endian.h"
#include "storage/records/table_subfile.h"

namespace tabrinx {

bool TableSubfile::BeginChange() {
  if (m_changing) return true;
  if (!m_loaded) return Fail(kFileNotOpen);
  if (m_mode != eReadWrite) return Fail(kFileAccessDenied);
  if (!FinishSwap()) return false;
  if (m_header.version == 2) {
    if (!UpgradeVersion2()) return false;
  } else if (m_needsRepair) {
    if (!Repair()) return false;
    if (!IsOpenElsewhere()) HoldBackGaps();
  }
  if (m_header.version >= FileHeader::kCurrentVersion && m_header.freeSpace > 0 &&
      !m_space.OpenList()) {
    return Fail(kFileOtherError);
  }
  if (m_givesUpCounts) {
    if (!MarkAsChanging()) return false;
    // The disk may get the header after all else. So the file never has the old length again.
    m_header.fileSize = std::max(m_header.fileSize, m_storedFileSize + 1);
    if (!SyncDataFile()) return false;
  }
  m_changing = true;
  return true;
}

// Comes before every write but an append, which makes the file longer by itself. That spares a
// single insert both this and the cutting back.
bool TableSubfile::MarkAsChanging() {
  return m_records.GetSize() > m_storedFileSize || m_records.SetLength(m_storedFileSize + 1) ||
         FailInDataFile();
}

bool TableSubfile::WriteHeaders() {
  if (!m_changing) return true;
  m_changing = m_loaded = false;
  const HRESULT result = Guarded([&] {
    // First, so that ordered writes wait for this together with the entries. On the disk, it must
    // not be older than the counts in the data file.
    const bool offsetsSettled = m_offsets.WriteHeader() || FailInOffsetFile();
    const bool rowsSettled = SettleRows();
    const bool listSettled = m_space.CloseList();
    // Whichever of the last two writes makes the lengths agree is the last of all.
    m_loaded = offsetsSettled && rowsSettled && (listSettled || Fail(kFileWriteFailed)) &&
               ((m_records.WriteHeader(m_header) && m_records.SetLength(m_header.fileSize)) ||
                FailInDataFile());
    // The next record there can be another writer's, who cannot know that one was refused.
    if (m_loaded && m_hasPartBehindEnd) m_hasPartBehindEnd = !m_records.Flush();
    return S_OK;
  });
  if (FAILED(result)) Fail(kFileWriteFailed);
  // After a failure, be it for lack of memory, the files are as after a kill. Nothing is tried
  // again: the lock may be gone. Others may then use what this object knows as free space.
  m_storedFileSize = m_header.fileSize;
  if (!m_loaded) m_space.ForgetAll();
  return m_loaded;
}

bool TableSubfile::Sync() {
  if (!m_open) return Fail(kFileNotOpen);
  if (!WriteHeaders()) return false;
  // A Rewrite succeeds even if it can neither open the new files nor put their names on the disk.
  if (!Recover()) return false;
  if (m_swapIsUnfinished && !SyncFolder()) return false;
  if (!m_records.Flush()) return FailInDataFile();
  if (!m_offsets.Flush()) return FailInOffsetFile();
  if (HasMissedSync()) return Fail(kFileWriteFailed);
  m_isExpendable = m_temporary;
  return true;
}

bool TableSubfile::DeriveHeader() {
  if (!m_offsets.RecountEntries()) return FailInOffsetFile();
  // Older versions do not keep the end in their header.
  const int64_t size = m_records.GetSize();
  int64_t end = m_header.version < FileHeader::kCurrentVersion ? size : m_storedFileSize;
  end = std::max(FileHeader::kSize, std::min(end, size));
  int64_t usedBytes = FileHeader::kSize;
  int32_t longest = static_cast<int32_t>(std::clamp<int64_t>(m_header.maxRecordSize, 0, size));
  const auto takeIn = [&](int64_t position) {
    Record record{position};
    const Probe probe = ProbeRecord(position, &record.length);
    if (probe == Probe::kLive) {
      end = std::max(end, EndOf(record));
      usedBytes += EndOf(record) - position;
      longest = std::max(longest, record.length);
    }
    return probe != Probe::kUnreadable || FailInDataFile();
  };

  if (!takeIn(m_header.tableHeaderPosition)) return false;
  int32_t rowCount = 0;
  const bool isRead = VisitEntries([&](const RowEntry& entry) {
    ++rowCount;
    return takeIn(entry.position);
  });
  if (!isRead) return false;
  m_header.rowCount = rowCount;
  m_header.maxRecordSize = longest;
  m_header.fileSize = end;
  m_header.freeSpace = std::max<int64_t>(end - usedBytes, 0);
  return true;
}

// Makes the files agree with the derived header. Can be cut short and begun again at any point.
bool TableSubfile::Repair() {
  if (const int32_t error = FreeList::Discard(m_path)) return Fail(error);
  if (!DropLostRows()) return false;
  // New records will lie behind the last row that is left. Before they do, no entry on the disk may
  // lead there any more: neither that of a lost row nor that of one which a dead writer deleted.
  if (!m_offsets.Flush()) return FailInOffsetFile();
  // Who had just put a new row-offset file in its place may not have lived to see that on the disk.
  // The old one would come back with the entries of all that has been deleted since.
  if (!SyncFolder()) return false;
  // The disk can have the last page as it was when the file was longer. Cutting the file clears
  // what lies behind its end there, and only a longer one is cut.
  if (m_mayBeTorn && !m_records.SetLength(m_records.GetSize() + 1)) return FailInDataFile();
  m_changing = true;
  if (!WriteHeaders()) return false;
  // Nor may the disk have older records there, which a new one would seem to be if it got lost.
  if (!m_records.Flush()) return FailInDataFile();
  m_needsRepair = false;
  return true;
}

// The list of free space has gone, so what lies between the records is held back like space that
// has just been freed. Only while nobody else has the file open: he may be holding back the same
// space, and would later write his marks over the new rows. Failing here loses space and nothing
// else.
bool TableSubfile::HoldBackGaps() {
  constexpr size_t kMaxRuns = 1 << 20;
  constexpr int64_t kMaxBlockSize = 1 << 30;
  if (m_header.version < FileHeader::kCurrentVersion || m_header.freeSpace == 0) return false;
  const HRESULT result = Guarded([&] {
    // Records that follow each other, as most do.
    struct Run {
      int64_t begin;
      int64_t end;
    };
    std::vector<Run> runs;
    const auto takeIn = [&](const RowEntry& entry) {
      const int64_t position = entry.position;
      Record record{position};
      if (ProbeRecord(position, &record.length) != Probe::kLive) return false;
      if (runs.empty() || runs.back().end != position) runs.push_back({position, position});
      runs.back().end = EndOf(record);
      return runs.size() < kMaxRuns;
    };
    const int64_t tableHeader = m_header.tableHeaderPosition;
    if (tableHeader != 0 && !takeIn({tableHeader})) return S_FALSE;
    if (!VisitEntries(takeIn)) return S_FALSE;
    runs.push_back({m_header.fileSize, m_header.fileSize});
    std::ranges::sort(runs, {}, &Run::begin);

    // What this object has held back so far lies in the gaps, too.
    m_space.ForgetHeldBack();
    int64_t end = FileHeader::kSize;
    for (const Run& run : runs) {
      while (end < run.begin) {
        const auto size = static_cast<int32_t>(std::min(run.begin - end, kMaxBlockSize));
        m_space.HoldBack({end, size});
        end += size;
      }
      end = std::max(end, run.end);
    }
    return S_OK;
  });
  return result == S_OK;
}

bool TableSubfile::FindLostSpace(bool afterKill) {
  if (!m_space.CanHaveLostMuch()) return true;
  if (!BeginChange()) return false;
  if (!m_space.HasLostMuch(afterKill)) return true;
  if (!MarkAsChanging()) return false;
  // A killed writer may have given some of it up, with nobody waiting for his entries.
  if (!m_records.Flush()) return FailInDataFile();
  if (!m_offsets.Flush()) return FailInOffsetFile();
  // What is listed lies in the gaps, too.
  if (HoldBackGaps()) m_space.ForgetList();
  return true;
}

// Until `visit(entry)` returns false, which is a failure. Goes by the places of the records, so
// that those are not read one by one after changes in any order: over all rows at once, or over as
// many as fit into 4 MB.
bool TableSubfile::VisitEntries(const std::function<bool(const RowEntry&)>& visit) {
  constexpr size_t kMostAtOnce = 1 << 18;
  std::vector<RowEntry> entries;
  for (RowEntry entry;;) {
    if (!m_offsets.FindNextObjectID(entry.objectId, &entry.objectId) ||
        !m_offsets.GetRecordPosition(entry.objectId, &entry.position)) {
      return FailInOffsetFile();
    }
    const bool isAtEnd = entry.objectId == 0;
    if (!isAtEnd) {
      entry.canBeTorn = m_mayBeTorn && m_offsets.CanTearInPowerCut(entry.objectId);
      entries.push_back(entry);
      if (entries.size() < kMostAtOnce) continue;
    }
    if (!std::ranges::is_sorted(entries, {}, &RowEntry::position)) {
      std::ranges::sort(entries, {}, &RowEntry::position);
    }
    if (!std::ranges::all_of(entries, visit)) return false;
    if (isAtEnd) return true;
    entries.clear();
  }
}

// Version 2 kept its free space under the same name, as pairs {i64 length, i64 position}.
bool TableSubfile::UpgradeVersion2() {
  Path oldListPath = m_path;
  oldListPath.SetExtension(u"oldfreelist");
  const Path listPath = FreeList::PathFor(m_path);
  if (listPath.Exists()) {
    if (!File::Replace(listPath, oldListPath)) return Fail(File::MapLastError());
    if (!SyncFolder()) return false;
  }

  m_header.version = FileHeader::kCurrentVersion;
  if (!Repair() || !MarkAsChanging()) {
    m_loaded = false;
    return false;
  }
  File oldList(oldListPath);
  oldList.Open(FileAccess::kRead, FileShare::kRead, FileDisposition::kOpenExisting,
               /*deleteOnClose=*/true);
  // The file may be a hole that takes no space on the disk.
  constexpr int64_t kMostBytes = 1 << 20;
  uint8_t entry[2 * sizeof(int64_t)];
  for (int64_t place = 0; place < kMostBytes && oldList.ReadAt(place, entry, sizeof entry);
       place += sizeof entry) {
    const int64_t position = LoadLittleEndian<int64_t>(entry + sizeof(int64_t));
    int32_t length = 0;
    if (ProbeRecord(position, &length) != Probe::kDeleted) continue;
    m_space.List({position, length + m_header.RecordHeaderLength()});
  }
  return true;
}

}  // namespace tabrinx
