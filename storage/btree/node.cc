/*
 * Edits a B-tree node inside its cached page. Values and keys lie in two parallel arrays, so
 * inserting, removing and moving entries come down to opening or closing a gap in both and copying
 * between them. The edits mark the page as changed, which is how MTPageFile knows that it has to
 * be written.
 */
#include "storage/btree/node.h"

#include <algorithm>
#include <cstring>

namespace tabrinx {

void MTNode::SetKey(uint32_t position, MTKeyView key) {
  assert(position < GetKeyCount() && key.size() >= m_layout->keySize);
  std::memcpy(KeyBytes(position), key.data(), m_layout->keySize);
  m_page->changed = true;
}

void MTNode::Insert(uint32_t position, MTKeyView key, uint32_t value) {
  OpenGap(position, 1);
  SetKey(position, key);
  StoreLittleEndian<uint32_t>(ValueBytes(position), value);
}

void MTNode::ShareWith(MTNode& brother, uint32_t count) {
  const uint32_t present = GetKeyCount();
  // With 3 entries here, 7 in the brother and a count of 5, the brother's first 2 go to the end of
  // this node. With a count of 2, this node's last entry goes to the front of the brother.
  if (count > present) {
    TakeEntries(present, brother, 0, count - present);
  } else {
    brother.TakeEntries(0, *this, count, present - count);
  }
  LinkTo(brother);
}

void MTNode::LinkTo(MTNode& brother) const {
  if (IsInternal()) brother.SetLeftIndex(Child(GetKeyCount()));
}

void MTNode::CopyFrom(const MTNode& other) {
  m_page->bytes = other.m_page->bytes;
  m_page->changed = true;
}

void MTNode::Clear() {
  std::ranges::fill(m_page->bytes, 0);
  m_page->changed = true;
}

void MTNode::OpenGap(uint32_t position, uint32_t count) {
  const uint32_t present = GetKeyCount();
  assert(position <= present && count <= m_layout->maxKeys - present);
  CopyEntries(position + count, *this, position, present - position);
  SetWord(MTNodeLayout::kCountOffset, present + count);
}

void MTNode::CloseGap(uint32_t position, uint32_t count) {
  assert(position <= GetKeyCount() && count <= GetKeyCount() - position);
  const uint32_t left = GetKeyCount() - count;
  CopyEntries(position, *this, position + count, left - position);
  // Clears the vacated slots at the end, as the page format keeps unused ones zero.
  std::memset(ValueBytes(left), 0, count * MTNodeLayout::kValueSize);
  std::memset(KeyBytes(left), 0, count * m_layout->keySize);
  SetWord(MTNodeLayout::kCountOffset, left);
}

void MTNode::CopyEntries(uint32_t position, const MTNode& source, uint32_t from, uint32_t count) {
  // Within one node the two ranges may overlap, which memmove allows and memcpy does not.
  std::memmove(ValueBytes(position), source.ValueBytes(from), count * MTNodeLayout::kValueSize);
  std::memmove(KeyBytes(position), source.KeyBytes(from), count * m_layout->keySize);
}

void MTNode::TakeEntries(uint32_t position, MTNode& source, uint32_t from, uint32_t count) {
  OpenGap(position, count);
  CopyEntries(position, source, from, count);
  source.CloseGap(from, count);
}

}  // namespace tabrinx
