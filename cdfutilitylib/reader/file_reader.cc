/*
 * Reads little-endian numbers and byte runs from a file. Sequential numbers go through Take, which
 * serves them from a window that ReadExactly refills; ReadAt and ReadBytes bypass it. The position
 * never passes m_length, which is taken once on opening, so the subtractions in the bounds checks
 * cannot wrap.
 */
#include "cdfutilitylib/reader/file_reader.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/little_endian.h"

namespace tabrinx::cdf {

FileReader::FileReader(TextView path) : m_file(path) {
  int64_t length = 0;
  if (!m_file.Open(FileAccess::kRead, FileShare::kReadWrite, FileDisposition::kOpenExisting) ||
      !m_file.GetSize(&length)) {
    ThrowError("cannot open " + ToUtf8(path));
  }
  m_length = length;
}

// Not through File, which notes the outcome of every call and so serves only one thread.
void FileReader::ReadExactly(uint64_t position, size_t count, uint8_t* bytes) const {
  for (size_t done = 0; done < count;) {
    // pread may return fewer bytes than asked, hence the loop, and it leaves the descriptor's own
    // offset alone, so threads can share it.
    const ssize_t got = pread(m_file.GetDescriptor(), bytes + done, count - done,
                              static_cast<off_t>(position + done));
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) throw ReadError("ReadBytes: read error");
    if (got == 0) ThrowError("ReadBytes: end of file");
    done += got;
  }
}

void FileReader::ReadAt(uint64_t position, uint64_t count, std::vector<uint8_t>* bytes) const {
  // Checked before the resize, so a huge count from a damaged file allocates nothing.
  if (position > m_length || count > m_length - position) ThrowError("readBytes: end of file");
  bytes->resize(count);
  ReadExactly(position, count, bytes->data());
}

void FileReader::SeekTo(uint64_t position) {
  if (position > m_length) ThrowError("seek: end of file");
  m_position = position;
}

void FileReader::SeekBy(uint64_t count) {
  if (count > m_length - m_position) ThrowError("seek: end of file");
  m_position += count;
}

const uint8_t* FileReader::Take(size_t count, const char* operation) {
  if (count > m_length - m_position) ThrowError(std::string(operation) + ": end of file");
  // A number that straddles the end of the window is read again whole, since the new window starts
  // at the position.
  if (m_position < m_windowStart || m_position + count > m_windowEnd) {
    const size_t size = std::min<uint64_t>(kWindowSize, m_length - m_position);
    // Emptied first: if the read throws, the window must not claim bytes it does not hold.
    m_windowStart = m_windowEnd = m_position;
    ReadExactly(m_position, size, m_window.data());
    m_windowEnd += size;
  }
  const uint8_t* bytes = &m_window[m_position - m_windowStart];
  m_position += count;
  return bytes;
}

template <class T>
T FileReader::ReadFixed(const char* operation) {
  return LoadLittleEndian<T>(Take(sizeof(T), operation));
}

template <class Group>
uint64_t FileReader::ReadGroups(const char* operation) {
  constexpr unsigned kValueBits = 8 * sizeof(Group) - 1;
  constexpr uint64_t kMore = uint64_t{1} << kValueBits;
  uint64_t value = 0;
  // As vluint7, the bytes 0xAC 0x02 give 44 + (2 << 7) = 300. Ten groups of 7 bits or five of 15
  // reach bit 64; if the last still announces another, the value is corrupted.
  for (unsigned shift = 0; shift < 64; shift += kValueBits) {
    const uint64_t group = ReadFixed<Group>(operation);
    value |= (group & ~kMore) << shift;
    if (group < kMore) return value;
  }
  ThrowError(std::string(operation) + ": corrupted value");
}

// Inline members in the header call these from other sources, while the bodies are only here.
template uint32_t FileReader::ReadFixed(const char*);
template uint64_t FileReader::ReadFixed(const char*);
template double FileReader::ReadFixed(const char*);
template uint64_t FileReader::ReadGroups<uint8_t>(const char*);
template uint64_t FileReader::ReadGroups<uint16_t>(const char*);

std::vector<uint8_t> FileReader::ReadBytes(uint64_t count) {
  std::vector<uint8_t> bytes;
  ReadAt(m_position, count, &bytes);
  m_position += count;
  return bytes;
}

uint64_t FileReader::ReadCount(uint64_t bytesEach) {
  const uint64_t count = ReadVluint7();
  // Dividing avoids an overflow of count * bytesEach, which must not be 0. With 100 bytes left and
  // 16 each, 6 passes and 7 throws.
  if (count > (m_length - m_position) / bytesEach) ThrowError("a count passes the end of the file");
  return count;
}

}  // namespace tabrinx::cdf
