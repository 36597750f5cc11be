// The free functions that set a Cartovault up, and its members that hand out tables and cursors.
//
// A Table or EnumRows that is handed in may still belong to another folder. It lets go of that
// outside this folder's mutex, so that no thread ever holds the mutexes of two folders.
#include "api/rows/cursor.h"
#include "api/tables/table_binding.h"
#include "api/values/conversions.h"
#include "api/vault/catalog_registry.h"
#include "api/vault/dataset_names.h"
#include "catalog/datasets/extended_catalog.h"

namespace TabrinxAPI {

using namespace tabrinx;

namespace {

// The frame of a function that works on the whole folder at `path`.
template <class Body>
int OnFolder(std::wstring_view path, Body body) noexcept {
  return Guarded([&] { return Explained(path, [&] { return body(CatalogRegistry::Global()); }); });
}

// `obtain` gets the catalogue, and opens or creates the table.
template <class Obtain>
int BindTable(const std::shared_ptr<Session>& session, std::wstring_view subject, Table& table,
              Obtain obtain) {
  std::unique_ptr<TableBinding> binding;
  RETURN_IF_FAILED(WhenSetup(session, subject, [&](const Session& open) {
    return TableBinding::Make(
        session, [&](Datafile** datafile) { return obtain(open.Catalog(), datafile); }, &binding);
  }));
  ApiAccess::Of(table) = std::move(binding);
  return S_OK;
}

}  // namespace

Cartovault::Cartovault() = default;
Cartovault::~Cartovault() { CloseCartovault(*this); }

int Cartovault::OpenTable(const std::wstring& path, Table& table) {
  return BindTable(m_session, path, table, [&](ExtendedCatalog& catalog, Datafile** opened) {
    return catalog.OpenDatafile(QueryName(FromWide(path)), OpenMode::kReadOnly, opened);
  });
}

int Cartovault::CreateTable(const std::string& tableDefinition, const std::wstring& parentPath,
                            Table& table) {
  return BindTable(
      m_session, L"The table definition", table, [&](ExtendedCatalog& catalog, Datafile** created) {
        RETURN_IF_FAILED(CheckXmlArgument(tableDefinition));
        return catalog.CreateTableFromDefinition(DatasetPath(parentPath), tableDefinition, created);
      });
}

int Cartovault::CreateTable(const std::wstring& path, const std::vector<FieldDef>& fields,
                            const std::wstring& configurationKeyword, Table& table) {
  return BindTable(m_session, path, table, [&](ExtendedCatalog& catalog, Datafile** created) {
    InterfacePtr<FieldSet> fieldSet;
    RETURN_IF_FAILED(ConvertFieldDefsToFields(fields, &fieldSet));
    return catalog.CreateTable(DatasetPath(path), fieldSet, FromWide(configurationKeyword),
                               created);
  });
}

int Cartovault::CloseTable(Table& table) {
  RETURN_IF_FAILED(TestSetup(m_session));
  const std::unique_ptr<TableBinding> binding = std::move(ApiAccess::Of(table));
  return binding != nullptr ? binding->Unbind() : S_OK;
}

int Cartovault::GetQueryName(const std::wstring& path, std::wstring& name) const {
  return WhenSetup(m_session, [&](Session&) {
    name = ToWide(QueryName(FromWide(path)));
    return S_OK;
  });
}

int Cartovault::ExecuteSQL(const std::wstring& sql, bool /*recycling*/, EnumRows& rows) {
  RETURN_IF_FAILED(TestSetup(m_session));
  rows.Close();
  return WhenSetup(m_session,
                   [&](Session&) { return RunStatement(m_session, FromWide(sql), nullptr, rows); });
}

int CreateCartovault(const std::wstring& path, Cartovault& cartovault) {
  CloseCartovault(cartovault);
  return OnFolder(path, [&](CatalogRegistry& registry) {
    return registry.Create(FromWide(path), &ApiAccess::Of(cartovault));
  });
}

int OpenCartovault(const std::wstring& path, Cartovault& cartovault) {
  CloseCartovault(cartovault);
  return OnFolder(path, [&](CatalogRegistry& registry) {
    return registry.Open(FromWide(path), &ApiAccess::Of(cartovault));
  });
}

int CloseCartovault(Cartovault& cartovault) {
  const std::shared_ptr<Session> session = std::move(ApiAccess::Of(cartovault));
  if (session == nullptr) return E_UNEXPECTED;
  return Guarded([&] { return CatalogRegistry::Global().Close(*session); });
}

int DeleteCartovault(const std::wstring& path) {
  return OnFolder(path, [&](CatalogRegistry& registry) { return registry.Delete(FromWide(path)); });
}

}  // namespace TabrinxAPI
