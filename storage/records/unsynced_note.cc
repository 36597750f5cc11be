// The note, "<base name>.unsynced":
//
//    0  36 letters  the boot id of the system (/proc/sys/kernel/random/boot_id)
//   36  u32         number of writers. With 0, all files are on the disk.
//   40  u32         flags: 1 the note is on the disk with a writer in it, 2 its name is on the
//                   disk, 4 it was joined again within a second after the last writer had left
//   44  u32         number of sizes that follow
//   48  i64         the size of each file when it was last known to be on the disk
//
// A note with writers or flag 1 and another boot id tells of a power cut. Where no boot id can be
// read, every note with writers or flag 1 does. The note lies within one page, so the disk has one
// of its states whole. What follows that page is not read.
//
// As a rule the last writer takes off flag 1, and the next one waits for the disk again. Processes
// that open, change and close a table in a loop would all wait for the same moment, and then meet
// under its lock. So with flag 4 they leave flag 1 alone. The price is a repair without need if the
// power goes while others keep the Cartovault open.

#include "storage/records/unsynced_note.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>

#include "platform/boot_id.h"
#include "platform/guarded.h"
#include "platform/little_endian.h"
#include "storage/records/record_file.h"
#include "system/files/file_status.h"
#include "system/files/replace_file.h"

namespace tabrinx {
namespace {

constexpr uint32_t kIsOnDisk = 1;
constexpr uint32_t kNameIsOnDisk = 2;
constexpr uint32_t kIsJoinedInALoop = 4;
constexpr int64_t kSecondsInALoop = 1;
constexpr size_t kMaxSizes = 400;
constexpr size_t kMaxNoteSize = kSmallestPageSize;

// A writer that was killed can have left space behind the end that it had reserved and not written.
int64_t WrittenSizeOf(const Path& path) {
  const auto size = static_cast<int64_t>(FileStatus(path).GetSize());
  RecordFile file;
  FileHeader header;
  const bool hasEnd =
      file.Open(path, eReadOnly, FileShare::kReadWrite, FileDisposition::kOpenExisting) &&
      file.Reload(&header) && header.version >= FileHeader::kCurrentVersion;
  return hasEnd ? std::min(size, header.fileSize) : size;
}

bool HasJustChanged(std::u16string_view path) {
  const int64_t changed = FileStatus(path).GetTime(FileTime::kLastModification);
  return std::abs(std::time(nullptr) - changed) <= kSecondsInALoop;
}

bool ReadNote(File& file, std::vector<uint8_t>* bytes) {
  // Without it, the note of a writer who is alive would look like one from before a restart.
  if (BootId().empty()) return false;
  size_t size = 0;
  bytes->resize(kMaxNoteSize);
  const bool isRead = file.ReadAt(0, bytes->data(), bytes->size(), &size);
  bytes->resize(size);
  return isRead;
}

std::vector<int64_t> SizesOf(std::span<const Path> files) {
  std::vector<int64_t> sizes;
  for (const Path& path : files.first(std::min(files.size(), kMaxSizes))) {
    sizes.push_back(WrittenSizeOf(path));
  }
  return sizes;
}

}  // namespace

bool UnsyncedNote::Contents::IsOfThisBoot() const {
  return bootId == BootId() && bootId.front() != '\0';
}

bool UnsyncedNote::Contents::TellsOfPowerCut() const {
  return (writerCount > 0 || (flags & kIsOnDisk) != 0) && !IsOfThisBoot();
}

// Those that have been forgotten stay so: a shorter file has taken the place of one of them.
void UnsyncedNote::Contents::RaiseSizes(std::span<const int64_t> syncedSizes) {
  for (size_t i = 0; i < std::min(sizes.size(), syncedSizes.size()); ++i) {
    sizes[i] = std::max(sizes[i], syncedSizes[i]);
  }
}

Path UnsyncedNote::PathFor(const Path& file) {
  return Path(file.GetDirectory(), file.GetBaseName(), u"unsynced");
}

UnsyncedNote::UnsyncedNote(const Path& file) : m_model(file), m_file(PathFor(file)) {}

// What makes no sense passes for a power cut, since no later reading would tell more. A note that
// cannot be read does not: the repair drops recent rows from a copy that was made with holes.
UnsyncedNote::Contents UnsyncedNote::Senseless() {
  return {.bootId = std::string(kBootIdSize, '\0'), .writerCount = 1};
}

// An empty file is a note that was never written, and tells of nothing.
UnsyncedNote::Contents UnsyncedNote::Decode(std::span<const uint8_t> bytes) {
  Contents contents;
  if (bytes.empty()) return contents;
  ByteReader reader(bytes);
  const std::span<const uint8_t> bootId = reader.ReadBytes(kBootIdSize);
  contents.bootId.assign(bootId.begin(), bootId.end());
  contents.writerCount = reader.Read<uint32_t>();
  contents.flags = reader.Read<uint32_t>();
  for (auto count = reader.Read<uint32_t>(); count > 0 && reader.Ok(); --count) {
    contents.sizes.push_back(reader.Read<int64_t>());
  }
  return reader.Ok() ? contents : Senseless();
}

std::optional<std::vector<int64_t>> UnsyncedNote::FindPowerCut(const Path& file, HRESULT* result) {
  File note(PathFor(file));
  std::vector<uint8_t> bytes;
  if (!note.OpenUnnoticed() || !ReadNote(note, &bytes)) {
    const int32_t error = note.GetErrorCode();
    // Who may not read the note would never get at the rows. For a moment a new one is its maker's
    // alone, and it stays so if he dies then or is not in the group of the table's files.
    const bool mayTell = error != kFileNotFound && error != kFileAccessDenied;
    if (mayTell && result) *result = ReportFileError(error, note.GetName());
    return std::nullopt;
  }
  Contents contents = Decode(bytes);
  if (!contents.TellsOfPowerCut()) return std::nullopt;
  return std::move(contents.sizes);
}

void UnsyncedNote::DeleteIfSynced(const Path& file) {
  File note(PathFor(file));
  if (!note.Open(FileAccess::kReadWrite, FileShare::kReadWrite, FileDisposition::kOpenExisting)) {
    return;
  }
  std::vector<uint8_t> bytes;
  // Nobody can join meanwhile. A writer who did, and was killed, would have left nothing but this.
  const FileGate gate = note.PassGate();
  if (gate.Error() != 0 || !ReadNote(note, &bytes)) return;
  const Contents contents = Decode(bytes);
  if (contents.writerCount == 0 && !contents.TellsOfPowerCut()) note.DeleteWhileOpen();
}

bool UnsyncedNote::Open() {
  if (m_file.IsCurrent()) return true;
  if (m_file.Open(FileAccess::kReadWrite, FileShare::kReadWrite, FileDisposition::kOpenExisting)) {
    return true;
  }
  if (m_file.GetErrorCode() != kFileNotFound) return false;
  // A note has no secrets, so it does no harm if somebody has put another file under this name.
  File model(m_model);
  model.OpenUnnoticed();
  return m_file.OpenCompanion(model.GetDescriptor());
}

// Call it within the gate.
bool UnsyncedNote::Read(Contents* contents) {
  std::vector<uint8_t> bytes;
  if (!ReadNote(m_file, &bytes)) return false;
  *contents = Decode(bytes);
  return true;
}

bool UnsyncedNote::Write(const Contents& contents) {
  std::vector<uint8_t> bytes;
  ByteWriter writer(&bytes);
  writer.WriteBytes(contents.bootId.data(), contents.bootId.size());
  writer.Write<uint32_t>(contents.writerCount);
  writer.Write<uint32_t>(contents.flags);
  writer.Write<uint32_t>(static_cast<uint32_t>(contents.sizes.size()));
  for (const int64_t size : contents.sizes) writer.Write<int64_t>(size);
  return m_file.WriteAt(0, bytes);
}

UnsyncedNote::Answer UnsyncedNote::Join(std::span<const Path> files) {
  return JoinUnless(/*powerCut=*/true, files);
}

UnsyncedNote::Answer UnsyncedNote::AfterRepair(std::span<const Path> files) {
  return JoinUnless(/*powerCut=*/false, files);
}

UnsyncedNote::Answer UnsyncedNote::JoinUnless(bool powerCut, std::span<const Path> files) {
  if (m_isJoined) return Answer::kJoined;
  uint32_t flags = 0;
  const Answer answer = Open() ? Enter(powerCut, files, &flags) : Answer::kFailed;
  if (answer != Answer::kJoined) {
    // Whoever has it open passes for a writer who is alive.
    m_file.Close();
    return answer;
  }
  m_isJoined = true;
  bool isOnDisk = (flags & kIsOnDisk) != 0;
  if (!isOnDisk) {
    // Joined is only who is on the disk, even when memory runs out meanwhile.
    Guarded([&] {
      isOnDisk = PutOnDisk(flags);
      return S_OK;
    });
  }
  if (isOnDisk) return answer;
  Leave([] { return false; });
  return Answer::kFailed;
}

UnsyncedNote::Answer UnsyncedNote::Enter(bool unlessPowerCut, std::span<const Path> files,
                                         uint32_t* flags) {
  const FileGate gate = m_file.PassGate();
  if (gate.Error() != 0) return Answer::kFailed;
  Contents contents;
  if (!Read(&contents)) return Answer::kFailed;
  const bool isNew = contents.bootId.empty();
  if (!contents.IsOfThisBoot()) {
    if (contents.TellsOfPowerCut() && unlessPowerCut) return Answer::kPowerCut;
    // Where no boot id can be read, they may be writing now.
    const uint32_t others = m_file.IsOpenElsewhere() ? contents.writerCount : 0;
    // What is found after a boot has its name on the disk.
    contents = {
        .bootId = std::string(BootId()), .writerCount = others, .flags = isNew ? 0 : kNameIsOnDisk};
  } else if (contents.writerCount == 0) {
    contents.flags &= ~kIsJoinedInALoop;
    if (HasJustChanged(m_file.GetName())) contents.flags |= kIsJoinedInALoop;
  }
  // Without a writer, nothing is being written now. One that is not synced again keeps the sizes.
  const bool isWrittenAnew = contents.writerCount == 0 && (contents.flags & kIsOnDisk) == 0;
  if (isWrittenAnew) contents.sizes = SizesOf(files);
  ++contents.writerCount;
  *flags = contents.flags;
  return Write(contents) ? Answer::kJoined : Answer::kFailed;
}

// Waits outside the gate, or others would have to wait as long. This writer counts meanwhile, so
// what reaches the disk has a writer in it.
bool UnsyncedNote::PutOnDisk(uint32_t flags) {
  if (!m_file.Flush()) return false;
  const bool nameIsOnDisk = (flags & kNameIsOnDisk) != 0;
  if (!nameIsOnDisk && SyncName(m_file.GetName()) != S_OK) return false;
  const FileGate gate = m_file.PassGate();
  Contents contents;
  if (gate.Error() != 0 || !Read(&contents)) return false;
  contents.flags |= kIsOnDisk | kNameIsOnDisk;
  return Write(contents);
}

bool UnsyncedNote::ForgetSizes() {
  if (!m_isJoined) return true;
  {
    const FileGate gate = m_file.PassGate();
    Contents contents;
    if (gate.Error() != 0 || !Read(&contents)) return false;
    const bool hadSizes = !contents.sizes.empty();
    contents.sizes.clear();
    if (hadSizes && !Write(contents)) return false;
  }
  // Whoever has cleared them may not have lived to see that on the disk.
  return m_file.Flush();
}

void UnsyncedNote::Leave(const std::function<bool()>& syncAll,
                         std::span<const int64_t> syncedSizes) {
  if (!m_isJoined) return;
  // Who cannot take himself off counts as killed.
  Guarded([&] {
    uint32_t leaving = 1;
    if (const uint32_t killed = CountKilledWriters(); killed > 0 && syncAll()) leaving += killed;
    const FileGate gate = m_file.PassGate();
    Contents contents;
    if (gate.Error() != 0 || !Read(&contents)) return E_FAIL;
    contents.writerCount -= std::min(leaving, contents.writerCount);
    contents.RaiseSizes(syncedSizes);
    const bool isInALoop = (contents.flags & kIsJoinedInALoop) != 0;
    if (contents.writerCount == 0 && !isInALoop) contents.flags &= ~kIsOnDisk;
    return Write(contents) ? S_OK : E_FAIL;
  });
  // Only what has reached the disk tells, after a power cut, how much had been synced.
  m_file.StartFlush();
  m_isJoined = false;
  m_file.Close();
}

// As long as anybody else is alive, nobody can tell.
uint32_t UnsyncedNote::CountKilledWriters() {
  const FileGate gate = m_file.PassGate();
  Contents contents;
  if (gate.Error() != 0 || !Read(&contents)) return 0;
  return contents.writerCount > 1 && !m_file.IsOpenElsewhere() ? contents.writerCount - 1 : 0;
}

}  // namespace tabrinx
