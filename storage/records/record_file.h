#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "platform/file_mapping.h"
#include "storage/records/subfile_mode.h"
#include "system/files/file.h"

namespace tabrinx {

// The start of a data file; record_file.cc has the layout.
struct FileHeader {
  static constexpr int64_t kSize = 40;
  static constexpr uint32_t kCurrentVersion = 3;
  // Version 3, in a file whose row-offset file may still have its side name.
  static constexpr uint32_t kVersionDuringSwap = 0x10003;

  // The bytes before the data of each record.
  int32_t RecordHeaderLength() const { return version == 1 ? 4 + offsetWidth : 4; }

  uint32_t version = kCurrentVersion;
  int32_t rowCount = 0;
  int32_t maxRecordSize = 0;
  int32_t offsetWidth = 5;
  int64_t freeSpace = 0;
  int64_t fileSize = kSize;
  int64_t tableHeaderPosition = 0;
};

// A part of a data file.
struct FileExtent {
  int64_t begin = 0;
  int64_t end = 0;
};

// The bytes of a data file: reads ahead for scans and makes runs of short writes through mappings,
// so that neither costs a system call for each record. Where records go is the business of the
// TableSubfile that owns this object. Failures leave a FileError in GetLastError().
class RecordFile {
 public:
  bool Open(std::u16string_view path, SubfileMode mode, FileShare share,
            FileDisposition disposition);
  void Close();
  bool IsOpen() const { return m_file.IsOpen(); }
  bool IsOpenElsewhere() const { return m_file.IsOpenElsewhere(); }
  int GetDescriptor() const { return m_file.GetDescriptor(); }
  int32_t GetLastError() const { return m_file.GetErrorCode(); }

  // Forgets what was read, turns to the file that now has the name, and reads its header.
  bool Reload(FileHeader* header);
  // The length of the file as of Reload() and this object's own writes.
  int64_t GetSize() const { return m_size; }

  bool WriteHeader(const FileHeader& header);
  bool WriteVersion(uint32_t version);
  bool WriteTableHeaderPosition(int64_t position);

  // See File::IsWritten. To ask the system about each record takes longer than to read them, so
  // `written` keeps what it has said last. That is empty at first, and belongs to one pass over the
  // rows: it would not hold after a change of the file.
  bool IsWritten(int64_t position, int64_t size, FileExtent* written) const;
  // Whether Reload() has turned to another file since this was last asked.
  bool TakeWasReplaced() { return std::exchange(m_wasReplaced, false); }

  // The `size` bytes at `position`, valid until the next call; null when they cannot be read.
  const uint8_t* View(int64_t position, int64_t size) {
    const Window& window = m_windows[m_currentWindow];
    if (!window.Covers(position, size)) [[unlikely]]
      return ViewThroughOtherWindow(position, size);
    return window.At(position);
  }

  // Bytes that are written one after the other.
  using Pieces = std::initializer_list<std::span<const uint8_t>>;

  // Over bytes that are in use. If they lie within a page, a kill leaves the old ones or the new.
  bool Overwrite(int64_t position, Pieces pieces);
  // Over bytes to which nothing points, for a record of `recordSize` bytes that comes or has gone.
  // A kill can leave any mixture of old and new.
  bool WriteUnused(int64_t position, int64_t recordSize, Pieces pieces);
  // For a record behind all others. May make the file longer than the record needs.
  bool Append(int64_t position, std::span<const uint8_t> head, std::span<const uint8_t> data);
  // Extends the file to `length`, with disk space.
  bool Reserve(int64_t length);
  // Ends writing through the mappings, and costs nothing more when the length is right already.
  bool SetLength(int64_t length);
  bool Flush() { return m_file.Flush(); }
  bool HasMissedSync() const { return m_file.HasMissedSync(); }

 private:
  // A copy of a part of the file. There are several, because a scan of a table with rewritten rows
  // jumps between as many places, each of which moves on.
  struct Window {
    bool Covers(int64_t position, int64_t size) const {
      return position >= begin && position + size <= end;
    }
    uint8_t* At(int64_t position) const { return bytes.get() + (position - begin); }

    int64_t begin = 0;
    int64_t end = 0;
    int64_t capacity = 0;
    uint64_t lastUse = 0;
    std::unique_ptr<uint8_t[]> bytes;
  };
  struct Read {
    size_t window;
    int64_t begin;
    int64_t size;
  };
  // A look-up reads about two average records, within these bounds.
  static constexpr int64_t kMinLookUpSize = 64;
  static constexpr int64_t kMaxLookUpSize = 512;
  static constexpr size_t kReadAheadWindows = 8;
  static constexpr size_t kLongRecordWindow = kReadAheadWindows;

  const uint8_t* ViewThroughOtherWindow(int64_t position, int64_t size);
  Read PlanRead(int64_t position) const;
  bool Fill(const Read& read, int64_t neededEnd);
  void DropWindows();
  void UpdateWindows(int64_t position, std::span<const uint8_t> bytes);
  bool WriteBytes(int64_t position, std::span<const uint8_t> bytes);
  bool Write(int64_t position, Pieces pieces);
  void CopyToMapping(uint8_t* address, int64_t position, Pieces pieces);
  bool StoreDifference(int64_t position, std::span<const uint8_t> bytes);
  bool MapForAppending(int64_t position, int64_t size);
  uint8_t* FindInStretch(int64_t position, int64_t size);
  void StopMapping();

  File m_file;
  SubfileMode m_mode = eReadOnly;
  FileShare m_share = FileShare::kReadWrite;
  int64_t m_size = 0;
  bool m_wasReplaced = false;

  std::array<Window, kReadAheadWindows + 1> m_windows;
  size_t m_currentWindow = 0;
  uint64_t m_useCounter = 0;
  int64_t m_lookUpSize = kMaxLookUpSize;

  std::vector<uint8_t> m_joinBuffer;
  FileMapping m_appendMapping;
  int64_t m_unmappedAppends = 0;
  int64_t m_lastReservation = 0;

  // For writes between other records: the stretch of the last one, and how many went there in a
  // row.
  FileMapping m_stretchMapping;
  int64_t m_stretchBegin = 0;
  int64_t m_stretchWrites = 0;
};

}  // namespace tabrinx
