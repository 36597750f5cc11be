/*
 * Holds one folder in narrow and wide text, taken from an environment variable on first use or
 * from a setter; Store writes both forms together.
 */
#include "coordsys/runtime/home_folder.h"

#include <cstdlib>
#include <cstring>

#include "coordsys/runtime/text_files.h"
#include "coordsys/runtime/utf_text.h"

namespace tabrinx {

const char* HomeFolder::Get() {
  std::call_once(m_initialized, [this] { Store(secure_getenv(m_variable)); });
  return m_folder;
}

const char16_t* HomeFolder::GetWide() {
  Get();
  return m_wideFolder;
}

void HomeFolder::Set(const char* folder) {
  // Uses up the one-time initialization, or a later first Get would overwrite this folder with the
  // environment's.
  Get();
  Store(folder);
}

void HomeFolder::SetWide(const char16_t* folder) { Set(NativePath(folder)); }

void HomeFolder::Store(const char* folder) {
  if (!kx_path_assign(m_folder, folder)) *m_folder = '\0';
  // The root folder keeps its separator, or it would read as "no folder".
  const size_t length = std::strlen(m_folder);
  // An empty base name means a trailing separator: "/data/" becomes "/data".
  if (length > 1 && *kx_path_basename(m_folder) == '\0') m_folder[length - 1] = '\0';
  kx_utf8_to_wcs_n(m_wideFolder, m_folder, KX_PATH_MAX);
}

}  // namespace tabrinx
