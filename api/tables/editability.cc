#include "api/tables/editability.h"

#include <utility>

#include "api/rows/cursor.h"
#include "catalog/items/catalog_item.h"
#include "catalog/items/item_types.h"
#include "catalog/system_names.h"
#include "sql/parser/parser.h"
#include "system/text/text_format.h"
#include "xml/dataset_extension.h"

namespace tabrinx {
namespace {

using TabrinxAPI::EnumRows;
using TabrinxAPI::Guid;
using TabrinxAPI::Row;

std::u16string Literals(std::initializer_list<GUID> guids) {
  std::u16string list;
  for (const GUID& guid : guids) list += (list.empty() ? u"'" : u", '") + GuidToText(guid) + u"'";
  return list;
}

// S_FALSE when the query finds nothing.
HRESULT FirstRow(const std::shared_ptr<Session>& session, TextView sql, Row& row) {
  EnumRows rows;
  RETURN_IF_FAILED(RunStatement(session, sql, nullptr, rows));
  return rows.Next(row);
}

// Each of these answers S_OK for yes and S_FALSE for no.

HRESULT IsPlainKind(const Row& item) {
  Guid type;
  RETURN_IF_FAILED(item.GetGUID(L"Type", type));
  if (ApiAccess::ToGuid(type) == kItemTypeToolbox) return S_FALSE;
  if (ApiAccess::ToGuid(type) != kItemTypeFeatureClass) return S_OK;
  int subtype = 0;
  RETURN_IF_FAILED(item.GetInteger(L"DatasetSubtype1", subtype));
  return subtype == CatalogItem::kSimpleFeatures ? S_OK : S_FALSE;
}

HRESULT HasPlainDefinition(const Row& item) {
  bool isNull = false;
  RETURN_IF_FAILED(item.IsNull(L"Definition", isNull));
  if (isNull) return S_OK;
  std::string definition;
  RETURN_IF_FAILED(item.GetXML(L"Definition", definition));
  const DatasetExtensionInfo info = ReadDatasetExtensionInfo(definition);
  // The schema lets a definition say yes with "1" too, and with blanks around either.
  const std::u16string tracking(TrimSpace(FromUtf8(info.editorTracking)));
  const bool tracksEditors = EqualsNoCase(tracking, u"true") || tracking == u"1";
  return info.extensionClassId.empty() && !tracksEditors ? S_OK : S_FALSE;
}

HRESULT StandsAlone(const std::shared_ptr<Session>& session, const Row& item) {
  Guid globalId;
  RETURN_IF_FAILED(item.GetGlobalID(globalId));
  const std::u16string id = Literals({ApiAccess::ToGuid(globalId)});
  // Two queries, as an OR would read the relationships of all tables.
  const std::pair<TextView, std::u16string> harmless[] = {
      {u"DestID", Literals({kRelationDatasetInFolder, kRelationDatasetInFeatureDataset})},
      {u"OriginID", Literals({kRelationDomainInDataset})}};
  for (const auto& [end, types] : harmless) {
    Row relationship;
    const HRESULT found =
        FirstRow(session,
                 FormatText(u"SELECT Type FROM %s WHERE %s = %s AND Type NOT IN (%s)",
                            kItemRelationshipsTable, end, id, types),
                 relationship);
    RETURN_IF_FAILED(found);
    if (found == S_OK) return S_FALSE;
  }
  return S_OK;
}

}  // namespace

HRESULT TestEditability(const std::shared_ptr<Session>& session, TextView table, bool* isEditable) {
  if (table.empty()) return E_INVALIDARG;
  if (IsListOfTables(table)) return StoreResult(isEditable, false);
  Row item;
  const std::u16string name = SqlParser::QuoteString(ToUpper(table));
  const std::u16string query =
      FormatText(u"SELECT * FROM %s WHERE UPPER(Name) = %s AND Type IN (%s)", kItemsTable, name,
                 Literals({kItemTypeTable, kItemTypeFeatureClass, kItemTypeRasterDataset,
                           kItemTypeRasterCatalog, kItemTypeToolbox}));
  // As a rule both columns have the name, and only the second one an index.
  HRESULT found = FirstRow(session, query + u" AND PhysicalName = " + name, item);
  if (found == S_FALSE) found = FirstRow(session, query, item);
  RETURN_IF_FAILED(found);
  // System tables, and those made with SQL, have no item.
  if (found == S_FALSE) return StoreResult(isEditable, true);

  HRESULT answer = IsPlainKind(item);
  if (answer == S_OK) answer = HasPlainDefinition(item);
  if (answer == S_OK) answer = StandsAlone(session, item);
  RETURN_IF_FAILED(answer);
  return StoreResult(isEditable, answer == S_OK);
}

}  // namespace tabrinx
