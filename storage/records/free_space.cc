// Blank space is bytes FF, and wherever a page of 4096 bytes begins, a number that follows from its
// position. A power cut can take any page of a new record and keep the entry that leads to it. On
// blank space this shows: a record without its first page has the length of a deleted one, wherever
// it begins, and without a later page it has that page's number.

#include "storage/records/free_space.h"

#include <algorithm>
#include <array>
#include <limits>
#include <ranges>
#include <utility>

#include "platform/guarded.h"
#include "platform/little_endian.h"
#include "storage/records/record_header.h"

namespace tabrinx {
namespace {

// So much freed space is worth the waits for the disk after which it can be used again. In a small
// file, less is worth them.
constexpr int64_t kMaxSpaceHeldBack = 16 << 20;
constexpr int64_t kMinSpaceHeldBack = 4 << 20;
constexpr int64_t kMaxBlocksHeldBack = 1 << 20;
// No list takes shorter blocks.
constexpr int32_t kMinListedSize = 8;

constexpr int64_t kPageStartSize = sizeof(uint64_t);

// Wherever a block begins, a record of any length lies well behind one of these.
constexpr std::array kGaps = {0, 16, 32};

// Goes by the position, so that a row can hold a copy of blank space. Each byte has its highest bit
// set: a record can begin at any of them, and must then have a negative length.
uint64_t BlankPageStart(int64_t page) {
  constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;
  constexpr uint64_t kSigns = 0x8080808080808080;
  return static_cast<uint64_t>(page / kSmallestPageSize) * kFactor | kSigns;
}

// What the bytes at `position` are in blank space, whatever block they belong to.
void MakeBlank(int64_t position, std::span<uint8_t> bytes) {
  std::ranges::fill(bytes, 0xFF);
  const int64_t end = position + std::ssize(bytes);
  for (int64_t page = position - position % kSmallestPageSize; page < end;
       page += kSmallestPageSize) {
    uint8_t start[kPageStartSize];
    StoreLittleEndian<uint64_t>(start, BlankPageStart(page));
    for (int64_t at = std::max(page, position); at < std::min(page + kPageStartSize, end); ++at) {
      bytes[at - position] = start[at - page];
    }
  }
}

// The first page that begins behind `position`.
int64_t NextPage(int64_t position) {
  return (position / kSmallestPageSize + 1) * kSmallestPageSize;
}

int64_t EndOf(FreeBlock block) { return block.position + block.size; }

}  // namespace

// A piece of the space between two records.
struct FreeSpace::Part {
  FreeBlock block;
  bool isListed = false;
};

FreeList& FreeSpace::GetList() {
  if (!m_list) m_list.emplace(m_dataFilePath, m_header.offsetWidth, m_records.GetDescriptor());
  return *m_list;
}

bool FreeSpace::OpenList() {
  if (!GetList().IsOfNewerFormat()) return true;
  m_list.reset();
  return false;
}

bool FreeSpace::CloseList() {
  if (m_list && m_list->HasChanged()) m_listIsUnsynced = true;
  const bool isSettled = !m_list || m_list->Close();
  m_list.reset();
  return isSettled;
}

bool FreeSpace::SyncList() {
  if (!m_listIsUnsynced) return true;
  const bool isSynced = File::SyncContents(FreeList::PathFor(m_dataFilePath));
  // A damaged one has been deleted.
  if (!isSynced && File::MapLastError() != kFileNotFound) return false;
  m_listIsUnsynced = false;
  return true;
}

// As a rule the change has been made by now, and must not seem to fail for lack of memory.
void FreeSpace::List(FreeBlock block) {
  if (m_header.version < FileHeader::kCurrentVersion) return;
  Guarded([&] {
    GetList().AddFreeBlock(block);
    return S_OK;
  });
}

// With a record appended whenever the first block is not blank, the file would go on growing. But
// each further look can be a wait for the disk.
std::optional<FreeSpace::Place> FreeSpace::Find(int32_t size, bool canBeTorn) {
  constexpr int kMaxLooks = 4;
  m_wantedSize += size;
  if (!m_list) return std::nullopt;
  for (int look = 0; look < kMaxLooks; ++look) {
    // It may be only the header or the end of the record that would lie badly. So the last looks
    // are for blocks that have room for any gap.
    const int64_t blockSize = int64_t{size} + (look < kMaxLooks / 2 ? 0 : kGaps.back());
    if (blockSize > std::numeric_limits<int32_t>::max()) break;
    const std::optional<FreeBlock> block = m_list->FindFreeBlock(static_cast<int32_t>(blockSize));
    if (!block) return std::nullopt;
    if (!IsFree(*block)) {
      m_list->MarkDamaged();
      return std::nullopt;
    }
    if (!canBeTorn || IsWrittenAtomically(block->position, size)) return Place{*block};
    for (const int32_t gap : kGaps) {
      const Place place{*block, gap};
      if (block->size - gap >= size && ShowsLostPages(place.Position(), size)) return place;
    }
    // It was never blank, or not all of it. Next time it will be.
    HoldBack({block->position, block->size, /*isMarked=*/true});
    if (IsWorthReleasing()) break;
  }
  return std::nullopt;
}

bool FreeSpace::Fill(const Place& place, std::span<const uint8_t> head,
                     std::span<const uint8_t> data, bool canBeTorn) {
  const auto size = static_cast<int32_t>(head.size() + data.size());
  const FreeBlock front{place.block.position, place.gap, /*isMarked=*/true};
  const FreeBlock rest{place.Position() + size, place.block.size - place.gap - size,
                       /*isMarked=*/true};
  const RecordHeader restHead = RecordHeader::Deleted(m_header, rest.size);
  const bool restIsBlank = IsBlank(rest);
  if (front.size > 0 && !Mark(front)) return false;
  if (!m_records.WriteUnused(place.Position(), size, {head, data, restHead.Bytes()})) return false;
  m_header.freeSpace = std::max<int64_t>(m_header.freeSpace - size, 0);

  // On the disk it may still begin with the mark of the whole block, which serves as well.
  if (front.size > 0) List(front);
  // The mark of the rest lies in the same page as the record before it. A power cut can take both,
  // and then the rest begins in the middle of something older, unless that is blank.
  if (!canBeTorn || restIsBlank) {
    List(rest);
  } else {
    HoldBack(rest);
  }
  return true;
}

// Whether the data file confirms it to the byte.
bool FreeSpace::IsFree(FreeBlock block) {
  if (block.size < kMinListedSize || block.position < FileHeader::kSize ||
      EndOf(block) > m_header.fileSize) {
    return false;
  }
  const uint8_t* length = m_records.View(block.position, sizeof(int32_t));
  return length != nullptr &&
         LoadLittleEndian<int32_t>(length) == m_header.RecordHeaderLength() - block.size;
}

// As far as its first page goes. Any later one is looked at when a record comes to lie there.
bool FreeSpace::IsBlank(FreeBlock block) {
  if (block.size < kMinListedSize) return false;
  const int64_t size = std::min<int64_t>(block.size, NextPage(block.position) - block.position);
  const uint8_t* bytes = m_records.View(block.position, size);
  return bytes != nullptr &&
         std::all_of(bytes, bytes + size, [](uint8_t byte) { return byte >= 0x80; });
}

bool FreeSpace::HasBlankPageStart(int64_t page) {
  const uint8_t* bytes = m_records.View(page, kPageStartSize);
  return bytes != nullptr && LoadLittleEndian<uint64_t>(bytes) == BlankPageStart(page);
}

// Whether a record there would show the loss of any of its pages.
bool FreeSpace::ShowsLostPages(int64_t position, int64_t size) {
  const int64_t end = position + size;
  const int64_t inLastPage = end % kSmallestPageSize;
  const int32_t headLength = m_header.RecordHeaderLength();
  if (inLastPage > 0 && inLastPage < kPageStartSize) return false;
  if (!IsWrittenAtomically(position, headLength)) return false;
  const uint8_t* head = m_records.View(position, headLength);
  if (head == nullptr || LoadLittleEndian<int32_t>(head) >= 0) return false;
  for (int64_t page = NextPage(position); page < end; page += kSmallestPageSize) {
    if (!HasBlankPageStart(page)) return false;
  }
  return true;
}

bool FreeSpace::HasLostPages(int64_t position, int64_t size) {
  const int64_t last = position + size - kPageStartSize;
  for (int64_t page = NextPage(position); page <= last; page += kSmallestPageSize) {
    if (HasBlankPageStart(page)) return true;
  }
  return false;
}

void FreeSpace::Free(FreeBlock block) {
  // Writing can need memory too.
  Guarded([&] {
    if (Mark(block)) List(block);
    return S_OK;
  });
}

void FreeSpace::FreeHeldBack() {
  for (const FreeBlock block : TakeHeldBack()) Free(block);
}

bool FreeSpace::Mark(FreeBlock block) {
  const RecordHeader head = RecordHeader::Deleted(m_header, block.size);
  return m_records.WriteUnused(block.position, block.size, {head.Bytes()});
}

// Leaves no byte of what was there before. The block begins with `mark`, if it is to have one.
bool FreeSpace::Blank(FreeBlock block, std::span<const uint8_t> mark) {
  constexpr int64_t kMaxPiece = 1 << 20;
  std::vector<uint8_t> piece;
  for (int64_t begin = block.position; begin < EndOf(block); begin += std::ssize(piece)) {
    piece.resize(std::min(EndOf(block) - begin, kMaxPiece));
    MakeBlank(begin, piece);
    if (begin == block.position) std::ranges::copy(mark, piece.begin());
    if (!m_records.WriteUnused(begin, std::ssize(piece), {piece})) return false;
  }
  return true;
}

void FreeSpace::HoldBack(FreeBlock block) {
  if (block.size < kMinListedSize) return;
  Guarded([&] {
    m_heldBack.push_back(block);
    m_heldBackSize += block.size;
    return S_OK;
  });
}

bool FreeSpace::IsWorthReleasing() const {
  const int64_t rowsSize = m_header.fileSize - m_header.freeSpace;
  const int64_t enough = std::clamp(rowsSize, kMinSpaceHeldBack, kMaxSpaceHeldBack);
  if (m_heldBackSize >= enough) return true;
  // Each writer holds back his own, so several together would let the file grow by several times
  // as much.
  constexpr int64_t kWritersWithoutMore = 4;
  return m_heldBackSize >= enough / kWritersWithoutMore && GetUnlistedSize() >= enough;
}

bool FreeSpace::HoldsManyBlocks() const { return std::ssize(m_heldBack) >= kMaxBlocksHeldBack; }

int64_t FreeSpace::MuchSpace() const { return std::max(m_header.fileSize / 4, kMinSpaceHeldBack); }

bool FreeSpace::HasLostMuch(bool afterKill) const {
  // To look for it takes a visit to every row, and can be in vain each time: where there are more
  // gaps than can be held back, say. So it must not take much longer than the changes have. But
  // writers who are always killed get no further than the look before their first change.
  constexpr int64_t kMaxRowsForEach = 10'000;
  const int64_t changeCount = std::max<int64_t>(std::ssize(m_heldBack), 1);
  return (afterKill || m_header.rowCount <= kMaxRowsForEach * changeCount) &&
         GetUnlistedSize() - m_heldBackSize > MuchSpace();
}

// This writer may be refused the lock on closing, and so may the next ones. They would take what is
// not blank off the list, lose it again, and append their records.
void FreeSpace::ForgetList() {
  m_list->Clear();
  m_wantedSize = kMaxSpaceHeldBack / 2;
}

// What is held back, by anybody, or lost. Rather too little, and 0 while the list is not open.
double FreeSpace::GetUnlistedSize() const {
  if (!m_list || !m_list->IsSound()) return 0;
  // Pieces that are too short for the list lie between records.
  const int64_t inShortPieces = int64_t{m_header.rowCount} * (kMinListedSize - 1);
  return m_header.freeSpace - inShortPieces - m_list->GetMaxSize();
}

void FreeSpace::ForgetHeldBack() {
  m_heldBackSize = 0;
  m_wantedSize = 0;
  m_heldBack = {};
  m_marked = {};
}

void FreeSpace::ForgetAll() {
  ForgetHeldBack();
  m_list.reset();
}

// After a power cut, the list can be older than the rows. It may then have offered a block that was
// held back and looked free, and a row may lie there now.
std::vector<FreeBlock> FreeSpace::TakeHeldBack() {
  m_heldBackSize = 0;
  std::vector<FreeBlock> blocks = std::exchange(m_heldBack, {});
  std::erase_if(blocks, [&](FreeBlock block) { return block.isMarked && !IsFree(block); });
  return blocks;
}

// Of a block that is not blank, a record makes use once, and the rest is held back. So it must not
// be so long that its loss matters. A short one would waste too much at its end.
int64_t FreeSpace::MaxJoinedSize() const {
  constexpr int64_t kMinSize = 1 << 20;
  constexpr int64_t kLongestRecords = 4;
  return std::clamp<int64_t>(kLongestRecords * m_header.maxRecordSize, kMinSize,
                             std::numeric_limits<int32_t>::max());
}

// Takes the listed blocks, so that those that are given back can be joined with them. Where there
// are many more, that takes much longer than the changes themselves. It is then due when half of
// them have neighbours in the list: between two that have none lies a record, or they are long.
std::vector<FreeBlock> FreeSpace::TakeListed(int64_t releasedCount) {
  constexpr int64_t kMaxListedForEach = 4;
  if (m_header.version < FileHeader::kCurrentVersion || releasedCount == 0) return {};
  FreeList& list = GetList();
  const int64_t count = list.GetBlockCount();
  const int64_t withoutNeighbours = m_header.rowCount + 2 * m_header.freeSpace / MaxJoinedSize();
  if (count > kMaxListedForEach * releasedCount && count <= 2 * withoutNeighbours) return {};
  std::vector<FreeBlock> listed = list.TakeAll();
  if (std::ranges::all_of(listed, [&](FreeBlock block) { return IsFree(block); })) return listed;
  list.MarkDamaged();
  return {};
}

// All space that may be joined, in the order of the file.
std::vector<FreeSpace::Part> FreeSpace::TakeParts() {
  std::vector<Part> parts;
  const auto maxSize = static_cast<int32_t>(MaxJoinedSize());
  const std::vector<FreeBlock> heldBack = TakeHeldBack();
  parts.reserve(heldBack.size());
  for (FreeBlock block : heldBack) {
    for (; block.size > maxSize; block = {block.position + maxSize, block.size - maxSize}) {
      parts.push_back({{block.position, maxSize, block.isMarked}});
    }
    parts.push_back({block});
  }
  for (const FreeBlock block : TakeListed(std::ssize(parts))) parts.push_back({block, true});
  const auto comesBefore = [](const Part& a, const Part& b) {
    return std::pair(a.block.position, -a.block.size) < std::pair(b.block.position, -b.block.size);
  };
  // After rows were deleted one after the other, they are in order already.
  if (!std::ranges::is_sorted(parts, comesBefore)) std::ranges::sort(parts, comesBefore);
  // Whoever looks for lost space can find what is held back already.
  int64_t end = 0;
  std::erase_if(parts, [&](const Part& part) {
    const bool isKnown = part.block.position < end;
    if (!isKnown) end = EndOf(part.block);
    return isKnown;
  });

  // Between two of them can be a piece that was too short for the list.
  const auto count = std::ssize(parts);
  for (int64_t i = 1; i < count; ++i) {
    const int64_t begin = EndOf(parts[i - 1].block);
    const int64_t size = parts[i].block.position - begin;
    if (size > 0 && size < kMinListedSize && !CanBeRecord(begin, size)) {
      parts.push_back({{begin, static_cast<int32_t>(size)}});
    }
  }
  std::ranges::inplace_merge(parts, parts.begin() + count, {},
                             [](const Part& part) { return part.block.position; });
  return parts;
}

bool FreeSpace::CanBeRecord(int64_t position, int64_t size) {
  if (size < m_header.RecordHeaderLength()) return false;
  const uint8_t* length = m_records.View(position, sizeof(int32_t));
  return length == nullptr || LoadLittleEndian<int32_t>(length) >= 0;
}

// In a table whose rows wait for nothing, the entry of a new record can reach the disk before the
// record does, and must then lead to the mark of a deleted one. So the marks come first, too.
bool FreeSpace::MarkHeldBack() {
  // About as much as records will want before the next time, and not all that somebody has deleted.
  // The rest is held back once more as soon as a record wants it.
  int64_t blankBudget =
      std::clamp(2 * std::exchange(m_wantedSize, 0), kMinSpaceHeldBack,
                 std::max(kMaxSpaceHeldBack, 2 * int64_t{m_header.maxRecordSize}));
  const std::vector<Part> parts = TakeParts();
  const int64_t maxSize = MaxJoinedSize();
  for (auto first = parts.begin(); first != parts.end();) {
    FreeBlock joined{first->block.position, first->block.size, /*isMarked=*/true};
    auto last = std::next(first);
    for (; last != parts.end() && last->block.position == EndOf(joined) &&
           int64_t{joined.size} + last->block.size <= maxSize;
         ++last) {
      joined.size += last->block.size;
    }
    // To write the marks of all listed blocks again could take a thousand times as long as the
    // changes themselves.
    if (first->isListed && std::next(first) == last) {
      List(joined);
    } else {
      if (!Join({first, last}, joined, &blankBudget)) return false;
      m_marked.push_back(joined);
    }
    first = last;
  }
  return true;
}

// Makes one deleted record of neighbours, and as much as may be of it blank.
bool FreeSpace::Join(std::span<const Part> parts, FreeBlock joined, int64_t* blankBudget) {
  const RecordHeader head = RecordHeader::Deleted(m_header, joined.size);
  bool isMarked = false;
  for (auto part = parts.begin(); part != parts.end();) {
    const bool isFirst = part == parts.begin();
    if (part->isListed || *blankBudget <= 0) {
      // A list that is older than this still has the block, and only its mark would tell that it is
      // none any more.
      const bool hasMark = part->isListed || part->block.isMarked;
      if (!isFirst && hasMark && !Blank({part->block.position, sizeof(int32_t)}, {})) return false;
      ++part;
      continue;
    }
    FreeBlock run{part->block.position, 0};
    for (; part != parts.end() && !part->isListed && *blankBudget > 0; ++part) {
      // Of a long block only the first pages, where a record will begin.
      const int64_t size =
          std::min<int64_t>(part->block.size, std::max(*blankBudget, kSmallestPageSize));
      run.size += static_cast<int32_t>(size);
      *blankBudget -= size;
    }
    const bool hasRoomForMark = isFirst && run.size >= std::ssize(head.Bytes());
    if (!Blank(run, hasRoomForMark ? head.Bytes() : std::span<const uint8_t>())) return false;
    isMarked = isMarked || hasRoomForMark;
  }
  return isMarked || Mark(joined);
}

void FreeSpace::ListMarked() {
  // The list gives out the newest first among equals, and the first of these are blank.
  const std::vector<FreeBlock> marked = std::exchange(m_marked, {});
  for (const FreeBlock block : std::views::reverse(marked)) {
    if (IsFree(block)) List(block);
  }
}

}  // namespace tabrinx
