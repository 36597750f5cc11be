#include "xml/tree/nodes.h"

#include <libxml/chvalid.h>

#include <algorithm>
#include <memory>

#include "platform/number_text.h"
#include "xml/namespaces.h"

namespace tabrinx {
namespace {

using XMLImplementation::XmlException;

// A node that is in no tree yet.
using LooseNode = std::unique_ptr<xmlNode, void (*)(xmlNode*)>;

// Returns the text with a NUL at its end.
std::string CheckText(std::string_view text) {
  const std::u16string decoded = FromUtf8(text);
  const auto isAllowed = [](char32_t c) {
    return xmlIsCharQ(c) || IsHighSurrogate(c) || IsLowSurrogate(c);
  };
  if (ToUtf8(decoded) != text || !std::ranges::all_of(decoded, isAllowed)) {
    throw XmlException(E_INVALIDARG, "The text holds a character that XML cannot represent");
  }
  return std::string(text);
}

void SetElementText(xmlNode* element, std::string_view text) {
  xmlNode* child = nullptr;
  if (!text.empty()) {
    child = CheckAllocated(xmlNewDocText(element->doc, ToXmlChars(CheckText(text).c_str())));
  }
  xmlNodeSetContent(element, nullptr);
  if (child != nullptr) xmlAddChild(element, child);
}

// In the document and the namespace of `relative`.
xmlNode* NewElement(const xmlNode* relative, const char* name, std::string_view text) {
  LooseNode element(
      CheckAllocated(xmlNewDocNode(relative->doc, relative->ns, ToXmlChars(name), nullptr)),
      xmlFreeNode);
  SetElementText(element.get(), text);
  return element.release();
}

void DeclareNamespaces(xmlNode* element, const char* schemaPrefix) {
  CheckAllocated(xmlNewNs(element, ToXmlChars(kSchemaNamespace103), ToXmlChars(schemaPrefix)));
  CheckAllocated(xmlNewNs(element, ToXmlChars(kXsiNamespace), ToXmlChars("xsi")));
  CheckAllocated(xmlNewNs(element, ToXmlChars(kXsNamespace), ToXmlChars("xs")));
}

}  // namespace

xmlNode* FindXmlSibling(xmlNode* node, std::string_view name) {
  while (node != nullptr && FromXmlChars(node->name) != name) node = node->next;
  return node;
}

std::string GetNodeText(const xmlNode* node) {
  std::string text;
  for (const xmlNode* child = node->children; child != nullptr; child = child->next) {
    if (child->type == XML_TEXT_NODE || child->type == XML_CDATA_SECTION_NODE) {
      text += FromXmlChars(child->content);
    }
  }
  return text;
}

std::u16string GetNodeTextWide(const xmlNode* node) { return FromUtf8(GetNodeText(node)); }

xmlAttr* GetXsiTypeAttribute(const xmlNode* node) {
  return xmlHasNsProp(node, ToXmlChars("type"), ToXmlChars(kXsiNamespace));
}

xmlNode* CreateRootElement(xmlDoc* document, const char* name) {
  xmlNode* root = CheckAllocated(xmlNewDocNode(document, nullptr, ToXmlChars(name), nullptr));
  xmlFreeNode(xmlDocSetRootElement(document, root));
  return root;
}

void DeclareQarvNamespaces(xmlNode* element) { DeclareNamespaces(element, kDataElementPrefix); }

void DeclareTypensNamespaces(xmlNode* element) { DeclareNamespaces(element, kStoredPrefix); }

xmlNode* AppendElement(xmlNode* parent, const char* name, std::string_view text) {
  return xmlAddChild(parent, NewElement(parent, name, text));
}

xmlNode* AppendElement(xmlNode* parent, const char* name, std::u16string_view text) {
  return AppendElement(parent, name, ToUtf8(text));
}

xmlNode* AppendNumberElement(xmlNode* parent, const char* name, double number) {
  return AppendElement(parent, name, DoubleToText(number));
}

void SetAttribute(xmlNode* element, const char* name, std::string_view value) {
  CheckAllocated(xmlSetProp(element, ToXmlChars(name), ToXmlChars(CheckText(value).c_str())));
}

void SetSiblingContent(xmlNode* node, const std::string& name, std::string_view content) {
  if (node == nullptr || name.empty()) {
    throw XmlException(E_POINTER, "Cannot set sibling content - bad pointer");
  }
  xmlNode* sibling = FindXmlSibling(node, name);
  if (sibling == nullptr) {
    if (!content.empty()) xmlAddNextSibling(node, NewElement(node, name.c_str(), content));
  } else if (content.empty()) {
    xmlUnlinkNode(sibling);
    xmlFreeNode(sibling);
  } else if (GetNodeText(sibling) != content) {
    SetElementText(sibling, content);
  }
}

}  // namespace tabrinx
