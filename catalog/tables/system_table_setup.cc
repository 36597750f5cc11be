// Catalog: making the system tables of a new workspace from their descriptors.

#include "catalog/system_names.h"
#include "catalog/tables/catalog.h"
#include "catalog/tables/configuration_keywords.h"
#include "catalog/tables/system_catalog_writer.h"
#include "catalog/tables/system_tables.h"
#include "catalog/tables/table_use.h"
#include "schema/index.h"
#include "storage/name_rules.h"
#include "system/result_codes.h"
#include "system/text/text_format.h"

namespace tabrinx {
namespace {

// Creates the built-in tables of a new workspace from static descriptors. CreateSystemTables walks
// the core list and then the second one, and each table passes through CreateSystemTable, which
// builds its fields, creates it and adds its indexes under a write lock. m_systemCatalog steers
// this: while it is null, the next table created becomes the system catalogue, in which the later
// ones are entered. Tables marked registerOnly get just a row there.
HRESULT BuildSystemFieldSet(const SystemTableDescriptor& table, IFields** result) {
  const InterfacePtr<FieldSet> fields = MakeObject<FieldSet>();
  for (const SystemFieldDescriptor& descriptor : table.fields) {
    const InterfacePtr<Field> field =
        MakeField(descriptor.name, descriptor.type, descriptor.length);
    RETURN_IF_FAILED(field->put_IsNullable(ToVariantBool(descriptor.nullable)));
    if (descriptor.type == qarvFieldTypeGeometry) {
      RETURN_IF_FAILED(BuildDefaultShapeGeometryDef(field));
    }
    RETURN_IF_FAILED(NormaliseFieldDefinition(field));
    RETURN_IF_FAILED(fields->AddField(field));
  }
  return fields.CopyTo(result);
}

// With `lowerCase`, the keys of text fields are LOWER(field).
HRESULT BuildSystemIndex(const SystemIndexDescriptor& descriptor, const FieldSet& tableFields,
                         bool lowerCase, IIndex** result) {
  const InterfacePtr<FieldSet> keys = MakeObject<FieldSet>();
  for (const char16_t* name : descriptor.fields) {
    // Each name must be a field of the same table, as its position is looked up here.
    InterfacePtr<Field> key = tableFields.At(tableFields.Find(name));
    if (lowerCase && key->Type() == qarvFieldTypeString) {
      key = MakeField(FormatText(u"LOWER(%s)", name), key->Type(), key->Length());
    }
    RETURN_IF_FAILED(keys->AddField(key));
  }
  const qarvFieldType type = keys->At(0)->Type();
  // A sole object ID or global ID key is unique whatever the descriptor says. With two keys, the
  // descriptor alone decides.
  const bool isIdentity =
      keys->Count() == 1 && (type == qarvFieldTypeOID || type == qarvFieldTypeGlobalID);
  const InterfacePtr<Index> index = MakeObject<Index>();
  RETURN_IF_FAILED(index->put_Name(descriptor.name));
  RETURN_IF_FAILED(index->put_IsUnique(ToVariantBool(descriptor.unique || isIdentity)));
  RETURN_IF_FAILED(index->putref_Fields(keys));
  return index.CopyTo(result);
}

}  // namespace

// Searches only the second list and takes the first entry of that name, whatever its release.
// MaterializeVirtualTable gets its fields from here when a registered table is first opened for
// writing.
HRESULT Catalog::GetSystemTableFields(std::u16string_view name, IFields** fields) const {
  RETURN_IF_FAILED(StoreResult(fields, nullptr));
  for (const SystemTableDescriptor& table : SystemTableList()) {
    if (EqualsNoCase(name, table.name)) return BuildSystemFieldSet(table, fields);
  }
  return E_FAIL;
}

HRESULT Catalog::CreateSystemTables(Release release) {
  for (const SystemTableDescriptor& table : CoreSystemTableList()) {
    if (!table.releases.Contains(release)) continue;
    RETURN_IF_FAILED(CreateSystemTable(table));
    if (EqualsNoCase(table.name, kDBTuneTable)) RETURN_IF_FAILED(PopulateKeywords(this, m_version));
  }
  // The release is unknown, or older than this kind of workspace.
  if (m_systemCatalog == nullptr) return kErrTableNotFound;

  for (const SystemTableDescriptor& table : SystemTableList()) {
    // The windows of two forms of one table must not overlap, or creating the second would fail
    // with kErrTableExists.
    if (!table.releases.Contains(release)) continue;
    RETURN_IF_FAILED(table.registerOnly ? RegisterVirtualTable(table) : CreateSystemTable(table));
  }
  // The row comes last because its table has to exist by then.
  return IsReleaseAtLeast(release, kItemTablesRelease) ? S_OK : WriteReleaseRow(release);
}

HRESULT Catalog::CreateSystemTable(const SystemTableDescriptor& descriptor) {
  InterfacePtr<IFields> fields;
  RETURN_IF_FAILED(BuildSystemFieldSet(descriptor, &fields));
  // Read before the creation, which sets m_systemCatalog, and needed again below for the index
  // keys.
  const bool isSystemCatalog = m_systemCatalog == nullptr;
  Datafile* table = nullptr;
  RETURN_IF_FAILED(isSystemCatalog ? CreateSystemCatalog(fields, &table)
                                   : CreateTable(descriptor.name, fields, {}, &table));
  // Gives back the reference from the creation. Being declared before the lock, it outlives it.
  const DatafileHolder holder(this, descriptor.name);

  TableLockHolder lock(this, descriptor.name, LockKind::kWrite);
  RETURN_IF_FAILED(lock.Acquire());
  for (const SystemIndexDescriptor& indexDescriptor : descriptor.indexes) {
    InterfacePtr<IIndex> index;
    RETURN_IF_FAILED(
        BuildSystemIndex(indexDescriptor, *FieldSet::From(fields), isSystemCatalog, &index));
    RETURN_IF_FAILED(table->CreateIndex(index));
  }
  // Released by hand so that a failure reaches the caller.
  return lock.Release();
}

// Like CreateTable, this hands out a reference for the caller to give back.
HRESULT Catalog::CreateSystemCatalog(IFields* fields, Datafile** table) {
  // CreateTable would look up the name in a catalogue that does not exist yet, so the files are
  // made directly, under a fixed id.
  MarkedTable created;
  RETURN_IF_FAILED(
      CreateTableFiles(kSystemCatalogTable, {.id = kSystemCatalogId}, fields, {}, &created));
  // Counts the catalogue's own user, which ReleaseDatafile never drops. OpenDatafile below makes
  // it two, and the caller's release brings it back to one.
  m_systemCatalog = CacheTable(kSystemCatalogTable, std::move(created));
  SystemCatalogWriter writer(this, m_systemCatalog);
  RETURN_IF_FAILED(writer.Begin());
  RETURN_IF_FAILED(writer.Insert(kSystemCatalogId, kSystemCatalogTable, DatafileFormat::kStandard));
  return OpenDatafile(kSystemCatalogTable, OpenMode::kReadWrite, table);
}

HRESULT Catalog::RegisterVirtualTable(const SystemTableDescriptor& descriptor) {
  SystemCatalogWriter writer(this, m_systemCatalog);
  // Must precede the choice of an id, so that the id and its row belong to one change.
  RETURN_IF_FAILED(writer.Begin());
  return writer.Insert(writer.GetNextTableId(), descriptor.name, DatafileFormat::kVirtual);
}

HRESULT Catalog::WriteReleaseRow(Release release) {
  TableUse table(this, kReleaseTable, OpenMode::kReadWrite);
  RETURN_IF_FAILED(table.Begin());
  const std::unique_ptr<FieldValues> row = table->CreateRowValues(/*fillDefaults=*/false);
  int32_t column = 0;
  // Columns go by position: release 2.1.0 puts 2, 1 and 0 into columns 0, 1 and 2.
  for (const int32_t number : {release.major, release.minor, release.bugfix}) {
    row->Change(column++).SetInteger(number);
  }
  int32_t rowId = 0;
  RETURN_IF_FAILED(table->InsertRow(*row, &rowId));
  return table.End();
}

}  // namespace tabrinx
