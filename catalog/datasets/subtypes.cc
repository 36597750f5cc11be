// ExtendedCatalog: subtypes. They exist only in a table's definition, so a change is one write, and
// Settle sees to the domains' relationships.

#include <algorithm>

#include "catalog/datasets/dataset_items.h"
#include "catalog/datasets/extended_catalog.h"
#include "catalog/items/item_types.h"
#include "system/result_codes.h"
#include "xml/contexts/subtype_context.h"

namespace tabrinx {
namespace {

using namespace XMLImplementation;

HRESULT FindTableItem(ExtendedCatalog& catalog, const CatalogPath& table, CatalogItem* item) {
  return catalog.GetItems().FindItemByName(WorkspacePath(table.path).GetFileName(),
                                           kItemTypeAbstractTable, item);
}

HRESULT EditSubtypes(ExtendedCatalog& catalog, const CatalogPath& table,
                     const std::function<void(SubtypeContext&)>& edit) {
  return ChangeDatasets(&catalog, [&](DatasetChange& change) {
    CatalogItem item;
    RETURN_IF_FAILED(FindTableItem(catalog, table, &item));
    SubtypeContext context(DefinitionOf(item));
    const std::vector<std::u16string> oldDomains = context.GetDomainNames();
    edit(context);
    // A domain that was deleted while the table used it stands in the way of no edit.
    for (const std::u16string& domain : context.GetDomainNames()) {
      const auto isSame = [&](TextView old) { return EqualsNoCase(old, domain); };
      if (std::ranges::none_of(oldDomains, isSame))
        RETURN_IF_FAILED(RequireDomain(catalog, domain));
    }
    const std::string definition = context.GetStoredXml();
    return change.Run({item.uuid},
                      [&] { return catalog.StoreDefinitionByPath(item.path, definition); });
  });
}

}  // namespace

HRESULT ExtendedCatalog::EnableSubtypes(const CatalogPath& table, TextView fieldName,
                                        std::string_view subtypeDefinition) {
  return EditSubtypes(*this, table, [&](SubtypeContext& context) {
    context.SetSubtypeField(fieldName);
    const int32_t code = context.CreateSubtype(subtypeDefinition);
    context.SetDefaultSubtypeCode(code);
  });
}

HRESULT ExtendedCatalog::DisableSubtypes(const CatalogPath& table) {
  return EditSubtypes(*this, table, [](SubtypeContext& context) { context.DropAllSubtypes(); });
}

HRESULT ExtendedCatalog::CreateSubtype(const CatalogPath& table,
                                       std::string_view subtypeDefinition) {
  return EditSubtypes(*this, table,
                      [&](SubtypeContext& context) { context.CreateSubtype(subtypeDefinition); });
}

HRESULT ExtendedCatalog::AlterSubtype(const CatalogPath& table,
                                      std::string_view subtypeDefinition) {
  return EditSubtypes(*this, table,
                      [&](SubtypeContext& context) { context.AlterSubtype(subtypeDefinition); });
}

HRESULT ExtendedCatalog::DeleteSubtype(const CatalogPath& table, TextView subtypeName) {
  return EditSubtypes(*this, table,
                      [&](SubtypeContext& context) { context.DeleteSubtype(subtypeName); });
}

HRESULT ExtendedCatalog::GetDefaultSubtypeCode(const CatalogPath& table, int32_t* code) {
  RETURN_IF_FAILED(StoreResult(code, SubtypeContext::kNoDefaultCode));
  CatalogItem item;
  const HRESULT found = FindTableItem(*this, table, &item);
  if (found == kErrItemNotFound) return S_OK;
  RETURN_IF_FAILED(found);
  return CatchXmlException([&] {
    return StoreResult(code, SubtypeContext(DefinitionOf(item)).GetDefaultSubtypeCode());
  });
}

HRESULT ExtendedCatalog::SetDefaultSubtypeCode(const CatalogPath& table, int32_t code) {
  return EditSubtypes(*this, table,
                      [&](SubtypeContext& context) { context.SetDefaultSubtypeCode(code); });
}

}  // namespace tabrinx
