#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <new>
#include <string_view>
#include <utility>

#include "platform/guid.h"
#include "platform/hresult.h"

namespace tabrinx {

// The hash of numbers, addresses and class identifiers. Sixteen neighbouring numbers share one.
struct HashKey {
  uint32_t operator()(uint32_t key) const { return key >> 4; }
  uint32_t operator()(const void* key) const {
    return (*this)(static_cast<uint32_t>(reinterpret_cast<uintptr_t>(key)));
  }
  uint32_t operator()(const GUID& key) const { return (*this)(key.Data1); }
};

// The hashes of texts; case counts.
template <uint32_t Multiplier>
struct HashText {
  uint32_t operator()(std::u16string_view text) const {
    uint32_t hash = 0;
    for (const char16_t c : text) hash = hash * Multiplier + c;
    return hash;
  }
};
using HashWideString = HashText<33>;
using HashWideString37 = HashText<37>;

// A chained hash map whose order of iteration is defined: bucket by bucket, and within a bucket by
// ascending hash, which also lets a failing search stop early. Values keep their addresses. It has
// no lock; do not change it during an iteration.
template <class Key, class Value, class Hash = HashKey>
class HashMap {
  struct Node;

 public:
  // The place of the next entry of an iteration.
  struct HashMapPosition {
    bool IsEnd() const { return node == nullptr; }

    int32_t bucket = -1;
    const Node* node = nullptr;
  };

  // A map that keeps its number of buckets.
  explicit HashMap(int32_t bucketCount)
      : m_bucketCount(std::max(bucketCount, 1)), m_buckets(new Node*[m_bucketCount]()) {}

  // A map with a prime number of buckets. With `autoGrow` it moves on to about twice as many when
  // an insertion finds `loadFactor` entries a bucket (1 for a factor of 0).
  HashMap(int32_t expectedEntries, bool autoGrow, double loadFactor)
      : HashMap(PrimeAtLeast(loadFactor > 0 ? expectedEntries / loadFactor : expectedEntries)) {
    m_autoGrow = autoGrow;
    if (loadFactor > 0) m_loadFactor = loadFactor;
  }

  HashMap(const HashMap&) = delete;
  HashMap& operator=(const HashMap&) = delete;
  ~HashMap() { RemoveAll(); }

  int32_t GetCount() const { return m_count; }
  int32_t GetBucketCount() const { return m_bucketCount; }

  // Null when the key is absent.
  Value* Find(const Key& key) {
    const auto [link, found] = Search(key, Hash()(key));
    return found ? &(*link)->value : nullptr;
  }

  bool Lookup(const Key& key, Value* value) const {
    const auto [link, found] = Search(key, Hash()(key));
    if (found) *value = (*link)->value;
    return found;
  }

  // True when it replaced a value, false when it inserted. A lack of memory is told in `result`, or
  // thrown when that is null; if only the growth failed, the entry is in and the map grows no more.
  bool SetAt(const Key& key, const Value& value, HRESULT* result = nullptr) try {
    if (result != nullptr) *result = S_OK;
    const uint32_t hash = Hash()(key);
    const auto [link, found] = Search(key, hash);
    if (found) {
      (*link)->value = value;
      return true;
    }
    *link = new Node{key, value, *link, hash};
    const auto threshold = static_cast<int64_t>(m_bucketCount * m_loadFactor);
    if (m_count++ >= threshold && m_autoGrow && m_bucketCount < kPrimes.back()) Grow();
    return false;
  } catch (const std::bad_alloc&) {
    if (result == nullptr) throw;
    *result = E_OUTOFMEMORY;
    return false;
  }

  bool RemoveKey(const Key& key) {
    const auto [link, found] = Search(key, Hash()(key));
    if (found) Unlink(link);
    return found;
  }

  void RemoveAll() {
    for (int32_t bucket = 0; bucket < m_bucketCount; ++bucket) {
      while (m_buckets[bucket] != nullptr) Unlink(&m_buckets[bucket]);
    }
  }

  HashMapPosition GetStartPosition() const { return FirstFrom(0); }

  // Hands out the entry at `position` and moves on; false at the end.
  bool GetNextAssoc(HashMapPosition* position, Key* key, Value* value) const {
    if (position->IsEnd()) return false;
    *key = position->node->key;
    *value = position->node->value;
    position->node = position->node->next;
    if (position->node == nullptr) *position = FirstFrom(position->bucket + 1);
    return true;
  }

 private:
  struct Node {
    Key key;
    Value value;
    Node* next;
    uint32_t hash;
  };

  static constexpr std::array<int32_t, 30> kPrimes = {
      3,        7,         11,        23,        47,        97,        193,      383,
      769,      1531,      3067,      6143,      12281,     24571,     49157,    98299,
      196613,   393209,    786433,    1572869,   3145721,   6291449,   12582917, 25165813,
      50331653, 100663291, 201326611, 402653189, 805306357, 1610612741};

  static int32_t PrimeAtLeast(double target) {
    return *std::lower_bound(kPrimes.begin(), kPrimes.end() - 1, target);
  }

  // The link that leads to the key's node, or else the link at which that node belongs.
  std::pair<Node**, bool> Search(const Key& key, uint32_t hash) const {
    Node** link = &m_buckets[hash % m_bucketCount];
    for (; *link != nullptr && (*link)->hash <= hash; link = &(*link)->next) {
      if ((*link)->hash == hash && (*link)->key == key) return {link, true};
    }
    return {link, false};
  }

  void Unlink(Node** link) {
    delete std::exchange(*link, (*link)->next);
    --m_count;
  }

  HashMapPosition FirstFrom(int32_t bucket) const {
    for (; bucket < m_bucketCount; ++bucket) {
      if (m_buckets[bucket] != nullptr) return {bucket, m_buckets[bucket]};
    }
    return {};
  }

  void Grow() {
    m_autoGrow = false;  // Stays so when the allocation throws.
    const int32_t newCount = PrimeAtLeast(m_bucketCount + 1);
    const auto oldBuckets = std::exchange(m_buckets, std::make_unique<Node*[]>(newCount));
    const int32_t oldCount = std::exchange(m_bucketCount, newCount);
    for (int32_t bucket = 0; bucket < oldCount; ++bucket) {
      while (Node* node = oldBuckets[bucket]) {
        oldBuckets[bucket] = node->next;
        node->next = std::exchange(*Search(node->key, node->hash).first, node);
      }
    }
    m_autoGrow = true;
  }

  int32_t m_bucketCount;
  std::unique_ptr<Node*[]> m_buckets;
  int32_t m_count = 0;
  bool m_autoGrow = false;
  double m_loadFactor = 1;
};

}  // namespace tabrinx
