// ExtendedCatalog: feature datasets. One is an item in the root folder, and has its members by
// their containment rows.

#include <list>

#include "catalog/datasets/dataset_items.h"
#include "catalog/datasets/extended_catalog.h"
#include "catalog/items/item_types.h"
#include "storage/name_rules.h"
#include "system/objects/error_manager.h"
#include "xml/contexts/feature_dataset_context.h"
#include "xml/elements/data_element.h"
#include "xml/stored_definition.h"

namespace tabrinx {
namespace {

using namespace XMLImplementation;

// `self` is the feature dataset that is to bear the name. It may change the case of its own.
HRESULT CheckDatasetName(ExtendedCatalog& catalog, TextView name, const GUID& self) {
  const HRESULT valid = ValidateObjectName(name, NameKind::kTable);
  if (FAILED(valid)) return ReportError(valid, name);
  CatalogItem other;
  const HRESULT found = catalog.GetItems().FindItemByPath(JoinItemPath(kRootItemPath, name),
                                                          kItemTypeFeatureDataset, &other);
  if (found == kErrItemNotFound) return S_OK;
  RETURN_IF_FAILED(found);
  return other.uuid == self ? S_OK : ReportError(kErrDatasetExists, name);
}

// Keeps all other processes away from a member that is to be deleted.
class MemberClaim {
 public:
  MemberClaim(Catalog* catalog, const CatalogItem& member)
      : m_catalog(catalog),
        m_member(member),
        m_schemaLock(&catalog->GetLockManager(), member.name, LockKind::kExclusiveSchema) {}

  HRESULT Acquire(const DatasetChange& change) {
    // Such as a topology that another program has made. Nothing here knows what belongs to it.
    if (!IsTableItemType(m_member.type)) return ReportError(kErrNotSupported, m_member.name);
    RETURN_IF_FAILED(m_schemaLock.Acquire());
    const HRESULT result = m_catalog->ClaimTable(m_member.name, &m_claim);
    // An item without a table is in nobody's way, if it is sure to have none.
    return result == kErrTableNotFound ? change.GetRecoveryResult() : result;
  }

 private:
  Catalog* const m_catalog;
  const CatalogItem& m_member;
  LockHolder m_schemaLock;
  TableClaim m_claim;
};

}  // namespace

HRESULT ExtendedCatalog::CreateFeatureDatasetFromDefinition(std::string_view definition) {
  return CatchXmlException([&] {
    const FeatureDatasetContext context(definition);
    return ChangeDatasets(this, [&](DatasetChange& change) {
      RETURN_IF_FAILED(CheckDatasetName(*this, context.GetName(), GUID_NULL));
      Container root;
      RETURN_IF_FAILED(FindContainer(*this, kRootItemPath, &root));

      CatalogItem item;
      item.type = kItemTypeFeatureDataset;
      item.name = context.GetName();
      item.path = JoinItemPath(kRootItemPath, item.name);
      RETURN_IF_FAILED(m_items.ChooseIdentity(&item));
      item.definition =
          XmlStringToByteVariant(FillInDatasetId(context.GetStoredXml(), item.objectId));

      return change.Run({item.uuid}, [&] {
        RETURN_IF_FAILED(m_relationships.InsertRelationship(root.Containing(item.uuid)));
        RETURN_IF_FAILED(change.SyncItemTables());
        return m_items.InsertChosenItem(item);
      });
    });
  });
}

HRESULT ExtendedCatalog::CreateFeatureDataset(TextView path, ISpatialReference* spatialReference) {
  if (spatialReference == nullptr) return E_POINTER;
  const std::u16string name = WorkspacePath(path).GetFileName();
  RETURN_IF_FAILED(ValidateObjectName(name, NameKind::kTable));
  return CatchXmlException([&] {
    return CreateFeatureDatasetFromDefinition(
        WriteFeatureDatasetDataElement(name, spatialReference));
  });
}

HRESULT ExtendedCatalog::GetFeatureDatasetDefinition(TextView path, std::string* definition) {
  CatalogItem item;
  RETURN_IF_FAILED(m_items.FindItemByPath(path, kItemTypeFeatureDataset, &item));
  std::string stored;
  RETURN_IF_FAILED(ByteVariantToXmlString(item.definition, &stored));
  return CatchXmlException(
      [&] { return StoreResult(definition, ConvertStoredFeatureDatasetDefinition(stored)); });
}

HRESULT ExtendedCatalog::RenameFeatureDataset(TextView path, TextView newName) {
  return ChangeDatasets(this, [&](DatasetChange& change) {
    CatalogItem item;
    RETURN_IF_FAILED(m_items.FindItemByPath(path, kItemTypeFeatureDataset, &item));
    RETURN_IF_FAILED(CheckDatasetName(*this, newName, item.uuid));
    const std::u16string newPath = JoinItemPath(kRootItemPath, newName);
    const RegisteredTableUpdateNameAndPath context(newPath, newName, DefinitionOf(item));
    if (!context.WasFound()) return E_FAIL;
    const std::string definition = context.GetStoredXml();
    std::vector<CatalogItem> members;
    RETURN_IF_FAILED(FindMembers(*this, item, &members));
    for (const CatalogItem& member : members) {
      RETURN_IF_FAILED(CheckItemPath(JoinItemPath(newPath, member.name)));
    }

    return change.Run({item.uuid}, [&] {
      return m_items.UpdateItemNameAndPath(item.path, item.type, newName, newPath, definition);
    });
  });
}

HRESULT ExtendedCatalog::DeleteFeatureDataset(TextView path) {
  return DeleteDatasets(this, [&](DatasetChange& change) {
    CatalogItem item;
    RETURN_IF_FAILED(m_items.FindItemByPath(path, kItemTypeFeatureDataset, &item));
    std::vector<CatalogItem> members;
    RETURN_IF_FAILED(FindMembers(*this, item, &members));
    // All of them first, so that one member in use does not cost the others.
    std::list<MemberClaim> claims;
    for (const CatalogItem& member : members) {
      RETURN_IF_FAILED(claims.emplace_back(this, member).Acquire(change));
    }

    for (const CatalogItem& member : members) {
      const HRESULT deleted = DeleteTableAndItem(*this, change, member.name);
      if (deleted != kErrTableNotFound) RETURN_IF_FAILED(deleted);
    }
    return change.Run({item.uuid}, [&] { return m_items.DeleteItemByPath(item.path, item.type); });
  });
}

}  // namespace tabrinx
