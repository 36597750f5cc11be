#pragma once

#include <libxml/tree.h>

#include <memory>
#include <string>
#include <string_view>

namespace tabrinx {

// Starts libxml2 and libxslt, once for the process; any thread. They are never shut down, since the
// host program may be using them too.
void InitializeXmlLibraries();

// Where a text comes from, which decides how its faults are reported.
enum class XmlSource { kStored, kCaller };

// Owns one libxml2 document. Movable; one thread at a time.
class ParsedXmlDocument {
 public:
  // A new document, as yet without a root.
  ParsedXmlDocument();
  // Reads UTF-8, whatever the text declares. Holds no document when the text is not well-formed,
  // uses an undeclared prefix, has an element with more than 1,000 attributes or, with those around
  // it, declarations, or has a DOCTYPE, so no entity is ever expanded and nothing is fetched. It
  // prints and records nothing.
  explicit ParsedXmlDocument(std::string_view xml) : ParsedXmlDocument(xml, "UTF-8") {}
  // Parses the bytes of a file, whose byte order mark or declaration names their encoding.
  static ParsedXmlDocument OfFileBytes(std::string_view bytes) { return {bytes, nullptr}; }

  // May be null.
  xmlDoc* GetDocument() const { return m_document.get(); }
  // May be null.
  xmlNode* GetRoot() const { return xmlDocGetRootElement(m_document.get()); }
  // Without a root it throws an XmlException that says where the text went wrong: kErrXmlParse for
  // a stored text, else E_FAIL.
  xmlNode* RequireRoot(XmlSource source) const;

  // For a library call that takes the document over.
  xmlDoc* Release() { return m_document.release(); }

  // Indented UTF-8, beginning with the XML declaration. There must be a document.
  std::string Save() const;

 private:
  ParsedXmlDocument(std::string_view xml, const char* encoding);

  void Parse(std::string_view xml, const char* encoding);

  std::unique_ptr<xmlDoc, void (*)(xmlDoc*)> m_document{nullptr, xmlFreeDoc};
  std::string m_fault;  // The first that the parser met.
};

}  // namespace tabrinx
