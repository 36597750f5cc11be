// Where a TableSubfile puts records. Every change takes effect with one write that a kill cannot
// tear: that of an entry, of the table-header position, or of a record that lies within a page.

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

#include "platform/guarded.h"
#include "platform/little_endian.h"
#include "storage/records/table_subfile.h"

namespace tabrinx {
namespace {

constexpr int32_t kTableHeaderId = 0;

// So much freed space is worth the waits for the disk after which it can be used again, and no more
// is blanked at a time. In a small file, less is worth them.
constexpr int64_t kMaxSpaceHeldBack = 16 << 20;
constexpr int64_t kMinSpaceHeldBack = 256 << 10;
constexpr int64_t kMaxBlocksHeldBack = 1 << 20;
// No list takes shorter blocks.
constexpr int32_t kMinListedSize = 8;
// Released space is full of these. Wherever a record begins in it, a power cut that takes the
// record leaves the length of a deleted one there.
constexpr uint8_t kBlank = 0xFF;

// Released space has this where a page begins, and a record that still shows it has lost that page.
// It goes by the position, so that a row can hold a copy of such space. No byte is positive, for
// the reason above.
uint64_t BlankPageStart(int64_t position) {
  constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;
  constexpr uint64_t kSigns = 0x8080808080808080;
  return static_cast<uint64_t>(position / kSmallestPageSize) * kFactor | kSigns;
}

// The first page that begins behind `position`.
int64_t NextPage(int64_t position) {
  return (position / kSmallestPageSize + 1) * kSmallestPageSize;
}

bool ComesBefore(FreeBlock a, FreeBlock b) {
  return a.position != b.position ? a.position < b.position : a.size < b.size;
}

// Makes one block of neighbours, so that records of other lengths fit as well.
std::vector<FreeBlock> JoinNeighbours(std::span<const FreeBlock> blocks) {
  // So that a long run is blanked piece by piece, as records want it.
  constexpr int64_t kMaxSize = 1 << 20;
  std::vector<FreeBlock> joined;
  for (const FreeBlock block : blocks) {
    const bool isNeighbour = !joined.empty() &&
                             joined.back().position + joined.back().size == block.position &&
                             int64_t{joined.back().size} + block.size <= kMaxSize;
    if (isNeighbour) {
      joined.back().size += block.size;
    } else {
      joined.push_back({block.position, block.size});
    }
  }
  return joined;
}

// The bytes before the data of a record.
class RecordHeader {
 public:
  static RecordHeader Live(const FileHeader& file, size_t length, int32_t objectId) {
    return RecordHeader(file, static_cast<int32_t>(length), objectId);
  }
  // Covers `size` bytes, itself included. Has no bytes when they are too few for that. One that
  // covers nothing else must not look like an empty record.
  static RecordHeader Deleted(const FileHeader& file, int32_t size) {
    RecordHeader header(file, std::min(file.RecordHeaderLength() - size, -1), 0);
    if (size < file.RecordHeaderLength()) header.m_size = 0;
    return header;
  }

  std::span<const uint8_t> Bytes() const { return {m_bytes.data(), m_size}; }

 private:
  RecordHeader(const FileHeader& file, int32_t storedLength, int32_t objectId)
      : m_size(file.RecordHeaderLength()) {
    StoreLittleEndian<int32_t>(m_bytes.data(), storedLength);
    StoreLittleEndian<int64_t>(m_bytes.data() + sizeof(int32_t), objectId);
  }

  std::array<uint8_t, sizeof(int32_t) + sizeof(int64_t)> m_bytes;
  size_t m_size;
};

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
  FreeSpace(old);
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
  if (sound) FreeSpace(old);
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
    FreeSpace(record);
    return false;
  }
  if (!SwitchTableHeader(record)) return false;

  // The header is replaced, whatever fails from here on. While the disk may still point to the old
  // record, that is left as it is, and only a compaction gets its space back.
  Guarded([&] {
    if (m_isExpendable || m_records.Flush()) {
      FreeSpace(old);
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
    FreeSpace(record);
    return false;
  }
  m_header.tableHeaderPosition = record.position;
  return true;
}

FreeList& TableSubfile::GetFreeList() {
  if (!m_freeList) m_freeList.emplace(m_path, m_header.offsetWidth);
  return *m_freeList;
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
    FreeSpace(record);
    return false;
  }
  if (m_offsets.SetEntry(objectId, record.position)) return true;
  FreeSpace(record);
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
  const std::optional<FreeBlock> block = FindSpace(size);
  *record = {block ? block->position : m_header.fileSize, static_cast<int32_t>(data.size())};
  if (!Fits(record->position, data.size())) return Fail(kFileSeekError);

  if (!block) {
    if (!m_records.Append(record->position, head.Bytes(), data)) return FailInDataFile();
  } else {
    const FreeBlock rest{block->position + size, block->size - size};
    const RecordHeader restHead = RecordHeader::Deleted(m_header, rest.size);
    const bool restIsBlank = IsBlank(rest);
    if (!MarkAsChanging()) return false;
    if (!m_records.WriteUnused(block->position, size, {head.Bytes(), data, restHead.Bytes()})) {
      return FailInDataFile();
    }
    m_header.freeSpace = std::max<int64_t>(m_header.freeSpace - size, 0);
    KeepRest(rest, restIsBlank);
  }
  NoteStored(*record);
  return true;
}

// For a piece of a block, whose mark lies in the same page as the record before it. A power cut can
// take both, and then the piece begins in the middle of something older, unless that is blank.
void TableSubfile::KeepRest(FreeBlock rest, bool isBlank) {
  if (m_isExpendable || m_ordersWrites || isBlank) {
    ListFreeSpace(rest);
  } else {
    HoldBack({rest.position, rest.size, /*isMarked=*/true});
  }
}

// As far as its first page goes. Any later one is looked at when a record comes to lie there.
bool TableSubfile::IsBlank(FreeBlock block) {
  if (block.size < kMinListedSize) return false;
  const int64_t size = std::min<int64_t>(block.size, NextPage(block.position) - block.position);
  const uint8_t* bytes = m_records.View(block.position, size);
  return bytes != nullptr &&
         std::all_of(bytes, bytes + size, [](uint8_t byte) { return byte >= 0x80; });
}

std::optional<FreeBlock> TableSubfile::FindSpace(int32_t size) {
  const bool waitsForNothing = !m_isExpendable && !m_ordersWrites;
  const int64_t enough = std::clamp(m_header.fileSize / 2, kMinSpaceHeldBack, kMaxSpaceHeldBack);
  if (waitsForNothing && m_heldBackSize >= enough) ReleaseSpace();
  if (!m_freeList) return std::nullopt;
  const std::optional<FreeBlock> block = m_freeList->FindFreeBlock(size);
  if (!block) return std::nullopt;
  if (!IsFree(*block)) {
    m_freeList->MarkDamaged();
    return std::nullopt;
  }
  if (!waitsForNothing || IsWrittenAtomically(block->position, size)) return block;
  return FindSpaceAcrossPages(*block, size);
}

// A power cut can leave some pages of the record, and in others what was there before. So it goes
// only where that will be noticed; else the block waits until it is blank.
std::optional<FreeBlock> TableSubfile::FindSpaceAcrossPages(FreeBlock block, int32_t size) {
  if (ShowsLostPages(block.position, size)) return block;
  // It may be only the header or the end of the record that would lie badly.
  for (const int32_t gap : {16, 32}) {
    const FreeBlock place{block.position + gap, block.size - gap};
    if (place.size < size || !ShowsLostPages(place.position, size)) continue;
    const FreeBlock front{block.position, gap};
    if (!MarkAsChanging() || !BlankFreeSpace(front)) return std::nullopt;
    // Until that is on the disk, a power cut can leave something older there.
    HoldBack({front.position, front.size, /*isMarked=*/true});
    return place;
  }
  HoldBack({block.position, block.size, /*isMarked=*/true});
  return std::nullopt;
}

bool TableSubfile::ShowsLostPages(int64_t position, int64_t size) {
  const int64_t end = position + size;
  const int64_t inLastPage = end % kSmallestPageSize;
  const int32_t headLength = m_header.RecordHeaderLength();
  if (inLastPage > 0 && inLastPage < int64_t{sizeof(uint64_t)}) return false;
  if (!IsWrittenAtomically(position, headLength)) return false;
  const uint8_t* head = m_records.View(position, headLength);
  if (head == nullptr || LoadLittleEndian<int32_t>(head) >= 0) return false;
  for (int64_t page = NextPage(position); page < end; page += kSmallestPageSize) {
    if (!HasBlankPageStart(page)) return false;
  }
  return true;
}

bool TableSubfile::HasLostPages(int64_t position, int64_t size) {
  const int64_t last = position + size - int64_t{sizeof(uint64_t)};
  for (int64_t page = NextPage(position); page <= last; page += kSmallestPageSize) {
    if (HasBlankPageStart(page)) return true;
  }
  return false;
}

bool TableSubfile::HasBlankPageStart(int64_t page) {
  const uint8_t* bytes = m_records.View(page, sizeof(uint64_t));
  return bytes != nullptr && LoadLittleEndian<uint64_t>(bytes) == BlankPageStart(page);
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
    KeepRest(tail, /*isBlank=*/false);
  }
  return true;
}

void TableSubfile::NoteStored(Record record) {
  m_header.fileSize = std::max(m_header.fileSize, EndOf(record));
  m_header.maxRecordSize = std::max(m_header.maxRecordSize, record.length);
}

// Nothing points to the record any more, so a failure here loses space and nothing else.
void TableSubfile::FreeSpace(Record record) {
  const FreeBlock block{record.position, m_header.RecordHeaderLength() + record.length};
  m_header.freeSpace += block.size;
  if (m_isExpendable) {
    FreeSpaceNow(block);
  } else {
    HoldBack(block);
  }
}

void TableSubfile::FreeSpaceNow(FreeBlock block) {
  // Writing can need memory too.
  Guarded([&] {
    if (MarkFreeSpace(block)) ListFreeSpace(block);
    return S_OK;
  });
}

bool TableSubfile::MarkFreeSpace(FreeBlock block) {
  const RecordHeader head = RecordHeader::Deleted(m_header, block.size);
  return m_records.WriteUnused(block.position, block.size, {head.Bytes()});
}

// MarkFreeSpace, after which no byte of what was there before is left.
bool TableSubfile::BlankFreeSpace(FreeBlock block) {
  constexpr int64_t kMaxPiece = 1 << 20;
  const RecordHeader head = RecordHeader::Deleted(m_header, block.size);
  const int64_t end = block.position + block.size;
  std::vector<uint8_t> piece;
  for (int64_t begin = block.position; begin < end; begin += std::ssize(piece)) {
    const int64_t size = std::min(end - begin, kMaxPiece);
    piece.assign(size + sizeof(uint64_t), kBlank);
    for (int64_t page = NextPage(begin - 1); page < begin + size; page += kSmallestPageSize) {
      StoreLittleEndian<uint64_t>(&piece[page - begin], BlankPageStart(page));
    }
    piece.resize(size);
    if (begin == block.position) std::ranges::copy(head.Bytes(), piece.begin());
    if (!m_records.WriteUnused(begin, size, {piece})) return false;
  }
  return true;
}

// For blocks that have become parts of a longer one. A list that is older than that offers them
// still, and only the marks tell that they are no blocks of their own.
bool TableSubfile::WipeMarks(std::span<const FreeBlock> blocks) {
  constexpr std::array<uint8_t, sizeof(int32_t)> kNoMark = {kBlank, kBlank, kBlank, kBlank};
  return std::ranges::all_of(blocks, [&](FreeBlock block) {
    return m_records.WriteUnused(block.position, std::ssize(kNoMark), {kNoMark});
  });
}

// Until the entries are on the disk, a power cut can bring back the row that the record held.
void TableSubfile::HoldBack(FreeBlock block) {
  if (block.size < kMinListedSize) return;
  Guarded([&] {
    // A statement that deletes many rows wants no space, and would fill the memory with these.
    if (std::ssize(m_heldBack) >= kMaxBlocksHeldBack) ReleaseSpace();
    m_heldBack.push_back(block);
    m_heldBackSize += block.size;
    return S_OK;
  });
}

std::vector<FreeBlock> TableSubfile::TakeHeldBack() {
  m_heldBackSize = 0;
  return std::exchange(m_heldBack, {});
}

// After a power cut, the list can be older than the rows. It may then have offered a block that was
// held back and looked free, and a row may lie there now.
std::vector<FreeBlock> TableSubfile::TakeUnusedHeldBack() {
  std::vector<FreeBlock> blocks = TakeHeldBack();
  std::erase_if(blocks, [&](FreeBlock block) { return block.isMarked && !IsFree(block); });
  return blocks;
}

// Ends a run of ordered writes: the rows reach the disk. A new record then reaches it before its
// entry does, so the old ones can be marked and listed at once.
bool TableSubfile::SettleRows() {
  const bool hasOverwritten = std::exchange(m_hasOverwritten, false);
  if (!m_ordersWrites) return true;
  if (hasOverwritten && !m_records.Flush()) return FailInDataFile();
  if (!m_offsets.SyncEntries()) return FailInOffsetFile();
  for (const FreeBlock block : TakeUnusedHeldBack()) FreeSpaceNow(block);
  return true;
}

bool TableSubfile::ReleaseSpace() {
  if (!m_records.Flush()) return FailInDataFile();
  if (!m_offsets.Flush()) return FailInOffsetFile();
  return MarkHeldBack() && SyncDataFile() && ListHeldBack();
}

// In a table whose rows wait for nothing, the entry of a new record can reach the disk before the
// record does, and must then lead to the mark of a deleted one. So the marks come first, too.
bool TableSubfile::MarkHeldBack() {
  if (m_heldBack.empty()) return true;
  if (!BeginChange()) return false;
  const int64_t releasedSize = m_heldBackSize;
  int64_t blankSize = 0;
  std::vector<FreeBlock> blocks = TakeUnusedHeldBack();
  const std::vector<FreeBlock> listed = TakeListedSpace(blocks);
  blocks.insert(blocks.end(), listed.begin(), listed.end());
  TakeGaps(&blocks);
  if (!MarkAsChanging()) return false;
  auto part = blocks.cbegin();
  for (const FreeBlock block : JoinNeighbours(blocks)) {
    const auto firstPart = part;
    while (part != blocks.cend() && part->position < block.position + block.size) ++part;
    // Those that were listed as they are have their marks. To write all of them again could take a
    // thousand times as long as the changes themselves.
    if (std::ranges::binary_search(listed, block, ComesBefore)) {
      ListFreeSpace(block);
      continue;
    }
    // A few bytes are no reason to blank a long block that they join, nor is a large deletion to
    // blank all that it leaves. Such a block is held back again as soon as a record wants it.
    const bool isBlanked = block.size <= 4 * releasedSize && blankSize < kMaxSpaceHeldBack;
    if (isBlanked) blankSize += block.size;
    if (!(isBlanked ? BlankFreeSpace(block) : MarkFreeSpace(block))) return FailInDataFile();
    if (!isBlanked && !WipeMarks({firstPart + 1, part})) return FailInDataFile();
    m_heldBack.push_back({block.position, block.size, /*isMarked=*/true});
    m_heldBackSize += block.size;
  }
  return true;
}

bool TableSubfile::ListHeldBack() {
  if (m_heldBack.empty()) return true;
  if (!BeginChange() || !MarkAsChanging()) return false;
  for (const FreeBlock block : TakeUnusedHeldBack()) ListFreeSpace(block);
  return true;
}

// Takes the listed blocks, in the order of the file, so that those that are given back can be
// joined with them. Where there are many more, that takes much longer than the changes themselves,
// and so is done the more rarely: the position serves as a die.
std::vector<FreeBlock> TableSubfile::TakeListedSpace(std::span<const FreeBlock> released) {
  constexpr int64_t kMaxListedForEach = 4;
  if (m_header.version < FileHeader::kCurrentVersion || released.empty()) return {};
  FreeList& list = GetFreeList();
  const int64_t count = std::max<int64_t>(list.GetBlockCount(), 1);
  if (released.front().position % count >= kMaxListedForEach * std::ssize(released)) return {};
  std::vector<FreeBlock> listed = list.TakeAll();
  std::ranges::sort(listed, ComesBefore);
  if (std::ranges::all_of(listed, [&](FreeBlock block) { return IsFree(block); })) return listed;
  list.MarkDamaged();
  return {};
}

// Sorts the blocks, and adds what lies between two of them and was too short for the list.
void TableSubfile::TakeGaps(std::vector<FreeBlock>* blocks) {
  std::ranges::sort(*blocks, {}, &FreeBlock::position);
  for (size_t i = 1; i < blocks->size(); ++i) {
    FreeBlock& before = (*blocks)[i - 1];
    const int64_t end = before.position + before.size;
    const int64_t size = (*blocks)[i].position - end;
    if (size <= 0 || size >= kMinListedSize) continue;
    int32_t length = 0;
    const bool canBeRecord = size >= m_header.RecordHeaderLength();
    if (!canBeRecord || ProbeRecord(end, &length) == Probe::kDeleted) before.size += size;
  }
}

// Whether the data file confirms it to the byte.
bool TableSubfile::IsFree(FreeBlock block) {
  Record deleted{block.position};
  return ProbeRecord(deleted.position, &deleted.length) == Probe::kDeleted &&
         EndOf(deleted) == block.position + block.size && EndOf(deleted) <= m_header.fileSize;
}

// As a rule the change has been made by now, and must not seem to fail for lack of memory.
void TableSubfile::ListFreeSpace(FreeBlock block) {
  if (m_header.version < FileHeader::kCurrentVersion) return;
  Guarded([&] {
    GetFreeList().AddFreeBlock(block);
    return S_OK;
  });
}

}  // namespace tabrinx
