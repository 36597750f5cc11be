/*
 * Fills the two type tables from compile-time records and reads them back as pairs of UUID and
 * name. Each WriteBuiltinTypes turns its records into rows and hands them to one Insert; ListTypes
 * selects the rows, and FindTypeByName searches that list. Values are matched to fields by
 * position alone, so the field lists, the rows built from the records and the column numbers in
 * ListTypes have to change together. The managers keep no copy of the types, so each lookup reads
 * the table again.
 */
#include "catalog/items/type_tables.h"

#include "catalog/items/item_types.h"
#include "catalog/system_names.h"

namespace tabrinx {
namespace {

// Both lists of fields are in the order in which WriteBuiltinTypes gives the values.
constexpr const char16_t* kItemTypeFields[] = {kObjectIDField, kUUIDField, kNameField,
                                               kParentTypeIDField};
// The backward label comes before the forward one here, while RelationshipTypeRecord has them the
// other way round. Both are text, so a mix-up would store each under the other's field without an
// error.
constexpr const char16_t* kRelationshipTypeFields[] = {
    kObjectIDField,     kUUIDField,           kNameField,           kBackwardLabelField,
    kForwardLabelField, kOrigItemTypeIDField, kDestItemTypeIDField, kIsContainmentField};

struct ItemTypeRecord {
  const char16_t* name;
  GUID uuid;
  GUID parentTypeId;
};

// Every parent stands above its children, and Item, the root, has the null GUID as its parent.
// Following the parents of Feature Class gives AbstractTable, Dataset, Resource, Item and then the
// null GUID.
constexpr ItemTypeRecord kBuiltinItemTypes[] = {
    {u"Item", kItemTypeItem, GUID_NULL},
    {u"Folder", kItemTypeFolder, kItemTypeItem},
    {u"Resource", kItemTypeResource, kItemTypeItem},
    {u"Dataset", kItemTypeDataset, kItemTypeResource},
    {u"Tin", kItemTypeTin, kItemTypeDataset},
    {u"AbstractTable", kItemTypeAbstractTable, kItemTypeDataset},
    {u"Relationship Class", kItemTypeRelationshipClass, kItemTypeDataset},
    {u"Feature Dataset", kItemTypeFeatureDataset, kItemTypeDataset},
    {u"Geometric Network", kItemTypeGeometricNetwork, kItemTypeDataset},
    {u"Topology", kItemTypeTopology, kItemTypeDataset},
    {u"Survey Dataset", kItemTypeSurveyDataset, kItemTypeDataset},
    {u"Schematic Dataset", kItemTypeSchematicDataset, kItemTypeDataset},
    {u"Toolbox", kItemTypeToolbox, kItemTypeDataset},
    {u"Workspace", kItemTypeWorkspace, kItemTypeDataset},
    {u"Workspace Extension", kItemTypeWorkspaceExtension, kItemTypeDataset},
    {u"Extension Dataset", kItemTypeExtensionDataset, kItemTypeDataset},
    {u"Domain", kItemTypeDomain, kItemTypeDataset},
    {u"Replica", kItemTypeReplica, kItemTypeDataset},
    {u"Replica Dataset", kItemTypeReplicaDataset, kItemTypeDataset},
    {u"Historical Marker", kItemTypeHistoricalMarker, kItemTypeDataset},
    {u"Table", kItemTypeTable, kItemTypeAbstractTable},
    {u"Feature Class", kItemTypeFeatureClass, kItemTypeAbstractTable},
    {u"Raster Dataset", kItemTypeRasterDataset, kItemTypeAbstractTable},
    {u"Raster Catalog", kItemTypeRasterCatalog, kItemTypeAbstractTable},
    {u"Network Dataset", kItemTypeNetworkDataset, kItemTypeExtensionDataset},
    {u"Terrain", kItemTypeTerrain, kItemTypeExtensionDataset},
    {u"Parcel Fabric", kItemTypeParcelFabric, kItemTypeExtensionDataset},
    {u"Representation Class", kItemTypeRepresentationClass, kItemTypeExtensionDataset},
    {u"Catalog Dataset", kItemTypeCatalogDataset, kItemTypeExtensionDataset},
    {u"Mosaic Dataset", kItemTypeMosaicDataset, kItemTypeExtensionDataset},
    {u"Range Domain", kItemTypeRangeDomain, kItemTypeDomain},
    {u"Coded Value Domain", kItemTypeCodedValueDomain, kItemTypeDomain},
};

// As stored in IsContainment.
enum Containment : int16_t { kReference = 0, kContainment = 1 };

// The forward label reads from the origin to the destination and the backward label the other way:
// in FolderInFolder the origin is the "Parent Folder Of" the destination.
struct RelationshipTypeRecord {
  const char16_t* name;
  GUID uuid;
  const char16_t* forwardLabel;
  const char16_t* backwardLabel;
  GUID origItemTypeId;
  GUID destItemTypeId;
  Containment containment;
};

// The name does not settle the containment: DatasetInFolder is a containment, DomainInDataset a
// reference.
constexpr RelationshipTypeRecord kBuiltinRelationshipTypes[] = {
    {u"FolderInFolder", kRelationFolderInFolder, u"Parent Folder Of", u"Child Folder Of",
     kItemTypeFolder, kItemTypeFolder, kContainment},
    {u"ItemInFolder", kRelationItemInFolder, u"Contains Item", u"Contained In Folder",
     kItemTypeFolder, kItemTypeItem, kContainment},
    {u"DatasetInFeatureDataset", kRelationDatasetInFeatureDataset, u"Contains Dataset",
     u"Contained In FeatureDataset", kItemTypeFeatureDataset, kItemTypeDataset, kContainment},
    {u"DatasetInFolder", kRelationDatasetInFolder, u"Contains Dataset", u"Contained in Dataset",
     kItemTypeFolder, kItemTypeDataset, kContainment},
    {u"DomainInDataset", kRelationDomainInDataset, u"Contains Domain", u"Contained in Dataset",
     kItemTypeDataset, kItemTypeDomain, kReference},
    {u"DatasetsRelatedThrough", kRelationDatasetsRelatedThrough, u"Origin Of", u"Destination Of",
     kItemTypeDataset, kItemTypeDataset, kReference},
    {u"FeatureClassInTopology", kRelationFeatureClassInTopology, u"Spatially Manages Feature Class",
     u"Participates In Topology", kItemTypeTopology, kItemTypeFeatureClass, kReference},
    {u"FeatureClassInGeometricNetwork", kRelationFeatureClassInGeometricNetwork,
     u"Spatially Manages Feature Class", u"Participates In Geometric Network",
     kItemTypeGeometricNetwork, kItemTypeFeatureClass, kReference},
    {u"FeatureClassInNetworkDataset", kRelationFeatureClassInNetworkDataset,
     u"Spatially Manages Feature Class", u"Participates In Network Dataset",
     kItemTypeNetworkDataset, kItemTypeFeatureClass, kReference},
    {u"TableInNetworkDataset", kRelationTableInNetworkDataset, u"Manages Table",
     u"Participates In Network Dataset", kItemTypeNetworkDataset, kItemTypeTable, kReference},
    {u"FeatureClassInTerrain", kRelationFeatureClassInTerrain, u"Spatially Manages Feature Class",
     u"Participates In Terrain", kItemTypeTerrain, kItemTypeFeatureClass, kReference},
    {u"FeatureClassInParcelFabric", kRelationFeatureClassInParcelFabric,
     u"Spatially Manages Feature Class", u"Participates In Parcel Fabric", kItemTypeParcelFabric,
     kItemTypeFeatureClass, kReference},
    {u"TableInParcelFabric", kRelationTableInParcelFabric, u"Manages Table",
     u"Participates In Parcel Fabric", kItemTypeParcelFabric, kItemTypeTable, kReference},
    {u"RepresentationOfFeatureClass", kRelationRepresentationOfFeatureClass,
     u"Feature Class Representation", u"Represented Feature Class", kItemTypeFeatureClass,
     kItemTypeRepresentationClass, kReference},
    {u"ReplicaDatasetInReplica", kRelationReplicaDatasetInReplica, u"Replicated Dataset",
     u"Participates In Replica", kItemTypeReplica, kItemTypeReplicaDataset, kContainment},
    {u"DatasetOfReplicaDataset", kRelationDatasetOfReplicaDataset, u"Replicated Dataset",
     u"Dataset of Replicated Dataset", kItemTypeReplicaDataset, kItemTypeDataset, kReference},
};

}  // namespace

// A failed select leaves `types` as it was, since nothing is appended before the rows are read. A
// UUID that cannot be read comes out as the null GUID, and its type is still listed.
HRESULT TypeTableManager::ListTypes(std::vector<NamedType>* types) const {
  // These count the places in a Row, which follow the manager's field list and not the table's own
  // field order. Both lists begin with the same three fields, so one enum serves both tables;
  // kObjectId is there to make kUuid 1 and kName 2.
  enum Column { kObjectId, kUuid, kName };
  std::vector<Row> rows;
  RETURN_IF_FAILED(SelectAll(&rows));
  for (const Row& row : rows) {
    types->push_back({GuidOf(row[kUuid]), std::u16string(row[kName].Text())});
  }
  return S_OK;
}

// Takes the first match in the order of the ids. S_FALSE passes SUCCEEDED and leaves `uuid`
// untouched, so callers have to compare with S_OK.
HRESULT TypeTableManager::FindTypeByName(TextView name, GUID* uuid) const {
  std::vector<NamedType> types;
  RETURN_IF_FAILED(ListTypes(&types));
  for (const NamedType& type : types) {
    if (type.name == name) return StoreResult(uuid, type.uuid);
  }
  return S_FALSE;
}

KVTItemTypesTableManager::KVTItemTypesTableManager()
    : TypeTableManager(kItemTypesTable, kItemTypeFields) {}

HRESULT KVTItemTypesTableManager::WriteBuiltinTypes() {
  std::vector<Row> rows;
  for (const ItemTypeRecord& type : kBuiltinItemTypes) {
    // The empty Variant holds the place of the object id, which Insert fills in. Without it each
    // value would land one field too early, the UUID in the id's place.
    rows.push_back(
        {Variant(), GuidValue(type.uuid), Variant(type.name), GuidValue(type.parentTypeId)});
  }
  return Insert(rows);
}

KVTRelationshipTypesTableManager::KVTRelationshipTypesTableManager()
    : TypeTableManager(kItemRelationshipTypesTable, kRelationshipTypeFields) {}

HRESULT KVTRelationshipTypesTableManager::WriteBuiltinTypes() {
  std::vector<Row> rows;
  for (const RelationshipTypeRecord& type : kBuiltinRelationshipTypes) {
    Variant containment;
    // An unscoped enum converts to int by itself; SetShort keeps the value at the 16 bits of
    // Containment.
    containment.SetShort(type.containment);
    rows.push_back({Variant(), GuidValue(type.uuid), Variant(type.name),
                    Variant(type.backwardLabel), Variant(type.forwardLabel),
                    GuidValue(type.origItemTypeId), GuidValue(type.destItemTypeId), containment});
  }
  return Insert(rows);
}

}  // namespace tabrinx
