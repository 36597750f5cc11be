#include "system/files/file_status.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <ctime>
#include <iomanip>
#include <sstream>

#include "platform/file_sharing.h"

namespace tabrinx {

FileAccessMode FileStatus::GetAccessMode() {
  if (!Load()) return FileAccessMode::kUnknown;
  return m_facts->writable ? FileAccessMode::kReadWrite : FileAccessMode::kRead;
}

String FileStatus::GetAccessText() {
  if (!Load()) return {};
  return m_facts->writable ? u"R/W" : u"R";
}

uint64_t FileStatus::GetSize() { return Load() ? m_facts->size : 0; }

String FileStatus::GetSizeText() {
  constexpr uint64_t kKilobyte = 1024;
  const uint64_t size = GetSize();
  if (size == 0) return {};
  return FormatText(u"%d KB", std::max<uint64_t>((size + kKilobyte / 2) / kKilobyte, 1));
}

int64_t FileStatus::GetTime(FileTime which) {
  if (!Load()) return 0;
  switch (which) {
    case FileTime::kLastAccess:
      return m_facts->lastAccess;
    case FileTime::kCreation:
      return m_facts->creation;
    case FileTime::kLastModification:
      return m_facts->lastModification;
  }
  return 0;
}

String FileStatus::GetTimeText(FileTime which) {
  if (!Load()) return {};
  const std::time_t time = GetTime(which);
  std::tm local;
  tzset();
  if (localtime_r(&time, &local) == nullptr) return {};
  std::ostringstream text;
  text.imbue(std::locale::classic());
  text << std::put_time(&local, "%c");
  return FromUtf8(text.str());
}

bool FileStatus::Load() {
  if (m_facts) return true;
  struct statx status;
  if (statx(AT_FDCWD, NativeFileName(m_path).c_str(), 0, STATX_BASIC_STATS | STATX_BTIME,
            &status) != 0) {
    return false;
  }
  const bool knowsCreation = status.stx_mask & STATX_BTIME;
  m_facts = {.size = status.stx_size,
             .lastAccess = status.stx_atime.tv_sec,
             .creation = (knowsCreation ? status.stx_btime : status.stx_mtime).tv_sec,
             .lastModification = status.stx_mtime.tv_sec,
             .writable = (status.stx_mode & (S_IWUSR | S_IWGRP | S_IWOTH)) != 0};
  return true;
}

}  // namespace tabrinx
