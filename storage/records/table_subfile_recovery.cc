// How a TableSubfile survives the death of its writer.
//
// Records and their entries go to the files at once; the counts in the two headers and the
// free-space list follow when the run of changes ends. For all that time the data file is longer
// than its header says. Whoever finds it so believes the entries alone and derives the rest.

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "platform/guarded.h"
#include "platform/little_endian.h"
#include "storage/records/table_subfile.h"
#include "system/objects/error_manager.h"
#include "system/text/text_format.h"

namespace tabrinx {
namespace {

struct RowEntry {
  int64_t position = 0;
  int32_t objectId = 0;
  // Whether a power cut can leave the halves of two entries. Only looked up when there was one.
  bool canBeTorn = false;
};

// A row whose entry lies in two pages, where a power cut can leave the halves of two positions.
// They lead to the record of another row, or to any bytes, which can pass for a record that reaches
// into others. Whoever changed or deleted the row would write over theirs. So the record of a
// suspect may share no byte with any other.
struct Suspect {
  int64_t End() const { return record.end; }

  int32_t objectId = 0;
  FileExtent record;
  // Of the records without suspicion that begin before the end of this one, and not before that of
  // the previous suspect, the last.
  FileExtent other = {};
};

// The suspects are sorted by their ends. If other records share bytes with one, so does the last
// that begins before its end. One that begins earlier tells nothing: a damaged length can reach
// over thousands of rows.
void AddTornRows(const std::vector<Suspect>& suspects, std::set<int32_t>* lost) {
  FileExtent other;
  Suspect previous;
  for (const Suspect& suspect : suspects) {
    const auto& [objectId, record, nearest] = suspect;
    if (nearest.begin > other.begin) other = nearest;
    if (lost->contains(objectId)) continue;
    if (other.end > record.begin) {
      lost->insert(objectId);
      continue;
    }
    // Nobody can tell which of two suspects is torn.
    if (previous.record.end > record.begin) lost->insert({previous.objectId, objectId});
    previous = suspect;
  }
}

}  // namespace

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

bool TableSubfile::GiveUpCounts() {
  if (!WriteHeaders()) return false;
  m_givesUpCounts = true;
  return BeginChange();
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

// After a power cut, a record can have lost any of its pages.
bool TableSubfile::IsLost(const Record& record, FileExtent* written) {
  if (!m_mayBeTorn) return false;
  if (m_space.HasLostPages(record.position, EndOf(record) - record.position)) return true;
  if (EndOf(record) <= m_syncedSize) return false;
  // The part of a page behind the last record that was stored is zeros.
  if (record.length == 0 && !m_hasEmptyRecords) return true;
  return !m_records.IsWritten(record.position, EndOf(record) - record.position, written);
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

// No kill leaves an entry without its record, but a power cut or a cut-off copy can. It would come
// to point into some later record.
bool TableSubfile::DropLostRows() {
  std::set<int32_t> lost = m_offsets.GetHiddenRows();
  int32_t rowCount = 0;
  const bool isRead = VisitEntries([&](const RowEntry& entry) {
    Record record{entry.position};
    const Probe probe = ProbeRecord(record.position, &record.length);
    if (probe == Probe::kUnreadable) return FailInDataFile();
    const bool isRevived = probe == Probe::kDeleted && m_ordersWrites;
    if (isRevived && !Revive(record)) return false;
    if (isRevived || probe == Probe::kLive) {
      ++rowCount;
    } else {
      lost.insert(entry.objectId);
    }
    return true;
  });
  if (!isRead) return false;
  for (const int32_t objectId : lost) {
    ReportError(kErrFileIo, FormatText(u"%s: the row with object id %d is lost", m_path, objectId));
  }
  if (!m_offsets.ClearEntries(std::move(lost))) return FailInOffsetFile();
  m_header.rowCount = rowCount;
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

bool TableSubfile::FindLostSpace() {
  if (!m_space.CanHaveLostMuch()) return true;
  if (!BeginChange()) return false;
  if (!m_space.HasLostMuch()) return true;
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
template <class Visit>
bool TableSubfile::VisitEntries(Visit visit) {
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

// Whoever may not repair the files passes over the rows that a power cut has taken.
bool TableSubfile::HideLostRows() {
  if (!m_offsets.RecountEntries()) return FailInOffsetFile();
  std::set<int32_t> lost;
  // In a file from elsewhere one long record may have thousands of ids. It is looked at once.
  constexpr int32_t kLong = 1 << 16;
  std::map<int64_t, bool> longRecords;
  FileExtent written;
  const auto isLost = [&](const Record& record) {
    if (record.length < kLong) return IsLost(record, &written);
    const auto [known, isNew] = longRecords.try_emplace(record.position, false);
    if (isNew) known->second = IsLost(record, &written);
    return known->second;
  };

  // The suspects come first, so that all records need to be looked at only once.
  std::vector<Suspect> suspects;
  const bool areSuspectsKnown = VisitEntries([&](const RowEntry& entry) {
    if (!entry.canBeTorn) return true;
    Record record{entry.position};
    if (ProbeRecord(record.position, &record.length) == Probe::kUnreadable) return FailInDataFile();
    suspects.push_back({entry.objectId, {record.position, EndOf(record)}});
    return true;
  });
  if (!areSuspectsKnown) return false;
  std::ranges::sort(suspects, {}, &Suspect::End);
  const auto compareWith = [&](const Record& other) {
    const auto next = std::ranges::upper_bound(suspects, other.position, {}, &Suspect::End);
    if (next == suspects.end() || other.position <= next->other.begin) return;
    next->other = {other.position, EndOf(other)};
  };
  Record tableHeader{m_header.tableHeaderPosition};
  const Probe probe = ProbeRecord(tableHeader.position, &tableHeader.length);
  if (probe == Probe::kLive) compareWith(tableHeader);

  const bool isRead = VisitEntries([&](const RowEntry& entry) {
    Record record{entry.position};
    const Probe probe = ProbeRecord(record.position, &record.length);
    const bool canBeRevived = probe == Probe::kDeleted && m_ordersWrites;
    if (!canBeRevived && (probe != Probe::kLive || isLost(record))) {
      lost.insert(entry.objectId);
    } else if (!entry.canBeTorn) {
      compareWith(record);
    }
    return probe != Probe::kUnreadable || FailInDataFile();
  });
  AddTornRows(suspects, &lost);
  m_offsets.HideRows(std::move(lost));
  return isRead;
}

// Ordered writes never mark a record before its entry has gone from the disk. Earlier versions did
// so in the tables that order them now, and a power cut could then keep the mark and the entry. The
// record still holds the row as it was.
bool TableSubfile::Revive(const Record& record) {
  uint8_t length[sizeof record.length];
  StoreLittleEndian<int32_t>(length, record.length);
  if (!m_records.Overwrite(record.position, {length})) return FailInDataFile();
  m_hasOverwritten = true;
  NoteStored(record);
  return true;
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
