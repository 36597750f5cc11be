#include "system/files/held_folder.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "system/files/file.h"
#include "system/text/text_format.h"

namespace tabrinx {

// Delegating has the destructor run when memory for the path runs out.
HeldFolder::HeldFolder(std::u16string_view name) : HeldFolder() {
  m_descriptor = TEMP_FAILURE_RETRY(
      open(NativeFileName(name).c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (m_descriptor < 0) return;
  m_path = FormatText(u"/proc/self/fd/%d", m_descriptor);
  // In a jail without /proc the name has to do.
  if (!File::Exists(m_path)) m_path = name;
}

HeldFolder::HeldFolder(HeldFolder&& other) noexcept { *this = std::move(other); }

HeldFolder& HeldFolder::operator=(HeldFolder&& other) noexcept {
  std::swap(m_descriptor, other.m_descriptor);
  std::swap(m_path, other.m_path);
  return *this;
}

HeldFolder::~HeldFolder() {
  if (m_descriptor >= 0) close(m_descriptor);
}

}  // namespace tabrinx
