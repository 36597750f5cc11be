#include "xml/schema/transform.h"

#include <libxslt/transform.h>
#include <libxslt/xsltutils.h>

#include <memory>
#include <string_view>
#include <utility>

#include "xml/schema/embedded_texts.h"
#include "xml/stored_definition.h"
#include "xml/tree/document.h"
#include "xml/tree/memory_watch.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {
namespace {

// In this order, since "qarv:Field" is the beginning of "qarv:Fields".
constexpr std::pair<std::string_view, std::string_view> kStoredTypeNames[] = {
    {"qarv:Fields", "typens:ArrayOfGPFieldInfoEx"},
    {"qarv:Field", "typens:GPFieldInfoEx"},
    {"\"qarv:DETable\"", "\"typens:DETableInfo\""},
    {"\"qarv:DEFeatureClass\"", "\"typens:DEFeatureClassInfo\""},
};

[[noreturn]] void ThrowTransformFailure() {
  throw XmlException(E_FAIL, "Unable to transform data element xml to data element info xml");
}

// libxslt says only here that it has left out a part.
void NoteMessage(void* hasFailed, const char*, ...) { *static_cast<bool*>(hasFailed) = true; }

std::string ApplyStylesheet(xmlDoc* document) {
  ParsedXmlDocument text(kInfoFormStylesheet);
  const MemoryWatch watch;
  const std::unique_ptr<xsltStylesheet, void (*)(xsltStylesheet*)> stylesheet(
      CheckAllocated(xsltParseStylesheetDoc(text.GetDocument())), xsltFreeStylesheet);
  text.Release();
  const std::unique_ptr<xsltTransformContext, void (*)(xsltTransformContext*)> context(
      CheckAllocated(xsltNewTransformContext(stylesheet.get(), document)),
      xsltFreeTransformContext);
  bool hasFailed = false;
  xsltSetTransformErrorFunc(context.get(), &hasFailed, NoteMessage);
  const std::unique_ptr<xmlDoc, void (*)(xmlDoc*)> result(
      xsltApplyStylesheetUser(stylesheet.get(), document, /*params=*/nullptr, /*output=*/nullptr,
                              /*profile=*/nullptr, context.get()),
      xmlFreeDoc);
  watch.Check();
  if (hasFailed || result == nullptr) ThrowTransformFailure();

  xmlChar* converted = nullptr;
  int length = 0;
  const int saved = xsltSaveResultToString(&converted, &length, result.get(), stylesheet.get());
  const std::unique_ptr<void, xmlFreeFunc> owner(converted, xmlFree);
  watch.Check();
  if (saved < 0 || converted == nullptr) ThrowTransformFailure();
  return std::string(FromXmlChars(converted));
}

}  // namespace

std::string DataElementToInfoTransform(xmlDoc* document) {
  // When libxslt has no memory for a part of the stylesheet or of the result, it can leave that out
  // and tell nobody. So no stylesheet is kept, and only what comes out twice counts.
  std::string text = ApplyStylesheet(document);
  if (text != ApplyStylesheet(document)) throw std::bad_alloc();
  for (const auto& [given, stored] : kStoredTypeNames) text = ReplaceAll(given, stored, text);
  return ConvertQarvToTypensPrefix(text);
}

}  // namespace tabrinx::XMLImplementation
