// Numbers in files and shape buffers: little-endian, at any alignment.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>
#include <vector>

namespace tabrinx {

static_assert(std::endian::native == std::endian::little, "only this file would have to swap");

template <class T>
requires std::is_arithmetic_v<T> T LoadLittleEndian(const void* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return value;
}

// The width is always spelled out: StoreLittleEndian<uint32_t>(bytes, count).
template <class T>
requires std::is_arithmetic_v<T>
void StoreLittleEndian(void* bytes, std::type_identity_t<T> value) {
  std::memcpy(bytes, &value, sizeof value);
}

// Reads fields one after the other from bytes that nobody has checked. A read past the end gives
// zero or an empty span and makes Ok() false for good, so one test after a run of reads suffices.
// The bytes stay the caller's.
class ByteReader {
 public:
  explicit ByteReader(std::span<const uint8_t> bytes) : m_rest(bytes) {}

  bool Ok() const { return m_ok; }
  size_t Remaining() const { return m_rest.size(); }
  std::span<const uint8_t> Rest() const { return m_rest; }

  template <class T>
  T Read() {
    const std::span<const uint8_t> bytes = ReadBytes(sizeof(T));
    return bytes.empty() ? T{} : LoadLittleEndian<T>(bytes.data());
  }

  std::span<const uint8_t> ReadBytes(uint64_t count) {
    if (count > m_rest.size()) [[unlikely]] {
      Fail();
      return {};
    }
    const std::span<const uint8_t> bytes = m_rest.first(count);
    m_rest = m_rest.subspan(count);
    return bytes;
  }

  void Skip(uint64_t count) { ReadBytes(count); }

  // For callers that find a value senseless.
  void Fail() {
    m_ok = false;
    m_rest = {};
  }

 private:
  std::span<const uint8_t> m_rest;
  bool m_ok = true;
};

// Appends fields to the caller's vector.
class ByteWriter {
 public:
  explicit ByteWriter(std::vector<uint8_t>* bytes) : m_bytes(bytes) {}

  size_t Size() const { return m_bytes->size(); }

  template <class T>
  void Write(std::type_identity_t<T> value) {
    StoreLittleEndian<T>(Extend(sizeof(T)), value);
  }

  void WriteBytes(const void* bytes, size_t count) {
    if (count != 0) std::memcpy(Extend(count), bytes, count);
  }

  // Appends `count` zero bytes and returns the first, valid until the next write.
  uint8_t* Extend(size_t count) {
    const size_t start = m_bytes->size();
    m_bytes->resize(start + count);
    return m_bytes->data() + start;
  }

 private:
  std::vector<uint8_t>* m_bytes;
};

}  // namespace tabrinx
