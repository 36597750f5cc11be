#include "xml/tree/document.h"

#include <libxml/parser.h>
#include <libxml/xmlsave.h>
#include <libxslt/xslt.h>

#include <limits>
#include <mutex>

#include "system/result_codes.h"
#include "xml/exception.h"
#include "xml/tree/nodes.h"

namespace tabrinx {
namespace {

using XMLImplementation::XmlException;

constexpr char kBaseUrl[] = "noname.xml";
constexpr int kParserOptions =
    XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_IGNORE_ENC;

// The parser calls this at "<!DOCTYPE name", before it reads any declaration.
void RefuseDoctype(void* context, const xmlChar*, const xmlChar*, const xmlChar*) {
  auto* parser = static_cast<xmlParserCtxt*>(context);
  parser->wellFormed = 0;
  xmlStopParser(parser);
}

}  // namespace

void InitializeXmlLibraries() {
  static std::once_flag once;
  std::call_once(once, [] {
    xmlInitParser();
    xsltInit();
  });
}

ParsedXmlDocument::ParsedXmlDocument() {
  InitializeXmlLibraries();
  m_document.reset(CheckAllocated(xmlNewDoc(ToXmlChars("1.0"))));
}

ParsedXmlDocument::ParsedXmlDocument(std::string_view xml) {
  InitializeXmlLibraries();
  if (xml.empty() || xml.size() > std::numeric_limits<int>::max()) return;
  const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> parser(
      CheckAllocated(xmlNewParserCtxt()), xmlFreeParserCtxt);
  parser->sax->internalSubset = RefuseDoctype;
  // The options do not silence all messages, such as that about a repeated xml:id.
  parser->sax->serror = [](void*, auto*) {};
  // Without the name the parser would guess an encoding from the first bytes.
  m_document.reset(xmlCtxtReadMemory(parser.get(), xml.data(), static_cast<int>(xml.size()),
                                     kBaseUrl, "UTF-8", kParserOptions));
  if (!parser->nsWellFormed) m_document.reset();
}

xmlNode* ParsedXmlDocument::RequireRoot(XmlSource source) const {
  if (xmlNode* root = GetRoot()) return root;
  if (source == XmlSource::kStored) {
    throw XmlException(kErrXmlParse, "The stored definition is not well-formed XML");
  }
  throw XmlException(E_FAIL, "Invalid xml document: does not match schema");
}

std::string ParsedXmlDocument::Save() const {
  const std::unique_ptr<xmlBuffer, void (*)(xmlBuffer*)> buffer(CheckAllocated(xmlBufferCreate()),
                                                                xmlBufferFree);
  xmlSaveCtxt* saver = CheckAllocated(xmlSaveToBuffer(buffer.get(), "UTF-8", XML_SAVE_FORMAT));
  const bool saved = xmlSaveDoc(saver, m_document.get()) >= 0;
  if (xmlSaveClose(saver) < 0 || !saved) throw XmlException(E_FAIL, "Cannot save xml document");
  return std::string(FromXmlChars(xmlBufferContent(buffer.get())));
}

}  // namespace tabrinx
