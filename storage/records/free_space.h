#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "storage/records/free_list.h"
#include "storage/records/record_file.h"

namespace tabrinx {

// The space of a data file that no record has any more, on its way to the next one:
//
//   held back   in memory, as it was: entries on the disk may still lead to the old record
//   marked      as a deleted record, and blank, but that may not be on the disk yet
//   listed      in the FreeList, where new records find it
//
// Between these steps somebody waits for the disk. That is the business of the TableSubfile which
// owns this object, and so are the locks, and the sign to others that the files are changing, which
// comes before anything is written here. A step that fails loses space and nothing else.
// free_space.cc says what blank space looks like.
class FreeSpace {
 public:
  // Where a record goes: `gap` bytes behind the start of a block.
  struct Place {
    int64_t Position() const { return block.position + gap; }

    FreeBlock block;
    int32_t gap = 0;
  };

  // All three belong to the owner and may change.
  FreeSpace(const Path& dataFilePath, RecordFile& records, FileHeader& header)
      : m_dataFilePath(dataFilePath), m_records(records), m_header(header) {}

  // The list is open within a run of changes only. False when it is of a newer format.
  bool OpenList();
  // False when a list that cannot be trusted is left on the disk.
  bool CloseList();
  // Waits until the list is on the disk, if this object has changed it.
  bool SyncList();

  // Takes space for a record off the list; `size` includes the record's header. With `canBeTorn`, a
  // power cut can keep the entry of the record and lose any of its pages, which must show.
  std::optional<Place> Find(int32_t size, bool canBeTorn);
  // Writes the record there, and keeps what it leaves of the block.
  bool Fill(const Place& place, std::span<const uint8_t> head, std::span<const uint8_t> data,
            bool canBeTorn);
  // Whether the record there shows that a power cut has taken one of its pages.
  bool HasLostPages(int64_t position, int64_t size);

  // The way in for all space that has lost its record, whatever it holds. `isMarked` says that it
  // is marked as a deleted record of this size.
  void HoldBack(FreeBlock block);
  bool HoldsBack() const { return !m_heldBack.empty() || !m_marked.empty(); }
  // Whether so much is held back that a new record had better wait for the disk and use it.
  bool IsWorthReleasing() const;
  // Whether the blocks take so much memory that somebody had better wait for the disk.
  bool HoldsManyBlocks() const;
  // Once the rows and their entries are on the disk.
  bool MarkHeldBack();
  // Once the marks are on the disk, too.
  void ListMarked();
  void ForgetHeldBack();
  // The same, and leaves the list on the disk as it is.
  void ForgetAll();
  // Whether a good part of the file is free, and neither held back nor listed. Needs the list; the
  // first tells at once when that need not be opened.
  bool CanHaveLostMuch() const { return m_header.freeSpace > MuchSpace(); }
  bool HasLostMuch(bool afterKill) const;
  // For who has found lost space, and with it all that was listed, and holds that back now.
  void ForgetList();

  // The same in one step, where no entry on the disk leads to the space or comes to lead there
  // before the new record is on the disk.
  void Free(FreeBlock block);
  void FreeHeldBack();
  // For a block that is marked, and on the disk if need be.
  void List(FreeBlock block);

 private:
  struct Part;

  FreeList& GetList();
  int64_t MuchSpace() const;
  double GetUnlistedSize() const;
  bool IsFree(FreeBlock block);
  bool IsBlank(FreeBlock block);
  bool HasBlankPageStart(int64_t page);
  bool ShowsLostPages(int64_t position, int64_t size);
  bool Mark(FreeBlock block);
  bool Blank(FreeBlock block, std::span<const uint8_t> mark);
  int64_t MaxJoinedSize() const;
  std::vector<FreeBlock> TakeHeldBack();
  std::vector<FreeBlock> TakeListed(int64_t releasedCount);
  std::vector<Part> TakeParts();
  bool CanBeRecord(int64_t position, int64_t size);
  bool Join(std::span<const Part> parts, FreeBlock joined, int64_t* blankBudget);

  const Path& m_dataFilePath;
  RecordFile& m_records;
  FileHeader& m_header;
  std::optional<FreeList> m_list;
  bool m_listIsUnsynced = false;
  std::vector<FreeBlock> m_heldBack;
  int64_t m_heldBackSize = 0;
  std::vector<FreeBlock> m_marked;
  // The bytes of the records that have looked for space since some was last marked.
  int64_t m_wantedSize = 0;
};

}  // namespace tabrinx
