// The undo file, "<base name>.undo". Only a table with out-of-line fields can have one, and it is
// empty except during an update.
//
//   0  i32  object id
//   4  u32  number of records
//   8       records: u32 number of the table file, u32 length, the data
//
// It is written into an empty file before the first table file is touched, so contents that are cut
// short mean that there is nothing to undo.

#include "storage/rows/undo_file.h"

#include <array>
#include <utility>

#include "platform/little_endian.h"

namespace tabrinx {
namespace {

std::vector<uint8_t> Encode(const RowUndo& undo) {
  std::vector<uint8_t> bytes;
  ByteWriter writer(&bytes);
  writer.Write<int32_t>(undo.objectId);
  writer.Write<uint32_t>(static_cast<uint32_t>(undo.records.size()));
  for (const auto& [tableFile, record] : undo.records) {
    writer.Write<uint32_t>(tableFile);
    writer.Write<uint32_t>(static_cast<uint32_t>(record.size()));
    writer.WriteBytes(record.data(), record.size());
  }
  return bytes;
}

}  // namespace

UndoFile::UndoFile(const TableSubfile& rowFile)
    : m_file(Path(rowFile.GetPath().GetDirectory(), rowFile.GetPath().GetBaseName(), u"undo")),
      m_rowFile(&rowFile) {}

bool UndoFile::Load(std::span<const std::unique_ptr<TableSubfile>> tableFiles) {
  m_pending = {};
  m_isLoaded = m_isEmpty = false;
  File file(GetName());
  if (file.OpenUnnoticed()) {
    m_isLoaded = Read(file, tableFiles);
  } else {
    m_isLoaded = m_isEmpty = file.GetErrorCode() == kFileNotFound;
  }
  return m_isLoaded;
}

// No length is trusted, since the file may be a hole that takes no space on the disk. An old record
// is no longer than the file that it was in, unless a repair has cut that off since; then every
// page of it must have been written here. That file may be a hole as well, so the same holds for
// what lies far on in this one.
bool UndoFile::Read(File& file, std::span<const std::unique_ptr<TableSubfile>> tableFiles) {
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

bool UndoFile::Sync() { return !m_file.IsOpen() || m_file.Flush(); }

}  // namespace tabrinx
