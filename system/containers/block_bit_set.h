#pragma once

#include <cstdint>
#include <memory>
#include <vector>

namespace tabrinx {

// A sparse set of the numbers 0 to 2^31 - 1, the storage of object-id sets. Only the blocks of 8192
// bits that hold a set bit exist. A two-level directory finds a block in constant time, so ids may
// come in any order, as they do from an index.
//
// Movable, not copyable. One thread at a time may change it; the const members change nothing.
class BlockBitSet {
 public:
  // A walk: for (bit = set.NextSetBit(kStart); bit != kEnd; bit = set.NextSetBit(bit)).
  static constexpr int32_t kStart = -1;
  static constexpr int32_t kEnd = -2;

  enum class Operation { kUnion, kIntersection, kDifference, kSymmetricDifference };

  BlockBitSet();
  BlockBitSet(BlockBitSet&& other) noexcept;
  BlockBitSet& operator=(BlockBitSet&& other) noexcept;
  ~BlockBitSet();

  // False only when memory runs out. A number outside the range changes nothing.
  bool Set(int64_t bit, bool* wasSet = nullptr);

  // Returns whether the bit was set.
  bool Clear(int64_t bit);

  bool IsSet(int64_t bit) const;

  // The smallest set bit above `previous`; kEnd when there is none or `previous` is below kStart.
  int64_t NextSetBit(int64_t previous) const;

  // The number of set bits.
  int64_t Count() const { return m_count; }

  // Empties the set and frees its blocks.
  void RemoveAll();

  // Makes this set `left operation right`; either may be this set. False, and nothing changes, when
  // memory runs out.
  bool Combine(const BlockBitSet& left, Operation operation, const BlockBitSet& right);

  // Whether the counts agree with the bits. Reads the whole set.
  bool Validate() const;

 private:
  struct Block;
  struct Group;

  Block* FindBlock(int64_t number) const;
  // The number of the first block from `number` on, or a number above that of any block.
  int64_t NextBlock(int64_t number) const;
  // Null when memory runs out.
  Block* CreateBlock(int64_t number);
  void FreeBlock(int64_t number);

  std::vector<std::unique_ptr<Group>> m_groups;
  int64_t m_count = 0;
};

}  // namespace tabrinx
