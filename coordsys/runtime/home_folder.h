#pragma once

#include <mutex>

#include "coordsys/runtime/kinds.h"

namespace tabrinx {

// A process-wide folder setting that an environment variable supplies unless the program sets it.
// Any thread may read it; setting it must not race with users of the texts handed out.
class HomeFolder {
 public:
  explicit constexpr HomeFolder(const char* variable) : m_variable(variable) {}

  // Without a trailing separator; empty when there is no folder.
  const char* Get();
  const char16_t* GetWide();

  // A text that is too long leaves the setting empty.
  void Set(const char* folder);
  void SetWide(const char16_t* folder);

 private:
  void Store(const char* folder);

  const char* m_variable;
  std::once_flag m_initialized;
  char m_folder[KX_PATH_MAX] = "";
  char16_t m_wideFolder[KX_PATH_MAX] = u"";
};

}  // namespace tabrinx
