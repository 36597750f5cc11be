// Where a TableSubfile puts records. Every change takes effect with one write that a kill cannot
// tear: that of an entry, of the table-header position, or of a record that lies within a page.

#include <algorithm>
#include <limits>
#include <utility>

#include "platform/guarded.h"
#include "storage/records/record_header.h"
#include "storage/records/table_subfile.h"

namespace tabrinx {
namespace {

constexpr int32_t kTableHeaderId = 0;

}  // namespace

bool TableSubfile::AppendRecord(std::span<const uint8_t> data, int32_t* objectId) {
  const int32_t next = GetNextObjectID();
  const bool written = WriteNewRecord(next, data);
  *objectId = written ? next : -1;
  return written;
}

bool TableSubfile::WriteNewRecord(int32_t objectId, std::span<const uint8_t> data) {
  if (!BeginChange()) return false;
  if (objectId < 1) return Fail(kFileSeekError);
  int64_t present = 0;
  if (!m_offsets.GetRecordPosition(objectId, &present)) return FailInOffsetFile();
  if (present != 0) return Fail(kFileOtherError);
  if (!StoreRow(objectId, data)) return false;
  m_offsets.Unreserve(objectId);
  ++m_header.rowCount;
  return true;
}

bool TableSubfile::UpdateRecord(int32_t objectId, std::span<const uint8_t> data) {
  if (!BeginChange()) return false;
  Record old;
  if (!FindRecord(objectId, &old)) {
    return Fail(m_lastError == kFileSeekError ? kFileOtherError : m_lastError);
  }
  if (CanOverwrite(old, data.size())) return Overwrite(objectId, old, data);
  if (!StoreRow(objectId, data)) return false;
  FreeRecord(old);
  return true;
}

bool TableSubfile::DeleteRecord(int32_t objectId) {
  if (!BeginChange()) return false;
  if (!m_offsets.IsValidRecordNumber(objectId)) return Fail(kFileSeekError);
  Record old;
  if (!m_offsets.GetRecordPosition(objectId, &old.position)) return FailInOffsetFile();
  if (old.position == 0) {
    m_offsets.Unreserve(objectId);
    return true;
  }
  // A damaged row can be deleted too, but nobody knows what space it had.
  const bool sound = FindRecord(objectId, &old);
  if (!MarkAsChanging()) return false;
  if (!m_offsets.SetEntry(objectId, 0)) return FailInOffsetFile();
  --m_header.rowCount;
  if (sound) FreeRecord(old);
  return true;
}

bool TableSubfile::UseUpObjectIDs(int32_t objectId) {
  if (objectId <= GetMaxObjectID()) return true;
  if (!BeginChange()) return false;
  if (!MarkAsChanging()) return false;
  return m_offsets.SetEntry(objectId, 0) || FailInOffsetFile();
}

bool TableSubfile::WriteTableHeader(std::span<const uint8_t> data) {
  if (!BeginChange()) return false;
  Record old;
  const bool replacing = FindTableHeader(&old);

  // Bytes too few for a deleted record stay with the table header.
  std::vector<uint8_t> padded;
  if (const int64_t surplus = old.length - std::ssize(data);
      replacing && surplus > 0 && surplus < m_header.RecordHeaderLength()) {
    if (!ReadTableHeader(&padded)) return false;
    std::ranges::copy(data, padded.begin());
    data = padded;
  }
  if (!replacing) {
    Record record;
    return StoreRecord(kTableHeaderId, data, &record) && SwitchTableHeader(record);
  }
  if (m_isExpendable && CanOverwrite(old, data.size())) return Overwrite(kTableHeaderId, old, data);
  if (old.length != std::ssize(data)) return ReplaceTableHeader(data);

  // Only the bytes that differ are written. A write within a page is never torn.
  std::vector<uint8_t> present;
  if (!ReadTableHeader(&present)) return false;
  const auto first = std::ranges::mismatch(data, present).in1 - data.begin();
  if (first == std::ssize(data)) return true;
  const auto last = std::mismatch(data.rbegin(), data.rend(), present.rbegin()).first;
  const std::span<const uint8_t> changed = data.subspan(first, data.rend() - last - first);
  const int64_t position = old.position + m_header.RecordHeaderLength() + first;
  if (!IsWrittenAtomically(position, std::ssize(changed))) return ReplaceTableHeader(data);
  if (!MarkAsChanging()) return false;
  m_hasOverwritten = true;
  return m_records.Overwrite(position, {changed}) || FailInDataFile();
}

bool TableSubfile::ReplaceTableHeader(std::span<const uint8_t> data) {
  if (!BeginChange()) return false;
  Record old;
  Record record;
  if (!FindTableHeader(&old)) return false;
  if (!StoreRecord(kTableHeaderId, data, &record)) return false;
  if (!m_isExpendable && !m_records.Flush()) {
    FailInDataFile();
    FreeRecord(record);
    return false;
  }
  if (!SwitchTableHeader(record)) return false;

  // The header is replaced, whatever fails from here on. While the disk may still point to the old
  // record, that is left as it is, and only a compaction gets its space back.
  Guarded([&] {
    if (m_isExpendable || m_records.Flush()) {
      FreeRecord(old);
    } else {
      m_header.freeSpace += EndOf(old) - old.position;
    }
    return S_OK;
  });
  return true;
}

bool TableSubfile::SwitchTableHeader(Record record) {
  if (!m_records.WriteTableHeaderPosition(record.position)) {
    FailInDataFile();
    FreeRecord(record);
    return false;
  }
  m_header.tableHeaderPosition = record.position;
  return true;
}

bool TableSubfile::Fits(int64_t position, size_t dataSize) const {
  const uint64_t size = m_header.RecordHeaderLength() + dataSize;
  return size <= std::numeric_limits<int32_t>::max() &&
         position + static_cast<int64_t>(size) < MaxFileSizeFor(m_header.offsetWidth);
}

bool TableSubfile::StoreRow(int32_t objectId, std::span<const uint8_t> data) {
  Record record;
  if (!StoreRecord(objectId, data, &record)) return false;
  if (!SyncNewRecord()) {
    FreeRecord(record);
    return false;
  }
  if (m_offsets.SetEntry(objectId, record.position)) return true;
  FreeRecord(record);
  return FailInOffsetFile();
}

bool TableSubfile::SyncNewRecord() {
  return !m_ordersWrites || m_records.Flush() || FailInDataFile();
}

// Writes a record to which nothing points yet.
bool TableSubfile::StoreRecord(int32_t objectId, std::span<const uint8_t> data, Record* record) {
  if (!Fits(FileHeader::kSize, data.size())) return Fail(kFileSeekError);
  const RecordHeader head = RecordHeader::Live(m_header, data.size(), objectId);
  const auto size = static_cast<int32_t>(head.Bytes().size() + data.size());
  const bool canBeTorn = !m_isExpendable && !m_ordersWrites;
  if (canBeTorn && m_space.IsWorthReleasing()) ReleaseSpace();
  const std::optional<FreeSpace::Place> place = m_space.Find(size, canBeTorn);
  int64_t end = m_header.fileSize;
  // Of a head in two pages a power cut can leave half, which is the length of another record.
  if (canBeTorn && !IsWrittenAtomically(end, std::ssize(head.Bytes()))) {
    end += kSmallestPageSize - end % kSmallestPageSize;
  }
  *record = {place ? place->Position() : end, static_cast<int32_t>(data.size())};
  if (!Fits(record->position, data.size())) return Fail(kFileSeekError);

  if (!place) {
    if (!m_records.Append(record->position, head.Bytes(), data) || !ClearBehind(*record)) {
      m_hasPartBehindEnd = true;
      return FailInDataFile();
    }
  } else {
    if (!MarkAsChanging()) return false;
    if (!m_space.Fill(*place, head.Bytes(), data, canBeTorn)) return FailInDataFile();
  }
  NoteStored(*record);
  return true;
}

// Where a record could not be appended, the disk may have a part of it. The next ones come to lie
// there, and after a power cut it would pass for one that has lost its page.
bool TableSubfile::ClearBehind(Record last) {
  if (!m_hasPartBehindEnd) return true;
  if (!m_records.SetLength(EndOf(last))) return false;
  if (!m_records.Flush()) return false;
  m_hasPartBehindEnd = false;
  return true;
}

bool TableSubfile::CanOverwrite(Record old, size_t dataSize) const {
  if (!Fits(old.position, dataSize)) return false;
  const int32_t headLength = m_header.RecordHeaderLength();
  const int64_t surplus = old.length - static_cast<int64_t>(dataSize);
  // The new length of a file can reach the disk after its last page, or not at all.
  if (m_ordersWrites && surplus < 0) return false;
  const bool leavesDeletedRecord = surplus >= headLength;
  const bool hasRoom = surplus == 0 || leavesDeletedRecord || EndOf(old) == m_header.fileSize;
  const int64_t written = headLength + dataSize + (leavesDeletedRecord ? headLength : 0);
  return hasRoom && IsWrittenAtomically(old.position, written);
}

bool TableSubfile::Overwrite(int32_t objectId, Record old, std::span<const uint8_t> data) {
  const Record record{old.position, static_cast<int32_t>(data.size())};
  const FreeBlock tail{EndOf(record), std::max(old.length - record.length, 0)};
  const RecordHeader head = RecordHeader::Live(m_header, data.size(), objectId);
  const RecordHeader tailHead = RecordHeader::Deleted(m_header, tail.size);
  if (!MarkAsChanging()) return false;
  // A write that grows the last record must not run out of space halfway.
  if (EndOf(record) > m_records.GetSize() && !m_records.Reserve(EndOf(record))) {
    return FailInDataFile();
  }
  if (!m_records.Overwrite(record.position, {head.Bytes(), data, tailHead.Bytes()})) {
    return FailInDataFile();
  }
  m_hasOverwritten = true;
  NoteStored(record);
  if (!tailHead.Bytes().empty()) {
    m_header.freeSpace += tail.size;
    if (m_isExpendable) {
      m_space.List(tail);
    } else {
      m_space.HoldBack({tail.position, tail.size, /*isMarked=*/true});
    }
  }
  return true;
}

void TableSubfile::NoteStored(Record record) {
  m_header.fileSize = std::max(m_header.fileSize, EndOf(record));
  m_header.maxRecordSize = std::max(m_header.maxRecordSize, record.length);
}

// Nothing leads to the record any more, so a failure here loses space and nothing else. But until
// the entries are on the disk, a power cut can bring back the row that it held.
void TableSubfile::FreeRecord(Record record) {
  const FreeBlock block{record.position, m_header.RecordHeaderLength() + record.length};
  m_header.freeSpace += block.size;
  if (m_isExpendable) return m_space.Free(block);
  // A statement that deletes many rows wants no space, and would fill the memory with these.
  if (m_space.HoldsManyBlocks()) {
    Guarded([&] {
      ReleaseSpace();
      return S_OK;
    });
  }
  m_space.HoldBack(block);
}

// Ends a run of ordered writes: the rows reach the disk. A new record then reaches it before its
// entry does, so the old ones can be marked and listed at once.
bool TableSubfile::SettleRows() {
  const bool hasOverwritten = std::exchange(m_hasOverwritten, false);
  if (!m_ordersWrites) return true;
  if (hasOverwritten && !m_records.Flush()) return FailInDataFile();
  if (!m_offsets.SyncEntries()) return FailInOffsetFile();
  m_space.FreeHeldBack();
  return true;
}

// Does amid changes what is otherwise done on closing. Failing costs nothing but space here. Yet
// the system tells only once of rows that it could not store, so Sync() has to tell of them again.
void TableSubfile::ReleaseSpace() {
  const auto release = [&] {
    if (HasMissedSync() || !m_records.Flush() || !m_offsets.Flush()) return false;
    if (!MarkHeldBack()) return false;
    return m_records.Flush() && ListHeldBack();
  };
  if (!release()) m_space.ForgetHeldBack();
}

bool TableSubfile::MarkHeldBack() {
  if (!HoldsSpaceBack()) return true;
  if (!BeginChange()) return false;
  if (!MarkAsChanging()) return false;
  return m_space.MarkHeldBack() || FailInDataFile();
}

bool TableSubfile::ListHeldBack() {
  if (!HoldsSpaceBack()) return true;
  if (!BeginChange()) return false;
  if (!MarkAsChanging()) return false;
  m_space.ListMarked();
  return true;
}

}  // namespace tabrinx
