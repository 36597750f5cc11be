// The data file, "*.kvttable" or "*.subfile": a header, then records in no particular order.
//
//   header   0  u32  version: 3 is written; up to 3, and 9996, are read. 0x10003 is version 3
//                    during a swap of files (table_subfile_rewrite.cc).
//            4  u32  number of rows
//            8  u32  longest record ever written
//           12  u32  offset width, 4 to 7
//           16  i64  bytes held by deleted records
//           24  i64  end of the used part. A longer file has a writer, or had one that died.
//           32  i64  position of the table-header record, or 0
//
//   record   0  i32  length of the data; negated in a deleted record
//            4       version 1 only: the object id, in offset-width bytes
//                    the data
//
// A few bytes between two records may belong to neither.

#include "storage/records/record_file.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/little_endian.h"

namespace tabrinx {
namespace {

constexpr int64_t kTableHeaderPositionField = 32;

// A look-up reads little; each further read that goes on where the last ended is twice as long.
constexpr int64_t kMaxReadAhead = 128 * 1024;
// Copying this much in vain costs about as much as a system call.
constexpr int64_t kMaxSkippedGap = 4096;

// Longer records are worth a system call of their own, and not worth an extra copy.
constexpr int64_t kMaxShortRecord = 16 * 1024;

// For longer records, making the pages of a mapping writable costs more than the writes it saves.
constexpr int64_t kMaxMappedRecord = 400;
constexpr int64_t kMinReservation = 32 * 1024;
constexpr int64_t kMaxReservation = 2 * 1024 * 1024;
constexpr int64_t kStretchSize = 256 * 1024;
constexpr int64_t kWordSize = sizeof(uint64_t);

int64_t SizeOf(RecordFile::Pieces pieces) {
  int64_t size = 0;
  for (const auto piece : pieces) size += std::ssize(piece);
  return size;
}

// Reserving also fills the holes that a copying program may have left, and populating finds the
// pages whose use would raise a signal. After a refusal nothing is mapped.
bool MapReserved(File& file, int64_t position, int64_t length, FileMapping* mapping) {
  mapping->Unmap();
  if (!file.Reserve(position, length)) return false;
  if (!mapping->Map(file.GetDescriptor(), position, length)) return false;
  if (mapping->Populate(position, length)) return true;
  mapping->Unmap();
  return false;
}

}  // namespace

bool RecordFile::Open(std::u16string_view path, SubfileMode mode, FileShare share,
                      FileDisposition disposition) {
  Close();
  m_file = File(path);
  m_mode = mode;
  m_share = share;
  return m_file.Open(AccessFor(mode), share, disposition);
}

void RecordFile::Close() {
  StopMapping();
  m_windows = {};
  m_file.Close();
  m_size = 0;
}

bool RecordFile::Reload(FileHeader* header) {
  StopMapping();
  DropWindows();
  // The header before the length: a writer at work can then only make the file look too long.
  std::array<uint8_t, FileHeader::kSize> bytes;
  bool read = m_file.ReadAt(0, bytes.data(), bytes.size());
  if (!m_file.IsCurrent(&m_size)) {
    m_wasReplaced = true;
    read = m_file.Open(AccessFor(m_mode), m_share, FileDisposition::kOpenExisting) &&
           m_file.ReadAt(0, bytes.data(), bytes.size()) && m_file.GetSize(&m_size);
  }
  if (!read) return false;

  ByteReader reader(bytes);
  header->version = reader.Read<uint32_t>();
  header->rowCount = reader.Read<int32_t>();
  header->maxRecordSize = reader.Read<int32_t>();
  header->offsetWidth = reader.Read<int32_t>();
  header->freeSpace = reader.Read<int64_t>();
  header->fileSize = reader.Read<int64_t>();
  header->tableHeaderPosition = reader.Read<int64_t>();
  m_lookUpSize = header->rowCount > 0
                     ? std::clamp(m_size / header->rowCount * 2, kMinLookUpSize, kMaxLookUpSize)
                     : kMaxLookUpSize;
  return true;
}

bool RecordFile::WriteHeader(const FileHeader& header) {
  m_joinBuffer.clear();
  ByteWriter writer(&m_joinBuffer);
  writer.Write<uint32_t>(header.version);
  writer.Write<int32_t>(header.rowCount);
  writer.Write<int32_t>(header.maxRecordSize);
  writer.Write<int32_t>(header.offsetWidth);
  writer.Write<int64_t>(header.freeSpace);
  writer.Write<int64_t>(header.fileSize);
  writer.Write<int64_t>(header.tableHeaderPosition);
  return WriteBytes(0, m_joinBuffer);
}

bool RecordFile::WriteVersion(uint32_t version) {
  uint8_t bytes[sizeof version];
  StoreLittleEndian<uint32_t>(bytes, version);
  return WriteBytes(0, bytes);
}

bool RecordFile::WriteTableHeaderPosition(int64_t position) {
  uint8_t bytes[sizeof position];
  StoreLittleEndian<int64_t>(bytes, position);
  return WriteBytes(kTableHeaderPositionField, bytes);
}

bool RecordFile::IsWritten(int64_t position, int64_t size, FileExtent* written) const {
  if (position >= written->begin && position + size <= written->end) return true;
  *written = {position, position};
  return m_file.IsWritten(position, size, &written->end);
}

const uint8_t* RecordFile::ViewThroughOtherWindow(int64_t position, int64_t size) {
  const auto covering = std::ranges::find_if(
      m_windows, [&](const Window& window) { return window.Covers(position, size); });
  size_t index = covering - m_windows.begin();
  if (covering == m_windows.end()) {
    const Read read =
        size > kMaxReadAhead ? Read{kLongRecordWindow, position, size} : PlanRead(position);
    index = read.window;
    if (!Fill(read, position + size)) return nullptr;
  }
  m_currentWindow = index;
  m_windows[index].lastUse = ++m_useCounter;
  return m_windows[index].At(position);
}

// Into the window whose stretch the read continues, or else the one unused for longest. A stretch
// can also go backwards: freed space is handed out last in, first out.
RecordFile::Read RecordFile::PlanRead(int64_t position) const {
  size_t oldest = 0;
  for (size_t i = 0; i < kReadAheadWindows; ++i) {
    const Window& window = m_windows[i];
    const int64_t length = std::min(2 * (window.end - window.begin), kMaxReadAhead);
    if (length > 0 && position >= window.begin - kMaxSkippedGap &&
        position <= window.end + kMaxSkippedGap) {
      const int64_t stepBack = position < window.begin ? std::min(position, length / 2) : 0;
      return {i, position - stepBack, length};
    }
    if (window.lastUse < m_windows[oldest].lastUse) oldest = i;
  }
  return {oldest, position, m_lookUpSize};
}

bool RecordFile::Fill(const Read& read, int64_t neededEnd) {
  Window& window = m_windows[read.window];
  window.begin = window.end = 0;
  const int64_t size = std::max(neededEnd, std::min(read.begin + read.size, m_size)) - read.begin;
  if (size > window.capacity) {
    window.bytes = std::make_unique_for_overwrite<uint8_t[]>(size);
    window.capacity = size;
  }
  size_t count = 0;
  if (!m_file.ReadAt(read.begin, window.bytes.get(), size, &count)) return false;
  window.begin = read.begin;
  window.end = read.begin + static_cast<int64_t>(count);
  return window.end >= neededEnd;
}

void RecordFile::DropWindows() {
  for (Window& window : m_windows) window.begin = window.end = 0;
  m_windows[kLongRecordWindow] = {};
}

// Rather than dropping them, so that a scan that rewrites each row keeps its read-ahead.
void RecordFile::UpdateWindows(int64_t position, std::span<const uint8_t> bytes) {
  for (Window& window : m_windows) {
    const int64_t begin = std::max(position, window.begin);
    const int64_t end = std::min(position + std::ssize(bytes), window.end);
    if (begin < end) std::memcpy(window.At(begin), bytes.data() + (begin - position), end - begin);
  }
}

bool RecordFile::WriteBytes(int64_t position, std::span<const uint8_t> bytes) {
  if (!m_file.WriteAt(position, bytes)) {
    // Some of it may have been written.
    DropWindows();
    m_file.IsCurrent(&m_size);
    return false;
  }
  UpdateWindows(position, bytes);
  m_size = std::max(m_size, position + std::ssize(bytes));
  return true;
}

bool RecordFile::Write(int64_t position, Pieces pieces) {
  m_joinBuffer.clear();
  for (const std::span<const uint8_t> piece : pieces) {
    if (std::ssize(piece) <= kMaxShortRecord) {
      ByteWriter(&m_joinBuffer).WriteBytes(piece.data(), piece.size());
      continue;
    }
    // The data go before the head: the system can store their first page between the two writes,
    // and a head of zeros tells that the record is lost.
    const int64_t piecePosition = position + std::ssize(m_joinBuffer);
    if (!WriteBytes(piecePosition, piece)) return false;
    if (!WriteBytes(position, m_joinBuffer)) return false;
    position = piecePosition + std::ssize(piece);
    m_joinBuffer.clear();
  }
  return WriteBytes(position, m_joinBuffer);
}

bool RecordFile::Overwrite(int64_t position, Pieces pieces) {
  if (SizeOf(pieces) > kMaxMappedRecord) return Write(position, pieces);
  m_joinBuffer.clear();
  for (const auto piece : pieces) ByteWriter(&m_joinBuffer).WriteBytes(piece.data(), piece.size());
  return StoreDifference(position, m_joinBuffer) || WriteBytes(position, m_joinBuffer);
}

// A kill can tear a copy into a mapping, but not a single store. So this serves only where all
// bytes that change lie in one word within a page. False, with nothing written, anywhere else.
bool RecordFile::StoreDifference(int64_t position, std::span<const uint8_t> bytes) {
  const int64_t size = std::ssize(bytes);
  if (position + size > m_size) return false;
  const uint8_t* old = View(position, size);
  if (old == nullptr) return false;
  int64_t first = 0;
  int64_t last = size - 1;
  while (first < last && bytes[first] == old[first]) ++first;
  while (last > first && bytes[last] == old[last]) --last;
  const std::span<const uint8_t> changed = bytes.subspan(first, last - first + 1);

  // The word may take in bytes of a neighbour, which keep their values.
  const int64_t begin = position + first;
  const int64_t pageEnd = (begin / kSmallestPageSize + 1) * kSmallestPageSize;
  const int64_t wordBegin = std::min(begin, std::min(pageEnd, m_size) - kWordSize);
  if (begin + std::ssize(changed) > wordBegin + kWordSize) return false;
  uint8_t* address = FindInStretch(wordBegin, kWordSize);
  if (address == nullptr) return false;

  uint8_t word[kWordSize];
  std::memcpy(word, address, kWordSize);
  std::ranges::copy(changed, word + (begin - wordBegin));
  StoreInOneStep(address, LoadLittleEndian<uint64_t>(word));
  UpdateWindows(begin, changed);
  return true;
}

bool RecordFile::WriteUnused(int64_t position, int64_t recordSize, Pieces pieces) {
  uint8_t* address =
      recordSize <= kMaxMappedRecord ? FindInStretch(position, SizeOf(pieces)) : nullptr;
  if (address == nullptr) return Write(position, pieces);
  CopyToMapping(address, position, pieces);
  return true;
}

bool RecordFile::Append(int64_t position, std::span<const uint8_t> head,
                        std::span<const uint8_t> data) {
  const int64_t size = SizeOf({head, data});
  if (!m_appendMapping.Covers(position, size) && !MapForAppending(position, size)) {
    return Write(position, {head, data});
  }
  CopyToMapping(m_appendMapping.At(position), position, {head, data});
  return true;
}

void RecordFile::CopyToMapping(uint8_t* address, int64_t position, Pieces pieces) {
  uint8_t* end = address;
  for (const auto piece : pieces) end = std::ranges::copy(piece, end).out;
  UpdateWindows(position, {address, end});
}

// A refusal is no failure: the plain write that follows may still find room for the one record.
bool RecordFile::MapForAppending(int64_t position, int64_t size) {
  if (size > kMaxMappedRecord || ++m_unmappedAppends <= kWritesBeforeMapping) return false;
  const int64_t length = std::clamp(2 * m_lastReservation, kMinReservation, kMaxReservation);
  if (!MapReserved(m_file, position, length, &m_appendMapping)) {
    StopMapping();
    m_file.IsCurrent(&m_size);
    return false;
  }
  m_lastReservation = length;
  m_size = std::max(m_size, position + length);
  return true;
}

// The address of bytes within the file for a write, or null when that is to be a system call. Only
// a run of writes into one stretch is worth a mapping.
uint8_t* RecordFile::FindInStretch(int64_t position, int64_t size) {
  if (m_stretchMapping.Covers(position, size)) {
    m_stretchWrites = 0;
    return m_stretchMapping.At(position);
  }
  const int64_t begin = position - position % kStretchSize;
  if (std::exchange(m_stretchBegin, begin) != begin) m_stretchWrites = 0;
  if (++m_stretchWrites <= kWritesBeforeMapping) return nullptr;

  m_stretchWrites = 0;
  // The last record that begins in the stretch may reach out of it. The file does not grow.
  const int64_t end = std::min(begin + kStretchSize + kMaxMappedRecord, m_size);
  if (position + size > end) return nullptr;
  if (!MapReserved(m_file, begin, end - begin, &m_stretchMapping)) return nullptr;
  return m_stretchMapping.At(position);
}

void RecordFile::StopMapping() {
  m_appendMapping.Unmap();
  m_stretchMapping.Unmap();
  m_unmappedAppends = m_lastReservation = m_stretchWrites = 0;
}

bool RecordFile::Reserve(int64_t length) {
  const bool reserved = m_file.Reserve(m_size, length - m_size);
  m_file.IsCurrent(&m_size);
  return reserved;
}

bool RecordFile::SetLength(int64_t length) {
  StopMapping();
  if (length == m_size) return true;
  if (!m_file.SetLength(length)) return false;
  m_size = length;
  for (Window& window : m_windows)
    window.end = std::max(window.begin, std::min(window.end, length));
  return true;
}

}  // namespace tabrinx
