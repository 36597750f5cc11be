#pragma once

#include <filesystem>
#include <string>

namespace tabrinx {

// A path as the public API takes it. path.wstring() would throw at a letter beyond ASCII.
inline std::wstring ApiPath(const std::filesystem::path& path) {
  const std::u32string letters = path.u32string();
  return {letters.begin(), letters.end()};
}

}  // namespace tabrinx
