#include "catalog/datasets/extended_catalog.h"

#include "catalog/datasets/dataset_change.h"
#include "catalog/items/item_types.h"
#include "system/objects/error_manager.h"
#include "xml/elements/data_element.h"
#include "xml/exception.h"
#include "xml/stored_definition.h"

namespace tabrinx {

ExtendedCatalog::ExtendedCatalog(const Path& folder) : Catalog(folder) { InitializeXmlLibraries(); }

HRESULT ExtendedCatalog::Open() {
  RETURN_IF_FAILED(Catalog::Open());
  RETURN_IF_FAILED(OpenManagers());
  std::vector<ChangeNote> notes;
  ListNotes(Path(GetPath()), &notes);
  // No opening fails for this: the next change of a dataset tries again.
  const ErrorSilencer silencer;
  if (!notes.empty()) DatasetChange(this).Begin();
  return S_OK;
}

HRESULT ExtendedCatalog::OpenManagers() {
  RETURN_IF_FAILED(m_relationships.Open(this));
  RETURN_IF_FAILED(m_items.Open(this));
  RETURN_IF_FAILED(m_relationshipTypes.Open(this));
  return m_itemTypes.Open(this);
}

HRESULT ExtendedCatalog::FillSystemTables(Release release) {
  RETURN_IF_FAILED(OpenManagers());
  RETURN_IF_FAILED(m_items.InsertRootItem());
  RETURN_IF_FAILED(m_relationshipTypes.WriteBuiltinTypes());
  RETURN_IF_FAILED(m_itemTypes.WriteBuiltinTypes());
  return XMLImplementation::CatchXmlException([&] { return InsertWorkspaceItem(release); });
}

HRESULT ExtendedCatalog::InsertWorkspaceItem(Release release) {
  XMLImplementation::WorkspaceContext context(release.major, release.minor, release.bugfix);
  WriteWorkspaceDataElement(context);

  CatalogItem item;
  item.name = u"Workspace";
  item.type = kItemTypeWorkspace;
  item.isVisible = false;
  item.definition = XmlStringToByteVariant(context.Save());
  return m_items.InsertItem(&item);
}

}  // namespace tabrinx
