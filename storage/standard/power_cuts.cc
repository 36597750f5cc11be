// StandardDatafile: what makes a table survive a power cut. Rows wait for nothing, so a note on the
// disk says that they are being written. Whoever finds the note of an earlier boot repairs the
// table.

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

#include "platform/guarded.h"
#include "storage/standard/standard_datafile.h"
#include "system/files/replace_file.h"
#include "system/objects/error_manager.h"

namespace tabrinx {

using namespace std::chrono_literals;

// A temporary table goes with its process, and ordered writes have no need of a note.
bool StandardDatafile::NeedsNote() const { return !m_isTemporary && m_unsynced == nullptr; }

void StandardDatafile::PrepareForWriting() {
  if (!NeedsNote() || !IsOpenForWriting() || m_note.IsJoined()) return;
  Guarded([&] {
    m_note = UnsyncedNote(m_path);
    m_note.Join(m_files.ListDataFiles());
    return S_OK;
  });
}

// Due under the write lock before the first change. As a rule PrepareForWriting has joined by then,
// so that nobody had to wait for the disk under the lock.
HRESULT StandardDatafile::JoinNote() {
  if (m_isTemporary) return S_OK;
  if (!NeedsNote()) {
    m_hasNoNote = !m_catalog->HasNote();
    return m_hasNoNote ? GoOnWithoutNote() : S_OK;
  }
  if (!m_note.IsJoined()) {
    const std::vector<Path> files = m_files.ListDataFiles();
    m_note = UnsyncedNote(m_path);
    const UnsyncedNote::Answer answer = m_note.Join(files);
    // A note that can be read and not written tells of the power cut all the same.
    const bool isTorn = m_mayBeTorn && answer == UnsyncedNote::Answer::kFailed;
    if (answer == UnsyncedNote::Answer::kPowerCut || isTorn) {
      RETURN_IF_FAILED(RepairAfterPowerCut());
      m_note.AfterRepair(files);
    }
  }
  if (!m_note.IsJoined()) {
    // On a full disk, say, where rows can still be deleted.
    m_hasNoNote = true;
    m_files.SetOrdersWrites(true);
    return GoOnWithoutNote();
  }
  // There may have been no room for a note at the last change.
  if (std::exchange(m_hasNoNote, false)) m_files.SetOrdersWrites(false);
  return S_OK;
}

// Leaves the table on the disk as if it had been closed, for a note that begins anew.
HRESULT StandardDatafile::RepairAfterPowerCut() {
  // Left on by an attempt that failed, it would have marks taken for those of ordered writes.
  m_hasNoNote = false;
  m_files.SetOrdersWrites(false);
  // Somebody on another computer, say, has begun to write since the files were read.
  if (!std::exchange(m_mayBeTorn, true)) RETURN_IF_FAILED(ReadState());
  HRESULT result = RepairContents();
  if (SUCCEEDED(result)) result = SyncContents();
  // Files that have missed a wait for the disk never count as synced, and no later change would get
  // past this.
  if (FAILED(result) && m_files.HasMissedSync()) OpenFiles(m_mode);
  return result;
}

// Nobody will repair the table after a power cut, which can leave indexes and counts as they were
// before the last rows. So none of them may pass for right, on the disk too, before anything else
// changes. That needs no space. It is due under each lock, since another writer may have had a note
// meanwhile and built the indexes.
HRESULT StandardDatafile::GoOnWithoutNote() {
  RETURN_IF_FAILED(Indexes().RequireDefinitions());
  RETURN_IF_FAILED(Indexes().AbandonIndexes());
  RETURN_IF_FAILED(Indexes().CloseIndexes());
  // A file that could not be marked has been deleted.
  if (SyncName(m_path) != S_OK) return ReportError(kErrFileIo, m_name);
  return m_files.GiveUpCounts();
}

// Due before an index is built on demand, which takes a note. Where a lock is held for long, there
// may be room for one by now, and the next change looks for it.
HRESULT StandardDatafile::EndChangesWithoutNote() {
  if (!m_isWriting || !m_hasNoNote || !NeedsNote()) return S_OK;
  const HRESULT result = Flush();
  // The files are then as after a kill.
  if (FAILED(result)) Refresh();
  return result;
}

// Comes after a wait for the disk, with how much of each data file that has covered. Until the note
// lets go of the table, a power cut has it repaired, whatever was on its way to the disk.
HRESULT StandardDatafile::LeaveNote(std::span<const int64_t> syncedSizes) {
  if (m_files.HoldsSpaceBack() && !m_isRetired) {
    const HRESULT result = Guarded([&] { return GiveSpaceBack(); });
    m_changedSinceOpen = false;
    RETURN_IF_FAILED(result);
  }
  // After that, a power cut has the list taken as it is. One from before the last rows would offer
  // their space.
  RETURN_IF_FAILED(m_files.SyncFreeLists());
  m_note.Leave([&] { return SyncAllFiles(); }, syncedSizes);
  return S_OK;
}

// Gives the space of old records back, now that the entries of their successors are on the disk.
// The space must not be listed before its marks are on the disk, too: a power cut that took a
// record from there would leave the old one in its place, and so another row's values. To wait for
// that under the lock would keep others out, so the lock is taken for two moments. When it is
// refused, the space is lost until somebody who writes alone finds that much is missing.
HRESULT StandardDatafile::GiveSpaceBack() {
  HRESULT result = RunUnderBriefLock([&] { return m_files.MarkHeldBack(); });
  if (result != S_OK) return result;
  RETURN_IF_FAILED(m_files.SyncDataFiles());
  result = RunUnderBriefLock([&] { return m_files.ListHeldBack(); });
  return result == S_OK ? m_files.SyncDataFiles() : result;
}

// S_FALSE when the lock is refused, even after the time that others take who hold it as briefly.
HRESULT StandardDatafile::RunUnderBriefLock(const std::function<HRESULT()>& step) {
  constexpr auto kPatience = 50ms;
  constexpr auto kPause = 500us;
  const auto end = std::chrono::steady_clock::now() + kPatience;
  for (;; std::this_thread::sleep_for(kPause)) {
    WriteScope scope(this);
    const HRESULT begun = [&] {
      const ErrorSilencer silencer;
      return scope.BeginUpkeep();
    }();
    if (SUCCEEDED(begun)) {
      RETURN_IF_FAILED(step());
      return m_files.WriteHeaders();
    }
    if (begun != kErrLockConflict || std::chrono::steady_clock::now() > end) return S_FALSE;
  }
}

HRESULT StandardDatafile::SyncContents() {
  const HRESULT indexes = m_indexManager ? m_indexManager->CloseIndexes() : S_OK;
  // First, since without a note nothing would tell that the list is older than the rows.
  const HRESULT lists = m_files.SyncFreeLists();
  const HRESULT files = m_files.Sync();
  return FirstFailure(files, FirstFailure(lists, indexes));
}

// Whoever has written to them, or has put new ones in their place.
bool StandardDatafile::SyncAllFiles() {
  const Path folder(m_path.GetDirectory());
  const auto isSynced = [&](const std::u16string& name) {
    return IsLockFileName(name) || File::SyncContents(folder / name);
  };
  const std::vector<std::u16string> names = ListTableFiles(m_path);
  // Without any, the folder could not be listed.
  return !names.empty() && std::ranges::all_of(names, isSynced) && File::SyncFolder(folder);
}

// Tells the files how much of them was on the disk before a power cut, if there was one since
// somebody wrote. Who cannot tell may not go on: lost rows would stop each scan, old indexes would
// hide rows, and the next change would take all of that for sound.
HRESULT StandardDatafile::LookForPowerCut() {
  if (!NeedsNote()) return S_OK;
  HRESULT result = S_OK;
  std::optional<std::vector<int64_t>> syncedSizes = UnsyncedNote::FindPowerCut(m_path, &result);
  RETURN_IF_FAILED(result);
  m_mayBeTorn = syncedSizes.has_value();
  m_files.SetMayBeTorn(m_mayBeTorn, std::move(syncedSizes));
  return S_OK;
}

// Repairs the table if this process may and nobody else uses it. Otherwise that is left to the next
// change, and until then no index answers.
HRESULT StandardDatafile::RepairOnOpening(OpenMode mode) {
  if (SUCCEEDED(OpenFiles(OpenMode::kReadWrite))) {
    const ErrorSilencer silencer;
    Guarded([&] { return WriteScope(this).Begin(); });
    Close();
  }
  return OpenFiles(mode);
}

HRESULT StandardDatafile::Repair() {
  SetMayBeTorn(true);
  RETURN_IF_FAILED(Refresh());
  WriteScope scope(this);
  RETURN_IF_FAILED(scope.OpenAndBegin());
  return RepairContents();
}

HRESULT StandardDatafile::RepairContents() {
  RETURN_IF_FAILED(m_files.Repair());
  RETURN_IF_FAILED(RepairRows());
  SetMayBeTorn(false);
  const HRESULT result = Guarded([&] {
    RETURN_IF_FAILED(ReadState());
    RETURN_IF_FAILED(Indexes().RequireDefinitions());
    // An old index that cannot be given up is replaced, or it would pass for a sound one.
    if (FAILED(Indexes().AbandonIndexes())) RETURN_IF_FAILED(Indexes().TruncateIndexes());
    return Indexes().BeginRowChanges();
  });
  // No index may answer before all have been made anew.
  if (FAILED(result)) m_mayBeTorn = true;
  return result;
}

// Drops the rows that make no sense, if the power cut can be the reason, and sees to it that the
// extent covers the others.
HRESULT StandardDatafile::RepairRows() {
  const RowPortion whole = RowPortion::Whole(m_format.layout);
  StoredRow row;
  int64_t bytesLeft = m_files.CountBytesOfAllRows();
  for (int32_t objectId = 0;;) {
    if (!m_files.Main().FindNextObjectID(objectId, &objectId)) return E_FAIL;
    if (objectId == 0) return S_OK;
    // Lost records have gone by now. One that the system cannot read may be readable tomorrow.
    if (m_files.ReadRow(objectId, whole, &row) != S_OK) continue;
    ShapeExtent shape;
    if (SUCCEEDED(m_writer.ReadShapeExtent(&row, &shape))) {
      RETURN_IF_FAILED(m_files.TakeBytesOf(row, &bytesLeft));
      if (HasGeometry()) RETURN_IF_FAILED(ExpandExtent(shape));
    } else if (m_files.MayBeTorn(objectId)) {
      RETURN_IF_FAILED(m_files.DeleteRow(objectId));
    }
  }
}

}  // namespace tabrinx
