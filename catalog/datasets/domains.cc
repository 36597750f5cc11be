// ExtendedCatalog: domains. Each is one item and nothing else, so a change is one write. A caller's
// text is read before any lock is taken, since that can take long.

#include "catalog/datasets/dataset_items.h"
#include "catalog/datasets/extended_catalog.h"
#include "catalog/items/item_types.h"
#include "storage/name_rules.h"
#include "system/objects/error_manager.h"
#include "xml/contexts/domain_context.h"
#include "xml/stored_definition.h"

namespace tabrinx {

using namespace XMLImplementation;

HRESULT ExtendedCatalog::CreateDomain(std::string_view definition) {
  return CatchXmlException([&] {
    const DomainContext context(definition);
    const bool isRange = context.GetKind() == DomainKind::kRange;
    CatalogItem item;
    item.name = context.GetDomainName();
    item.type = isRange ? kItemTypeRangeDomain : kItemTypeCodedValueDomain;
    item.definition = XmlStringToByteVariant(context.GetStoredXml());
    return ChangeDatasets(this, [&](DatasetChange& change) {
      CatalogItem existing;
      const HRESULT found = FindDomain(*this, item.name, &existing);
      if (SUCCEEDED(found)) return ReportError(kErrDomainNameInUse, item.name);
      if (found != kErrDomainNotFound) return found;
      if (IsInvalidDomainName(item.name)) return ReportError(kErrDomainNameInvalid, item.name);
      return change.RunWithoutNote([&] { return m_items.InsertItem(&item); });
    });
  });
}

// The item keeps its type, also when the new definition is of the other kind.
HRESULT ExtendedCatalog::AlterDomain(std::string_view definition) {
  return CatchXmlException([&] {
    const DomainContext context(definition);
    const std::u16string name = context.GetDomainName();
    const std::string stored = context.GetStoredXml();
    return ChangeDatasets(this, [&](DatasetChange& change) {
      CatalogItem item;
      const HRESULT found = FindDomain(*this, name, &item);
      if (found == kErrDomainNotFound) return ReportError(E_FAIL, name);
      RETURN_IF_FAILED(found);
      return change.RunWithoutNote([&] { return m_items.UpdateDomainItem(name, stored); });
    });
  });
}

HRESULT ExtendedCatalog::DeleteDomain(TextView name) {
  return DeleteDatasets(this, [&](DatasetChange& change) {
    CatalogItem item;
    RETURN_IF_FAILED(FindDomain(*this, name, &item));
    return change.RunWithoutNote([&] { return m_items.DeleteDomainItem(name); });
  });
}

HRESULT ExtendedCatalog::GetDomainDefinition(TextView name, std::string* definition) {
  CatalogItem item;
  RETURN_IF_FAILED(FindDomain(*this, name, &item));
  std::string stored;
  RETURN_IF_FAILED(ByteVariantToXmlString(item.definition, &stored));
  return CatchXmlException(
      [&] { return StoreResult(definition, ConvertStoredDomainDefinition(stored)); });
}

}  // namespace tabrinx
