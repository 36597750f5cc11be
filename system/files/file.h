#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/file_sharing.h"
#include "platform/hresult.h"

namespace tabrinx {

// What File::GetErrorCode and File::MapLastError answer.
enum FileError : int32_t {
  kFileOk = 0,
  kFileNotFound = 2,
  kFilePathNotFound = 3,
  kFileAccessDenied = 5,
  kFileNotOpen = 6,
  kFileSeekError = 25,
  kFileSharingViolation = 32,
  kFileDiskFull = 39,
  kFileExists = 80,
  kFileCannotMake = 82,
  kFileOtherError = -1,
  kFileReadFailed = -2,
  kFileWriteFailed = -3,
};

// The negative errors have no code of their own, and give kErrFileIo.
HRESULT ResultFromFileError(int32_t error);
// Leaves a record with the cause and the file's name, and returns the cause: for where the caller's
// own result tells less.
HRESULT ReportFileError(int32_t error, std::u16string_view fileName);

enum class SeekOrigin { kBegin, kCurrent, kEnd };

// A named file and, while it is open, its descriptor.
//
// Every opener says what it does (FileAccess) and what others may do meanwhile (FileShare); a
// conflict is kFileSharingViolation. While anybody, in this process or another, has a file open,
// it can be neither deleted, moved nor created anew. See docs/durability.md.
//
// Nothing throws and nothing is buffered: a failed call returns false and leaves its FileError in
// GetErrorCode(), or for the static operations in MapLastError(). One thread at a time.
class File {
 public:
  File() = default;
  explicit File(std::u16string_view name);
  File(File&& other) noexcept;
  File& operator=(File&& other) noexcept;
  ~File();

  // Closes the file first. A file without any write permission bit refuses writers, root too.
  bool Open(FileAccess access, FileShare share, FileDisposition disposition,
            bool deleteOnClose = false);
  // For a file that goes with another, as an index goes with its table. `model` is the descriptor
  // of that one. When created, the file gets its owner, group and permissions; until then, and
  // where `model` is -1, nobody else can read it. Both open it for reading and writing: the first
  // shares it, and opens one that exists; the second makes it anew, whoever has an old one open.
  bool OpenCompanion(int model);
  bool CreateCompanion(int model);
  // Opens an existing file for reading, without counting as an opener, at a third of the cost. Only
  // for files that are never deleted or moved on the strength of having no opener.
  bool OpenUnnoticed();
  // Takes the first free name of MakeTempFileName's series and creates it in the same step, for
  // reading and writing by this object alone. Use this rather than opening such a name. With
  // deleteOnClose the name is free again at once.
  bool CreateTemporary(std::u16string_view prefix, std::u16string_view extension,
                       bool deleteOnClose = true);
  // With deleteOnClose the file is deleted now, unless somebody else has it open.
  void Close();
  bool IsOpen() const { return m_handle.descriptor >= 0; }

  const std::u16string& GetName() const { return m_name; }
  int32_t GetErrorCode() const { return m_error; }

  // At the file position. A read stops short only at the end of the file; a write that cannot be
  // completed fails (kFileDiskFull or kFileWriteFailed) and tells how far it came.
  bool Read(void* buffer, size_t size, size_t* bytesRead);
  bool Write(const void* buffer, size_t size, size_t* bytesWritten = nullptr);
  bool Seek(int64_t offset, SeekOrigin origin = SeekOrigin::kBegin);
  bool GetPosition(int64_t* position);

  // At `offset`, leaving the file position alone. Without `bytesRead`, a read that meets the end
  // of the file fails with kFileReadFailed.
  bool ReadAt(int64_t offset, void* buffer, size_t size, size_t* bytesRead = nullptr);
  bool WriteAt(int64_t offset, const void* buffer, size_t size);
  bool WriteAt(int64_t offset, std::span<const uint8_t> bytes) {
    return WriteAt(offset, bytes.data(), bytes.size());
  }
  // The whole file. One that is longer than `maxSize` counts as unreadable (kFileReadFailed): it
  // may be a hole that takes no space on the disk, and would take as much memory as it is long.
  bool ReadAll(std::vector<uint8_t>* bytes, int64_t maxSize = INT64_MAX);

  // Also works on a closed File.
  bool GetSize(int64_t* size);
  // Cuts or extends the file and leaves the file position at the new end.
  bool SetLength(int64_t length);
  // Gives the range disk space, extending the file with zeros where it is shorter.
  bool Reserve(int64_t offset, int64_t length);
  // Whether every page of the range has been written. After a power cut, those that were not read
  // as zeros. True where the file system cannot tell. If it is true, `end` receives how far the
  // written pages go on at least.
  bool IsWritten(int64_t offset, int64_t length, int64_t* end = nullptr) const;
  // Waits until the contents are on the disk, unless a SyncDeferral puts that off.
  bool Flush();
  // Whether that has failed since the file was opened. The system tells only once of what it could
  // not store, so a later Flush() can succeed without it.
  bool HasMissedSync() const { return m_hasMissedSync; }
  // Sends the contents on their way to the disk, where they would go within half a minute anyway.
  void StartFlush() const;

  // False when the name now belongs to another file (see Replace) or to none, and when closed.
  // Whoever keeps a file open asks this on taking a lock, and reopens. Tells the size on the way.
  bool IsCurrent(int64_t* size = nullptr) const;
  // Whether both are open, and on one file, by whatever names.
  bool IsSameFile(const File& other) const;
  // Whether any other File, in this process or another, has this open file open.
  bool IsOpenElsewhere() const;
  // While one lives, others who make one for this file wait, and so do those who open it. The file
  // must be open, and stay so.
  FileGate PassGate() const { return FileGate(m_handle); }
  // For FileMapping, companions and the byte locks of platform/file_sharing.h; -1 when closed.
  int GetDescriptor() const { return m_handle.descriptor; }

  bool IsReadOnly() const { return IsReadOnly(m_name); }
  bool Exists() const { return Exists(m_name); }
  bool Delete() const { return Delete(m_name); }
  // Refuses when anybody else has the file open. Nobody can come between the test and the deletion.
  bool DeleteWhileOpen();
  bool CopyTo(std::u16string_view target, bool failIfExists) const {
    return Copy(m_name, target, failIfExists);
  }

  // True for folders too.
  static bool Exists(std::u16string_view name);
  // Exists and has no write permission bit.
  static bool IsReadOnly(std::u16string_view name);
  // Refuses open and read-only files. Removes a symbolic link itself.
  static bool Delete(std::u16string_view name);
  // Delete that ignores holders. They keep the file, and IsCurrent tells them that it is gone.
  static bool Remove(std::u16string_view name);
  // Refuses an open source and an existing target.
  static bool Move(std::u16string_view from, std::u16string_view to);
  // Puts `from`, which the caller has flushed and closed, in the place of `to` in one step. It
  // keeps its own rights (see CreateCompanion). Those who have the old file open keep it until they
  // reopen.
  static bool Replace(std::u16string_view from, std::u16string_view to);
  // Flush for a file that need not be open, whoever has written to it.
  static bool SyncContents(std::u16string_view name);
  // Waits until the names in the folder are on the disk. No other call does: a file that was
  // created, moved, replaced or deleted may be as before after a power cut.
  static bool SyncFolder(std::u16string_view folder);
  static bool Copy(std::u16string_view from, std::u16string_view to, bool failIfExists);
  // Makes the folder and its missing parents; true when it is there afterwards.
  static bool CreateDirectoryTree(std::u16string_view path);
  // Deletes all that can be deleted, never following a link; true when the folder is gone.
  static bool RemoveDirectoryTree(std::u16string_view path);
  // The FileError of the static operation that has just failed on this thread.
  static int32_t MapLastError();

 private:
  bool Report(int32_t error);
  bool OpenCompanion(int model, FileShare share, FileDisposition disposition);

  std::u16string m_name;
  std::string m_nativeName;
  SharedFileHandle m_handle;
  int32_t m_error = kFileOk;
  bool m_deleteOnClose = false;
  bool m_hasMissedSync = false;
};

// The length of an open file without its holes, which read as zeros and take no space on the disk;
// with them where the file system cannot tell. Moves the file position.
int64_t CountBytesOutsideHoles(int descriptor);

// The first of "<temporary folder>/<prefix>0.<extension>", "...1..." that does not exist. The name
// is not reserved: open it with FileDisposition::kCreatePrivate, or see File::CreateTemporary.
std::u16string MakeTempFileName(std::u16string_view prefix, std::u16string_view extension);

// Makes a new folder in the temporary folder that only this user can enter; empty after a failure.
std::u16string CreatePrivateDirectory();

// "<directory>/<prefix><random number>.<extension>" that does not exist; not reserved either.
std::u16string MakeUniqueFileName(std::u16string_view directory, std::u16string_view prefix,
                                  std::u16string_view extension);

}  // namespace tabrinx
