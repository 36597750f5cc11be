#undef _FORTIFY_SOURCE  // It would define some of the functions below itself.

#include "tests/durability/system_faults.h"

#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <new>
#include <utility>

// The C library's function of this name.
#define REAL(name)                                     \
  ([] {                                                \
    static void* const real = dlsym(RTLD_NEXT, #name); \
    return reinterpret_cast<decltype(&::name)>(real);  \
  }())

namespace tabrinx {
namespace {

constexpr off_t kPageSize = 4096;

enum Effect { kReads = 0, kChanges = 1, kNeedsSpace = 2, kOpens = 4 };

Fault g_fault = Fault::kNone;
int64_t g_firstStruck = 0;
int64_t g_counted = 0;
std::function<void()> g_intruder;
// An intruder on this thread would wait for ever for the short lock on a file.
bool g_holdsGate = false;
bool g_syncFailed = false;
int64_t g_listings = 0;
std::vector<DiskCall>* g_diskCalls = nullptr;
std::chrono::nanoseconds g_timeStep{0};

bool Strikes(int effects) {
  const auto fromThenOn = [&](Effect effect) {
    return (effects & effect) != 0 && ++g_counted >= g_firstStruck;
  };
  switch (g_fault) {
    case Fault::kNone:
    case Fault::kNoMemory:
    case Fault::kMemoryGone:
      break;
    case Fault::kOneError:
      return ++g_counted == g_firstStruck;
    case Fault::kDeath:
    case Fault::kBrokenDisk:
      return fromThenOn(kChanges);
    case Fault::kFullDisk:
      return fromThenOn(kNeedsSpace);
    case Fault::kNoDescriptors:
      return fromThenOn(kOpens);
    case Fault::kIntruder:
      if (!g_holdsGate && ++g_counted == g_firstStruck) g_intruder();
      break;
  }
  return false;
}

int Fail() {
  if (g_fault == Fault::kDeath) _exit(kDeathStatus);
  errno = g_fault == Fault::kFullDisk ? ENOSPC : g_fault == Fault::kNoDescriptors ? EMFILE : EIO;
  return -1;
}

std::string FileNameOf(const char* path) { return std::filesystem::path(path).filename(); }

// These two pass on the result of the call.
template <class Result>
Result Note(DiskCall::Kind kind, int descriptor, Result result) {
  if (g_diskCalls == nullptr || result < 0) return result;
  const auto path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor));
  g_diskCalls->push_back({kind, path.filename()});
  return result;
}

int NoteRename(const char* from, const char* to, int result) {
  if (g_diskCalls != nullptr && result == 0) {
    g_diskCalls->push_back({DiskCall::kRename, FileNameOf(from), FileNameOf(to)});
  }
  return result;
}

// No power is cut here, so nothing is gained by waiting for the disk.
int Sync(DiskCall::Kind kind, int descriptor) {
  if (!Strikes(kReads)) return Note(kind, descriptor, 0);
  g_syncFailed = true;
  return Fail();
}

int EffectsOfWriting(int descriptor, off_t end) {
  struct stat status;
  if (g_fault != Fault::kFullDisk || fstat(descriptor, &status) != 0) return kChanges;
  return kChanges | ((end - 1) / kPageSize * kPageSize >= status.st_size ? kNeedsSpace : 0);
}

std::pair<time_t, long> ChangeTimeOf(int descriptor) {
  struct stat status = {};
  fstat(descriptor, &status);
  return {status.st_ctim.tv_sec, status.st_ctim.tv_nsec};
}

}  // namespace

void RoundChangeTimes(std::chrono::nanoseconds step) { g_timeStep = step; }

void InjectFault(Fault fault, int64_t call, std::function<void()> intruder) {
  g_intruder = std::move(intruder);
  g_fault = fault;
  g_firstStruck = call;
  g_counted = 0;
}

int64_t CountedCalls() { return g_counted; }

int64_t TakeListingCount() { return std::exchange(g_listings, 0); }

bool TakeFailedSync() { return std::exchange(g_syncFailed, false); }

std::vector<DiskCall> RecordDiskCalls(const std::function<void()>& action) {
  std::vector<DiskCall> calls;
  g_diskCalls = &calls;
  action();
  g_diskCalls = nullptr;
  return calls;
}

extern "C" {

int open(const char* name, int flags, ...) {
  va_list arguments;
  va_start(arguments, flags);
  const bool creates = (flags & O_CREAT) != 0;
  const mode_t mode = creates ? va_arg(arguments, mode_t) : 0;
  va_end(arguments);
  const int effects = creates && access(name, F_OK) != 0 ? kChanges | kNeedsSpace : kReads;
  return Strikes(kOpens | effects) ? Fail() : REAL(open)(name, flags, mode);
}

ssize_t pwrite(int descriptor, const void* bytes, size_t size, off_t offset) {
  if (!Strikes(EffectsOfWriting(descriptor, offset + size))) {
    return Note(DiskCall::kWrite, descriptor, REAL(pwrite)(descriptor, bytes, size, offset));
  }
  const size_t restOfPage = kPageSize - offset % kPageSize;
  if (restOfPage < size) REAL(pwrite)(descriptor, bytes, restOfPage, offset);
  return Fail();
}

int posix_fallocate(int descriptor, off_t offset, off_t length) {
  if (!Strikes(EffectsOfWriting(descriptor, offset + length))) {
    // Writes through a mapping begin with this.
    return Note(DiskCall::kWrite, descriptor, REAL(posix_fallocate)(descriptor, offset, length));
  }
  Fail();
  return errno;
}

int fdatasync(int descriptor) { return Sync(DiskCall::kSync, descriptor); }

int fsync(int descriptor) { return Sync(DiskCall::kSyncFolder, descriptor); }

int flock(int descriptor, int operation) noexcept {
  g_holdsGate = operation != LOCK_UN;
  return REAL(flock)(descriptor, operation);
}

DIR* opendir(const char* name) {
  ++g_listings;
  if (!Strikes(kOpens)) return REAL(opendir)(name);
  Fail();
  return nullptr;
}

int ftruncate(int descriptor, off_t length) noexcept {
  return Strikes(kChanges)
             ? Fail()
             : Note(DiskCall::kWrite, descriptor, REAL(ftruncate)(descriptor, length));
}

int rename(const char* from, const char* to) noexcept {
  return Strikes(kChanges) ? Fail() : NoteRename(from, to, REAL(rename)(from, to));
}

int renameat2(int fromFolder, const char* from, int toFolder, const char* to,
              unsigned flags) noexcept {
  if (Strikes(kChanges | kNeedsSpace)) return Fail();
  return NoteRename(from, to, REAL(renameat2)(fromFolder, from, toFolder, to, flags));
}

int unlink(const char* name) noexcept { return Strikes(kChanges) ? Fail() : REAL(unlink)(name); }

ssize_t pread(int descriptor, void* bytes, size_t size, off_t offset) {
  return Strikes(kReads) ? Fail() : REAL(pread)(descriptor, bytes, size, offset);
}

int statx(int folder, const char* name, int flags, unsigned mask, struct statx* status) noexcept {
  if (Strikes(kReads)) return Fail();
  const int result = REAL(statx)(folder, name, flags, mask, status);
  if (result == 0 && g_timeStep.count() > 0) {
    status->stx_ctime.tv_nsec -= status->stx_ctime.tv_nsec % g_timeStep.count();
  }
  return result;
}

int futimens(int descriptor, const timespec times[2]) noexcept {
  if (Strikes(kChanges)) return Fail();
  const auto before = ChangeTimeOf(descriptor);
  int result = 0;
  do {
    result = REAL(futimens)(descriptor, times);
  } while (result == 0 && g_timeStep.count() == 0 && ChangeTimeOf(descriptor) == before);
  return result;
}

int stat(const char* name, struct stat* status) noexcept {
  return Strikes(kReads) ? Fail() : REAL(stat)(name, status);
}

int lstat(const char* name, struct stat* status) noexcept {
  return Strikes(kReads) ? Fail() : REAL(lstat)(name, status);
}

int madvise(void* address, size_t length, int advice) noexcept {
  return Strikes(kReads) ? Fail() : REAL(madvise)(address, length, advice);
}

}  // extern "C"

}  // namespace tabrinx

// Not inlined, or the compiler would see memory from `new` go to `free`.
[[gnu::noinline]] void* operator new(size_t size) {
  using namespace tabrinx;
  if (g_fault == Fault::kNoMemory && ++g_counted == g_firstStruck) throw std::bad_alloc();
  if (g_fault == Fault::kMemoryGone && ++g_counted >= g_firstStruck) throw std::bad_alloc();
  return std::malloc(size);
}
void* operator new(size_t size, const std::nothrow_t&) noexcept { return std::malloc(size); }
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }
