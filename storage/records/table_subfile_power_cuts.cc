// How a TableSubfile survives a power cut.
//
// Of the pages that were written since the last wait for the disk, it then has some and not others.
// That can leave three things that no kill does. Once SetMayBeTorn() has told of the power cut,
// each reading of the files sees to them in this order:
//
//   1. Lost pages: a row has its entry, but its record lacks a page. IsLost() finds that.
//   2. Torn entries: one that lies in two pages has the halves of two positions. AddTornRows()
//      finds those that lead to the record of another row, or into it.
//   3. Old counts: the headers are older than the rows. DeriveHeader() counts the rows that are
//      left, as after a kill (table_subfile_recovery.cc).
//
// HideLostRows() does the first two, and changes no file. The next change begins with Repair(),
// which has DropLostRows() clear the entries of those rows for good, and then stores the counts.
//
// Where there can be no note that tells of a power cut (unsynced_note.h), ordered writes keep all
// rows whole. Only the counts can be old then, and after GiveUpCounts() the length of the file says
// so, as it does after a kill.

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "platform/little_endian.h"
#include "storage/records/table_subfile.h"
#include "system/objects/error_manager.h"
#include "system/text/text_format.h"

namespace tabrinx {
namespace {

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

void TableSubfile::SetMayBeTorn(bool on, int64_t syncedSize) {
  m_mayBeTorn = on;
  m_syncedSize = syncedSize;
  m_offsets.SetMayBeTorn(on);
}

bool TableSubfile::SetHasEmptyRecords(bool on) {
  const bool isNew = std::exchange(m_hasEmptyRecords, on) != on;
  return !isNew || !m_mayBeTorn || Refresh();
}

bool TableSubfile::MayBeTorn(int32_t objectId) {
  int64_t position = 0;
  if (!m_mayBeTorn || !m_offsets.GetRecordPosition(objectId, &position)) return false;
  const bool isThere = position != 0;
  return isThere && (position >= m_syncedSize || m_offsets.CanTearInPowerCut(objectId));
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

// After a power cut, a record can have lost any of its pages.
bool TableSubfile::IsLost(const Record& record, FileExtent* written) {
  if (!m_mayBeTorn) return false;
  if (m_space.HasLostPages(record.position, EndOf(record) - record.position)) return true;
  if (EndOf(record) <= m_syncedSize) return false;
  // The part of a page behind the last record that was stored is zeros.
  if (record.length == 0 && !m_hasEmptyRecords) return true;
  return !m_records.IsWritten(record.position, EndOf(record) - record.position, written);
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

bool TableSubfile::GiveUpCounts() {
  if (!WriteHeaders()) return false;
  m_givesUpCounts = true;
  return BeginChange();
}

}  // namespace tabrinx
