#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "system/files/file.h"
#include "system/files/paths.h"

namespace tabrinx {

// Tells after a power cut that files were being written without a wait for the disk: the note is on
// the disk before the first such write, and says so until the last writer has synced the files.
// unsynced_note.cc has the layout of its file.
//
//   note.Join(files)         before the first write; kPowerCut asks for a repair and another Join
//   ... changes, a sync ...
//   note.Leave(syncAll)
//
// Each writer, in this process or another, has a note object of its own. Its file stays open from
// Join to Leave, which is how the others notice a writer that was killed. All of this works without
// a lock on the files that the note is about, but for what AfterRepair says. One thread at a time.
class UnsyncedNote {
 public:
  enum class Answer {
    kJoined,
    kPowerCut,  // since somebody wrote, and nobody has repaired the files yet
    kFailed,    // there can be no note: sync whatever is written before the lock is given back
  };

  // "<folder>/<base name>.unsynced".
  static Path PathFor(const Path& file);
  // The sizes of the files at a moment when they were on the disk, if the note of `file` tells of a
  // power cut. Writes nothing. Of a note that is there and cannot be read, nobody knows what it
  // tells, so `result` gets that failure, and the files had better not be used. One that this user
  // may not read counts as none.
  static std::optional<std::vector<int64_t>> FindPowerCut(const Path& file,
                                                          HRESULT* result = nullptr);
  // Deletes the note unless it is in use or still tells of something. For the last one who leaves
  // the folder: it is worth keeping until then, because making it takes two waits for the disk.
  static void DeleteIfSynced(const Path& file);

  UnsyncedNote() = default;
  // A note that does not exist yet gets the rights of `file`.
  explicit UnsyncedNote(const Path& file);

  // Counts this object as a writer, once. `files` are those whose sizes matter to a repair.
  Answer Join(std::span<const Path> files);
  bool IsJoined() const { return m_isJoined; }
  // Why Join has failed, as ReportFileError tells it.
  HRESULT ReportFailure() const { return ReportFileError(m_file.GetErrorCode(), m_file.GetName()); }
  // Whether no other writer is alive. Holds for as long as the files are locked.
  bool IsOnlyWriter() const { return m_isJoined && !m_file.IsOpenElsewhere(); }
  // Those for whom nobody has synced the files yet. 0 while any other writer is alive.
  uint32_t CountKilledWriters();
  // Join for one who has been told of a power cut, has repaired the files and has synced them, all
  // under their write lock.
  Answer AfterRepair(std::span<const Path> files);
  // Due before any of the files is replaced by a shorter one: no size can be relied on after that.
  bool ForgetSizes();
  // Once this object's changes are on the disk. `syncAll` waits for all that anybody has written,
  // and is called when another writer was killed before it could. If it fails, the note stays.
  // `syncedSizes` tell how much of each file is on the disk now, if that is known. They spare the
  // rows of those who have left when the power fails while others go on writing.
  void Leave(const std::function<bool()>& syncAll, std::span<const int64_t> syncedSizes = {});

 private:
  struct Contents {
    bool IsOfThisBoot() const;
    bool TellsOfPowerCut() const;
    void RaiseSizes(std::span<const int64_t> syncedSizes);

    std::string bootId;
    uint32_t writerCount = 0;
    uint32_t flags = 0;
    std::vector<int64_t> sizes = {};
  };

  static Contents Senseless();
  static Contents Decode(std::span<const uint8_t> bytes);
  bool Read(Contents* contents);
  bool Write(const Contents& contents);
  bool Open();
  Answer JoinUnless(bool powerCut, std::span<const Path> files);
  Answer Enter(bool unlessPowerCut, std::span<const Path> files, uint32_t* flags);
  bool PutOnDisk(uint32_t flags);

  Path m_model;
  File m_file;
  bool m_isJoined = false;
};

}  // namespace tabrinx
