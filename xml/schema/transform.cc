#include "xml/schema/transform.h"

#include <libxslt/transform.h>
#include <libxslt/xsltutils.h>

#include <memory>
#include <string_view>
#include <utility>

#include "xml/schema/embedded_texts.h"
#include "xml/stored_definition.h"
#include "xml/tree/document.h"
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

// It is never freed: another thread may still be using it while the process ends.
xsltStylesheet* CompileStylesheet() {
  ParsedXmlDocument document(kInfoFormStylesheet);
  xsltStylesheet* stylesheet = xsltParseStylesheetDoc(document.GetDocument());
  if (stylesheet == nullptr) ThrowTransformFailure();
  document.Release();
  return stylesheet;
}

// Else libxslt writes to standard error.
void IgnoreMessage(void*, const char*, ...) {}

std::string ApplyStylesheet(xmlDoc* document) {
  static xsltStylesheet* const stylesheet = CompileStylesheet();
  const std::unique_ptr<xsltTransformContext, void (*)(xsltTransformContext*)> context(
      CheckAllocated(xsltNewTransformContext(stylesheet, document)), xsltFreeTransformContext);
  xsltSetTransformErrorFunc(context.get(), nullptr, IgnoreMessage);
  const std::unique_ptr<xmlDoc, void (*)(xmlDoc*)> result(
      xsltApplyStylesheetUser(stylesheet, document, /*params=*/nullptr, /*output=*/nullptr,
                              /*profile=*/nullptr, context.get()),
      xmlFreeDoc);
  if (result == nullptr) ThrowTransformFailure();

  xmlChar* text = nullptr;
  int length = 0;
  const int saved = xsltSaveResultToString(&text, &length, result.get(), stylesheet);
  const std::unique_ptr<void, xmlFreeFunc> owner(text, xmlFree);
  if (saved < 0 || text == nullptr) ThrowTransformFailure();
  return std::string(FromXmlChars(text));
}

}  // namespace

std::string DataElementToInfoTransform(xmlDoc* document) {
  std::string text = ApplyStylesheet(document);
  for (const auto& [given, stored] : kStoredTypeNames) text = ReplaceAll(given, stored, text);
  return ConvertQarvToTypensPrefix(text);
}

}  // namespace tabrinx::XMLImplementation
