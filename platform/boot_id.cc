/*
 * Reads the kernel's boot identifier from /proc under a mutex and keeps the outcome in static
 * storage, so the returned view stays valid.
 */
#include "platform/boot_id.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <mutex>

namespace tabrinx {

std::string_view BootId() {
  static std::mutex mutex;
  static std::array<char, kBootIdSize> id = {};
  static bool isKnown = false;
  const std::lock_guard lock(mutex);
  if (!isKnown) {
    const int descriptor = open("/proc/sys/kernel/random/boot_id", O_RDONLY | O_CLOEXEC);
    // Leaves isKnown false, so the next call tries again; other failures are kept as all NUL.
    if (descriptor < 0 && (errno == EMFILE || errno == ENFILE || errno == ENOMEM)) return {};
    if (descriptor < 0 || read(descriptor, id.data(), id.size()) != std::ssize(id)) id = {};
    if (descriptor >= 0) close(descriptor);
    isKnown = true;
  }
  return {id.data(), id.size()};
}

}  // namespace tabrinx
