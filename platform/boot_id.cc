#include "platform/boot_id.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>

namespace tabrinx {

std::string_view BootId() {
  static const std::array<char, kBootIdSize> id = [] {
    std::array<char, kBootIdSize> text = {};
    const int descriptor = open("/proc/sys/kernel/random/boot_id", O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) return text;
    if (read(descriptor, text.data(), text.size()) != std::ssize(text)) text = {};
    close(descriptor);
    return text;
  }();
  return {id.data(), id.size()};
}

}  // namespace tabrinx
