#include "platform/change_watch.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <algorithm>
#include <atomic>

namespace tabrinx {
namespace {

using namespace std::chrono_literals;

std::atomic<std::chrono::nanoseconds> g_minimumAge{ChangeWatch::kDefaultMinimumAge};

// Others may answer from a cache, or take their times from the clock of another computer.
bool IsOnKnownFileSystem(int descriptor) {
  constexpr uint32_t kKnown[] = {EXT4_SUPER_MAGIC, XFS_SUPER_MAGIC, BTRFS_SUPER_MAGIC, TMPFS_MAGIC,
                                 OVERLAYFS_SUPER_MAGIC};
  struct statfs system;
  if (fstatfs(descriptor, &system) != 0) return false;
  return std::ranges::find(kKnown, static_cast<uint32_t>(system.f_type)) != std::end(kKnown);
}

}  // namespace

bool TouchFile(int descriptor) { return futimens(descriptor, nullptr) == 0; }

void ChangeWatch::SetMinimumAge(std::chrono::nanoseconds age) { g_minimumAge = age; }

std::optional<ChangeWatch::Stamp> ChangeWatch::ReadStamp(int descriptor) {
  constexpr unsigned kWanted = STATX_INO | STATX_SIZE | STATX_CTIME;
  struct statx status;
  if (statx(descriptor, "", AT_EMPTY_PATH, kWanted, &status) != 0) return std::nullopt;
  if ((status.stx_mask & kWanted) != kWanted) return std::nullopt;
  // Seconds beyond the year 2262 wrap around, which is harmless for a comparison.
  const uint64_t nanoseconds =
      static_cast<uint64_t>(status.stx_ctime.tv_sec) * std::nano::den + status.stx_ctime.tv_nsec;
  return Stamp{status.stx_ino, status.stx_size, std::chrono::nanoseconds(nanoseconds)};
}

void ChangeWatch::Remember(int descriptor) {
  Forget();
  // The clock comes first, so that a pause between the two cannot make the stamp look older.
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const std::optional<Stamp> stamp = ReadStamp(descriptor);
  if (!stamp || stamp->changeTime > now - g_minimumAge.load()) return;
  // A file system that keeps whole seconds has far longer steps than the minimum age allows for.
  const bool hasFraction = stamp->changeTime % 1s != 0ns;
  if (hasFraction && IsOnKnownFileSystem(descriptor)) m_stamp = stamp;
}

}  // namespace tabrinx
