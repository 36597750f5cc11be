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

std::string ApplyStylesheet(xsltStylesheet* stylesheet, xmlDoc* document) {
  const MemoryWatch watch;
  const std::unique_ptr<xsltTransformContext, void (*)(xsltTransformContext*)> context(
      CheckAllocated(xsltNewTransformContext(stylesheet, document)), xsltFreeTransformContext);
  // libxslt says only here that it has left out a part.
  bool hasFailed = false;
  xsltSetTransformErrorFunc(context.get(), &hasFailed, NoteMessage);
  const std::unique_ptr<xmlDoc, void (*)(xmlDoc*)> result(
      xsltApplyStylesheetUser(stylesheet, document, /*params=*/nullptr, /*output=*/nullptr,
                              /*profile=*/nullptr, context.get()),
      xmlFreeDoc);
  watch.Check();
  if (hasFailed || result == nullptr) ThrowTransformFailure();

  xmlChar* text = nullptr;
  int length = 0;
  const int saved = xsltSaveResultToString(&text, &length, result.get(), stylesheet);
  const std::unique_ptr<void, xmlFreeFunc> owner(text, xmlFree);
  watch.Check();
  if (saved < 0 || text == nullptr) ThrowTransformFailure();
  return std::string(FromXmlChars(text));
}

using Stylesheet = std::unique_ptr<xsltStylesheet, void (*)(xsltStylesheet*)>;

Stylesheet CompileStylesheet() {
  ParsedXmlDocument text(kInfoFormStylesheet);
  const MemoryWatch watch;
  Stylesheet stylesheet(CheckAllocated(xsltParseStylesheetDoc(text.GetDocument())),
                        xsltFreeStylesheet);
  text.Release();
  watch.Check();
  return stylesheet;
}

// Has something for each template of the stylesheet.
constexpr std::string_view kSample =
    "<qarv:DataElement xsi:type='qarv:DEFeatureClass'"
    " xmlns:qarv='http://schemas.tabrinx.example/10.3'"
    " xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance'>"
    "<qarv:DataElement xsi:type='qarv:DETable'/><qarv:Field>1</qarv:Field>"
    "<DatasetType>2</DatasetType><DSID>3</DSID><Indexes>4</Indexes><Metadata>5</Metadata>"
    "<MetadataRetrieved>6</MetadataRetrieved><Fields><FieldArray>7<Field><Type>8</Type>"
    "<GeometryDef>9</GeometryDef><Domain>10<DomainName>11</DomainName></Domain>"
    "<DefaultValue xsi:type='xs:double'>12</DefaultValue>"
    "<DefaultValue xsi:type='xs:string'>13</DefaultValue></Field></FieldArray></Fields>"
    "</qarv:DataElement>";

// When libxslt has no memory for a part of the stylesheet, it can leave that out and tell nobody.
// So one is kept only if another does the same. It is never freed: another thread may still be
// using it while the process ends.
xsltStylesheet* MakeStylesheet() {
  const ParsedXmlDocument sample(kSample);
  Stylesheet kept = CompileStylesheet();
  const Stylesheet other = CompileStylesheet();
  const std::string converted = ApplyStylesheet(kept.get(), sample.GetDocument());
  if (converted != ApplyStylesheet(other.get(), sample.GetDocument())) throw std::bad_alloc();
  return kept.release();
}

}  // namespace

std::string DataElementToInfoTransform(xmlDoc* document) {
  static xsltStylesheet* const stylesheet = MakeStylesheet();
  // Parts of the result can be left out in the same way, so only what comes out twice counts.
  std::string text = ApplyStylesheet(stylesheet, document);
  if (text != ApplyStylesheet(stylesheet, document)) throw std::bad_alloc();
  for (const auto& [given, stored] : kStoredTypeNames) text = ReplaceAll(given, stored, text);
  return ConvertQarvToTypensPrefix(text);
}

}  // namespace tabrinx::XMLImplementation
