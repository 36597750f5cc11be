// The members of Table for what its catalogue item holds: definition, documentation and subtypes.
// They find the item by the table's present name, which holds through renaming and moving.
#include "api/tables/table_binding.h"
#include "api/values/conversions.h"
#include "api/vault/dataset_queries.h"
#include "catalog/datasets/extended_catalog.h"
#include "catalog/items/item_types.h"
#include "system/objects/error_manager.h"

namespace TabrinxAPI {

using namespace tabrinx;

namespace {

constexpr std::wstring_view kAllSubtypes = L"The subtypes of the table";
constexpr std::wstring_view kSubtypeDefinition = L"The subtype definition";

// To the members for documentation, a table without an item is a general failure.
HRESULT DocumentationResult(HRESULT result, const Datafile& table) {
  return result == kErrItemNotFound ? ReportError(E_FAIL, table.GetName()) : result;
}

template <class Operation>
int OnSubtypes(const std::unique_ptr<TableBinding>& binding, std::wstring_view subject,
               Operation operation) {
  return WhenSetup(binding, subject, [&](const TableBinding& bound) {
    return operation(bound.Catalog(), CatalogPath{bound.Table().GetName()});
  });
}

}  // namespace

int Table::GetDefinition(std::string& definition) const {
  return UnderReadLock(m_binding, [&](const TableBinding& bound) {
    return bound.Catalog().GetTableDefinition(&bound.Table(), &definition);
  });
}

int Table::GetDocumentation(std::string& documentation) const {
  return WhenSetup(m_binding, [&](const TableBinding& bound) {
    documentation.clear();
    CatalogItem item;
    const HRESULT found = bound.Catalog().GetItems().FindItemByName(bound.Table().GetName(),
                                                                    kItemTypeAbstractTable, &item);
    if (SUCCEEDED(found)) documentation = XmlOf(item.documentation);
    return DocumentationResult(found, bound.Table());
  });
}

int Table::SetDocumentation(const std::string& documentation) {
  return WhenSetup(m_binding, [&](const TableBinding& bound) {
    const HRESULT stored =
        bound.Catalog().GetItems().UpdateDocumentation(bound.Table().GetName(), documentation);
    return DocumentationResult(stored, bound.Table());
  });
}

int Table::EnableSubtypes(const std::wstring& subtypeFieldName,
                          const std::string& subtypeDefinition) {
  return OnSubtypes(
      m_binding, kSubtypeDefinition, [&](ExtendedCatalog& catalog, const CatalogPath& table) {
        RETURN_IF_FAILED(CheckXmlArgument(subtypeDefinition));
        return catalog.EnableSubtypes(table, FromWide(subtypeFieldName), subtypeDefinition);
      });
}

int Table::DisableSubtypes() {
  return OnSubtypes(m_binding, kAllSubtypes,
                    [](ExtendedCatalog& catalog, const CatalogPath& table) {
                      return catalog.DisableSubtypes(table);
                    });
}

int Table::CreateSubtype(const std::string& subtypeDefinition) {
  return OnSubtypes(m_binding, kSubtypeDefinition,
                    [&](ExtendedCatalog& catalog, const CatalogPath& table) {
                      RETURN_IF_FAILED(CheckXmlArgument(subtypeDefinition));
                      return catalog.CreateSubtype(table, subtypeDefinition);
                    });
}

int Table::AlterSubtype(const std::string& subtypeDefinition) {
  return OnSubtypes(m_binding, kSubtypeDefinition,
                    [&](ExtendedCatalog& catalog, const CatalogPath& table) {
                      RETURN_IF_FAILED(CheckXmlArgument(subtypeDefinition));
                      return catalog.AlterSubtype(table, subtypeDefinition);
                    });
}

int Table::DeleteSubtype(const std::wstring& subtypeName) {
  return OnSubtypes(m_binding, subtypeName,
                    [&](ExtendedCatalog& catalog, const CatalogPath& table) {
                      return catalog.DeleteSubtype(table, FromWide(subtypeName));
                    });
}

int Table::GetDefaultSubtypeCode(int& code) const {
  return OnSubtypes(m_binding, kAllSubtypes,
                    [&](ExtendedCatalog& catalog, const CatalogPath& table) {
                      return catalog.GetDefaultSubtypeCode(table, &code);
                    });
}

int Table::SetDefaultSubtypeCode(int code) {
  return OnSubtypes(m_binding, kAllSubtypes,
                    [&](ExtendedCatalog& catalog, const CatalogPath& table) {
                      return catalog.SetDefaultSubtypeCode(table, code);
                    });
}

}  // namespace TabrinxAPI
