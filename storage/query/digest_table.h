#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace tabrinx {

// Numbers byte strings from 0, in the order in which they first appear. The strings lie end to end
// in one block, so none costs an allocation of its own. One thread at a time.
class DigestTable {
 public:
  // The number of `digest`; for a new one that is the count of those before it.
  size_t FindOrAdd(std::span<const uint8_t> digest);
  // The number of `key` in a table that holds integers, or NULL, instead of digests. A look-up then
  // reads one slot and nothing else.
  size_t FindOrAddInteger(std::optional<int32_t> key);

 private:
  static constexpr uint32_t kFree = UINT32_MAX;
  static constexpr size_t kFirstSlotCount = 16;

  struct Slot {
    uint32_t hash = 0;
    uint32_t number = kFree;
  };

  size_t Add(size_t position, uint32_t hash);
  void Grow();

  // Open addressing; a power of two in size, and at most half full.
  std::vector<Slot> m_slots = std::vector<Slot>(kFirstSlotCount);
  uint32_t m_count = 0;
  uint32_t m_numberOfNull = kFree;
  std::vector<uint8_t> m_bytes;
  // Where each string begins in m_bytes, and where the last one ends.
  std::vector<size_t> m_starts = {0};
};

}  // namespace tabrinx
