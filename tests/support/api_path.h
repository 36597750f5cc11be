#pragma once

#include <filesystem>
#include <string>

namespace tabrinx {

// A path as the public API takes it. path.wstring() would throw at a letter beyond ASCII.
inline std::wstring ApiPath(const std::filesystem::path& path) {
  const std::u32string letters = path.u32string();
  return {letters.begin(), letters.end()};
}

// The way back, on which the constructor of path would throw likewise.
inline std::filesystem::path FilePath(const std::wstring& path) {
  return std::u32string(path.begin(), path.end());
}

}  // namespace tabrinx
