/*
 * Builds, links, searches and frees trees of heap records that hold their names and values in
 * fixed arrays. Nodes and attributes are allocated only after kx_xd_fits() has accepted their
 * texts, so one that is too long gives null and is not cut. Appending walks to the end of the list
 * each time, except in kx_xd_attribute_append(), which is told the end. The searches hand out
 * pointers into the tree, which last until kx_xd_delete() frees the node.
 */
#include "coordsys/text/xml_tree.h"

#include <cstring>
#include <utility>

#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/text_util.h"

namespace tabrinx {
namespace {

kx_xd* NewNode(int type, const char* name, const char* value, uint32_t options) {
  kx_xd* node = kx_xd_fits(name, value) ? NewHeapRecord<kx_xd>() : nullptr;
  if (!node) return nullptr;
  node->type = type;
  ((options & KX_XD_UPPER_CASE) ? kx_str_toupper : kx_str_copy)(node->name, name);
  kx_str_copy(node->value, value);
  return node;
}

template <class Link>
Link* Last(Link* list) {
  while (list && list->next) list = list->next;
  return list;
}

bool IsNamed(const kx_xd* node, const char* name) {
  return kx_xd_name_compare(node->name, name) == 0;
}

// Tests a node, then all below it, then its next sibling, so a match deep under the first node
// comes before a match on the second. With levels at 1 the inner call returns at once and only the
// list itself is searched.
kx_xd* FindDeep(kx_xd* list, const char* name, int levels) {
  for (; list && levels > 0; list = list->next) {
    if (IsNamed(list, name)) return list;
    if (kx_xd* found = FindDeep(list->first_child, name, levels - 1)) return found;
  }
  return nullptr;
}

}  // namespace

// A name of 63 bytes fits and one of 64 does not, which leaves room for the terminator. The counts
// stop at the limit, however long the text is.
bool kx_xd_fits(const char* name, const char* value) {
  return !kx_str_is_empty(name) && strnlen(name, KX_XD_NAME_MAX) < KX_XD_NAME_MAX &&
         (!value || strnlen(value, KX_XD_VALUE_MAX) < KX_XD_VALUE_MAX);
}

kx_xd* kx_xd_element_new_opts(const char* name, uint32_t options) {
  return NewNode(KX_XD_ELEMENT, name, nullptr, options);
}

kx_xd* kx_xd_value_new_opts(const char* name, const char* value, uint32_t options) {
  return NewNode(KX_XD_VALUE, name, value, options);
}

// Neither the parent nor an earlier sibling is updated, so whoever frees part of a tree must first
// clear the link that leads to it.
int kx_xd_delete(kx_xd* list) {
  while (list) {
    // The children take the node's place in the list, so that depth costs no stack.
    kx_xd* node = list;
    // If a has the children b and c and is followed by d, the list becomes b, c, d. Both links are
    // read before the node is freed.
    list = kx_xd_list_append(node->first_child, node->next);
    for (kx_xd_attr* attribute = node->first_attribute; attribute;) {
      kx_mem_free(std::exchange(attribute, attribute->next));
    }
    kx_mem_free(node);
  }
  return 0;
}

kx_xd* kx_xd_add_child(kx_xd* parent, kx_xd* child) {
  if (!parent) return nullptr;
  parent->first_child = kx_xd_list_append(parent->first_child, child);
  for (; child; child = child->next) child->parent = parent;
  return parent;
}

kx_xd* kx_xd_list_append(kx_xd* list, kx_xd* node) {
  if (!list || !node) return list ? list : node;
  // `node` must not be in the list already, or this would close the list into a ring.
  node->previous = Last(list);
  node->previous->next = node;
  return list;
}

int kx_xd_list_count(const kx_xd* list) {
  int count = 0;
  for (; list; list = list->next) ++count;
  return count;
}

int kx_xd_attribute_add(kx_xd* node, const char* name, const char* value) {
  return node && kx_xd_attribute_append(node, Last(node->first_attribute), name, value) ? 0 : -1;
}

// `last` must really be the end: what followed it would drop out of the list, and null on a node
// with attributes would replace its first one.
kx_xd_attr* kx_xd_attribute_append(kx_xd* node, kx_xd_attr* last, const char* name,
                                   const char* value) {
  kx_xd_attr* attribute = kx_xd_fits(name, value) ? NewHeapRecord<kx_xd_attr>() : nullptr;
  if (!attribute) return nullptr;
  kx_str_copy(attribute->name, name);
  kx_str_copy(attribute->value, value);
  attribute->previous = last;
  (last ? last->next : node->first_attribute) = attribute;
  return attribute;
}

const char* kx_xd_attribute_get(const kx_xd* node, const char* name, const char* fallback) {
  if (!node) return fallback;
  for (const kx_xd_attr* attribute = node->first_attribute; attribute;
       attribute = attribute->next) {
    if (kx_xd_name_compare(attribute->name, name) == 0) return attribute->value;
  }
  return fallback;
}

int kx_xd_name_compare(const char* a, const char* b) {
  const auto* x = reinterpret_cast<const unsigned char*>(a ? a : "");
  const auto* y = reinterpret_cast<const unsigned char*>(b ? b : "");
  // Stops at the first difference or at the end of `a`. "Ab" and "aB" give 0; "ab" and "abc" give
  // 0 - 'c', which is negative.
  for (; *x && kx_tolower(*x) == kx_tolower(*y); ++x) ++y;
  return kx_tolower(*x) - kx_tolower(*y);
}

kx_xd* kx_xd_find(kx_xd* list, const char* name) { return FindDeep(list, name, 1); }

kx_xd* kx_xd_find_deep(kx_xd* list, const char* name) {
  return FindDeep(list, name, KX_XD_DEPTH_MAX);
}

kx_xd* kx_xd_find_down(kx_xd* node, const char* name) {
  while (node && !IsNamed(node, name)) node = node->first_child;
  return node;
}

kx_xd* kx_xd_find_path(kx_xd* node, const char* path) {
  if (!path) return nullptr;
  while (node) {
    const size_t length = strcspn(path, ".");
    // Keeps the copy below within `name`, whose zeroed rest ends the string.
    if (length >= KX_XD_NAME_MAX) return nullptr;
    char name[KX_XD_NAME_MAX] = {};
    memcpy(name, path, length);
    // For "a.b" the first round finds a among the children and the second looks for b below it.
    // Only the first a is followed, even if a later one has a b.
    node = kx_xd_find(node->first_child, name);
    if (path[length] == '\0') break;
    path += length + 1;
  }
  return node;
}

// Goes back to the first sibling before searching. The result is the text of the matching node
// itself and belongs to the tree.
const char* kx_xd_value_by_attribute(const kx_xd* list, const char* element, const char* attribute,
                                     const char* value, const char* fallback) {
  if (!list || kx_str_is_empty(value)) return fallback;
  while (list->previous) list = list->previous;
  for (; list; list = list->next) {
    if ((kx_str_is_empty(element) || IsNamed(list, element)) &&
        kx_xd_name_compare(kx_xd_attribute_get(list, attribute, ""), value) == 0) {
      return list->value;
    }
  }
  return fallback;
}

}  // namespace tabrinx
