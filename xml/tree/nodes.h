// Reading and writing the nodes of a definition. Narrow texts are UTF-8.
//
// Texts enter a tree through these functions alone: libxml2's xmlNewChild and xmlNodeSetContent
// take their argument for markup, and lose or garble one that holds an ampersand. A text that XML
// cannot hold at all, such as one with a control character, throws an XmlException with
// E_INVALIDARG and changes nothing, for the definition could never be read again.
#pragma once

#include <libxml/tree.h>

#include <string>
#include <string_view>

#include "platform/unicode.h"
#include "xml/exception.h"

namespace tabrinx {

inline const xmlChar* ToXmlChars(const char* text) {
  return reinterpret_cast<const xmlChar*>(text);
}
// Empty for a null pointer.
inline std::string_view FromXmlChars(const xmlChar* text) {
  return text != nullptr ? reinterpret_cast<const char*>(text) : "";
}

// For the result of a libxml2 call that fails only for want of memory.
template <class T>
T* CheckAllocated(T* pointer) {
  if (pointer == nullptr) throw XMLImplementation::XmlException(E_OUTOFMEMORY, "Out of memory");
  return pointer;
}

// --- Reading -------------------------------------------------------------------------------------

// The first of `node` and its following siblings that has the name; null for none, or a null node.
xmlNode* FindXmlSibling(xmlNode* node, std::string_view name);

// The text that stands directly in an element, CDATA included.
std::string GetNodeText(const xmlNode* node);
std::u16string GetNodeTextWide(const xmlNode* node);

// Null when there is none.
xmlAttr* GetXsiTypeAttribute(const xmlNode* node);

// --- Writing -------------------------------------------------------------------------------------

// Gives an empty document its root, which lies in no namespace.
xmlNode* CreateRootElement(xmlDoc* document, const char* name);

// Both declare the schema namespace under their prefix, then "xsi" and "xs".
void DeclareQarvNamespaces(xmlNode* element);
void DeclareTypensNamespaces(xmlNode* element);

// Adds a last child, in the namespace of its parent, and returns it.
xmlNode* AppendElement(xmlNode* parent, const char* name, std::string_view text = {});
xmlNode* AppendElement(xmlNode* parent, const char* name, std::u16string_view text);
// With 15 significant digits, which is exact for a 32-bit integer.
xmlNode* AppendNumberElement(xmlNode* parent, const char* name, double number);

// A prefix of `name` is looked up among the declarations of the element and its ancestors.
void SetAttribute(xmlNode* element, const char* name, std::string_view value);

// Sets the text of the element `name`, looked for from `node` on. A missing one is put right after
// `node`; an empty text removes the element, which may be `node` itself.
void SetSiblingContent(xmlNode* node, const std::string& name, std::string_view content);

}  // namespace tabrinx
