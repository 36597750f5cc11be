#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <new>
#include <type_traits>
#include <utility>
#include <vector>

#include "system/assertion.h"
#include "system/random/random_generator.h"

namespace tabrinx {

// An ordered list of keys, equal ones allowed. It remembers the path of its latest search (the
// finger) and starts the next one there, so that work on nearby keys takes nearly constant time;
// insertion and removal happen at the finger. Nodes are allocated in blocks and reused, and the
// same seed gives the same shape on every run. A key keeps its address while it is in the list.
//
// Even Find changes the list: one thread at a time.
template <class Key>
class SkipList {
  struct Node;

 public:
  // Negative when `searchKey` goes before `nodeKey`, positive when after, zero when equal.
  using Comparator = int (*)(const Key& searchKey, const Key& nodeKey);

  enum class State { kEmpty, kAtNode, kPastEnd };

  // Walks the keys in order: `Iterator it(list); while (const Key* key = it.Next()) ...`.
  class Iterator {
   public:
    enum class Position { kFinger, kBeforeFirst, kStart };

    // kStart is the node that is at the finger now.
    explicit Iterator(const SkipList& list, Position position = Position::kBeforeFirst)
        : m_list(list), m_start(list.CurrentNode()) {
      Reset(position);
    }

    // Returns the key at the new position, or null for none.
    const Key* Reset(Position position) {
      m_current = position == Position::kFinger  ? m_list.CurrentNode()
                  : position == Position::kStart ? m_start
                                                 : &m_list.m_header;
      return m_list.KeyOf(m_current);
    }
    // The next key, or null for none, after which it starts again.
    const Key* Next() { return m_list.KeyOf(m_current = m_current->forward[0]); }

    // Goes to a key that the list has handed out, or with null before the first, and makes that
    // place the start.
    Iterator& SetPosition(const Key* key) {
      static_assert(std::is_standard_layout_v<Node>, "a node must begin with its key");
      m_start = m_current = key ? reinterpret_cast<Node*>(const_cast<Key*>(key)) : &m_list.m_header;
      return *this;
    }

   private:
    const SkipList& m_list;
    Node* m_start;
    Node* m_current = nullptr;
  };

  SkipList(Comparator comparator, int blockSize, uint32_t seed)
      : m_comparator(comparator), m_blockSize(std::max(blockSize, 1)), m_random(seed) {
    m_header.forward = m_headerLinks.data();
    Clear();
  }

  SkipList(const SkipList&) = delete;

  // Copies the keys; throws std::bad_alloc when memory runs out.
  SkipList& operator=(const SkipList& other) {
    if (this == &other) return *this;
    Clear();
    for (Iterator it(other); const Key* key = it.Next();) {
      if (Append(*key) == nullptr) throw std::bad_alloc();
    }
    return *this;
  }

  int32_t GetCount() const { return m_count; }

  State GetState() const {
    if (m_count == 0) return State::kEmpty;
    return CurrentNode() == &m_header ? State::kPastEnd : State::kAtNode;
  }

  // Removes every key and frees the nodes.
  void Clear() {
    m_headerLinks.fill(&m_header);
    m_finger.fill(&m_header);
    m_blocks.clear();
    m_free = m_pending = nullptr;
    m_count = 0;
  }

  // Moves the finger to the first key that does not go before `key` and returns it, or null at the
  // end. `found` tells whether it is equal.
  Key* Find(const Key& key, bool* found = nullptr) {
    const auto goesBefore = [&](const Node* node) { return m_comparator(key, node->key) > 0; };
    const auto passes = [&](const Node* node) { return node != &m_header && goesBefore(node); };

    // Climb to the lowest level at which the finger and its successor enclose the key.
    int level = 0;
    while (m_finger[level] != &m_header && !goesBefore(m_finger[level])) ++level;
    Node* node = m_finger[level];
    if (level == 0) {
      for (; passes(m_finger[level]->forward[level]); ++level)
        node = m_finger[level]->forward[level];
    }
    while (--level >= 0) {
      while (passes(node->forward[level])) node = node->forward[level];
      m_finger[level] = node;
    }

    Key* result = KeyOf(CurrentNode());
    if (found != nullptr) *found = result != nullptr && m_comparator(key, *result) == 0;
    return result;
  }

  // The key of a node that is not linked yet: fill it, then call Insert or AppendPending. Null when
  // memory runs out.
  Key* NewNodeKey() {
    if (m_pending == nullptr && (m_free != nullptr || AddBlock())) {
      m_pending = std::exchange(m_free, m_free->forward[0]);
    }
    return m_pending ? &m_pending->key : nullptr;
  }

  // Links the pending node, before any equal keys. Without `search` the finger must be in place.
  void Insert(bool search) {
    TABRINX_ASSERT(m_pending != nullptr);
    if (m_pending == nullptr) return;
    if (search) Find(m_pending->key);
    for (int level = 0; level <= m_pending->level; ++level) {
      m_pending->forward[level] = std::exchange(m_finger[level]->forward[level], m_pending);
    }
    m_pending = nullptr;
    ++m_count;
  }

  // Adds a key that does not go before the last one. Null when memory runs out.
  Key* Append(const Key& key) {
    Key* stored = NewNodeKey();
    if (stored == nullptr) return nullptr;
    *stored = key;
    AppendPending();
    return stored;
  }

  void AppendPending() {
    SeekEnd();
    Insert(false);
    SeekEnd();
  }

  // Removes the key at the finger and returns the one after it, or null at the end. With no key at
  // the finger nothing changes.
  Key* RemoveCurrent() {
    Node* removed = CurrentNode();
    TABRINX_ASSERT(removed != &m_header);
    if (removed == &m_header) return nullptr;
    for (int level = 0; level <= removed->level; ++level) {
      m_finger[level]->forward[level] = removed->forward[level];
    }
    removed->forward[0] = std::exchange(m_free, removed);
    --m_count;
    return KeyOf(CurrentNode());
  }

  // Moves the finger past the last key.
  void SeekEnd() {
    int level = 0;
    while (m_finger[level]->forward[level] != &m_header) ++level;
    if (level == 0) return;
    for (Node* node = m_finger[level - 1]; --level >= 0; m_finger[level] = node) {
      while (node->forward[level] != &m_header) node = node->forward[level];
    }
  }

 private:
  // Cumulative probabilities of the levels: one node in 8 rises above level 0, then one in 4.
  static constexpr std::array<double, 12> kLevelThresholds = {0.875,
                                                              0.96875,
                                                              0.9921875,
                                                              0.998046875,
                                                              0.99951171875,
                                                              0.9998779296875,
                                                              0.999969482421875,
                                                              0.999992370605469,
                                                              0.999998092651367,
                                                              0.999999523162842,
                                                              0.99999988079071,
                                                              1.0};

  // One more than nodes can have: the top level holds only the header, which ends every climb.
  static constexpr size_t kLevels = kLevelThresholds.size() + 1;

  struct Node {
    Key key{};
    Node** forward = nullptr;  // level + 1 links; forward[0] also chains the free nodes.
    int level = 0;
  };

  struct Block {
    std::vector<Node> nodes;
    std::vector<Node*> links;
  };

  Node* CurrentNode() const { return m_finger[0]->forward[0]; }
  Key* KeyOf(Node* node) const { return node == &m_header ? nullptr : &node->key; }

  bool AddBlock() try {
    Block block;
    block.nodes.resize(m_blockSize);
    size_t linkCount = 0;
    for (Node& node : block.nodes) {
      node.level = m_random.DrawIndex(kLevelThresholds.data());
      linkCount += node.level + 1;
    }
    block.links.resize(linkCount);
    Node** links = block.links.data();
    for (Node& node : block.nodes) {
      node.forward = std::exchange(links, links + node.level + 1);
      node.forward[0] = &node == &block.nodes.back() ? nullptr : &node + 1;
    }
    m_free = m_blocks.emplace_back(std::move(block)).nodes.data();
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }

  Comparator m_comparator;
  int m_blockSize;
  RandomGeneratorACM599 m_random;

  mutable Node m_header;  // Begins and ends every level; iterators of a const list point at it.
  std::array<Node*, kLevels> m_headerLinks;
  // For each level, the last node before the current position.
  std::array<Node*, kLevels> m_finger;
  std::vector<Block> m_blocks;
  Node* m_free = nullptr;
  Node* m_pending = nullptr;
  int32_t m_count = 0;
};

}  // namespace tabrinx
