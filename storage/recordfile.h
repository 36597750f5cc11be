#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "platform/filemapping.h"
#include "system/files.h"

namespace tabrinx {

// The start of a data file; recordfile.cc has the layout.
struct FileHeader {
  static constexpr int64_t kSize = 40;
  static constexpr uint32_t kCurrentVersion = 3;

  uint32_t version = kCurrentVersion;
  int32_t rowCount = 0;
  int32_t maxRecordSize = 0;
  int32_t offsetWidth = 5;
  int64_t freeSpace = 0;
  int64_t fileSize = kSize;
  int64_t tableHeaderPosition = 0;
};

// The bytes of a data file: reads ahead for scans and appends through a mapping, so that neither
// costs a system call for each record. What the records mean is the business of TableSubfile,
// which owns this object. Failures leave a FileError in GetLastError().
class RecordFile {
 public:
  bool Open(std::u16string_view path, FileAccess access, FileShare share,
            FileDisposition disposition);
  void Close();
  bool IsOpen() const { return m_file.IsOpen(); }
  bool IsOpenElsewhere() const { return m_file.IsOpenElsewhere(); }
  int32_t GetLastError() const { return m_lastError; }

 private:
  File m_file;
  int32_t m_lastError = kFileOk;
};

}  // namespace tabrinx
