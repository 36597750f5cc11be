// For tests that look into files and damage them.

#pragma once

#include <sys/resource.h>

#include <csignal>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

namespace tabrinx {

inline std::vector<uint8_t> LoadFile(const std::string& path) {
  std::vector<uint8_t> bytes(std::filesystem::file_size(path));
  std::ifstream(path).read(reinterpret_cast<char*>(bytes.data()), bytes.size());
  return bytes;
}

// Makes a new file, so that those who have the old one open notice.
inline void SaveFile(const std::string& path, const std::vector<uint8_t>& bytes) {
  std::filesystem::remove(path);
  std::ofstream(path).write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

// A full disk: while one lives, this process cannot write beyond `size` in any file.
class FileSizeLimit {
 public:
  explicit FileSizeLimit(rlim_t size) : m_handler(std::signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &m_before);
    const rlimit limit = {size, m_before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  FileSizeLimit(const FileSizeLimit&) = delete;
  FileSizeLimit& operator=(const FileSizeLimit&) = delete;
  ~FileSizeLimit() {
    setrlimit(RLIMIT_FSIZE, &m_before);
    std::signal(SIGXFSZ, m_handler);
  }

 private:
  void (*m_handler)(int);
  rlimit m_before;
};

// While one lives, this process cannot open any more files, or only under descriptors below `end`.
class NoDescriptors {
 public:
  explicit NoDescriptors(rlim_t end = 0) {
    getrlimit(RLIMIT_NOFILE, &m_before);
    const rlimit limit = {end, m_before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &limit);
  }
  NoDescriptors(const NoDescriptors&) = delete;
  NoDescriptors& operator=(const NoDescriptors&) = delete;
  ~NoDescriptors() { setrlimit(RLIMIT_NOFILE, &m_before); }

 private:
  rlimit m_before;
};

}  // namespace tabrinx
