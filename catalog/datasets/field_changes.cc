// ExtendedCatalog: the fields and indexes of a table.
//
// The table's file says which fields it has. A description in the definition is therefore stored
// before its field is added, and left to Settle after its field is deleted. Indexes are no part of
// the definition, so changing them is no change of a dataset.

#include "catalog/datasets/dataset_items.h"
#include "catalog/datasets/extended_catalog.h"
#include "catalog/items/item_types.h"
#include "catalog/tables/index_changes.h"
#include "catalog/tables/system_tables.h"
#include "platform/guarded.h"
#include "storage/name_rules.h"
#include "system/objects/clone.h"
#include "system/objects/error_manager.h"
#include "xml/contexts/field_contexts.h"
#include "xml/contexts/index_contexts.h"

namespace tabrinx {
namespace {

using namespace XMLImplementation;

// One change of the fields of a table, which is open and which nobody else has locked.
struct FieldChange {
  const FieldSet& Fields() const { return *table.GetSchema().fields; }

  ExtendedCatalog& catalog;
  DatasetChange& change;
  Datafile& table;
  const CatalogItem* item;  // null for a table that has none
};

HRESULT ChangeFields(ExtendedCatalog& catalog, Datafile* table,
                     const std::function<HRESULT(const FieldChange&)>& operation) {
  if (table == nullptr) return E_POINTER;
  const std::u16string& name = table->GetName();
  if (IsBuiltinTable(name)) return ReportError(kErrNoPermission, name);
  // The table would refuse too, but only after the new description had been stored.
  if (table->GetFileFormat() == DatafileFormat::kCompressed) {
    return ReportError(kErrCompressedTable, name);
  }
  return ChangeDatasets(&catalog, [&](DatasetChange& change) {
    TableLockHolder schemaLock(&catalog, name, LockKind::kExclusiveSchema);
    TableLockHolder writeLock(&catalog, name, LockKind::kWrite);
    RETURN_IF_FAILED(LockOpenTable(*table, schemaLock));
    RETURN_IF_FAILED(writeLock.Acquire());
    CatalogItem item;
    const HRESULT found = catalog.GetItems().FindItemByName(name, kItemTypeAbstractTable, &item);
    if (FAILED(found) && found != kErrItemNotFound) return found;
    return operation({catalog, change, *table, SUCCEEDED(found) ? &item : nullptr});
  });
}

// The result does not tell that the field is missing, so the record does.
HRESULT ReportUnknownField(TextView name) {
  ReportError(kErrFieldNotFound, name);
  return E_FAIL;
}

HRESULT CheckNewField(const FieldChange& at, Field& field) {
  RETURN_IF_FAILED(NormaliseFieldDefinition(&field));
  // The description of the field that is there would be replaced.
  if (at.Fields().Find(field.Name()) != kNoPosition) {
    return ReportError(kErrFieldExists, field.Name());
  }
  return ValidateDefaultValue(field);
}

HRESULT AddDescribedField(const FieldChange& at, const ParsedXmlDocument& given) {
  if (at.item == nullptr) return kErrItemNotFound;
  const SetFieldContext context(given, DefinitionOf(*at.item));
  if (!context.WasFound()) return E_FAIL;
  // The item would go on being that of a table without shapes.
  if (context.GetField()->Type() == qarvFieldTypeGeometry) {
    return ReportError(kErrNotSupported, context.GetField()->Name());
  }
  RETURN_IF_FAILED(RequireDomain(at.catalog, context.GetDomainName()));
  RETURN_IF_FAILED(CheckNewField(at, *context.GetField()));
  const std::string definition = context.GetStoredXml();

  return at.change.Run({at.item->uuid}, [&] {
    RETURN_IF_FAILED(at.catalog.StoreDefinitionByName(at.item->name, definition));
    RETURN_IF_FAILED(at.change.UnlockItemTables());
    return at.table.AddField(context.GetField());
  });
}

HRESULT StoreAlteredField(Datafile& table, const AlterFieldContext& context) {
  return table.AlterField(context.GetFieldName(), [&](Field& field) {
    context.ApplyToField(field);
    return S_OK;
  });
}

HRESULT AlterDescribedField(const FieldChange& at, const ParsedXmlDocument& given) {
  if (at.item == nullptr) return kErrItemNotFound;
  const std::string oldDefinition = DefinitionOf(*at.item);
  const AlterFieldContext context(given, oldDefinition);
  const int32_t position = at.Fields().Find(context.GetFieldName());
  if (position == kNoPosition || !context.WasFound()) {
    return ReportUnknownField(context.GetFieldName());
  }
  const InterfacePtr<Field> trial = CloneObject(at.Fields().At(position));
  if (trial == nullptr) return E_OUTOFMEMORY;
  context.ApplyToField(*trial);
  RETURN_IF_FAILED(ValidateDefaultValue(*trial));
  RETURN_IF_FAILED(RequireDomain(at.catalog, context.GetDomainName()));
  const std::string definition = context.GetStoredXml();

  // Settle cannot tell the old domain, so a kill between the two writes leaves the new one.
  return at.change.Run({at.item->uuid}, [&] {
    const HRESULT result = Guarded([&] {
      RETURN_IF_FAILED(at.catalog.StoreDefinitionByName(at.item->name, definition));
      RETURN_IF_FAILED(at.change.SyncItemTables());
      return StoreAlteredField(at.table, context);
    });
    if (FAILED(result)) at.catalog.StoreDefinitionByName(at.item->name, oldDefinition);
    return result;
  });
}

}  // namespace

HRESULT ExtendedCatalog::AddFieldFromDefinition(Datafile* table, std::string_view fieldDefinition) {
  return CatchXmlException([&] {
    const ParsedXmlDocument given = ParseFieldDefinition(fieldDefinition);
    return ChangeFields(*this, table,
                        [&](const FieldChange& at) { return AddDescribedField(at, given); });
  });
}

HRESULT ExtendedCatalog::AddField(Datafile* table, IField* newField) {
  Field* field = Field::From(newField);
  if (field == nullptr) return E_POINTER;
  return ChangeFields(*this, table, [&](const FieldChange& at) {
    RETURN_IF_FAILED(CheckNewField(at, *field));
    if (at.item == nullptr) return at.table.AddField(field);
    return AddDescribedField(at, ParseFieldDefinition(WriteFieldDefinition(*field)));
  });
}

HRESULT ExtendedCatalog::AlterField(Datafile* table, std::string_view fieldDefinition) {
  return CatchXmlException([&] {
    const ParsedXmlDocument given = ParseFieldDefinition(fieldDefinition);
    return ChangeFields(*this, table,
                        [&](const FieldChange& at) { return AlterDescribedField(at, given); });
  });
}

HRESULT ExtendedCatalog::DeleteField(Datafile* table, TextView fieldName) {
  return ChangeFields(*this, table, [&](const FieldChange& at) {
    if (at.item == nullptr) return at.table.DeleteField(fieldName);
    if (at.Fields().Find(fieldName) == kNoPosition ||
        !DeleteFieldContext(fieldName, DefinitionOf(*at.item)).WasFound()) {
      return ReportUnknownField(fieldName);
    }
    return at.change.Run({at.item->uuid}, [&] {
      RETURN_IF_FAILED(at.change.UnlockItemTables());
      return at.table.DeleteField(fieldName);
    });
  });
}

HRESULT ExtendedCatalog::AddIndex(Datafile* table, std::string_view indexDefinition) {
  if (table == nullptr) return E_POINTER;
  // Its name may be that of another table by now.
  if (table->IsRetired()) return kErrTableNotFound;
  return CatchXmlException([&] {
    const NewIndexContext context(indexDefinition);
    return ChangeIndexes(this, table->GetName(),
                         [&](Datafile& locked) { return locked.CreateIndex(context.GetIndex()); });
  });
}

HRESULT ExtendedCatalog::GetIndexes(Datafile* table, std::vector<std::string>* definitions) {
  if (table == nullptr || definitions == nullptr) return E_POINTER;
  definitions->clear();
  TableLockHolder lock(this, table->GetName(), LockKind::kRead);
  RETURN_IF_FAILED(LockOpenTable(*table, lock));
  return CatchXmlException(
      [&] { return StoreResult(definitions, WriteTableIndexElements(*table)); });
}

}  // namespace tabrinx
