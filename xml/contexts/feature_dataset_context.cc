/*
 * Turns a caller's feature dataset definition into the form to store, and a stored one back into a
 * DataElement document. The constructor validates the text, then lets handlers keyed by element
 * path take the name, read the spatial reference and edit the tree. On the way back only the
 * root's name and xsi:type are changed.
 */
#include "xml/contexts/feature_dataset_context.h"

#include "xml/elements/spatial_reference_element.h"
#include "xml/schema/validator.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {
namespace {

constexpr char kFeatureDatasetType[] = "qarv:DEFeatureDataset";

void EmptyChildren(xmlNode* children) {
  SetElementText(children, {});
  SetXsiType(children, "qarv:ArrayOfDataElement");
}

// The placeholder is a new element: with an attribute of the caller's DSID it would not be found.
void KeepPlaceForDatasetId(xmlNode* root) {
  RemoveElement(FindChild(root, "DSID"));
  // FillInDatasetId later searches for this element with exactly this text, so the two must change
  // together.
  SetSiblingContent(FindChild(root, "DatasetType"), "DSIDPLACEHOLDER", "placeholder");
}

}  // namespace

FeatureDatasetContext::FeatureDatasetContext(std::string_view definition)
    : BaseParseXMLContext(ParseAndValidate(definition, "DataElement", {kFeatureDatasetType})) {
  SetHandler("\\DataElement\\Name", [this](xmlNode* name) { m_name = GetNodeTextWide(name); });
  SetHandler("\\DataElement\\Children", EmptyChildren);
  SetHandler("\\DataElement\\SpatialReference", ReadSpatialReferenceElement);
  SetHandler("\\DataElement", KeepPlaceForDatasetId);
  DispatchDocument();
  // Waits for the dispatch, because the handler paths begin with the old root name.
  RenameElement(GetRoot(), "DEFeatureDataset");
}

std::string ConvertStoredFeatureDatasetDefinition(std::string_view storedDefinition) {
  const BaseXMLContext context(storedDefinition, XmlSource::kStored);
  RenameElement(context.GetRoot(), "DataElement");
  SetXsiType(context.GetRoot(), kFeatureDatasetType);
  return context.GetXml();
}

}  // namespace tabrinx::XMLImplementation
