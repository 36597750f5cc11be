#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace tabrinx {

// A range of a file, mapped for writing. What is stored through it is in the file at once, without
// a system call, and outlives the process.
//
// Touching bytes beyond the end of the file, or bytes that have no disk space, raises a signal. So
// only the one writer of a file maps it, after File::Reserve, and unmaps before it lets others in.
class FileMapping {
 public:
  FileMapping() = default;
  FileMapping(const FileMapping&) = delete;
  FileMapping& operator=(const FileMapping&) = delete;
  ~FileMapping() { Unmap(); }

  // Replaces the present mapping. False, with nothing mapped, when the system refuses.
  bool Map(int descriptor, int64_t offset, int64_t length);
  // Makes mapped pages writable in one step, which is faster than a fault for each. False when one
  // of them would have raised a signal: the system can keep several pages as one, which then lacks
  // disk space if any of them does.
  bool Populate(int64_t offset, int64_t length);
  void Unmap();

  bool Covers(int64_t offset, int64_t length) const {
    return offset >= m_begin && offset + length <= m_end;
  }
  // The address of the file's byte `offset`, which must be covered.
  uint8_t* At(int64_t offset) const { return m_address + (offset - m_begin); }

 private:
  uint8_t* m_address = nullptr;
  int64_t m_begin = 0;
  int64_t m_end = 0;
};

// Changes eight bytes of a mapping with a single instruction, which no kill can cut in two. Earlier
// stores come before it, and later ones after it.
inline void StoreInOneStep(uint8_t* address, uint64_t value) {
  using UnalignedWord [[gnu::aligned(1), gnu::may_alias]] = uint64_t;
  std::atomic_signal_fence(std::memory_order_seq_cst);
  *reinterpret_cast<volatile UnalignedWord*>(address) = value;
  std::atomic_signal_fence(std::memory_order_seq_cst);
}

}  // namespace tabrinx
