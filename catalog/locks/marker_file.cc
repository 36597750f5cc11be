// The marker file "kvt" makes a folder a Cartovault:
//
//   0  i32  catalogue version: 5 is written, 4 and 5 are read. Two bytes suffice.
//   4       the bytes DE AD BE EF; not judged
//
// It is the first file to come and the last to go. While the workspace is being created or deleted
// it holds version 0 and the letters "VOID", and its byte 4095 is locked. The bytes after that one
// carry the locks of the tables (table_lock_set.cc), so the file is never replaced.

#include "catalog/locks/marker_file.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <thread>

#include "catalog/locks/lock_file.h"
#include "catalog/locks/table_lock_set.h"
#include "catalog/locks/timestamps_file.h"
#include "catalog/system_names.h"
#include "platform/little_endian.h"
#include "storage/records/unsynced_note.h"
#include "storage/rows/table_files.h"
#include "system/files/directory_cursor.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

using namespace std::chrono_literals;

constexpr int32_t kOldestReadableVersion = 4;
constexpr uint8_t kComplete[] = {kCurrentCatalogVersion, 0, 0, 0, 0xDE, 0xAD, 0xBE, 0xEF};
constexpr uint8_t kIncomplete[] = {0, 0, 0, 0, 'V', 'O', 'I', 'D'};
constexpr int64_t kClaimByte = kWorkspaceReaderByte - 1;

// Repeats `attempt` for as long as it answers S_FALSE.
template <class Attempt>
HRESULT Retry(Attempt attempt) {
  constexpr auto kPatience = 10s;
  constexpr auto kPause = 2ms;
  for (const auto end = std::chrono::steady_clock::now() + kPatience;
       std::chrono::steady_clock::now() < end; std::this_thread::sleep_for(kPause)) {
    if (const HRESULT result = attempt(); result != S_FALSE) return result;
  }
  return kErrSchemaLockConflict;
}

bool OpenToRead(File& marker) {
  return marker.Open(FileAccess::kRead, FileShare::kReadWrite, FileDisposition::kOpenExisting);
}

// The path of a held folder would say nothing to a user who reads it in an error record.
bool OpenSilently(File& marker, FileDisposition disposition) {
  const ErrorSilencer silencer;
  return marker.Open(FileAccess::kReadWrite, FileShare::kReadWrite, disposition);
}

// A power cut can leave the size of the first contents, and zeros for the bytes.
bool IsEmpty(File& marker) {
  constexpr uint8_t kLost[sizeof kIncomplete] = {};
  uint8_t bytes[sizeof kLost + 1];
  size_t size = 0;
  if (!marker.ReadAt(0, bytes, sizeof bytes, &size)) return false;
  return size == 0 || std::ranges::equal(std::span(bytes, size), kLost);
}

HRESULT Store(File& marker, std::span<const uint8_t> contents) {
  if (marker.WriteAt(0, contents)) marker.Flush();
  return ResultFromFileError(marker.GetErrorCode());
}

// 'a' or 'd', the table's id in eight hexadecimal digits, a dot, and an ending of a table's files.
// No workspace has so many tables that an id would not begin with 0. Other people's dates do not.
// Before the dot there can be a word: earlier versions named a table's copy so while they compacted
// it or changed its fields, and a kill could leave it behind.
bool IsTableFileName(std::u16string_view name) {
  constexpr size_t kIdEnd = 9;
  constexpr std::u16string_view kCopies[] = {u"", u"_compress", u"_temp", u"tmp"};
  const std::u16string lower = ToLower(name);
  const bool hasId = (lower.starts_with(u"a0") || lower.starts_with(u"d0")) &&
                     lower.find_first_not_of(u"0123456789abcdef") == kIdEnd;
  if (!hasId) return false;
  const std::u16string word = lower.substr(kIdEnd, lower.find(u'.') - kIdEnd);
  return std::ranges::find(kCopies, word) != std::end(kCopies) && HasTableFileEnding(name);
}

// Also true for a folder that cannot be listed, which has not even the entry ".".
bool MayHaveTableFiles(const Path& folder) {
  bool isListed = false;
  for (DirectoryCursor cursor(folder); cursor.Next(); isListed = true) {
    if (IsTableFileName(cursor.GetFileName())) return true;
  }
  return !isListed;
}

// No workspace has been here, so this file can be somebody else's: ours have one size.
bool HasOthersTimestamps(const Path& folder) {
  constexpr int64_t kOwnSize = TimestampsFile::kCounterCount * sizeof(int32_t);
  File file(folder / kTimestampsFileName);
  int64_t size = 0;
  // Only a file that is missing for certain is nobody's.
  if (!file.OpenUnnoticed()) return file.GetErrorCode() != kFileNotFound;
  return !(file.GetSize(&size) && size == kOwnSize);
}

bool SaysVoid(File& marker) {
  uint8_t bytes[sizeof kIncomplete];
  return marker.ReadAt(0, bytes, sizeof bytes) && std::ranges::equal(bytes, kIncomplete);
}

// A creator that died at once has left the marker empty. But so may a faulty copy of a workspace.
bool SaysIncomplete(File& marker, const Path& folder) {
  return SaysVoid(marker) || (IsEmpty(marker) && !MayHaveTableFiles(folder));
}

}  // namespace

HRESULT ReadCatalogVersion(const Path& folder, int32_t* version) {
  File marker(folder / kMarkerFileName);
  uint8_t bytes[sizeof *version];
  size_t count = 0;
  if (!OpenToRead(marker) || !marker.ReadAt(0, bytes, sizeof bytes, &count)) {
    return ResultFromFileError(marker.GetErrorCode());
  }
  *version = count == sizeof(int32_t)    ? LoadLittleEndian<int32_t>(bytes)
             : count >= sizeof(uint16_t) ? LoadLittleEndian<uint16_t>(bytes)
                                         : 0;
  if (*version > kCurrentCatalogVersion) return E_FAIL;
  if (*version >= kOldestReadableVersion) return S_OK;
  return SaysIncomplete(marker, folder) ? kErrFileNotFound : kErrReleaseInvalid;
}

HRESULT WaitForMarker(const Path& folder) {
  return Retry([&] {
    // Closed during the pauses, or it could not be deleted.
    File marker(folder / kMarkerFileName);
    if (!OpenToRead(marker)) return ResultFromFileError(marker.GetErrorCode());
    return TestByteLock(marker.GetDescriptor(), kClaimByte, 1) == EBUSY ? S_FALSE : S_OK;
  });
}

HRESULT MarkerClaim::TryToClaim(FileDisposition disposition) {
  m_held = HeldFolder(m_name);
  if (m_held.GetPath().empty()) return ResultFromFileError(File::MapLastError());
  m_folder = Path(m_held.GetPath());
  m_file = File(m_folder / kMarkerFileName);
  if (!OpenSilently(m_file, disposition)) {
    const HRESULT result = ResultFromFileError(m_file.GetErrorCode());
    return result == E_ACCESSDENIED ? ReportError(result, (m_name / kMarkerFileName).Text())
                                    : result;
  }
  const int error = SetByteLock(m_file.GetDescriptor(), kClaimByte, 1, ByteLock::kExclusive);
  if (error == 0) return S_OK;
  m_file.Close();
  return error == EBUSY ? S_FALSE : E_FAIL;
}

HRESULT MarkerClaim::Claim() {
  return Retry([&] { return TryToClaim(FileDisposition::kOpenExisting); });
}

HRESULT MarkerClaim::ClaimForCreation() {
  bool isNew = false;
  int retriesLeft = 10;
  RETURN_IF_FAILED(Retry([&] {
    if (!File::CreateDirectoryTree(m_name)) {
      ReportError(ResultFromFileError(File::MapLastError()), m_name.Text());
      return E_FAIL;
    }
    HRESULT result = TryToClaim(FileDisposition::kCreateNew);
    isNew = result != kErrFileExists;
    if (!isNew) result = TryToClaim(FileDisposition::kOpenExisting);
    // Somebody may have finished deleting the workspace just now.
    const bool hasGone = result == kErrFileNotFound || result == kErrPathNotFound;
    if (hasGone && --retriesLeft > 0) return S_FALSE;
    return FAILED(result) && !isNew ? kErrFileExists : result;
  }));

  if (!IsIncomplete()) {
    if (!isNew || !IsEmpty(m_file)) return kErrFileExists;
    // These may be all that is left of a workspace that has lost its marker.
    DeleteMarker(/*andFolder=*/false);
    return kErrTableExists;
  }
  if (!SaysVoid(m_file) && HasOthersTimestamps(m_folder)) {
    DeleteMarker(/*andFolder=*/false);
    return ReportError(kErrFileExists, (m_name / kTimestampsFileName).Text());
  }
  DeleteWorkspaceFiles();
  return MayHaveTableFiles(m_folder) ? kErrTableExists : S_OK;
}

bool MarkerClaim::IsIncomplete() { return SaysIncomplete(m_file, m_folder); }

// Its name must be on the disk before any other file of the workspace. After a power cut nobody
// would dare to touch files that have no marker.
HRESULT MarkerClaim::MarkIncomplete() {
  RETURN_IF_FAILED(Store(m_file, kIncomplete));
  return File::SyncFolder(m_folder) ? S_OK : kErrFileIo;
}

HRESULT MarkerClaim::MarkComplete(int32_t version) {
  uint8_t contents[sizeof kComplete];
  std::ranges::copy(kComplete, contents);
  StoreLittleEndian<int32_t>(contents, version);
  return Store(m_file, contents);
}

void MarkerClaim::DeleteWorkspaceFiles() {
  for (DirectoryCursor cursor(m_folder); cursor.Next();) {
    const std::u16string& name = cursor.GetFileName();
    if (!IsTableFileName(name) && name != kTimestampsFileName) continue;
    if (!File::Delete(cursor.GetFullPath()) && cursor.IsDirectory()) {
      File::RemoveDirectoryTree(cursor.GetFullPath());
    }
  }
  for (DirectoryCursor notes(m_folder, kNotePattern); notes.Next();) {
    File::Delete(notes.GetFullPath());
  }
  File::Delete(UnsyncedNote::PathFor(m_folder / kMarkerFileName));
  DeleteDeadLockFiles(m_folder);
}

bool MarkerClaim::DeleteMarker(bool andFolder) {
  // Without the marker, nobody would dare to touch what could not be deleted just now.
  if (SaysIncomplete(m_file, m_folder) && MayHaveTableFiles(m_folder)) {
    m_file.Close();
    return false;
  }
  // The same holds for files that come back because their deletion was not on the disk.
  File::SyncFolder(m_folder);
  // Others may have it open for a moment, to find that there is no workspace.
  const HRESULT deleted = Retry([&] {
    if (m_file.DeleteWhileOpen()) return S_OK;
    return m_file.GetErrorCode() == kFileSharingViolation ? S_FALSE : E_FAIL;
  });
  m_file.Close();
  // Not with its contents: by now they could be those of somebody's new workspace.
  return SUCCEEDED(deleted) && (!andFolder || rmdir(NativeFileName(m_name).c_str()) == 0);
}

}  // namespace tabrinx
