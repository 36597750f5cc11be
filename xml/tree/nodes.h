// Reading and writing the nodes of a definition. Narrow texts are UTF-8.
//
// Texts enter a tree through these functions alone: libxml2's xmlNewChild and xmlNodeSetContent
// take their argument for markup, and lose or garble one that holds an ampersand. A text that XML
// cannot hold at all, such as one with a control character, throws an XmlException with
// E_INVALIDARG and changes nothing, for the definition could never be read again.
#pragma once

#include <libxml/tree.h>

#include <cstdint>
#include <new>
#include <string>
#include <string_view>
#include <vector>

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

// For the result of a libxml2 call that fails only for want of memory, and for its parts: libxml2
// also returns a node when it has had no memory for the name or the text.
template <class T>
T* CheckAllocated(T* pointer) {
  if (pointer == nullptr) throw std::bad_alloc();
  return pointer;
}

// --- Reading -------------------------------------------------------------------------------------

// The first of `node` and its following siblings that has the name; null for none, or a null node.
xmlNode* FindXmlSibling(xmlNode* node, std::string_view name);
// The first child of that name, and all of them. A null parent has none.
xmlNode* FindChild(const xmlNode* parent, std::string_view name);
std::vector<xmlNode*> FindChildren(const xmlNode* parent, std::string_view name);

// Finds the children of an element that must come in the order in which they are asked for.
class ChildCursor {
 public:
  explicit ChildCursor(const xmlNode* parent) : m_position(parent->children) {}

  // Null for a missing one, and the next search then starts where this one did.
  xmlNode* Find(std::string_view name);
  // Throws kErrXmlParse for a missing one.
  xmlNode* Require(std::string_view name);
  bool FindFlag(std::string_view name, bool whenMissing);

 private:
  xmlNode* m_position;
};

// The text that stands directly in an element, CDATA included.
std::string GetNodeText(const xmlNode* node);
std::u16string GetNodeTextWide(const xmlNode* node);
// Empty when there is no such child.
std::u16string GetChildText(const xmlNode* parent, std::string_view name);

// The values of xs:boolean, xs:int and xs:double. Any other text is false or 0.
bool ReadFlag(const xmlNode* node);
int32_t ReadInteger(const xmlNode* node);
double ReadNumber(const xmlNode* node);

// Null or empty when there is none.
xmlAttr* GetXsiTypeAttribute(const xmlNode* node);
std::string GetXsiType(const xmlNode* node);
std::string GetAttributeText(const xmlAttr* attribute);

// --- Writing -------------------------------------------------------------------------------------

// Gives an empty document its root, which lies in no namespace.
xmlNode* CreateRootElement(xmlDoc* document, const char* name);
// Gives an empty document its root with the declarations of a caller's document, and that xsi:type.
xmlNode* CreateQarvRootElement(xmlDoc* document, const char* name, std::string_view type);

// Declares the schema namespace under the prefix "qarv", then "xsi" and "xs".
void DeclareQarvNamespaces(xmlNode* element);
// Declares the schema namespace under the prefix "typens", then "xsi" and "xs".
void DeclareTypensNamespaces(xmlNode* element);

// Adds a last child, in the namespace of its parent, and returns it.
xmlNode* AppendElement(xmlNode* parent, const char* name, std::string_view text = {});
xmlNode* AppendElement(xmlNode* parent, const char* name, std::u16string_view text);
xmlNode* AppendFlagElement(xmlNode* parent, const char* name, bool flag);
// With 15 significant digits where those read back as the same number, else with 17.
xmlNode* AppendNumberElement(xmlNode* parent, const char* name, double number);
// An empty element with that xsi:type.
xmlNode* AppendTypedElement(xmlNode* parent, const char* name, std::string_view type);
// Adds an empty element right after `previous`, in the same namespace, and returns it.
xmlNode* InsertElementAfter(xmlNode* previous, const char* name);

// Replaces all that the element holds.
void SetElementText(xmlNode* element, std::string_view text);
// The namespace stays.
void RenameElement(xmlNode* element, const char* name);
// Frees it with all that it holds; null is nothing.
void RemoveElement(xmlNode* element);

// A prefix of `name` is looked up among the declarations of the element and its ancestors.
void SetAttribute(xmlNode* element, const char* name, std::string_view value);
inline void SetXsiType(xmlNode* element, std::string_view type) {
  SetAttribute(element, "xsi:type", type);
}

// Sets the text of the element `name`, looked for from `node` on. A missing one is put right after
// `node`; an empty text removes the element, which may be `node` itself.
void SetSiblingContent(xmlNode* node, const std::string& name, std::string_view content);

}  // namespace tabrinx
