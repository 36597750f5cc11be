// The bases of the objects that build, read or edit one definition. A context lives for one
// operation of the catalogue, on its thread, and shares nothing with other contexts.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "xml/namespaces.h"
#include "xml/tree/document.h"

namespace tabrinx::XMLImplementation {

// Owns the document of a definition.
class BaseXMLContext {
 public:
  // An empty document, for a writer.
  BaseXMLContext() = default;
  // Throws as ParsedXmlDocument::RequireRoot does, so a context that was made has a root.
  BaseXMLContext(std::string_view xml, XmlSource source);
  // Takes over a caller's document, which has a root.
  explicit BaseXMLContext(ParsedXmlDocument document) : m_document(std::move(document)) {}
  BaseXMLContext(const BaseXMLContext&) = delete;
  BaseXMLContext& operator=(const BaseXMLContext&) = delete;
  virtual ~BaseXMLContext() = default;

  xmlDoc* GetDocument() const { return m_document.GetDocument(); }
  xmlNode* GetRoot() const { return m_document.GetRoot(); }
  NamespaceVersion GetNamespaceVersion() const { return m_namespaceVersion; }

  // The document's text as it is, with the prefix that callers know, and with the one to store.
  std::string Save() const { return m_document.Save(); }
  std::string GetXml() const;
  std::string GetStoredXml() const;

  // By the declaration of "typens", which counts only from that of the namespace of the root's
  // first attribute on. Whatever is not recognised is taken for the latest version.
  static NamespaceVersion DetectSchemaVersion(const xmlNode* root);

 private:
  ParsedXmlDocument m_document;
  NamespaceVersion m_namespaceVersion = NamespaceVersion::k10;
};

// May unlink and free the element that it is given, but no other.
using XmlElementHandler = std::function<void(xmlNode* element)>;

// Calls handlers for the elements of the document, by their paths.
class BaseParseXMLContext : public BaseXMLContext {
 public:
  using BaseXMLContext::BaseXMLContext;

  // A path has the local names from the root on, each after a backslash: "\DataElement\Fields".
  // The handler replaces an earlier one of that path.
  void SetHandler(std::string path, XmlElementHandler handler);
  // In the order of the document, but each element after its descendants.
  void DispatchDocument();

 private:
  void DispatchTree(xmlNode* first, const std::string& parentPath);

  std::map<std::string, XmlElementHandler> m_handlers;
};

}  // namespace tabrinx::XMLImplementation
