// The undo file, "<base name>.undo". Only a table with out-of-line fields can have one, and it is
// empty except during an update.
//
//   0  i32  object id
//   4  u32  number of records
//   8       records: u32 number of the table file, u32 length, the data
//           u64 checksum of all that
//
// It is written into an empty file before the first table file is touched, so contents that are cut
// short mean that there is nothing to undo. After a power cut they can also be a mixture of all
// that was there since the last wait for the disk, which the checksum tells. Earlier versions write
// none. Their contents do not count after a restart.

#include "storage/rows/undo_file.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "platform/little_endian.h"

namespace tabrinx {
namespace {

// Each update waits for this. A CRC-32 would take six times as long, since these sums do not wait
// for each other, and as much as a tenth of an update of 100 KB.
uint64_t Checksum(std::span<const uint8_t> bytes) {
  constexpr uint64_t kFactor = 0x9E3779B97F4A7C15;
  std::array<uint64_t, 8> sums = {1, 2, 3, 4, 5, 6, 7, 8};
  for (; bytes.size() >= sizeof sums; bytes = bytes.subspan(sizeof sums)) {
#pragma GCC unroll 8
    for (size_t i = 0; i < sums.size(); ++i) {
      const auto word = LoadLittleEndian<uint64_t>(&bytes[i * sizeof(uint64_t)]);
      sums[i] = std::rotl(sums[i] ^ word, 29) * kFactor;
    }
  }
  uint64_t checksum = 0;
  for (const uint64_t sum : sums) checksum = (checksum ^ sum) * kFactor;
  for (const uint8_t byte : bytes) checksum = (checksum ^ byte) * kFactor;
  return checksum;
}

std::vector<uint8_t> Encode(const RowUndo& undo) {
  size_t size = 2 * sizeof(uint32_t) + sizeof(uint64_t);
  for (const auto& [tableFile, record] : undo.records) size += 2 * sizeof(uint32_t) + record.size();
  std::vector<uint8_t> bytes;
  bytes.reserve(size);
  ByteWriter writer(&bytes);
  writer.Write<int32_t>(undo.objectId);
  writer.Write<uint32_t>(static_cast<uint32_t>(undo.records.size()));
  for (const auto& [tableFile, record] : undo.records) {
    writer.Write<uint32_t>(tableFile);
    writer.Write<uint32_t>(static_cast<uint32_t>(record.size()));
    bytes.insert(bytes.end(), record.begin(), record.end());
  }
  writer.Write<uint64_t>(Checksum(bytes));
  return bytes;
}

}  // namespace

UndoFile::UndoFile(const TableSubfile& rowFile)
    : m_file(Path(rowFile.GetPath().GetDirectory(), rowFile.GetPath().GetBaseName(), u"undo")),
      m_rowFile(&rowFile) {}

bool UndoFile::Load(std::span<const std::unique_ptr<TableSubfile>> tableFiles, bool mayBeTorn) {
  m_pending = {};
  m_isLoaded = m_isEmpty = false;
  File file(GetName());
  if (file.OpenUnnoticed()) {
    // A page that the power cut has made unreadable is one that is missing.
    m_isLoaded = Read(file, tableFiles, mayBeTorn) || mayBeTorn;
  } else {
    m_isLoaded = m_isEmpty = file.GetErrorCode() == kFileNotFound;
  }
  return m_isLoaded;
}

// No length is trusted, since the file may be a hole that takes no space on the disk. An old record
// is no longer than the file that it was in, unless a repair has cut that off since; then every
// page of it must have been written here. That file may be a hole as well, so the same holds for
// what lies far on in this one.
bool UndoFile::Read(File& file, std::span<const std::unique_ptr<TableSubfile>> tableFiles,
                    bool mayBeTorn) {
  constexpr int64_t kMostUnwritten = 256 << 20;
  int64_t size = 0;
  if (!file.GetSize(&size)) return false;
  m_isEmpty = size == 0;
  int64_t position = 0;
  std::array<uint8_t, 2 * sizeof(uint32_t)> numbers;
  const auto hasNumbers = [&] { return size - position >= std::ssize(numbers); };
  const auto readNumbers = [&] {
    position += std::ssize(numbers);
    return file.ReadAt(position - std::ssize(numbers), numbers.data(), numbers.size());
  };

  if (!hasNumbers()) return true;
  if (!readNumbers()) return false;
  RowUndo undo{LoadLittleEndian<int32_t>(numbers.data()), {}};
  const auto count = LoadLittleEndian<uint32_t>(&numbers[4]);
  if (undo.objectId <= 0 || count > tableFiles.size()) return true;
  for (uint32_t i = 0; i < count; ++i) {
    if (!hasNumbers()) return true;
    if (!readNumbers()) return false;
    const auto tableFile = LoadLittleEndian<uint32_t>(numbers.data());
    const int64_t length = LoadLittleEndian<uint32_t>(&numbers[4]);
    if (tableFile >= tableFiles.size() || length > size - position) return true;
    const bool isPlausible =
        position + length <= kMostUnwritten && length <= tableFiles[tableFile]->GetDataFileSize();
    if (!isPlausible && !file.IsWritten(position, length)) return true;
    std::vector<uint8_t>& record = undo.records[tableFile];
    record.resize(length);
    if (!file.ReadAt(position, record.data(), length)) return false;
    position += length;
  }
  if (hasNumbers()) {
    if (!readNumbers()) return false;
    const std::vector<uint8_t> whole = Encode(undo);
    if (!std::ranges::equal(numbers, std::span(whole).last(numbers.size()))) return true;
  } else if (mayBeTorn) {
    return true;
  }
  m_pending = std::move(undo);
  return true;
}

bool UndoFile::OpenForWriting() {
  return m_file.IsCurrent() || m_file.OpenCompanion(m_rowFile->GetDescriptor());
}

bool UndoFile::Save(RowUndo undo) {
  if (!OpenForWriting() || (!m_isEmpty && !m_file.SetLength(0))) return false;
  m_isEmpty = false;
  if (!m_file.WriteAt(0, Encode(undo))) return false;
  m_pending = std::move(undo);
  return true;
}

bool UndoFile::Clear() {
  if (!OpenForWriting() || !m_file.SetLength(0)) return false;
  m_isEmpty = true;
  m_pending = {};
  return true;
}

}  // namespace tabrinx
