#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "platform/file_mapping.h"
#include "platform/little_endian.h"
#include "storage/records/subfile_mode.h"
#include "system/containers/bit_set.h"
#include "system/files/file.h"
#include "system/files/paths.h"

namespace tabrinx {

// Maps the object ids of a table to the positions of their records; row_offset_file.cc has the
// layout of its file. Also keeps, in memory only, the ids that are reserved for rows to come.
//
// Owned by a TableSubfile, which alone opens and changes it; the object-id index reads it. Failures
// leave a FileError in GetLastError(). One thread at a time.
class RowOffsetIndex {
 public:
  static Path PathFor(const Path& dataFilePath);

  bool IsOpen() const { return m_file.IsOpen(); }
  int32_t GetLastError() const { return m_lastError; }

  // Whether the id has an entry slot or is within the reserved range.
  bool IsValidRecordNumber(int32_t objectId) const {
    return objectId > 0 && (objectId <= m_entryCount || objectId <= m_highestReserved);
  }
  // `position` is 0 for any id without a row. False only when the file cannot be read.
  bool GetRecordPosition(int32_t objectId, int64_t* position) {
    *position = 0;
    if (objectId < 1 || objectId > m_entryCount) return true;
    if (BlockOf(objectId) != m_currentBlock && !SelectBlock(BlockOf(objectId))) return false;
    if (m_currentEntries != nullptr) *position = CurrentEntry(objectId);
    return true;
  }
  // True also for an invalid id and for an entry that cannot be read.
  bool IsRowDeleted(int32_t objectId) {
    int64_t position = 0;
    return !GetRecordPosition(objectId, &position) || position == 0;
  }
  // Whether the id has a row or is reserved.
  bool HasEntry(int32_t objectId) { return !IsRowDeleted(objectId) || IsReserved(objectId); }
  // The lowest id above `after` that has a row, or 0 at the end. Leaps over absent blocks.
  bool FindNextObjectID(int32_t after, int32_t* objectId);
  // The highest id up to `atMost` that has a row, or 0.
  bool FindLastObjectID(int32_t atMost, int32_t* objectId);

  // With `trim`, the highest id that has a row; a writable table then uses the ids above it again.
  int32_t GetMaxObjectID(bool trim = false);
  // -1 without rows.
  int32_t GetMinObjectID();
  // -1 when the ids are used up.
  int32_t GetNextObjectID();

  // -1 when the ids are used up.
  int32_t ReserveObjectID();
  bool IsReserved(int32_t objectId) const { return m_reserved.contains(objectId); }
  void Unreserve(int32_t objectId);
  void ClearReserved();
  int32_t GetReservedCount() const { return static_cast<int32_t>(m_reserved.size()); }

 private:
  friend class TableSubfile;

  static constexpr int32_t kBlockEntries = 1024;
  static constexpr int32_t kNoBlock = BitSet::kNone;
  // Random look-ups in a table of a million rows find every block in memory.
  static constexpr int32_t kCacheSlots = 1024;
  static constexpr int64_t kStretchSize = kSmallestPageSize;

  struct CachedBlock {
    int32_t number = kNoBlock;
    int64_t ordinal = 0;
    std::unique_ptr<uint8_t[]> entries;
  };
  // The position of a row's record, or 0 for no row.
  struct Entry {
    int32_t objectId;
    int64_t position;
  };
  static constexpr int32_t kNoObjectId = 0;

  static int32_t BlockOf(int32_t objectId) { return (objectId - 1) / kBlockEntries; }
  int64_t OffsetInBlock(int32_t objectId) const {
    return static_cast<uint32_t>(objectId - 1) % kBlockEntries * int64_t{m_offsetWidth};
  }
  int64_t BytesPerBlock() const { return int64_t{m_offsetWidth} * kBlockEntries; }
  // Cached blocks are padded, so that any entry can be loaded as eight bytes.
  int64_t CurrentEntry(int32_t objectId) const {
    return LoadLittleEndian<int64_t>(m_currentEntries + OffsetInBlock(objectId)) &
           (MaxFileSizeFor(m_offsetWidth) - 1);
  }
  bool HasBlock(int32_t block) const { return block < m_blocks.GetSize() && m_blocks.IsSet(block); }

  // row_offset_index.cc: entries and their cache.
  bool SelectBlock(int32_t block);
  void DropCache();
  // Takes in the entries that a writer stored but did not live to count.
  bool RecountEntries();
  // The entry is in the file when this returns. A position of 0 clears it.
  bool SetEntry(int32_t objectId, int64_t position);
  bool SetEntryInPlace(Entry entry);
  // SetEntry(id, 0) for many, at the price of one.
  bool ClearEntries(std::set<int32_t> objectIds);
  void ClearHiddenRows(int32_t block, uint8_t* entries) const;
  bool CanTearInPowerCut(int32_t objectId) const;
  bool StoreEntry(int64_t place, int64_t position);
  static size_t StretchOf(int64_t place) { return place / kStretchSize; }
  // The bitmap follows the last entry, so the eight bytes are always there.
  bool IsMapped(int64_t place) const {
    return m_mapping.Covers(place, sizeof(uint64_t)) && m_filledStretches[StretchOf(place)];
  }
  bool FillStretch(int64_t place);
  void StopMapping();

  // row_offset_file.cc: the header, the bitmap and the places of the blocks.
  bool Create(const Path& path, FileDisposition disposition, int32_t offsetWidth);
  bool Open(const Path& path, SubfileMode mode, FileShare share);
  void Close();
  // See TableSubfile::SetOrdersWrites.
  void SetOrdersWrites(bool on) { m_ordersWrites = on; }
  void SetMayBeTorn(bool on) { m_mayBeTorn = on; }
  // From here on, until Reload(), these ids have no rows. The next change drops them for good.
  void HideRows(std::set<int32_t> objectIds);
  const std::set<int32_t>& GetHiddenRows() const { return m_hiddenRows; }
  // Forgets what was read, turns to the file that now has the name, and reads header and bitmap.
  bool Reload(int32_t offsetWidth);
  // Ends a run of changes.
  bool WriteHeader();
  bool Flush();
  bool HasMissedSync() const { return m_file.HasMissedSync(); }
  // Flush, if any entry has been set since the last call.
  bool SyncEntries() { return !std::exchange(m_hasUnsyncedEntries, false) || Flush(); }
  int GetDescriptor() const { return m_file.GetDescriptor(); }

  int64_t PlaceOfOrdinal(int64_t ordinal) const;
  // How many blocks come before it in the file. Takes long only for one that is not cached.
  int64_t OrdinalOf(int32_t block) const;
  int64_t PlaceOfBlock(int32_t block) const { return PlaceOfOrdinal(OrdinalOf(block)); }
  // The present blocks and this one.
  BitSet WithBlock(int32_t block) const;
  // The entries of the block that is number `ordinal` in the file.
  bool ReadBlock(int64_t ordinal, uint8_t* entries);
  void DropOldBitmap(int64_t ordinal, std::span<uint8_t> entries) const;
  bool ReadLayout();
  std::optional<BitSet> ReadBitmap(int64_t place, int32_t blockCount, int32_t mostAdded,
                                   int64_t* end);
  bool ReadStagedBitmap(int32_t blockCount);
  bool FindStagedBitmap(int32_t blockCount, bool endsFile);
  bool WriteCounts(File& file, int32_t blockCount, int32_t entryCount);
  bool SyncName();
  bool AddBlock(int32_t block);
  bool FillGaps(BitSet* blocks);
  bool AppendBlocks(BitSet blocks, bool waits);
  bool Rewrite(BitSet blocks, Entry changed = {kNoObjectId, 0});
  bool CopyInto(File& copy, const BitSet& blocks, Entry changed = {kNoObjectId, 0});
  bool Fail(int32_t error);
  // Passes on the result of a call on m_file, keeping its error.
  bool Check(bool succeeded) { return succeeded || Fail(m_file.GetErrorCode()); }

  File m_file;
  SubfileMode m_mode = eReadOnly;
  FileShare m_share = FileShare::kReadWrite;
  bool m_ordersWrites = false;
  bool m_mayBeTorn = false;
  // From Create to the first Flush, when no power cut need leave anything of the file.
  bool m_isExpendable = false;
  std::set<int32_t> m_hiddenRows;
  bool m_hasUnsyncedEntries = false;
  // After a power cut, the name could lead to the file that was there before this one.
  bool m_nameIsUnsynced = false;
  int32_t m_lastError = kFileOk;

  int32_t m_offsetWidth = 0;
  BitSet m_blocks;
  int64_t m_fileSize = 0;
  // Adding a block was cut short, and the bitmap is not at its place. Or a power cut may have left
  // any mixture of pages. The next change writes the file anew.
  bool m_bitmapDisplaced = false;

  int32_t m_entryCount = 0;
  int32_t m_storedEntryCount = 0;
  // The stored count at which trailing ids were last given up; see GetMaxObjectID.
  std::optional<int32_t> m_trimmedFrom;

  std::vector<CachedBlock> m_cache;
  int32_t m_currentBlock = kNoBlock;
  const uint8_t* m_currentEntries = nullptr;  // null for an absent block

  // How many blocks came with the last one for which the disk was waited for.
  int32_t m_blocksAtOnce = 1;
  // How many have come between others, each with a copy of the file.
  int32_t m_blocksBetweenOthers = 0;

  FileMapping m_mapping;
  // Those of the mapped file that are known to have disk space.
  std::vector<bool> m_filledStretches;
  int64_t m_entryWrites = 0;

  std::set<int32_t> m_reserved;
  int32_t m_highestReserved = 0;
};

}  // namespace tabrinx
