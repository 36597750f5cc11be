// The numbers of a compressed table's files are little-endian, and of fixed size or in groups:
//
//   vluint7    bytes of 7 value bits, lowest first; bit 7 says that another follows
//   vluint15   16-bit units of 15 value bits, lowest first; bit 15 says that another follows
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "cdfutilitylib/format/error.h"
#include "platform/guid.h"
#include "platform/unicode.h"
#include "system/files/file.h"

namespace tabrinx::cdf {

// The system could not read the file. It may the next time, unlike with damaged contents.
class ReadError : public Error {
 public:
  using Error::Error;
};

// Reads a file that never changes, through a small window. Every member throws Error where it
// would leave the file. The const members may be called by any number of threads at once, the
// others by one at a time.
class FileReader {
 public:
  explicit FileReader(TextView path);

  uint64_t Length() const { return m_length; }
  // Replaces `bytes`. It neither uses nor moves the position.
  void ReadAt(uint64_t position, uint64_t count, std::vector<uint8_t>* bytes) const;

  void SeekTo(uint64_t position);
  void SeekBy(uint64_t count);

  uint32_t ReadDword() { return ReadFixed<uint32_t>("readDword"); }
  uint64_t ReadDdword() { return ReadFixed<uint64_t>("readDdword"); }
  double ReadDouble() { return ReadFixed<double>("readDouble"); }
  GUID ReadGuid() { return LoadGuid(Take(kGuidBytes, "readGuid")); }
  uint64_t ReadVluint7() { return ReadGroups<uint8_t>("readVluint7"); }
  uint64_t ReadVluint15() { return ReadGroups<uint16_t>("readVluint15"); }
  std::vector<uint8_t> ReadBytes(uint64_t count);

  // A vluint7 that counts items of at least `bytesEach`, for which the file must have room.
  uint64_t ReadCount(uint64_t bytesEach);

 private:
  static constexpr size_t kWindowSize = 2048;

  template <class T>
  T ReadFixed(const char* operation);
  template <class Group>
  uint64_t ReadGroups(const char* operation);
  const uint8_t* Take(size_t count, const char* operation);
  void ReadExactly(uint64_t position, size_t count, uint8_t* bytes) const;

  File m_file;
  uint64_t m_length = 0;
  uint64_t m_position = 0;
  uint64_t m_windowStart = 0;
  uint64_t m_windowEnd = 0;
  std::array<uint8_t, kWindowSize> m_window;
};

}  // namespace tabrinx::cdf
