#pragma once

#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <set>
#include <span>
#include <string_view>
#include <vector>

#include "storage/records/free_space.h"
#include "storage/records/record_file.h"
#include "storage/records/row_offset_index.h"
#include "storage/records/subfile_mode.h"
#include "system/files/paths.h"

namespace tabrinx {

// Byte strings ("records") stored under object ids, and one more without an id, the table header.
// Owns the data file, its row-offset file and its free-space list, and is the only way into them.
//
// The caller brings the locks, and keeps three rules (docs/durability.md has the reasons):
//   1. Refresh() after taking the first lock on the table.
//   2. Change records only under the write lock, or while nobody else can know the table.
//   3. WriteHeaders() before giving the write lock back.
// A change that returned true then survives the death of the process, and a failed or interrupted
// one leaves the record as it was. Open, Refresh and all reading never write.
//
// Operations answer false and keep GetLastError(): a FileError, where kFileSeekError also stands
// for an object id or position that is out of range or has no record, kFileReadFailed for a damaged
// record and kFileOtherError for any other refusal. One thread at a time.
class TableSubfile {
 public:
  static constexpr int32_t kDefaultOffsetWidth = 5;

  explicit TableSubfile(std::u16string_view dataFilePath);
  TableSubfile(const TableSubfile&) = delete;
  TableSubfile& operator=(const TableSubfile&) = delete;
  ~TableSubfile();

  // Makes the files anew and leaves them open. Temporary ones are private, must not exist yet and
  // are deleted on closing. `offsetWidth` (4 to 7 bytes) bounds the size of the data file.
  // Private ones must not exist yet either, and can be read by nobody else before CopyRightsFrom.
  bool Create(SubfileMode mode, bool temporary = false, int32_t offsetWidth = kDefaultOffsetWidth,
              bool isPrivate = false);
  // Gives files that Create has just made the rights of those of `model`, which is open.
  void CopyRightsFrom(const TableSubfile& model);
  // Needs no lock. Is Refresh() when already open in this way. Without `shareWrites` other writers
  // are shut out.
  bool Open(SubfileMode mode, bool shareWrites = true);
  // Finishes changes that WriteHeaders() has not; otherwise writes nothing.
  void Close();
  bool IsOpen() const { return m_open; }
  // Forgets all that another process may have changed, reopening files that were replaced. Within a
  // run of changes there is no such thing, and nothing happens.
  bool Refresh();
  // Refresh(), if a failure has left the files unread or closed; else nothing.
  bool Recover() { return (m_loaded && m_offsets.IsOpen()) || (WriteHeaders() && Refresh()); }
  // Ends a run of changes; costs nothing without one. Does not wait for the disk.
  bool WriteHeaders();
  // WriteHeaders(), then waits until the files are on the disk.
  bool Sync();
  // For a table of which a power cut must lose no row but the one under way, whatever it has stored
  // of the unsynced pages: each record is on the disk before its entry is set, and the entries are
  // before the space of an old record is used again. WriteHeaders() then returns when all rows are
  // on the disk, and leaves only the counts to Sync(). Off at first; holds for this object.
  void SetOrdersWrites(bool on);
  // While it is on, Refresh() and Open() take the counts from the records instead of believing the
  // headers: after a power cut those can be older. The next change stores them, and drops the rows
  // that are lost. What lies before `syncedSize` in the data file was on the disk.
  void SetMayBeTorn(bool on, int64_t syncedSize = std::numeric_limits<int64_t>::max());
  // Whether a sound record can lack any data. While the files may be torn, one that does passes for
  // lost at first, and this reads them again.
  bool SetHasEmptyRecords(bool on);
  // Whether the power cut can have harmed this row: it was written since the last sync, or its
  // entry lies in two pages.
  bool MayBeTorn(int32_t objectId);
  // Stores the counts that were taken from the records, without any other change.
  bool StoreDerivedCounts() { return BeginChange() && WriteHeaders(); }
  // For changes without a note: until a run of them has ended on the disk, a power cut leaves the
  // file at another length than its header says, and so has the counts taken from the records.
  // Begins a run. Holds for the later ones, too, until SetOrdersWrites().
  bool GiveUpCounts();
  // Old records stay as they are until no entry on the disk can point to them. What is still held
  // back when the table is closed is lost until FindLostSpace() or a compaction.
  bool HoldsSpaceBack() const { return m_space.HoldsBack(); }
  // Holds back what others have lost when they died or were refused the lock, if that is much and
  // the table is small, a writer was killed, or this object has changed enough rows to be worth a
  // look at all. Waits for the disk only then. Only under the write lock, and while no other writer
  // has the table open: he may be holding back the same space.
  bool FindLostSpace(bool afterKill = false);
  // Together these give their space back for new ones. Both need the write lock, the first comes
  // after a Sync(), and the second after a SyncDataFile().
  bool MarkHeldBack();
  bool ListHeldBack();
  // Whether rows can be missing on the disk although the last wait for it has succeeded. With
  // ordered writes, the change that waited is the one that fails.
  bool HasMissedSync() const {
    return !m_ordersWrites && (m_records.HasMissedSync() || m_offsets.HasMissedSync());
  }
  // Sync() for one who has changed no row since the last one.
  bool SyncDataFile() { return m_records.Flush() || FailInDataFile(); }
  // Waits until the free-space list is on the disk, if this object has changed it. Due before the
  // table counts as synced: an older list can offer the space of a row, and there are rows that
  // look like free space to the byte.
  bool SyncFreeList() { return m_space.SyncList() || Fail(File::MapLastError()); }
  // Moves the change time of the data file, for those who have a ChangeWatch on it.
  bool Touch();
  // Of the data file, for a ChangeWatch or as the model of a companion; -1 when that is closed.
  int GetDescriptor() const { return m_records.GetDescriptor(); }
  // Whether another object, in this process or another, has the data file open.
  bool IsOpenElsewhere() const { return m_records.IsOpenElsewhere(); }

  // Closes and deletes the files, the data file first: when somebody else has that open, the error
  // is kFileSharingViolation and nothing is deleted. Missing files count as deleted.
  bool Delete();
  // Closes and deletes the files whoever has them open, once no table header lists them any more.
  bool Remove();
  // Moves all files or none, and opens them again.
  bool Rename(std::u16string_view newDataFilePath);

  // Has `fill` write a table header and records into new, empty files, which then take the place of
  // these in one step. True exactly when that step was made. Works while others have the files
  // open, and needs the write lock. `fill` may read this object.
  bool Rewrite(const std::function<bool(TableSubfile& copy)>& fill);
  // A Rewrite that drops all rows, keeping nothing but `tableHeader` (if not empty).
  bool Reset(std::span<const uint8_t> tableHeader = {});
  // A Rewrite without the deleted records, if there are any. Rows keep their ids.
  bool Compact();
  bool NeedsCompaction() const {
    return m_needsRepair || m_swapIsUnfinished || m_header.freeSpace != 0 ||
           m_header.version != FileHeader::kCurrentVersion;
  }
  // Does what a Rewrite has left undone after its deciding step, which every change does first.
  // From then on that Rewrite survives a power cut, and no file under a side name is of any use.
  bool FinishSwap();
  // Stores the table header and all rows in `copy`, which is empty.
  bool CopyTo(TableSubfile& copy);

  // The fast way to read: no copy and, in a scan, no system call. The bytes are valid until the
  // next call on this object. An id without a row gives kFileSeekError. Of a longer record only the
  // first `limit` bytes are read.
  bool ViewRecord(int32_t objectId, std::span<const uint8_t>* data, int32_t limit = INT32_MAX);
  // Copies the record. `length` is -1 without a record, and is set also when `buffer` is too small.
  bool ReadRecord(int32_t objectId, std::span<uint8_t> buffer, int32_t* length);
  // 0 when the id has no readable record.
  int32_t GetRecordLength(int32_t objectId);

  // Stores under GetNextObjectID(), which `objectId` receives (-1 on failure).
  bool AppendRecord(std::span<const uint8_t> data, int32_t* objectId);
  // Stores under an id, 1 or more, that has no row.
  bool WriteNewRecord(int32_t objectId, std::span<const uint8_t> data);
  bool UpdateRecord(int32_t objectId, std::span<const uint8_t> data);
  // An id up to GetMaxObjectID() that has no row is success.
  bool DeleteRecord(int32_t objectId);

  // Makes the ids up to `objectId` count as given out.
  bool UseUpObjectIDs(int32_t objectId);

  // Cannot tell a failed read from a missing row; ViewRecord and FindNextObjectID can.
  bool IsRecordDeleted(int32_t objectId) { return m_offsets.IsRowDeleted(objectId); }
  bool RowExists(int32_t objectId) { return !IsRecordDeleted(objectId); }
  // The lowest id above `after` that has a row, or 0 at the end. Leaps over gaps.
  bool FindNextObjectID(int32_t after, int32_t* objectId);

  // Fails when there is no table header. Up to three old bytes may follow those last written.
  bool ReadTableHeader(std::vector<uint8_t>* data);
  bool WriteTableHeader(std::span<const uint8_t> data);
  // Writes it so that a power cut too leaves the old header or the new. Waits for the disk twice.
  bool ReplaceTableHeader(std::span<const uint8_t> data);
  int32_t GetTableHeaderLength();

  // Rows and reserved ids.
  int32_t GetRowCount() const { return m_header.rowCount + m_offsets.GetReservedCount(); }
  // With `trim`, the ids of deleted rows at the end are given up and will be used again.
  int32_t GetMaxObjectID(bool trim = false) { return m_offsets.GetMaxObjectID(trim); }
  // -1 without rows.
  int32_t GetMinObjectID() { return m_offsets.GetMinObjectID(); }
  // -1 when the ids are used up.
  int32_t GetNextObjectID() { return m_offsets.GetNextObjectID(); }
  // Hands out an id for a row that WriteNewRecord will store later. Only this object knows of it.
  int32_t ReserveObjectID() { return m_offsets.ReserveObjectID(); }
  bool IsReserved(int32_t objectId) const { return m_offsets.IsReserved(objectId); }
  void ClearReserved() { m_offsets.ClearReserved(); }

  const Path& GetPath() const { return m_path; }
  // As far as this object knows; others may have made the file longer.
  int64_t GetDataFileSize() const { return m_records.GetSize(); }
  // Where the records end that were complete when the header was last read or written. 0 in files
  // of older versions, which do not say, and when the header could not be written: who repairs the
  // files may put new records before that end.
  int64_t GetStoredEnd() const {
    return m_loaded && m_header.version >= FileHeader::kCurrentVersion ? m_storedFileSize : 0;
  }
  SubfileMode GetMode() const { return m_mode; }
  int32_t GetOffsetWidth() const { return m_header.offsetWidth; }
  // No record is longer. Comes from the file: do not allocate by it unchecked.
  int32_t GetMaxRecordSize() const { return m_header.maxRecordSize; }
  // Stays the same object for as long as this one lives.
  RowOffsetIndex& GetOffsetIndex() { return m_offsets; }
  int32_t GetLastError() const { return m_lastError; }

 private:
  // A live record. The length is that of its data.
  struct Record {
    int64_t position = 0;
    int32_t length = 0;
  };
  enum class Probe { kLive, kDeleted, kDamaged, kUnreadable };
  struct RowEntry {
    int64_t position = 0;
    int32_t objectId = 0;
    // Whether a power cut can leave the halves of two entries. Only looked up when there was one.
    bool canBeTorn = false;
  };

  // table_subfile.cc: the files as a whole, and reading.
  Path OffsetFilePath() const;
  bool DeleteFiles(bool (*deleteFile)(std::u16string_view));
  bool OpenFiles();
  bool ChooseOffsetFile();
  bool Load();
  Probe ProbeRecord(int64_t position, int32_t* length);
  bool FindRecord(int32_t objectId, Record* record);
  bool FindTableHeader(Record* record);
  bool ViewData(const Record& record, std::span<const uint8_t>* data);

  // table_subfile_rewrite.cc: replacing the files.
  Path SidePath() const;
  Path SideOffsetFilePath() const { return RowOffsetIndex::PathFor(SidePath()); }
  bool BuildSideFiles(TableSubfile& side, const std::function<bool(TableSubfile&)>& fill);
  bool SwapDataFile();
  bool SyncFolder();

  // table_subfile_recovery.cc: beginning and ending a run of changes, and what a dead writer left.
  bool BeginChange();
  bool MarkAsChanging();
  bool DeriveHeader();
  bool Repair();
  bool HoldBackGaps();
  bool VisitEntries(const std::function<bool(const RowEntry&)>& visit);
  bool UpgradeVersion2();

  // table_subfile_power_cuts.cc: the rows that a power cut has taken.
  bool HideLostRows();
  bool IsLost(const Record& record, FileExtent* written);
  bool DropLostRows();
  bool Revive(const Record& record);

  // table_subfile_write.cc: where records go.
  bool Fits(int64_t position, size_t dataSize) const;
  bool StoreRecord(int32_t objectId, std::span<const uint8_t> data, Record* record);
  bool ClearBehind(Record last);
  bool SwitchTableHeader(Record record);
  bool StoreRow(int32_t objectId, std::span<const uint8_t> data);
  bool CanOverwrite(Record old, size_t dataSize) const;
  bool Overwrite(int32_t objectId, Record old, std::span<const uint8_t> data);
  void NoteStored(Record record);
  bool SyncNewRecord();
  void FreeRecord(Record record);
  bool SettleRows();
  void ReleaseSpace();

  int64_t EndOf(Record record) const {
    return record.position + m_header.RecordHeaderLength() + record.length;
  }
  bool Fail(int32_t error);
  bool FailInDataFile();
  bool FailInOffsetFile() { return Fail(m_offsets.GetLastError()); }

  Path m_path;
  SubfileMode m_mode = eReadOnly;
  FileShare m_share = FileShare::kReadWrite;
  bool m_temporary = false;
  int32_t m_lastError = kFileOk;

  RecordFile m_records;
  RowOffsetIndex m_offsets;
  bool m_ordersWrites = false;
  bool m_givesUpCounts = false;
  bool m_mayBeTorn = false;
  bool m_hasEmptyRecords = false;
  // An append has failed since this object last cleared what lies behind the records.
  bool m_hasPartBehindEnd = false;
  // A record has been overwritten, which ordered writes have yet to wait for.
  bool m_hasOverwritten = false;
  int64_t m_syncedSize = 0;  // while m_mayBeTorn
  // Nobody else can know the files yet, and no power cut need leave anything of them.
  bool m_isExpendable = false;

  // Always true to the records; the header in the file catches up in WriteHeaders().
  FileHeader m_header;
  FreeSpace m_space{m_path, m_records, m_header};
  int64_t m_storedFileSize = 0;
  bool m_open = false;
  bool m_loaded = false;  // false after a failure, until a Refresh() succeeds
  bool m_changing = false;
  // The files are as a dead writer left them, and m_header was derived from the records.
  bool m_needsRepair = false;
  // The data file has FileHeader::kVersionDuringSwap.
  bool m_swapIsUnfinished = false;
  // m_offsets was opened, or an attempt was made, under another name than its own.
  bool m_offsetsAreAside = false;
};

}  // namespace tabrinx
