// The row-offset file, named like its data file with 'x' for the last character.
//
//   header   0  u32  version, 3; not judged
//            4  u32  number of blocks in the file
//            8  u32  highest object id that has been used
//           12  u32  offset width, as in the data file
//
//   blocks  16       in ascending order, each of 1024 entries of offset-width bytes. Object id i
//                    has entry (i - 1) % 1024 of block (i - 1) / 1024: a position, or 0 for no row.
//
//   bitmap   0  u32  number of words that follow; a bitmap that is all ones needs none
//            4  u32  number of bits
//            8  u32  number of set bits
//           12  u32  number of words that the bits take up, or 0
//           16  u32  words; bit b % 32 of word b / 32 says that block b is in the file
//
// A new block takes the place of the bitmap, and without a bitmap no row can be found. So the new
// bitmap is first staged further on, where it ends the file; then come the block and the header.
// As a rule nobody waits for the disk meanwhile. A power cut can leave neither bitmap, which then
// follows from the number of blocks, as no block is missing between others. Where one is, the
// staged bitmap is on the disk before the block is written, and the block before the header counts
// it. There several come at once: twice as many as the last time, if those are all in use.
//
// A block between others comes with a new file. When that has happened some times, all that are
// missing come at once, unless they would make the file many times as long.

#include <algorithm>
#include <array>
#include <utility>

#include "platform/guarded.h"
#include "platform/unicode.h"
#include "storage/records/row_offset_index.h"

namespace tabrinx {
namespace {

constexpr uint32_t kVersion = 3;
constexpr int64_t kHeaderSize = 16;
constexpr int64_t kBitmapHeaderSize = 16;
constexpr int64_t kWordSize = sizeof(uint32_t);
constexpr uint32_t kMaxBlocks = 1 << 21;
// Of a bitmap for all object ids, with room for spare words.
constexpr int64_t kMaxBitmapSize = kMaxBlocks / 4;
constexpr int32_t kMaxBlocksAtOnce = 64;
// So many blocks between others come alone, as a rule all that there ever are.
constexpr int32_t kMaxSingleBlocks = 8;
// A block without rows takes no space on the disk until a row comes next to it. But whoever reads
// all rows reads it too, and a program that copies the file may fill it.
constexpr int64_t kMaxBlocksForEachWithRows = 32;

bool IsAllZeros(std::span<const uint8_t> bytes) {
  return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; });
}

bool HasGaps(const BitSet& blocks) { return blocks.GetSetCount() != blocks.GetSize(); }

std::vector<uint8_t> EncodeBitmap(const BitSet& blocks) {
  const BitSet::Raw raw = blocks.GetRaw();
  std::vector<uint8_t> bytes;
  bytes.reserve(kBitmapHeaderSize + raw.allocatedWords * kWordSize);
  ByteWriter writer(&bytes);
  writer.Write<int32_t>(raw.allocatedWords);
  writer.Write<int32_t>(raw.bitCount);
  writer.Write<int32_t>(raw.setCount);
  writer.Write<int32_t>(raw.usedWords);
  for (int32_t i = 0; i < raw.allocatedWords; ++i) writer.Write<uint32_t>(raw.words[i]);
  return bytes;
}

}  // namespace

Path RowOffsetIndex::PathFor(const Path& dataFilePath) {
  constexpr std::u16string_view kKeptExtension = u".pvf";
  constexpr size_t kShortestNameWithKeptExtension = 7;
  std::u16string name = dataFilePath.Text();
  if (name.empty()) return {};
  const bool keep = name.size() >= kShortestNameWithKeptExtension &&
                    EqualsNoCase(dataFilePath.GetExtension(), kKeptExtension);
  name[name.size() - 1 - (keep ? kKeptExtension.size() : 0)] = u'x';
  return Path(name);
}

bool RowOffsetIndex::Fail(int32_t error) {
  m_lastError = error;
  return false;
}

int64_t RowOffsetIndex::PlaceOfOrdinal(int64_t ordinal) const {
  return kHeaderSize + ordinal * BytesPerBlock();
}

int64_t RowOffsetIndex::OrdinalOf(int32_t block) const {
  if (!HasGaps(m_blocks)) return block;
  const size_t slot = block % kCacheSlots;
  const bool isCached = slot < m_cache.size() && m_cache[slot].number == block;
  return isCached ? m_cache[slot].ordinal : m_blocks.CountSetUpTo(block) - 1;
}

bool RowOffsetIndex::ReadBlock(int64_t ordinal, uint8_t* entries) {
  const int64_t place = PlaceOfOrdinal(ordinal);
  if (!m_mayBeTorn) return Check(m_file.ReadAt(place, entries, BytesPerBlock()));
  size_t count = 0;
  if (!Check(m_file.ReadAt(place, entries, BytesPerBlock(), &count))) return false;
  // The disk can have the page and the old size of the file, which then ends amid an entry.
  count -= count % m_offsetWidth;
  std::fill(entries + count, entries + BytesPerBlock(), 0);
  DropOldBitmap(ordinal, {entries, static_cast<size_t>(BytesPerBlock())});
  return true;
}

// A block takes the place of the bitmap of those before it, which a power cut can bring back.
void RowOffsetIndex::DropOldBitmap(int64_t ordinal, std::span<uint8_t> entries) const {
  ByteReader reader(entries);
  const int64_t words = reader.Read<uint32_t>();
  const int64_t bitCount = reader.Read<uint32_t>();
  const int64_t setCount = reader.Read<uint32_t>();
  if (ordinal == 0 || bitCount != ordinal || setCount != ordinal || words > kMaxBlocks) return;
  const int64_t size = kBitmapHeaderSize + words * kWordSize;
  std::ranges::fill(entries.first(std::min<size_t>(size, entries.size())), 0);
}

bool RowOffsetIndex::Create(const Path& path, FileDisposition disposition, int32_t offsetWidth) {
  Close();
  m_file = File(path);
  m_mode = eReadWrite;
  m_share = FileShare::kReadWrite;
  m_offsetWidth = offsetWidth;
  m_fileSize = kHeaderSize + kBitmapHeaderSize;
  m_isExpendable = true;
  return Check(m_file.Open(AccessFor(m_mode), m_share, disposition)) && CopyInto(m_file, m_blocks);
}

bool RowOffsetIndex::Open(const Path& path, SubfileMode mode, FileShare share) {
  Close();
  m_file = File(path);
  m_mode = mode;
  m_share = share;
  return Check(m_file.Open(AccessFor(mode), share, FileDisposition::kOpenExisting));
}

void RowOffsetIndex::Close() {
  StopMapping();
  m_file.Close();
  DropCache();
  m_blocks = {};
  m_bitmapDisplaced = m_isExpendable = false;
  m_entryCount = m_storedEntryCount = 0;
}

bool RowOffsetIndex::Reload(int32_t offsetWidth) {
  StopMapping();
  HideRows({});
  m_offsetWidth = offsetWidth;
  m_entryCount = 0;
  if (!m_file.IsCurrent(&m_fileSize) &&
      !Check(m_file.Open(AccessFor(m_mode), m_share, FileDisposition::kOpenExisting) &&
             m_file.GetSize(&m_fileSize))) {
    return false;
  }
  if (!ReadLayout()) return false;
  m_entryCount = m_storedEntryCount;
  if (std::exchange(m_trimmedFrom, std::nullopt) == m_storedEntryCount) GetMaxObjectID(true);
  return true;
}

BitSet RowOffsetIndex::WithBlock(int32_t block) const {
  BitSet blocks = m_blocks;
  if (block == blocks.GetSize()) {
    blocks.Grow(1, /*setNew=*/true);
  } else {
    if (block > blocks.GetSize()) blocks.SetSize(block + 1);
    blocks.Set(block);
  }
  return blocks;
}

bool RowOffsetIndex::ReadLayout() {
  std::array<uint8_t, kHeaderSize> bytes;
  if (!Check(m_file.ReadAt(0, bytes.data(), bytes.size()))) return false;
  ByteReader reader(bytes);
  reader.Skip(sizeof kVersion);
  const int32_t blockCount = reader.Read<int32_t>();
  m_storedEntryCount = reader.Read<int32_t>();
  if (reader.Read<int32_t>() != m_offsetWidth || static_cast<uint32_t>(blockCount) > kMaxBlocks) {
    return Fail(kFileReadFailed);
  }

  int64_t end = 0;
  m_lastError = kFileOk;
  std::optional<BitSet> blocks =
      ReadBitmap(PlaceOfOrdinal(blockCount), blockCount, /*mostAdded=*/0, &end);
  m_bitmapDisplaced = !blocks || m_mayBeTorn;
  if (blocks) {
    m_blocks = std::move(*blocks);
  } else if (!ReadStagedBitmap(blockCount)) {
    // One that the system refuses to read is not missing.
    if (!m_mayBeTorn || m_lastError != kFileOk) return Fail(kFileReadFailed);
    // Only a table without gaps writes over its bitmap before a new one is on the disk.
    m_blocks = BitSet(BitSet::Raw{.bitCount = blockCount, .setCount = blockCount});
  }
  const int64_t slots = int64_t{m_blocks.GetSize()} * kBlockEntries;
  return (m_storedEntryCount >= 0 && m_storedEntryCount <= slots) || Fail(kFileReadFailed);
}

// Nothing unless a whole bitmap lies there, with `blockCount` set bits or up to `mostAdded` more.
// Leaves an error when the system has refused to read it.
std::optional<BitSet> RowOffsetIndex::ReadBitmap(int64_t place, int32_t blockCount,
                                                 int32_t mostAdded, int64_t* end) {
  std::array<uint8_t, kBitmapHeaderSize> header;
  if (place + kBitmapHeaderSize > m_fileSize) return std::nullopt;
  if (!Check(m_file.ReadAt(place, header.data(), header.size()))) return std::nullopt;
  ByteReader reader(header);
  const int64_t storedWords = reader.Read<uint32_t>();
  BitSet::Raw raw;
  raw.bitCount = reader.Read<int32_t>();
  raw.setCount = reader.Read<int32_t>();
  *end = place + kBitmapHeaderSize + storedWords * kWordSize;
  if (static_cast<uint32_t>(raw.bitCount) > kMaxBlocks || raw.setCount < blockCount ||
      raw.setCount > blockCount + mostAdded || *end > m_fileSize) {
    return std::nullopt;
  }

  std::vector<uint32_t> words;
  if (storedWords > 0) {
    words.resize(BitSet::WordsFor(raw.bitCount));
    if (storedWords < std::ssize(words) ||
        !Check(m_file.ReadAt(place + kBitmapHeaderSize, words.data(), words.size() * kWordSize))) {
      return std::nullopt;
    }
    raw.words = words.data();
  }
  BitSet blocks(raw);
  if (blocks.GetSetCount() != raw.setCount) return std::nullopt;
  return blocks;
}

// For a writer that died after it had begun to write new blocks. Those hold no entry yet and may be
// incomplete, so they are left out. The bitmap ends the file, but after a power cut that can have
// grown since.
bool RowOffsetIndex::ReadStagedBitmap(int32_t blockCount) {
  return FindStagedBitmap(blockCount, /*endsFile=*/true) ||
         (m_mayBeTorn && FindStagedBitmap(blockCount, /*endsFile=*/false));
}

bool RowOffsetIndex::FindStagedBitmap(int32_t blockCount, bool endsFile) {
  const int64_t first = PlaceOfOrdinal(blockCount + 1);
  const int64_t last =
      std::min(m_fileSize - kBitmapHeaderSize,
               PlaceOfOrdinal(int64_t{blockCount} + kMaxBlocksAtOnce + 1) + kMaxBitmapSize);
  for (int64_t place = first; place <= last; place += BytesPerBlock()) {
    int64_t end = 0;
    std::optional<BitSet> staged = ReadBitmap(place, blockCount + 1, kMaxBlocksAtOnce - 1, &end);
    if (!staged || (endsFile && end != m_fileSize)) continue;
    int32_t firstNew = staged->GetSize();
    for (int32_t added = staged->GetSetCount() - blockCount; added > 0; --added) {
      firstNew = staged->PrevSetBit(firstNew);
    }
    m_blocks = std::move(*staged);
    m_blocks.SetSize(firstNew);
    return true;
  }
  return false;
}

bool RowOffsetIndex::WriteCounts(File& file, int32_t blockCount, int32_t entryCount) {
  std::array<uint8_t, kHeaderSize> bytes;
  uint8_t* field = bytes.data();
  for (const int32_t value : {int32_t{kVersion}, blockCount, entryCount, m_offsetWidth}) {
    StoreLittleEndian<int32_t>(field, value);
    field += sizeof value;
  }
  if (!file.WriteAt(0, bytes)) return Fail(file.GetErrorCode());
  if (&file == &m_file) m_storedEntryCount = entryCount;
  return true;
}

bool RowOffsetIndex::WriteHeader() {
  StopMapping();
  m_trimmedFrom.reset();
  if (m_bitmapDisplaced) return Rewrite(m_blocks);
  return m_entryCount == m_storedEntryCount ||
         WriteCounts(m_file, m_blocks.GetSetCount(), m_entryCount);
}

bool RowOffsetIndex::Flush() {
  m_isExpendable = false;
  if (m_nameIsUnsynced && !SyncName()) return Fail(File::MapLastError());
  return Check(m_file.Flush());
}

bool RowOffsetIndex::SyncName() {
  m_nameIsUnsynced = !File::SyncFolder(Path(m_file.GetName()).GetDirectory());
  return !m_nameIsUnsynced;
}

bool RowOffsetIndex::AddBlock(int32_t block) {
  BitSet blocks = WithBlock(block);
  m_currentBlock = kNoBlock;
  m_currentEntries = nullptr;
  if (block != blocks.GetSize() - 1) {
    const bool isOneOfMany = ++m_blocksBetweenOthers > kMaxSingleBlocks;
    if (isOneOfMany && !FillGaps(&blocks)) return false;
    return Rewrite(std::move(blocks));
  }
  // After a power cut, only bitmaps without gaps can be derived, and told from entries.
  const bool waits = !m_isExpendable && (HasGaps(m_blocks) || HasGaps(blocks));
  if (waits) {
    const bool goesOn = block == m_blocks.GetSize();
    m_blocksAtOnce = goesOn ? std::min(2 * m_blocksAtOnce, kMaxBlocksAtOnce) : 1;
    const int64_t room = int64_t{kMaxBlocks} - blocks.GetSize();
    blocks.Grow(static_cast<int32_t>(std::min<int64_t>(m_blocksAtOnce - 1, room)), /*setNew=*/true);
  }
  return AppendBlocks(std::move(blocks), waits);
}

// Adds all missing blocks. Else rows that come in any order would cost a copy of the file for each
// 1024 ids. Does nothing where a few rows are far apart. Only blocks with rows count for that: with
// the empty ones that it has added, each time would allow for a file many times as long.
bool RowOffsetIndex::FillGaps(BitSet* blocks) {
  const auto isWorthIt = [&](int64_t blocksWithRows) {
    return blocks->GetSize() <= kMaxBlocksForEachWithRows * blocksWithRows;
  };
  if (!isWorthIt(blocks->GetSetCount())) return true;
  int64_t blocksWithRows = 1;
  std::vector<uint8_t> entries(BytesPerBlock());
  for (int64_t ordinal = 0; ordinal < m_blocks.GetSetCount(); ++ordinal) {
    if (!ReadBlock(ordinal, entries.data())) return false;
    blocksWithRows += !IsAllZeros(entries);
  }
  if (isWorthIt(blocksWithRows)) blocks->SetAll();
  return true;
}

bool RowOffsetIndex::AppendBlocks(BitSet blocks, bool waits) {
  const std::vector<uint8_t> bitmap = EncodeBitmap(blocks);
  const int64_t blockPlace = PlaceOfOrdinal(m_blocks.GetSetCount());
  const int64_t bitmapPlace = PlaceOfOrdinal(blocks.GetSetCount());
  const int64_t end = bitmapPlace + std::ssize(bitmap);

  // As a rule the bitmap is staged at its final place. Where the old one reaches that far, it goes
  // whole blocks further, clear of the old one and of the final place.
  const int64_t oldSize = kBitmapHeaderSize + BitSet::WordsFor(m_blocks.GetSize()) * kWordSize;
  const bool overlaps = m_fileSize > bitmapPlace && oldSize > bitmapPlace - blockPlace;
  const int64_t blocksFurther = overlaps ? std::ssize(bitmap) / BytesPerBlock() + 1 : 0;
  const int64_t stagingPlace = bitmapPlace + blocksFurther * BytesPerBlock();
  const int64_t stagingEnd = stagingPlace + std::ssize(bitmap);

  const bool staged = Check(
      m_file.Reserve(blockPlace, stagingEnd - blockPlace) && m_file.WriteAt(stagingPlace, bitmap) &&
      (m_fileSize <= stagingEnd || m_file.SetLength(stagingEnd)) && (!waits || m_file.Flush()));
  if (!staged) {
    m_file.IsCurrent(&m_fileSize);
    return false;
  }
  m_fileSize = stagingEnd;

  m_bitmapDisplaced = true;
  if (!Check(m_file.WriteAt(blockPlace, std::vector<uint8_t>(bitmapPlace - blockPlace)) &&
             (!overlaps || m_file.WriteAt(bitmapPlace, bitmap)) && (!waits || m_file.Flush())) ||
      !WriteCounts(m_file, blocks.GetSetCount(), m_entryCount)) {
    return false;
  }
  m_bitmapDisplaced = false;
  m_blocks = std::move(blocks);
  if (overlaps && m_file.SetLength(end)) m_fileSize = end;
  return true;
}

// Moving blocks within the file could not be taken up again after a kill, so it is written anew.
// The entry of `changed` gets its new position in the same step.
bool RowOffsetIndex::Rewrite(BitSet blocks, Entry changed) {
  File copy(m_file.GetName() + u".new");
  if (!copy.CreateCompanion(m_file.GetDescriptor())) return Fail(copy.GetErrorCode());
  int64_t size = 0;
  bool done = CopyInto(copy, blocks, changed) &&
              ((copy.Flush() && copy.GetSize(&size)) || Fail(copy.GetErrorCode()));
  copy.Close();
  done = done && (File::Replace(copy.GetName(), m_file.GetName()) || Fail(File::MapLastError()));
  if (!done) {
    copy.Delete();
    return false;
  }

  // Should memory run out now, nothing may go to the file that has lost its name.
  StopMapping();
  m_file.Close();
  DropCache();
  m_hiddenRows.clear();
  m_blocks = std::move(blocks);
  m_bitmapDisplaced = false;
  m_hasUnsyncedEntries = m_nameIsUnsynced = true;
  m_storedEntryCount = m_entryCount = std::max(m_entryCount, changed.objectId);
  m_fileSize = size;
  // Either file has every row that there is so far, so a failure here takes nothing back. The next
  // Flush tries again.
  Guarded([&] {
    m_hasUnsyncedEntries = !SyncName();
    Check(m_file.Open(AccessFor(m_mode), m_share, FileDisposition::kOpenExisting));
    return S_OK;
  });
  // A changed entry counts from now on. Called a failure, it would have the space of its record
  // freed. TableSubfile::Recover opens the file again.
  return m_file.IsOpen() || changed.objectId != kNoObjectId;
}

// Writes a whole file with the given blocks: the present ones without the rows that are hidden, and
// zeros for any other.
bool RowOffsetIndex::CopyInto(File& copy, const BitSet& blocks, Entry changed) {
  std::vector<uint8_t> entries(BytesPerBlock());
  int64_t oldOrdinal = 0;
  int64_t ordinal = 0;
  for (int32_t block = blocks.NextSetBit(kNoBlock); block != kNoBlock;
       block = blocks.NextSetBit(block)) {
    if (!HasBlock(block)) {
      std::ranges::fill(entries, 0);
    } else if (!ReadBlock(oldOrdinal++, entries.data())) {
      return false;
    }
    ClearHiddenRows(block, entries.data());
    if (changed.objectId != kNoObjectId && BlockOf(changed.objectId) == block) {
      StoreOffset(entries.data() + OffsetInBlock(changed.objectId), m_offsetWidth,
                  changed.position);
    }
    // A file from elsewhere may be one big hole, which is not to be filled.
    const int64_t place = PlaceOfOrdinal(ordinal++);
    if (IsAllZeros(entries)) continue;
    if (!copy.WriteAt(place, entries)) return Fail(copy.GetErrorCode());
  }
  if (!copy.WriteAt(PlaceOfOrdinal(ordinal), EncodeBitmap(blocks))) {
    return Fail(copy.GetErrorCode());
  }
  return WriteCounts(copy, blocks.GetSetCount(), std::max(m_entryCount, changed.objectId));
}

}  // namespace tabrinx
