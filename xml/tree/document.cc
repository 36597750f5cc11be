#include "xml/tree/document.h"

#include <libxml/SAX2.h>
#include <libxml/parser.h>
#include <libxml/xmlsave.h>
#include <libxslt/xslt.h>

#include <algorithm>
#include <cstdio>
#include <limits>
#include <mutex>

#include "system/result_codes.h"
#include "xml/exception.h"
#include "xml/tree/memory_watch.h"
#include "xml/tree/nodes.h"

namespace tabrinx {
namespace {

using XMLImplementation::XmlException;

constexpr char kBaseUrl[] = "noname.xml";
constexpr int kParserOptions = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;

// The first fault of a text; the later ones mostly follow from it. The parser's callbacks must not
// throw, so it takes no memory.
struct FirstFault {
  static void Note(xmlParserCtxt* parser, int line, std::string_view message) {
    FirstFault& fault = *static_cast<FirstFault*>(parser->_private);
    if (fault.text[0] != '\0') return;
    message = message.substr(0, message.find('\n'));
    std::snprintf(fault.text, sizeof fault.text, "line %d: %.*s", line,
                  static_cast<int>(message.size()), message.data());
  }

  char text[200] = {};
  bool isLackOfMemory = false;
};

// Without this some messages would be printed whatever the options, such as that about a repeated
// xml:id.
void NoteParserError(void* context, xmlError* error) {
  if (error->level < XML_ERR_ERROR) return;
  auto* parser = static_cast<xmlParserCtxt*>(context);
  // Without memory there is no message either.
  const std::string_view message = error->message != nullptr ? error->message : "No memory";
  FirstFault& fault = *static_cast<FirstFault*>(parser->_private);
  if (fault.text[0] != '\0') return;
  // Of a text of more than 10 MB, too, the parser says that it has no memory, because it is huge.
  const bool isHuge = message.find("huge") != message.npos;
  fault.isLackOfMemory = error->message == nullptr || (error->code == XML_ERR_NO_MEMORY && !isHuge);
  FirstFault::Note(parser, error->line, message);
}

void NoteRefusal(xmlParserCtxt* parser, std::string_view message) {
  FirstFault::Note(parser, xmlSAX2GetLineNumber(parser), message);
  parser->wellFormed = 0;
}

void Refuse(xmlParserCtxt* parser, std::string_view message) {
  NoteRefusal(parser, message);
  xmlStopParser(parser);
}

// The parser calls this at "<!DOCTYPE name", before it reads any declaration.
void RefuseDoctype(void* context, const xmlChar*, const xmlChar*, const xmlChar*) {
  Refuse(static_cast<xmlParserCtxt*>(context), "A DOCTYPE is not allowed");
}

// libxml2 and its validator take time that grows with the square of these numbers. Declarations
// count with those of the elements around, as each name is looked for among them all.
constexpr int kMostAttributes = 1000;
constexpr char kTooManyAttributes[] = "An element has more than 1000 attributes or declarations";

int CountDeclarationsInScope(const xmlParserCtxt& parser) {
  return parser.nsNr / 2;  // A prefix and a name each.
}

void StartElement(void* context, const xmlChar* name, const xmlChar* prefix, const xmlChar* uri,
                  int namespaceCount, const xmlChar** namespaces, int attributeCount,
                  int defaultedCount, const xmlChar** attributes) {
  auto* parser = static_cast<xmlParserCtxt*>(context);
  if (std::max(CountDeclarationsInScope(*parser), attributeCount) <= kMostAttributes) {
    return xmlSAX2StartElementNs(context, name, prefix, uri, namespaceCount, namespaces,
                                 attributeCount, defaultedCount, attributes);
  }
  Refuse(parser, kTooManyAttributes);
}

// Hands the parser its text in pieces. It calls StartElement only after it has compared all
// attributes of the element with each other, so a text is also ended here, amid an element that has
// far too many.
struct TextReader {
  static int Read(void* context, char* buffer, int size) {
    // The parser's table has 5 places for each attribute, and at most twice as many as it needs.
    constexpr int kMostPlaces = 2 * 5 * (kMostAttributes + 1);
    auto& [parser, rest] = *static_cast<TextReader*>(context);
    if (parser->maxatts > kMostPlaces || CountDeclarationsInScope(*parser) > kMostAttributes) {
      NoteRefusal(parser, kTooManyAttributes);
      return -1;
    }
    const size_t count = rest.copy(buffer, size);
    rest.remove_prefix(count);
    return static_cast<int>(count);
  }

  xmlParserCtxt* parser;
  std::string_view rest;
};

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

ParsedXmlDocument::ParsedXmlDocument(std::string_view xml, const char* encoding) {
  InitializeXmlLibraries();
  if (xml.empty() || xml.size() > std::numeric_limits<int>::max()) return;
  Parse(xml, encoding);
  // When libxml2 has no memory for a name, it only says that there is none, and a sound definition
  // would count as damaged. A text with a fault has it again.
  if (m_document == nullptr) Parse(xml, encoding);
}

void ParsedXmlDocument::Parse(std::string_view xml, const char* encoding) {
  // Also for the converters of encodings, which know no parser.
  const MemoryWatch watch;
  const std::unique_ptr<xmlParserCtxt, void (*)(xmlParserCtxt*)> parser(
      CheckAllocated(xmlNewParserCtxt()), xmlFreeParserCtxt);
  FirstFault fault;
  parser->_private = &fault;
  parser->sax->internalSubset = RefuseDoctype;
  parser->sax->startElementNs = StartElement;
  parser->sax->serror = NoteParserError;
  const int options = kParserOptions | (encoding != nullptr ? XML_PARSE_IGNORE_ENC : 0);
  // Told the encoding, the parser would take the byte order mark for text.
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  if (encoding != nullptr && xml.starts_with(kByteOrderMark)) {
    xml.remove_prefix(kByteOrderMark.size());
  }
  TextReader reader{parser.get(), xml};
  m_document.reset(xmlCtxtReadIO(parser.get(), TextReader::Read, /*ioclose=*/nullptr, &reader,
                                 kBaseUrl, encoding, options));
  watch.Check();
  if (fault.isLackOfMemory) throw std::bad_alloc();
  if (!parser->nsWellFormed) m_document.reset();
  if (m_document == nullptr) m_fault = fault.text;
}

xmlNode* ParsedXmlDocument::RequireRoot(XmlSource source) const {
  if (xmlNode* root = GetRoot()) return root;
  if (source == XmlSource::kStored) {
    throw XmlException(kErrXmlParse, "The stored definition is not well-formed XML", m_fault);
  }
  throw XmlException(E_FAIL, "Invalid xml document: does not match schema", m_fault);
}

std::string ParsedXmlDocument::Save() const {
  const MemoryWatch watch;
  const std::unique_ptr<xmlBuffer, void (*)(xmlBuffer*)> buffer(CheckAllocated(xmlBufferCreate()),
                                                                xmlBufferFree);
  xmlSaveCtxt* saver = CheckAllocated(xmlSaveToBuffer(buffer.get(), "UTF-8", XML_SAVE_FORMAT));
  const bool saved = xmlSaveDoc(saver, m_document.get()) >= 0;
  const bool closed = xmlSaveClose(saver) >= 0;
  watch.Check();
  if (!saved || !closed) throw XmlException(E_FAIL, "Cannot save xml document");
  return std::string(FromXmlChars(xmlBufferContent(buffer.get())));
}

}  // namespace tabrinx
