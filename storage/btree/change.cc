// The path never leads through the child that an internal node only repeats for its brother, so
// the node above is always the true parent, also where equal keys span many nodes.

#include "storage/btree/change.h"

#include <initializer_list>

#include "storage/btree/cursor.h"

namespace tabrinx {
namespace {

// Inserts at `position` among the entries of neighbouring nodes. A position between two nodes goes
// to the right one, so that no node gets a new last entry but the last.
void InsertAmong(std::initializer_list<MTNode*> nodes, uint32_t position, MTKeyView key,
                 uint32_t value) {
  // With nodes of 3 and 4 entries, position 3 becomes position 0 of the second node, and 7 becomes
  // its 4, which appends.
  auto node = nodes.begin();
  for (; node + 1 != nodes.end() && position >= (*node)->GetKeyCount(); ++node) {
    position -= (*node)->GetKeyCount();
  }
  (*node)->Insert(position, key, value);
}

}  // namespace

HRESULT MTChange::Insert(MTKeyView key, uint32_t objectId) {
  const HRESULT located = Locate(key, objectId);
  // From Locate(), S_FALSE means that the pair is missing and the path shows its place. A pair
  // that is found becomes this method's own S_FALSE.
  if (located != S_FALSE) return located == S_OK ? S_FALSE : located;
  ++m_pages.GetHeader().keyCount;
  return InsertAtLevel(LeafLevel(), key, objectId);
}

HRESULT MTChange::Delete(MTKeyView key, uint32_t objectId) {
  const HRESULT located = Locate(key, objectId);
  if (located != S_OK) return located;
  --m_pages.GetHeader().keyCount;
  return DeleteAtLevel(LeafLevel());
}

HRESULT MTChange::Locate(MTKeyView key, uint32_t objectId) {
  uint32_t index = MTPageFile::kRootIndex;
  for (uint32_t level = 0; level < LeafLevel(); ++level) {
    if (IsOnPath(index, level)) return E_UNEXPECTED;
    RETURN_IF_FAILED(ReadTreeNode(m_pages, index, level, &m_path[level].node));
    RETURN_IF_FAILED(ChooseChild(level, key, objectId));
    index = m_path[level].node.Child(m_path[level].position);
  }

  auto& [leaf, position] = m_path[LeafLevel()];
  RETURN_IF_FAILED(ReadTreeNode(m_pages, index, LeafLevel(), &leaf));
  const auto compareEntry = [&, &leaf = leaf](uint32_t i) {
    const int order = m_format.Compare(leaf.Key(i), key);
    return order != 0 ? order : (leaf.Value(i) > objectId) - (leaf.Value(i) < objectId);
  };
  position = leaf.PartitionPoint([&](uint32_t i) { return compareEntry(i) < 0; });
  // A pair beyond a leaf's last entry is beyond its separator, and was led to the next leaf.
  if (position == leaf.GetKeyCount()) return leaf.IsLastNode() ? S_FALSE : E_UNEXPECTED;
  return compareEntry(position) == 0 ? S_OK : S_FALSE;
}

HRESULT MTChange::ChooseChild(uint32_t level, MTKeyView key, uint32_t objectId) {
  const MTNode& node = m_path[level].node;
  uint32_t low =
      node.PartitionPoint([&](uint32_t i) { return m_format.Compare(node.Key(i), key) < 0; });
  const auto endsWithKey = [&](uint32_t i) { return m_format.Compare(node.Key(i), key) == 0; };
  // The separators equal to the key run from low up to high. Without any, high equals low and the
  // loop does not run, so it does not matter that high - 1 wraps around for 0.
  uint32_t high =
      low < node.GetKeyCount() && endsWithKey(low) ? node.PartitionPoint(endsWithKey, low) : low;

  // Separators hold no object ids: among the children that end with this very key, their last
  // entries decide. New rows have the highest ids, so the last such child is asked first.
  for (uint32_t probe = high - 1; low < high; probe = low + (high - low) / 2) {
    uint32_t highObjectId = 0;
    RETURN_IF_FAILED(GetHighObjectId(node.Child(probe), level + 1, &highObjectId));
    // The search ends at the first of these children whose last id is not below objectId. With low
    // 2 and high 5, child 4 is asked first: if its last id is too small, low becomes 5 and the
    // path takes the child after the run; otherwise child 3 is next.
    if (highObjectId < objectId) {
      low = probe + 1;
    } else {
      high = probe;
    }
  }
  m_path[level].position = low;
  return low < node.GetKeyCount() || node.IsLastNode() ? S_OK : E_UNEXPECTED;
}

HRESULT MTChange::GetHighObjectId(uint32_t index, uint32_t level, uint32_t* objectId) {
  MTNode node;
  for (; level <= LeafLevel(); ++level) {
    RETURN_IF_FAILED(ReadTreeNode(m_pages, index, level, &node));
    // A node with a separator is not the last of its level, so its very last child is only
    // repeated for the brother. The highest entry is therefore below the child at key count - 1.
    index = node.Child(node.GetKeyCount() - 1);
  }
  *objectId = node.Value(node.GetKeyCount() - 1);
  return S_OK;
}

HRESULT MTChange::InsertAtLevel(uint32_t level, MTKeyView key, uint32_t value) {
  auto& [node, position] = m_path[level];
  // No separator changes here: a position behind the last entry occurs only in the last node of a
  // level, which has no separator.
  if (!node.IsFull()) {
    node.Insert(position, key, value);
    return S_OK;
  }
  if (level == 0) return SplitRoot(key, value);

  MTNode brother;
  if (node.IsLastNode()) {
    RETURN_IF_FAILED(StepLeft(level, &brother));
    // The path now stands on the left neighbour, whose entries come first, so the position is
    // counted from there. The two nodes are split in three even when the neighbour has room.
    position += node.GetKeyCount();
    return SplitInThree(level, brother, key, value);
  }
  RETURN_IF_FAILED(ReadBrother(level, &brother));
  const uint32_t total = node.GetKeyCount() + brother.GetKeyCount();
  // Sharing must leave room in both nodes. With maxKeys 4, 4 + 2 entries become 3 and 3, but 4 + 3
  // become 3 and 4, and the new entry could belong to the full one.
  if (total >= 2 * m_pages.GetLayout().maxKeys - 1) return SplitInThree(level, brother, key, value);
  node.ShareWith(brother, total / 2);
  InsertAmong({&node, &brother}, position, key, value);
  return UpdateParentKey(level, node.LastKey());
}

HRESULT MTChange::SplitRoot(MTKeyView key, uint32_t value) {
  if (m_pages.GetHeader().numLevels == MTPageFile::kMaxLevels) return E_FAIL;
  auto& [root, position] = m_path[0];
  MTNode left;
  MTNode right;
  RETURN_IF_FAILED(AllocateNode(&left));
  // The content of the root moves to a new node while the root keeps its own index, so the tree is
  // still entered at kRootIndex.
  left.CopyFrom(root);
  RETURN_IF_FAILED(AllocateNode(&right));
  left.SetNextNodeIndex(right.GetNodeIndex());
  left.ShareWith(right, left.GetKeyCount() / 2);
  InsertAmong({&left, &right}, position, key, value);

  root.Clear();
  root.SetLeftIndex(left.GetNodeIndex());
  root.Append(left.LastKey(), right.GetNodeIndex());
  ++m_pages.GetHeader().numLevels;
  return S_OK;
}

HRESULT MTChange::SplitInThree(uint32_t level, MTNode& brother, MTKeyView key, uint32_t value) {
  auto& [node, position] = m_path[level];
  // The middle node is still empty at the first sharing below, so the node must itself hold a
  // third of all entries. With 4 beside a full brother of 8, it keeps 12 / 3 = 4.
  if (node.Underflows()) return E_UNEXPECTED;
  MTNode middle;
  RETURN_IF_FAILED(AllocateNode(&middle));
  middle.SetNextNodeIndex(brother.GetNodeIndex());
  node.SetNextNodeIndex(middle.GetNodeIndex());

  const uint32_t total = node.GetKeyCount() + brother.GetKeyCount();
  node.ShareWith(middle, total / 3);
  // The middle node fills up from the front of the brother: 8 and 8 entries first become 5, 3 and
  // 8, then 5, 6 and 5.
  middle.ShareWith(brother, (total + 2) / 3);
  InsertAmong({&node, &middle, &brother}, position, key, value);

  // The entry that leads to the brother now follows the middle node, which gets a new one before
  // it.
  RETURN_IF_FAILED(UpdateParentKey(level, middle.LastKey()));
  // This has to follow UpdateParentKey(), because an insertion above can split the parent and
  // leave the path's position there out of date.
  return InsertAtLevel(level - 1, node.LastKey(), middle.GetNodeIndex());
}

HRESULT MTChange::DeleteAtLevel(uint32_t level) {
  auto& [node, position] = m_path[level];
  if (position >= node.GetKeyCount()) return E_UNEXPECTED;
  node.Remove(position);
  if (level == 0) return node.IsInternal() && node.IsEmpty() ? CollapseRoot() : S_OK;
  if (node.IsLastNode()) return node.IsEmpty() ? DropLastNode(level) : S_OK;
  if (node.Underflows()) return RefillFromBrother(level);
  if (position < node.GetKeyCount()) return S_OK;

  // With the last entry gone, the child before it becomes the one that is only repeated for the
  // brother. The brother's left index has to follow, or it would still name the node that was
  // freed one level below.
  if (node.IsInternal()) {
    MTNode brother;
    RETURN_IF_FAILED(ReadBrother(level, &brother));
    node.LinkTo(brother);
  }
  return UpdateParentKey(level, node.LastKey());
}

HRESULT MTChange::RefillFromBrother(uint32_t level) {
  MTNode& node = m_path[level].node;
  MTNode brother;
  RETURN_IF_FAILED(ReadBrother(level, &brother));
  const uint32_t total = node.GetKeyCount() + brother.GetKeyCount();
  if (total > m_pages.GetLayout().maxKeys) {
    node.ShareWith(brother, total / 2);
    return UpdateParentKey(level, node.LastKey());
  }
  node.ShareWith(brother, total);
  // The link must be taken over before FreeNode() reuses it for the free list.
  node.SetNextNodeIndex(brother.GetNextNodeIndex());
  FreeNode(brother);
  // Without the entry that led to the brother, the brother's separator is the node's.
  return DeleteAtLevel(level - 1);
}

HRESULT MTChange::DropLastNode(uint32_t level) {
  MTNode last;
  RETURN_IF_FAILED(StepLeft(level, &last));
  // An internal node without keys still has one child. The left neighbour already repeats it as
  // its own last child, and becomes its true parent by being the last node now.
  m_path[level].node.SetNextNodeIndex(0);
  FreeNode(last);
  return DeleteAtLevel(level - 1);
}

HRESULT MTChange::CollapseRoot() {
  MTNode& onlyChild = m_path[1].node;
  m_path[0].node.CopyFrom(onlyChild);
  FreeNode(onlyChild);
  --m_pages.GetHeader().numLevels;
  return S_OK;
}

HRESULT MTChange::UpdateParentKey(uint32_t level, MTKeyView key) {
  while (level-- > 0) {
    auto& [parent, position] = m_path[level];
    if (position >= parent.GetKeyCount()) return E_UNEXPECTED;
    parent.SetKey(position, key);
    // The change goes further up only when it hit the last key of a parent with a right brother,
    // because that key is also the parent's own separator one level higher.
    if (position + 1 < parent.GetKeyCount() || parent.IsLastNode()) break;
  }
  return S_OK;
}

HRESULT MTChange::StepLeft(uint32_t level, MTNode* last) {
  auto& [parent, position] = m_path[level - 1];
  if (position != parent.GetKeyCount()) return E_UNEXPECTED;
  const uint32_t neighbour = parent.Child(--position);
  if (IsOnPath(neighbour, LeafLevel() + 1)) return E_UNEXPECTED;
  MTNode& node = m_path[level].node;
  *last = std::move(node);
  RETURN_IF_FAILED(ReadTreeNode(m_pages, neighbour, level, &node));
  return node.GetNextNodeIndex() == last->GetNodeIndex() ? S_OK : E_UNEXPECTED;
}

HRESULT MTChange::ReadBrother(uint32_t level, MTNode* brother) {
  const uint32_t index = m_path[level].node.GetNextNodeIndex();
  if (IsOnPath(index, LeafLevel() + 1)) return E_UNEXPECTED;
  return ReadTreeNode(m_pages, index, level, brother);
}

bool MTChange::IsOnPath(uint32_t index, uint32_t levels) const {
  for (uint32_t level = 0; level < levels; ++level) {
    if (m_path[level].node.GetNodeIndex() == index) return true;
  }
  return false;
}

HRESULT MTChange::AllocateNode(MTNode* node) {
  uint32_t& firstFree = m_pages.GetHeader().firstFreeNode;
  if (firstFree != 0 && SUCCEEDED(m_pages.ReadNode(firstFree, node)) && node->IsEmpty()) {
    firstFree = node->GetNextNodeIndex();
    node->Clear();
    return S_OK;
  }
  firstFree = 0;  // A broken list costs only its pages.
  return m_pages.AppendNode(node);
}

void MTChange::FreeNode(MTNode& node) {
  node.Clear();
  node.SetNextNodeIndex(std::exchange(m_pages.GetHeader().firstFreeNode, node.GetNodeIndex()));
}

}  // namespace tabrinx
