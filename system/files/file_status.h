#pragma once

#include <cstdint>
#include <optional>

#include "system/text/wide_string.h"

namespace tabrinx {

enum class FileAccessMode : int32_t { kUnknown = -1, kRead = 4, kReadWrite = 6 };

enum class FileTime : int32_t { kLastAccess = 0, kCreation = 1, kLastModification = 2 };

// Facts about one file or folder, read on first use and kept. While they cannot be read every
// answer is 0, kUnknown or the empty text, and the next call tries again. One thread at a time.
class FileStatus {
 public:
  explicit FileStatus(TextView path) : m_path(path) {}

  // A file without any write permission bit is read-only, for root too.
  FileAccessMode GetAccessMode();
  // "R" or "R/W".
  String GetAccessText();

  uint64_t GetSize();
  // "2 KB": rounded, but at least 1; empty for an empty file.
  String GetSizeText();

  // Seconds since 1970. Where the file system keeps no creation time, the last modification.
  int64_t GetTime(FileTime which);
  // Local time as "Sun Sep  9 01:46:40 2001", whatever the host's locale.
  String GetTimeText(FileTime which);

 private:
  struct Facts {
    uint64_t size;
    int64_t lastAccess;
    int64_t creation;
    int64_t lastModification;
    bool writable;
  };

  bool Load();

  String m_path;
  std::optional<Facts> m_facts;
};

}  // namespace tabrinx
