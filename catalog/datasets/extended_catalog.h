#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "catalog/items/items_table.h"
#include "catalog/items/relationships_table.h"
#include "catalog/items/type_tables.h"
#include "catalog/tables/catalog.h"
#include "storage/catalog_path.h"
#include "xml/domain_source.h"

namespace tabrinx {

// The catalogue that the API holds for an open Cartovault: a Catalog that also describes what the
// workspace contains, as items with XML definitions and as relationships between them. A process
// has one for each open folder. One thread at a time.
//
// Definitions are UTF-8 XML in the form that callers know, unless a comment says "stored". Paths
// are catalogue paths such as "\Transport\Roads"; they and all names match without case. Every
// operation takes the locks that it needs, and no XmlException leaves it.
//
// A change succeeds exactly when it has been made, and a failure leaves the datasets as they were;
// dataset_change.h says how. While another process is changing a dataset, a change waits for up to
// a second and then answers kErrLockConflict. The tables that a new workspace has can be neither
// deleted nor renamed, nor can their fields be changed: kErrNoPermission.
class ExtendedCatalog : public Catalog, public DomainSource {
 public:
  // Touches no file.
  explicit ExtendedCatalog(const Path& folder = {});

  // Also finishes a change of a dataset that a kill has cut short, where it may write.
  HRESULT Open() override;

  // Usable after Create or Open.
  KVTItemsTableManager& GetItems() { return m_items; }
  KVTRelationshipsTableManager& GetRelationships() { return m_relationships; }
  const TypeTableManager& GetItemTypes() const { return m_itemTypes; }
  const TypeTableManager& GetRelationshipTypes() const { return m_relationshipTypes; }

  // --- New tables and their definitions (table_definitions.cc) -----------------------------------

  // Makes a table or feature class with its item, in the root folder (`containerPath` is empty or
  // "\") or in a feature dataset. The new table is open for writing and must be given back.
  HRESULT CreateTableFromDefinition(TextView containerPath, std::string_view definition,
                                    Datafile** table);
  // Makes a table or feature class with its item from fields; `path` is that of the new table,
  // which is open for writing and must be given back. This hides Catalog::CreateTable.
  HRESULT CreateTable(TextView path, IFields* fields, TextView keyword, Datafile** table);
  // Catalog::CreateTable as a change of the datasets, for SQL.
  HRESULT CreateTableWithoutItem(TextView name, IFields* fields);

  // The definition of an open table whose item lies at `path`. Without such an item the text is
  // made from the table alone, and comes with kErrItemNotFound.
  HRESULT GetTableDefinition(TextView path, Datafile* table, std::string* definition);
  // The definition of an open table, wherever its item lies. Without an item the text is made from
  // the table alone, and comes with kErrItemNotFound.
  HRESULT GetTableDefinition(Datafile* table, std::string* definition);

  // The stored definition of a table's item; kErrItemNotFound.
  HRESULT GetDefinitionByPath(TextView path, std::string* definition);
  // The stored definition of a table's item; kErrItemNotFound.
  HRESULT GetDefinitionByName(TextView name, std::string* definition);
  // Takes either prefix and stores the text as it is, without looking at the table.
  HRESULT StoreDefinitionByPath(TextView path, std::string_view definition);
  // Takes either prefix and stores the text as it is, without looking at the table.
  HRESULT StoreDefinitionByName(TextView name, std::string_view definition);

  // --- Fields and indexes (field_changes.cc) -----------------------------------------------------
  // `table` is one of this catalogue's, open in either mode. A field change answers
  // kErrSchemaLockConflict while another process holds any lock on the table.

  // kErrItemNotFound for a table without an item, kErrDomainNotFound for an unknown domain.
  HRESULT AddFieldFromDefinition(Datafile* table, std::string_view fieldDefinition);
  // Also for a table without an item.
  HRESULT AddField(Datafile* table, IField* field);
  // Changes alias, model name, domain and default of the field that the definition names. E_FAIL
  // for an unknown field, kErrItemNotFound for a table without an item.
  HRESULT AlterField(Datafile* table, std::string_view fieldDefinition);
  // An unknown field gives E_FAIL, or kErrFieldNotFound if the table has no item.
  HRESULT DeleteField(Datafile* table, TextView fieldName);

  HRESULT AddIndex(Datafile* table, std::string_view indexDefinition);
  // One text for each index, in the place of what the list held.
  HRESULT GetIndexes(Datafile* table, std::vector<std::string>* definitions);

  // --- Domains (domains.cc) ----------------------------------------------------------------------

  // kErrDomainNameInUse, kErrDomainNameInvalid.
  HRESULT CreateDomain(std::string_view definition);
  // Replaces the domain that the definition names; E_FAIL when there is none.
  HRESULT AlterDomain(std::string_view definition);
  // Also one that is in use. kErrDomainNotFound.
  HRESULT DeleteDomain(TextView name);
  // kErrDomainNotFound.
  HRESULT GetDomainDefinition(TextView name, std::string* definition) override;

  // --- Feature datasets (feature_datasets.cc) ----------------------------------------------------

  // A feature dataset always lies in the root folder. kErrTableNameInvalid, kErrDatasetExists.
  HRESULT CreateFeatureDatasetFromDefinition(std::string_view definition);
  // Only the last component of `path` counts. kErrTableNameInvalid, kErrDatasetExists.
  HRESULT CreateFeatureDataset(TextView path, ISpatialReference* spatialReference);
  // kErrItemNotFound.
  HRESULT GetFeatureDatasetDefinition(TextView path, std::string* definition);
  // The members' paths follow. kErrItemNotFound.
  HRESULT RenameFeatureDataset(TextView path, TextView newName);
  // With its members. kErrItemNotFound, and kErrSchemaLockConflict, with nothing deleted, while
  // another process has a member open. Any other failure can leave it with fewer members.
  HRESULT DeleteFeatureDataset(TextView path);

  // --- Subtypes (subtypes.cc) --------------------------------------------------------------------
  // The table is found by the last component of its path, so its bare name will do. The changes
  // answer kErrItemNotFound for a table without an item, kErrDomainNotFound for an unknown domain.

  // The subtype becomes the default one. kErrFieldNotFound, and kErrFieldTypeInvalid for a field
  // that holds no integers.
  HRESULT EnableSubtypes(const CatalogPath& table, TextView fieldName,
                         std::string_view subtypeDefinition);
  HRESULT DisableSubtypes(const CatalogPath& table);
  HRESULT CreateSubtype(const CatalogPath& table, std::string_view subtypeDefinition);
  // Replaces the subtype of the same name.
  HRESULT AlterSubtype(const CatalogPath& table, std::string_view subtypeDefinition);
  // Succeeds also when there is no such subtype.
  HRESULT DeleteSubtype(const CatalogPath& table, TextView subtypeName);
  // -1 for a table without subtypes or without an item.
  HRESULT GetDefaultSubtypeCode(const CatalogPath& table, int32_t* code);
  // The code need not be that of a subtype.
  HRESULT SetDefaultSubtypeCode(const CatalogPath& table, int32_t code);

  // --- Deleting, renaming and moving tables (table_placement.cc) ---------------------------------
  // DeleteTable and RenameTable hide those of Catalog, which know nothing of items, and refuse what
  // they refuse. They also serve tables without an item.

  HRESULT DeleteTable(TextView name);
  // Takes a bare name or the table's whole path. A table without an item lies at the top.
  // kErrItemNotFound for any other path.
  HRESULT DeleteTableByPath(TextView path);
  // Takes the whole path alone.
  HRESULT RenameTable(TextView path, TextView newName);
  // Into a feature dataset, or into the root folder (an empty path or "\"). kErrItemNotFound for
  // either path; kErrSpatialReferenceInvalid when the two spatial references differ.
  HRESULT MoveDataset(TextView path, TextView newContainerPath);

 protected:
  // The built-in types, the root folder and the hidden item with the workspace's own definition.
  HRESULT FillSystemTables(Release release) override;

 private:
  HRESULT OpenManagers();
  HRESULT InsertWorkspaceItem(Release release);

  KVTRelationshipsTableManager m_relationships;
  KVTItemsTableManager m_items;
  KVTRelationshipTypesTableManager m_relationshipTypes;
  KVTItemTypesTableManager m_itemTypes;
};

}  // namespace tabrinx
