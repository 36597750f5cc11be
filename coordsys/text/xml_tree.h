// The small data tree through which the library reads and writes XML (coordsys/text/xml_text.h).
//
// A list is a chain of siblings, given by its first node. A node owns its attributes and children.
// Texts are UTF-8, and names are compared without regard to case. A tree has no lock of its own.
#pragma once

#include <cstdint>
#include <memory>

namespace tabrinx {

// Sizes with the terminator.
inline constexpr int KX_XD_NAME_MAX = 64;
inline constexpr int KX_XD_VALUE_MAX = 1024;
// Levels of elements. What lies deeper is not parsed, searched or written.
inline constexpr int KX_XD_DEPTH_MAX = 256;

// Option of the builders: store the name in capitals.
inline constexpr uint32_t KX_XD_UPPER_CASE = 0x20;

// An element is meant to have children; a value node is a leaf.
enum { KX_XD_ELEMENT = 1, KX_XD_VALUE = 2 };

struct kx_xd_attr {
  kx_xd_attr* previous;
  kx_xd_attr* next;
  char name[KX_XD_NAME_MAX];
  char value[KX_XD_VALUE_MAX];
};

struct kx_xd {
  kx_xd* previous;
  kx_xd* next;
  kx_xd* parent;
  kx_xd* first_child;
  kx_xd_attr* first_attribute;
  int32_t type;
  char name[KX_XD_NAME_MAX];
  char value[KX_XD_VALUE_MAX];
};

// Null for an empty name, for a name or value that is too long, and without memory.
kx_xd* kx_xd_element_new_opts(const char* name, uint32_t options);
kx_xd* kx_xd_value_new_opts(const char* name, const char* value, uint32_t options);
inline kx_xd* kx_xd_element_new(const char* name) { return kx_xd_element_new_opts(name, 0); }
inline kx_xd* kx_xd_value_new(const char* name, const char* value) {
  return kx_xd_value_new_opts(name, value, 0);
}

// Frees the nodes of a list from the given one on, with all below them. Returns 0.
int kx_xd_delete(kx_xd* list);

struct XmlTreeDeleter {
  void operator()(kx_xd* list) const { kx_xd_delete(list); }
};
using XmlTree = std::unique_ptr<kx_xd, XmlTreeDeleter>;

// Appends to the children and returns `parent`. Either may be null; nothing is linked then.
kx_xd* kx_xd_add_child(kx_xd* parent, kx_xd* child);
// Appends `node` and those after it, and returns the head. Either may be null.
kx_xd* kx_xd_list_append(kx_xd* list, kx_xd* node);
int kx_xd_list_count(const kx_xd* list);

// Whether an attribute or a node can have this name and value.
bool kx_xd_fits(const char* name, const char* value);

// Appends an attribute, even a second of that name. Returns 0 or -1.
int kx_xd_attribute_add(kx_xd* node, const char* name, const char* value);
// The same behind `last`, the node's last attribute or null. Returns the new one or null.
kx_xd_attr* kx_xd_attribute_append(kx_xd* node, kx_xd_attr* last, const char* name,
                                   const char* value);
// The value of the first attribute of that name, else `fallback`.
const char* kx_xd_attribute_get(const kx_xd* node, const char* name, const char* fallback);

int kx_xd_name_compare(const char* a, const char* b);

// The first node of that name, or null: in the list; in the list and below it, depth first; along
// the chain of first children that begins with `node` itself.
kx_xd* kx_xd_find(kx_xd* list, const char* name);
kx_xd* kx_xd_find_deep(kx_xd* list, const char* name);
kx_xd* kx_xd_find_down(kx_xd* node, const char* name);
// Follows names separated by '.', the first among the children of `node`.
kx_xd* kx_xd_find_path(kx_xd* node, const char* path);

// The value of the first of the siblings of `list`, earlier ones included, that is named `element`
// (empty for any name) and has that attribute with that value; else `fallback`.
const char* kx_xd_value_by_attribute(const kx_xd* list, const char* element, const char* attribute,
                                     const char* value, const char* fallback);

}  // namespace tabrinx
