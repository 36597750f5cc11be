#pragma once

#include <stdlib.h>

#include <filesystem>
#include <stdexcept>
#include <string>
#include <string_view>

namespace tabrinx {

// A new, empty folder under TMPDIR that is removed with its contents when the object dies.
// A forked child must leave through _exit(), or it removes its parent's folder.
class ScratchFolder {
 public:
  ScratchFolder() : m_path(std::filesystem::temp_directory_path() / "tabrinx-XXXXXX") {
    if (mkdtemp(m_path.data()) == nullptr) throw std::runtime_error("cannot make " + m_path);
  }
  ScratchFolder(const ScratchFolder&) = delete;
  ScratchFolder& operator=(const ScratchFolder&) = delete;
  ~ScratchFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(m_path, ignored);
  }

  // The folder itself, or the entry `name` in it.
  std::string Narrow(std::string_view name = {}) const {
    return name.empty() ? m_path : m_path + '/' + std::string(name);
  }
  std::u16string Wide(std::string_view name = {}) const {
    return std::filesystem::path(Narrow(name)).u16string();
  }

 private:
  std::string m_path;
};

}  // namespace tabrinx
