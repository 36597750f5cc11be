#include "storage/virtual_datafile.h"

#include "schema/index_set.h"

namespace tabrinx {

HRESULT VirtualDatafile::Open(OpenMode) {
  if (m_schema.fields != nullptr) return S_OK;
  InterfacePtr<IFields> fields;
  RETURN_IF_FAILED(m_catalog->GetSystemTableFields(m_name, &fields));
  return TableSchema::FromFields(fields, &m_schema);
}

// A walk over no rows has no state of its own.
HRESULT VirtualDatafile::CreateContext(QueryContext& context, FieldMap) {
  context.m_formatContext = std::make_unique<FormatSpecificContext>();
  return S_OK;
}

HRESULT VirtualDatafile::LoadIndexes() {
  if (m_indexes == nullptr) m_indexes = MakeObject<IndexSet>();
  return S_OK;
}

}  // namespace tabrinx
