/*
 * Builds definitions as libxml2 trees, child by child. The two table writers differ in root name,
 * path, keyword and the source of their indexes; both end in WriteTableDataElement, which picks
 * the special fields out of the set and lets the presence of a geometry field decide between table
 * and feature class. The feature dataset writer shares StartDataset with them and also returns
 * text, while the workspace writer fills the document of its caller's context.
 * UpdateGlobalIdElements instead edits a tree that already exists.
 */
#include "xml/elements/data_element.h"

#include "storage/datafile.h"
#include "system/files/paths.h"
#include "xml/elements/field_element.h"
#include "xml/elements/geometry_def_element.h"
#include "xml/elements/indexes_element.h"
#include "xml/elements/spatial_reference_element.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {
namespace {

// The fields that a table's definition names apart from its list; each may be null.
struct SpecialFields {
  // These pointers are borrowed from the searched FieldSet, which must outlive the struct.
  const Field* objectId = nullptr;
  const Field* globalId = nullptr;
  const Field* raster = nullptr;
  const Field* shape = nullptr;
  const Field* area = nullptr;
  const Field* length = nullptr;
};

// Of several of a kind the last counts.
SpecialFields FindSpecialFields(const FieldSet& fields) {
  SpecialFields special;
  for (const Field* field : fields) {
    if (field->Type() == qarvFieldTypeOID) special.objectId = field;
    if (field->Type() == qarvFieldTypeGlobalID) special.globalId = field;
    if (field->Type() == qarvFieldTypeRaster) special.raster = field;
    if (field->Type() == qarvFieldTypeGeometry) special.shape = field;
    // Area and length count only once a geometry field has been met, so the order of the fields
    // matters: Shape, Shape_Area sets area, but Shape_Area, Shape leaves it null.
    if (special.shape == nullptr) continue;
    if (field->Name() == u"Shape_Area") special.area = field;
    if (field->Name() == u"Shape_Length") special.length = field;
  }
  return special;
}

// A missing field gives empty text, so its element is written empty and not left out: a table
// without an object id gets HasOID false and an empty OIDFieldName.
TextView NameOf(const Field* field) { return field != nullptr ? field->Name().View() : TextView(); }

std::u16string PathAtRoot(TextView name) { return u'\\' + std::u16string(name); }

// The xsi:nil attribute states that the element has no value, which an empty element alone would
// not say.
void AppendNilElement(xmlNode* parent, const char* name) {
  SetAttribute(AppendElement(parent, name), "xsi:nil", "true");
}

// The root of a dataset's definition, with the children that all of them begin with.
xmlNode* StartDataset(xmlDoc* document, const char* rootName, const char* type, TextView path,
                      TextView name, const char* datasetType) {
  xmlNode* root = CreateQarvRootElement(document, rootName, type);
  AppendElement(root, "CatalogPath", path);
  AppendElement(root, "Name", name);
  AppendFlagElement(root, "ChildrenExpanded", false);
  AppendElement(root, "DatasetType", datasetType);
  return root;
}

// Here special.shape must not be null; the caller makes sure of it through hasShapes.
void AppendFeatureClassElements(xmlNode* root, const SpecialFields& special) {
  InterfacePtr<GeometryDef> geometry = special.shape->GetGeometryDef();
  // A geometry field may come without a definition; a fresh GeometryDef then supplies the shape
  // type and the M and Z flags.
  if (geometry == nullptr) geometry = MakeObject<GeometryDef>();
  AppendElement(root, "FeatureType", "qarvFTSimple");
  AppendElement(root, "ShapeType", GeometryTypeName(geometry->Type()));
  AppendElement(root, "ShapeFieldName", NameOf(special.shape));
  AppendFlagElement(root, "HasM", geometry->HasM());
  AppendFlagElement(root, "HasZ", geometry->HasZ());
  AppendFlagElement(root, "HasSpatialIndex", true);
  AppendElement(root, "AreaFieldName", NameOf(special.area));
  AppendElement(root, "LengthFieldName", NameOf(special.length));
  AppendNilElement(root, "Extent");
  if (ISpatialReference* reference = geometry->GetSpatialReference()) {
    WriteSpatialReferenceElement(root, reference);
  }
}

std::string WriteTableDataElement(const char* rootName, TextView path, TextView name,
                                  TextView keyword, const FieldSet& fields,
                                  const IndexSet& indexes) {
  const SpecialFields special = FindSpecialFields(fields);
  // This one flag settles the xsi:type, the DatasetType, the CLSID and the closing elements, so
  // that they agree. NewTableContext::ClassIdFitsDatasetType compares two of them.
  const bool hasShapes = special.shape != nullptr;
  // No domains are loaded into these properties, unlike in the conversion of a stored definition.
  const TableContextProperties properties;
  const ParsedXmlDocument document;
  xmlNode* root = StartDataset(document.GetDocument(), rootName,
                               hasShapes ? "qarv:DEFeatureClass" : "qarv:DETable", path, name,
                               hasShapes ? "qarvDTFeatureClass" : "qarvDTTable");
  // No dataset id is passed in, so a fixed -1 is written.
  AppendNumberElement(root, "DSID", -1);
  AppendFlagElement(root, "Versioned", false);
  AppendFlagElement(root, "CanVersion", false);
  AppendElement(root, "ConfigurationKeyword", keyword);
  AppendFlagElement(root, "HasOID", special.objectId != nullptr);
  AppendElement(root, "OIDFieldName", NameOf(special.objectId));
  xmlNode* fieldsElement = AppendTypedElement(root, "Fields", "qarv:Fields");
  WriteFieldArray(properties, fieldsElement, fields);
  WriteIndexesElement(properties, fieldsElement, indexes);
  AppendElement(root, "CLSID", hasShapes ? kFeatureClassClassId : kTableClassId);
  AppendElement(root, "EXTCLSID");
  AppendTypedElement(root, "RelationshipClassNames", "qarv:Names");
  AppendElement(root, "AliasName", name);
  AppendElement(root, "ModelName");
  AppendFlagElement(root, "HasGlobalID", special.globalId != nullptr);
  AppendElement(root, "GlobalIDFieldName", NameOf(special.globalId));
  AppendElement(root, "RasterFieldName", NameOf(special.raster));
  xmlNode* extension = AppendTypedElement(root, "ExtensionProperties", "qarv:PropertySet");
  AppendTypedElement(extension, "PropertyArray", "qarv:ArrayOfPropertySetProperty");
  AppendTypedElement(root, "ControllerMemberships", "qarv:ArrayOfControllerMembership");
  if (hasShapes) AppendFeatureClassElements(root, special);
  return document.Save();
}

}  // namespace

// The indexes are derived from the field types, since the table is yet to be made. With OBJECTID
// as object id, Shape as geometry and NAME as string, OBJECTID gets a unique index, Shape one that
// is not unique, and NAME none.
std::string WriteNewTableDataElement(TextView path, const FieldSet& fields,
                                     TextView configurationKeyword) {
  const auto indexes = MakeObject<IndexSet>();
  for (Field* field : fields) {
    const bool isKey = field->Type() == qarvFieldTypeOID || field->Type() == qarvFieldTypeGlobalID;
    if (isKey || field->Type() == qarvFieldTypeGeometry) {
      AddSingleFieldIndex(*indexes, field, /*unique=*/isKey);
    }
  }
  return WriteTableDataElement("qarv:DataElement", path, WorkspacePath(path).GetFileName(),
                               configurationKeyword, fields, *indexes);
}

// Here the file supplies both fields and indexes, and the path puts the table at the root: Roads
// becomes \Roads.
std::string WriteUnregisteredTableDataElement(Datafile& table) {
  const InterfacePtr<IndexSet> indexes = GetTableIndexes(table);
  return WriteTableDataElement("DataElement", PathAtRoot(table.GetName()), table.GetName(),
                               /*keyword=*/{}, *table.GetSchema().fields, *indexes);
}

// Changes the two elements where they exist and adds neither. Without a global id among the fields
// they become false and empty, which clears a name left from before.
void UpdateGlobalIdElements(const xmlNode* root, const FieldSet& fields) {
  const Field* globalId = FindSpecialFields(fields).globalId;
  const auto update = [&](const char* name, std::string_view text) {
    if (xmlNode* element = FindChild(root, name)) SetElementText(element, text);
  };
  update("HasGlobalID", globalId != nullptr ? "true" : "false");
  update("GlobalIDFieldName", ToUtf8(NameOf(globalId)));
}

std::string WriteFeatureDatasetDataElement(TextView name, ISpatialReference* spatialReference) {
  if (spatialReference == nullptr) {
    throw XmlException(E_FAIL, "A feature dataset needs a spatial reference");
  }
  const ParsedXmlDocument document;
  xmlNode* root = StartDataset(document.GetDocument(), "qarv:DataElement", "qarv:DEFeatureDataset",
                               PathAtRoot(name), name, "qarvDTFeatureDataset");
  AppendFlagElement(root, "Versioned", false);
  AppendFlagElement(root, "CanVersion", false);
  AppendNilElement(root, "Extent");
  WriteSpatialReferenceElement(root, spatialReference);
  return document.Save();
}

void WriteWorkspaceDataElement(WorkspaceContext& context) {
  xmlNode* root = CreateRootElement(context.GetDocument(), "DEWorkspace");
  // The xsi:type value below uses the typens prefix, so the prefix has to be declared on the root
  // first.
  DeclareTypensNamespaces(root);
  SetXsiType(root, "typens:DEWorkspace");

  AppendElement(root, "CatalogPath", "\\");
  AppendElement(root, "Name");
  AppendElement(root, "ChildrenExpanded", "false");
  AppendElement(root, "WorkspaceType", "qarvLocalDatabaseWorkspace");
  AppendElement(root, "WorkspaceFactoryProgID");
  AppendElement(root, "ConnectionString");
  AppendNilElement(root, "ConnectionInfo");
  AppendTypedElement(root, "Domains", "typens:ArrayOfDomain");
  // The three release numbers are the only content taken from the context; the other children are
  // the same for any workspace.
  AppendNumberElement(root, "MajorVersion", context.majorVersion);
  AppendNumberElement(root, "MinorVersion", context.minorVersion);
  AppendNumberElement(root, "BugfixVersion", context.bugfixVersion);
}

}  // namespace tabrinx::XMLImplementation
