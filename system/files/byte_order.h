#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace tabrinx {

// Reverses the bytes of each of `count` elements of `Size` bytes, in place or into a second array
// (which may be the first).
template <size_t Size>
struct ByteOrderSwap {
  template <class T>
  void operator()(T* destination, const T* source, size_t count) const {
    static_assert(sizeof(T) == Size);
    for (size_t i = count; i-- > 0;) {
      auto bytes = std::bit_cast<std::array<uint8_t, Size>>(source[i]);
      std::reverse(bytes.begin(), bytes.end());
      std::memcpy(destination + i, bytes.data(), Size);
    }
  }

  template <class T>
  void operator()(T* elements, size_t count) const {
    (*this)(elements, elements, count);
  }
};

inline constexpr ByteOrderSwap<2> SwapByteOrder16;
inline constexpr ByteOrderSwap<4> SwapByteOrder32;
inline constexpr ByteOrderSwap<8> SwapByteOrder64;

// Copies 2-byte elements as they are. The source comes first.
template <class T>
void CopyKeepingByteOrder16(const T* source, T* destination, size_t count) {
  static_assert(sizeof(T) == 2);
  if (count != 0) std::memmove(destination, source, count * sizeof(T));
}

}  // namespace tabrinx
