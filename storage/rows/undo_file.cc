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

RowUndo Decode(std::span<const uint8_t> bytes) {
  ByteReader reader(bytes);
  RowUndo undo;
  undo.objectId = reader.Read<int32_t>();
  for (auto count = reader.Read<uint32_t>(); count > 0 && reader.Ok(); --count) {
    const auto tableFile = reader.Read<uint32_t>();
    const std::span<const uint8_t> record = reader.ReadBytes(reader.Read<uint32_t>());
    undo.records[tableFile].assign(record.begin(), record.end());
  }
  return reader.Ok() && undo.objectId > 0 ? undo : RowUndo();
}

}  // namespace

UndoFile::UndoFile(const TableSubfile& rowFile)
    : m_file(Path(rowFile.GetPath().GetDirectory(), rowFile.GetPath().GetBaseName(), u"undo")),
      m_rowFile(&rowFile) {}

bool UndoFile::Load() {
  std::vector<uint8_t> bytes;
  m_isLoaded = File::ReadSnapshot(GetName(), &bytes) || File::MapLastError() == kFileNotFound;
  m_isEmpty = m_isLoaded && bytes.empty();
  m_pending = m_isLoaded ? Decode(bytes) : RowUndo();
  return m_isLoaded;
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
