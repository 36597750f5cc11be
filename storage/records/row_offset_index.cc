#include "storage/records/row_offset_index.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace tabrinx {
namespace {

constexpr int32_t kMaxObjectId = std::numeric_limits<int32_t>::max();

// Changes the first `width` of the eight bytes at `address`. Storing the old bytes first settles
// the page faults.
void StoreMappedEntry(uint8_t* address, int32_t width, int64_t value) {
  const uint64_t mask = MaxFileSizeFor(width) - 1;
  const auto old = LoadLittleEndian<uint64_t>(address);
  StoreInOneStep(address, old);
  StoreInOneStep(address, (old & ~mask) | static_cast<uint64_t>(value));
}

}  // namespace

bool RowOffsetIndex::SelectBlock(int32_t block) {
  const int32_t previous = m_currentBlock;
  const bool previousIsCached = m_currentEntries != nullptr;
  m_currentEntries = nullptr;
  if (!HasBlock(block)) {
    m_currentBlock = block;
    return true;
  }

  m_currentBlock = kNoBlock;
  const size_t slot = block % kCacheSlots;
  if (slot >= m_cache.size()) m_cache.resize(slot + 1);
  CachedBlock& cached = m_cache[slot];
  if (cached.number != block) {
    // A scan hands one buffer on from block to block instead of filling the cache.
    if (!cached.entries && previousIsCached && block == previous + 1) {
      std::swap(cached, m_cache[previous % kCacheSlots]);
    }
    cached.number = kNoBlock;
    if (!cached.entries) {
      cached.entries = std::make_unique<uint8_t[]>(BytesPerBlock() + sizeof(int64_t));
    }
    cached.ordinal = OrdinalOf(block);
    if (!ReadBlock(cached.ordinal, cached.entries.get())) return false;
    ClearHiddenRows(block, cached.entries.get());
    cached.number = block;
  }
  m_currentBlock = block;
  m_currentEntries = cached.entries.get();
  return true;
}

void RowOffsetIndex::HideRows(std::set<int32_t> objectIds) {
  m_hiddenRows = std::move(objectIds);
  DropCache();
}

void RowOffsetIndex::ClearHiddenRows(int32_t block, uint8_t* entries) const {
  for (auto hidden = m_hiddenRows.lower_bound(block * kBlockEntries + 1);
       hidden != m_hiddenRows.end() && BlockOf(*hidden) == block; ++hidden) {
    StoreOffset(entries + OffsetInBlock(*hidden), m_offsetWidth, 0);
  }
}

void RowOffsetIndex::DropCache() {
  m_cache.clear();
  m_currentBlock = kNoBlock;
  m_currentEntries = nullptr;
}

bool RowOffsetIndex::FindNextObjectID(int32_t after, int32_t* objectId) {
  *objectId = 0;
  for (int64_t next = std::max(after, 0) + int64_t{1}; next <= m_entryCount; ++next) {
    const auto candidate = static_cast<int32_t>(next);
    int64_t position = 0;
    if (!GetRecordPosition(candidate, &position)) return false;
    if (position != 0) {
      *objectId = candidate;
      break;
    }
    if (m_currentEntries == nullptr) {
      const int32_t block = m_blocks.NextSetBit(m_currentBlock);
      if (block == kNoBlock) break;
      next = int64_t{block} * kBlockEntries;
    }
  }
  return true;
}

bool RowOffsetIndex::FindLastObjectID(int32_t atMost, int32_t* objectId) {
  int32_t candidate = atMost;
  while (candidate > 0) {
    if (BlockOf(candidate) != m_currentBlock && !SelectBlock(BlockOf(candidate))) return false;
    if (m_currentEntries == nullptr) {
      candidate = BlockOf(candidate) * kBlockEntries;
    } else if (CurrentEntry(candidate) == 0) {
      --candidate;
    } else {
      break;
    }
  }
  *objectId = candidate;
  return true;
}

bool RowOffsetIndex::RecountEntries() {
  const int64_t slots = int64_t{m_blocks.GetSize()} * kBlockEntries;
  int32_t last = 0;
  if (!FindLastObjectID(static_cast<int32_t>(std::min<int64_t>(slots, kMaxObjectId)), &last)) {
    return false;
  }
  m_entryCount = std::max(m_entryCount, last);
  return true;
}

// Callers that trim hold no write lock, so the lower count reaches the file only with the next
// change. Until then Reload() trims again, as long as nobody else has moved the stored count.
int32_t RowOffsetIndex::GetMaxObjectID(bool trim) {
  if (m_highestReserved > m_entryCount) return m_highestReserved;
  int32_t last = 0;
  if (!trim || !FindLastObjectID(m_entryCount, &last)) return m_entryCount;
  if (m_mode == eReadWrite && last != m_entryCount) {
    m_entryCount = last;
    m_trimmedFrom = m_storedEntryCount;
  }
  return last;
}

int32_t RowOffsetIndex::GetMinObjectID() {
  int32_t first = 0;
  return FindNextObjectID(0, &first) && first != 0 ? first : -1;
}

int32_t RowOffsetIndex::GetNextObjectID() {
  const int32_t highest = std::max(m_entryCount, m_highestReserved);
  return highest == kMaxObjectId ? -1 : highest + 1;
}

int32_t RowOffsetIndex::ReserveObjectID() {
  const int32_t objectId = GetNextObjectID();
  if (objectId > 0) {
    m_reserved.insert(m_reserved.end(), objectId);
    m_highestReserved = objectId;
  }
  return objectId;
}

void RowOffsetIndex::Unreserve(int32_t objectId) {
  if (m_highestReserved == 0) return;
  m_reserved.erase(objectId);
  if (m_reserved.empty()) ClearReserved();
}

void RowOffsetIndex::ClearReserved() {
  m_reserved.clear();
  m_highestReserved = 0;
}

bool RowOffsetIndex::SetEntry(int32_t objectId, int64_t position) {
  const int32_t block = BlockOf(objectId);
  if (m_bitmapDisplaced && !Rewrite(m_blocks)) return false;
  const Entry entry{objectId, position};
  const bool isSet = m_ordersWrites && CanTearInPowerCut(objectId)
                         ? Rewrite(WithBlock(block), entry)
                         : SetEntryInPlace(entry);
  if (!isSet) return false;

  if (const size_t slot = block % kCacheSlots;
      slot < m_cache.size() && m_cache[slot].number == block) {
    StoreOffset(m_cache[slot].entries.get() + OffsetInBlock(objectId), m_offsetWidth, position);
  }
  m_entryCount = std::max(m_entryCount, objectId);
  return true;
}

// Where SetEntry may have to write the file anew, it would do so for one entry after the other.
bool RowOffsetIndex::ClearEntries(std::set<int32_t> objectIds) {
  if (objectIds.empty()) return true;
  if (!m_bitmapDisplaced && !m_ordersWrites) {
    for (const int32_t objectId : objectIds) {
      // Reading the block first tells where it lies, once for all its entries.
      int64_t position = 0;
      if (!GetRecordPosition(objectId, &position)) return false;
      if (!SetEntry(objectId, 0)) return false;
    }
    // Their ids can have new rows from now on.
    m_hiddenRows.clear();
    return true;
  }
  HideRows(std::move(objectIds));
  return Rewrite(m_blocks);
}

// What lies in two pages, or in a new block, whose pages are stored one by one.
bool RowOffsetIndex::CanTearInPowerCut(int32_t objectId) const {
  const int32_t block = BlockOf(objectId);
  return !HasBlock(block) ||
         !IsWrittenAtomically(PlaceOfBlock(block) + OffsetInBlock(objectId), m_offsetWidth);
}

bool RowOffsetIndex::SetEntryInPlace(Entry entry) {
  const auto [objectId, position] = entry;
  const int32_t block = BlockOf(objectId);
  if (!HasBlock(block) && !AddBlock(block)) return false;
  // Once the entry is cleared, only the count tells that its id has been used.
  if (position == 0 && objectId > m_storedEntryCount) {
    if (!WriteCounts(m_file, m_blocks.GetSetCount(), m_entryCount)) return false;
  }
  m_hasUnsyncedEntries = true;
  return StoreEntry(PlaceOfBlock(block) + OffsetInBlock(objectId), position);
}

void RowOffsetIndex::StopMapping() {
  m_mapping.Unmap();
  m_filledStretches.clear();
  m_entryWrites = 0;
}

// Gives disk space to the holes that a copying program may have left where the entry is to be
// stored. The whole file may be a hole, and much longer than the disk. Then maps it, with room to
// grow, if the system can do that. What is appended while it is mapped has its space already.
bool RowOffsetIndex::FillStretch(int64_t place) {
  const int64_t begin = StretchOf(place) * kStretchSize;
  // The eight bytes can reach into the next page, which then needs all of its blocks, too. Those
  // can be shorter than a page.
  const int64_t length = std::min(2 * kStretchSize, m_fileSize - begin);
  if (!Check(m_file.Reserve(begin, length))) return false;
  if (!m_mapping.Covers(begin, length)) {
    const int64_t mappedLength = 2 * m_fileSize;
    // First, since memory can run out.
    m_filledStretches.assign(StretchOf(mappedLength) + 1, false);
    if (!m_mapping.Map(m_file.GetDescriptor(), 0, mappedLength)) return true;
  }
  if (!m_mapping.Populate(begin, length)) return Fail(kFileDiskFull);
  m_filledStretches[StretchOf(place)] = true;
  return true;
}

bool RowOffsetIndex::StoreEntry(int64_t place, int64_t position) {
  const bool canTear = !IsWrittenAtomically(place, m_offsetWidth);
  if (!IsMapped(place) && (++m_entryWrites > kWritesBeforeMapping || canTear)) {
    // The disk can be full after the first of two pages, which would leave halves of two positions.
    if (!FillStretch(place) && canTear) return false;
    if (!IsMapped(place)) m_entryWrites = 0;
  }
  if (IsMapped(place)) {
    StoreMappedEntry(m_mapping.At(place), m_offsetWidth, position);
    return true;
  }
  uint8_t bytes[sizeof position];
  StoreLittleEndian<int64_t>(bytes, position);
  return Check(m_file.WriteAt(place, bytes, m_offsetWidth));
}

}  // namespace tabrinx
