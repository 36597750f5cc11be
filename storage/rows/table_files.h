#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "storage/records/table_subfile.h"
#include "storage/rows/row_layout.h"
#include "storage/rows/undo_file.h"
#include "storage/table_catalog.h"

namespace tabrinx {

// The record stores of one table, kept in step: table file 0 with the header and the main records,
// and one more for each field that is stored out of line.
//
// A row exists exactly while it has a main record. That one is written last and deleted first, so
// what an interrupted change leaves in the other files belongs to no row, and the next row with
// that id replaces it. An update of several files goes through the UndoFile.
//
// Owned by the table; the locking rules are those of TableSubfile.
class TableFiles {
 public:
  bool IsEmpty() const { return m_files.empty(); }
  bool IsOpen() const { return !IsEmpty() && Main().IsOpen(); }
  TableSubfile& Main() const { return *m_files[0]; }

  HRESULT Create(const Path& rowFile, std::span<const std::u16string> outOfLineFields,
                 int32_t offsetWidth);
  // Opens table file 0 alone, whose header tells which others there are.
  HRESULT OpenMain(const Path& rowFile, OpenMode mode);
  // Makes these the fields of table files 1, 2, ...: refreshes those that are open, and opens the
  // others like table file 0. After a failure, Close.
  HRESULT OpenOutOfLine(std::span<const std::u16string> fields);
  // Reads again what a failure has left unread. A lock that is held on brings no refresh, so this
  // is due before each use; as a rule it costs nothing.
  HRESULT Recover();
  // Takes back an update that was cut short, and waits until the disk has nothing of it. Due before
  // the fields change, and before Reset() and Compact(), after which object ids can come again.
  HRESULT FinishUndo();
  HRESULT WriteHeaders();
  HRESULT Sync();
  // See TableSubfile. Holds for files that are opened later, too.
  void SetOrdersWrites(bool on);
  // `syncedSizes` are those of the data files; without them, all records were on the disk.
  void SetMayBeTorn(bool on, std::optional<std::vector<int64_t>> syncedSizes = std::nullopt);
  HRESULT Repair();
  // The data file of each table file.
  std::vector<Path> ListDataFiles() const;
  // How much of each the next Sync() will leave on the disk at least, in the same order.
  std::vector<int64_t> ListStoredEnds() const;
  // See TableSubfile.
  bool HoldsSpaceBack() const;
  bool HasMissedSync() const;
  // Whether a power cut can have harmed any record of the row.
  bool MayBeTorn(int32_t objectId) const;
  HRESULT GiveUpCounts();
  HRESULT FindLostSpace(bool afterKill);
  HRESULT MarkHeldBack();
  HRESULT ListHeldBack();
  HRESULT SyncDataFiles();
  HRESULT SyncFreeLists();
  // Closes the files and forgets them.
  void Close();
  // Drops all rows, or after a failure none, and keeps `tableHeader`.
  HRESULT Reset(std::span<const uint8_t> tableHeader);
  // Compacts each table file, and returns the first failure. Then it removes what interrupted
  // changes have left.
  HRESULT Compact();
  // Whether there is anything of that to do.
  bool NeedsCompaction() const;
  // Makes the sub-file of a field that the header does not list yet, and waits for the disk. It
  // starts as a copy of table file `source`, or empty for 0.
  HRESULT CreateSubfile(std::u16string_view field, size_t source);
  // Removes side files, and the sub-files of other fields than the present ones.
  void RemoveLeftovers();

  // kNoRowAtObjectId when there is no such row.
  HRESULT FindRow(int32_t objectId) const;
  // Fills row->records. kNoRowAtObjectId when there is no such row.
  HRESULT ReadRow(int32_t objectId, const RowPortion& portion, StoredRow* row) const {
    return ReadRecords(objectId, portion, INT32_MAX, row);
  }
  // ReadRow for one who parses no field beyond the portion: the rest of a long main record may be
  // left out, so that the time does not depend on a long value that lies further on.
  HRESULT ReadLeadingFields(int32_t objectId, const RowLayout& layout, const RowPortion& portion,
                            StoredRow* row) const;
  // For who reads all rows. A power cut can leave a record under two ids; in a file from elsewhere
  // it may have thousands, and cost hours or fill the disk. The first tells how many bytes all rows
  // can have at most. The second takes those of a row off, and fails when none are left.
  int64_t CountBytesOfAllRows() const;
  HRESULT TakeBytesOf(const StoredRow& row, int64_t* bytesLeft) const;
  // See Datafile.
  int64_t CountBytesOutsideHoles() const;
  // The first bytes of the main record, valid until the next use of the table. Empty where it takes
  // ReadRow to tell what they are, or why there are none.
  std::span<const uint8_t> PeekAtRow(int32_t objectId) const;
  // For a new row; -1 when the ids are used up.
  int32_t GetNextObjectID() const;
  HRESULT InsertRow(int32_t objectId, const RowRecords& records);
  // Writes the records that differ. After a failure the row is as it was.
  HRESULT ReplaceRow(int32_t objectId, const RowRecords& before, const RowRecords& after);
  HRESULT DeleteRow(int32_t objectId);

 private:
  HRESULT ReadRecords(int32_t objectId, const RowPortion& portion, int32_t mainLimit,
                      StoredRow* row) const;
  bool Store(size_t tableFile, int32_t objectId, std::span<const uint8_t> record);
  void DeleteOutOfLine(int32_t objectId);
  HRESULT StoreDifferences(int32_t objectId, const RowRecords& before, const RowRecords& after);
  // Gives the row that is pending its old records.
  HRESULT PutBack();
  // Due before a row is inserted or updated, but not before one is deleted: on a full disk, to
  // delete others may be what makes room for this.
  HRESULT ApplyUndo();
  // Until `step` fails for one.
  HRESULT ForEachFile(const std::function<bool(TableSubfile&)>& step);
  HRESULT DropRemains();
  bool LoadUndo() { return m_undo.Load(m_files, m_mayBeTorn); }
  HRESULT SyncByName();
  HRESULT SyncUndo();
  std::vector<std::u16string> FindLeftovers() const;

  std::unique_ptr<TableSubfile> MakeFile(const Path& path) const;
  void TellWhetherTorn(size_t tableFile) const;

  std::vector<std::unique_ptr<TableSubfile>> m_files;
  bool m_ordersWrites = false;
  bool m_mayBeTorn = false;
  std::optional<std::vector<int64_t>> m_syncedSizes;
  UndoFile m_undo;
  // Since the last wait for the undo file, a row has been written that it may have held.
  bool m_needsUndoSync = false;
};

// The result code of the write that `file` has just refused.
HRESULT ReportWriteFailure(const TableSubfile& file);

// "<folder>/<base name of the row file>.<field>.subfile".
Path MakeSubfileName(const Path& rowFile, std::u16string_view field);

// The names of the entries of the row file's folder that begin with its base name and a dot, the
// row file itself first.
std::vector<std::u16string> ListTableFiles(const Path& rowFile);
bool IsLockFileName(std::u16string_view name);
// Whether a name ends as those of a table's files do, in either format and under earlier versions,
// finished or not. Others may have put files with the same beginning into the folder.
bool HasTableFileEnding(std::u16string_view name);

// Gives all files of a closed table the base name of `to`, or none of them.
HRESULT MoveTableFiles(const Path& from, const Path& to);

}  // namespace tabrinx
