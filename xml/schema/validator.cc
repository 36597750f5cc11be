#include "xml/schema/validator.h"

#include <libxml/xmlschemas.h>
#include <libxml/xmlschemastypes.h>

#include <algorithm>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "system/objects/error_manager.h"
#include "xml/namespaces.h"
#include "xml/schema/embedded_texts.h"
#include "xml/stored_definition.h"
#include "xml/tree/copy.h"
#include "xml/tree/memory_watch.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {
namespace {

// Records the offences against a schema that libxml2 finds. It cannot be told to stop, and takes
// longer for each than for the one before. So after the first ones the rest of the document is
// hidden from it, for as long as this object lives.
class OffenceRecorder {
 public:
  OffenceRecorder() = default;
  OffenceRecorder(const OffenceRecorder&) = delete;
  OffenceRecorder& operator=(const OffenceRecorder&) = delete;
  ~OffenceRecorder() {
    for (const auto& [node, next] : m_hidden) node->next = next;
  }

  // libxml2 calls this, so nothing may be thrown.
  static void Record(void* recorder, xmlError* error) noexcept try {
    constexpr int kMostOffences = 100;
    auto* self = static_cast<OffenceRecorder*>(recorder);
    if (++self->m_count >= kMostOffences) self->HideAllAfter(static_cast<xmlNode*>(error->node));
    if (self->m_count > kMostOffences) return;
    const std::u16string message = FromUtf8(error->message != nullptr ? error->message : "");
    ReportError(kErrXmlParse, TrimSpace(message));
  } catch (const std::bad_alloc&) {
    ReportError(kErrXmlParse);
  }

 private:
  void HideAllAfter(xmlNode* node) {
    for (; node != nullptr; node = node->parent) {
      if (node->next == nullptr) continue;
      m_hidden.emplace_back(node, node->next);
      node->next = nullptr;
    }
  }

  int m_count = 0;
  std::vector<std::pair<xmlNode*, xmlNode*>> m_hidden;
};

// libxml2 makes the types of XML Schema once for the process, and would go on for ever without one
// that it had no memory for. Of some it does not even tell.
void MakeBuiltinTypes() {
  const MemoryWatch watch;
  xmlSchemaInitTypes();
  const auto exists = [](const char* name) {
    return xmlSchemaGetPredefinedType(ToXmlChars(name), ToXmlChars(kXsNamespace)) != nullptr;
  };
  constexpr const char* kUsed[] = {"anyType", "base64Binary", "boolean", "double", "int", "string"};
  if (!watch.HasLacked() && std::ranges::all_of(kUsed, exists)) return;
  xmlSchemaCleanupTypes();
  throw std::bad_alloc();
}

// Neither the schema nor its document, to which it points, is ever freed: another thread may still
// be validating while the process ends.
xmlSchema* CompileSchema() {
  // A lack of memory can end the process here, so there must be plenty.
  constexpr size_t kPlenty = 4 << 20;
  ::operator delete(::operator new(kPlenty));
  MakeBuiltinTypes();
  ParsedXmlDocument document(kDefinitionsSchema);
  const MemoryWatch watch;
  const std::unique_ptr<xmlSchemaParserCtxt, void (*)(xmlSchemaParserCtxt*)> parser(
      CheckAllocated(xmlSchemaNewDocParserCtxt(document.GetDocument())), xmlSchemaFreeParserCtxt);
  OffenceRecorder recorder;
  xmlSchemaSetParserStructuredErrors(parser.get(), OffenceRecorder::Record, &recorder);
  // Of an automaton that it has no memory for, libxml2 only prints that it is missing. The schema
  // would refuse all elements of that type.
  const xmlGenericErrorFunc printer = xmlGenericError;
  void* const printerContext = xmlGenericErrorContext;
  bool hasPrinted = false;
  xmlSetGenericErrorFunc(&hasPrinted, NoteMessage);
  std::unique_ptr<xmlSchema, void (*)(xmlSchema*)> schema(xmlSchemaParse(parser.get()),
                                                          xmlSchemaFree);
  xmlSetGenericErrorFunc(printerContext, printer);
  watch.Check();
  if (hasPrinted) throw std::bad_alloc();
  if (schema == nullptr) throw XmlException(kErrXmlParse, "Unable to parse schema");
  document.Release();
  return schema.release();
}

bool MatchesSchema(xmlDoc* document) {
  static xmlSchema* const schema = CompileSchema();
  const MemoryWatch watch;
  const std::unique_ptr<xmlSchemaValidCtxt, void (*)(xmlSchemaValidCtxt*)> validator(
      CheckAllocated(xmlSchemaNewValidCtxt(schema)), xmlSchemaFreeValidCtxt);
  OffenceRecorder recorder;
  xmlSchemaSetValidStructuredErrors(validator.get(), OffenceRecorder::Record, &recorder);
  const int result = xmlSchemaValidateDoc(validator.get(), document);
  watch.Check();
  return result == 0;
}

// The library itself gives out indexes, and tables without an item, with a root in no namespace.
void MoveIntoSchemaNamespace(xmlNode* root) {
  const xmlChar* uri = ToXmlChars(kSchemaNamespace103);
  xmlNs* ns = xmlSearchNsByHref(root->doc, root, uri);
  // This fails where the prefix means something else, and the schema then refuses the root.
  if (ns == nullptr) ns = xmlNewNs(root, uri, ToXmlChars(kDataElementPrefix));
  xmlSetNs(root, ns);
}

[[noreturn]] void Refuse(const std::string& detail) {
  throw XmlException(E_FAIL, "Invalid xml document: does not match schema", detail);
}

}  // namespace

ParsedXmlDocument ParseAndValidate(std::string_view definition, std::string_view rootName,
                                   std::initializer_list<std::string_view> types) {
  const ParsedXmlDocument document(UpgradeNamespaceUris(definition));
  xmlNode* root = document.RequireRoot(XmlSource::kCaller);
  if (root->ns == nullptr) MoveIntoSchemaNamespace(root);
  if (FromXmlChars(root->name) != rootName) Refuse("the root must be " + std::string(rootName));
  if (types.size() > 0 && std::ranges::count(types, GetXsiType(root)) == 0) {
    std::string choices;
    for (const std::string_view type : types) choices.append(choices.empty() ? "" : " or ") += type;
    Refuse("the xsi:type of the root must be " + choices);
  }
  if (!MatchesSchema(document.GetDocument())) Refuse({});
  return CopyDocument(root);
}

}  // namespace tabrinx::XMLImplementation
