/*
 * Parses a definition and searches the root's children forwards, starting the second search where
 * the first one hit.
 */
#include "xml/dataset_extension.h"

#include "xml/tree/document.h"
#include "xml/tree/nodes.h"

namespace tabrinx {

DatasetExtensionInfo ReadDatasetExtensionInfo(std::string_view definition) {
  DatasetExtensionInfo info;
  const ParsedXmlDocument document(definition);
  if (document.GetRoot() == nullptr) return info;

  xmlNode* start = document.GetRoot()->children;
  if (xmlNode* extension = FindXmlSibling(start, "EXTCLSID")) {
    info.hasExtensionClassId = true;
    info.extensionClassId = GetNodeText(extension);
    start = extension;
  }
  // Without an EXTCLSID, start is still the first child, so the search begins there.
  if (const xmlNode* tracking = FindXmlSibling(start, "EditorTrackingEnabled")) {
    info.hasEditorTracking = true;
    info.editorTracking = GetNodeText(tracking);
  }
  return info;
}

}  // namespace tabrinx
