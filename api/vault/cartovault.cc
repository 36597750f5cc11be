// Cartovault and the free functions that set it up.
//
// A Table or EnumRows that is handed in may still belong to another folder. It lets go of that
// outside this folder's mutex, so that no thread ever holds the mutexes of two folders.
#include "api/rows/cursor.h"
#include "api/tables/table_binding.h"
#include "api/vault/catalog_registry.h"
#include "system/files/paths.h"

namespace TabrinxAPI {

using namespace tabrinx;

namespace {

std::u16string QueryName(const std::wstring& path) {
  return WorkspacePath(FromWide(path)).GetFileName();
}

}  // namespace

Cartovault::Cartovault() = default;
Cartovault::~Cartovault() { CloseCartovault(*this); }

int Cartovault::OpenTable(const std::wstring& path, Table& table) {
  std::unique_ptr<TableBinding> binding;
  RETURN_IF_FAILED(WhenSetup(m_session, [&](Session&) {
    return TableBinding::Open(m_session, QueryName(path), &binding);
  }));
  ApiAccess::Of(table) = std::move(binding);
  return S_OK;
}

int Cartovault::CloseTable(Table& table) {
  RETURN_IF_FAILED(TestSetup(m_session));
  const std::unique_ptr<TableBinding> binding = std::move(ApiAccess::Of(table));
  return binding != nullptr ? binding->Unbind() : S_OK;
}

int Cartovault::GetQueryName(const std::wstring& path, std::wstring& name) const {
  return WhenSetup(m_session, [&](Session&) {
    name = ToWide(QueryName(path));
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
  return Guarded(
      [&] { return CatalogRegistry::Global().Create(FromWide(path), &ApiAccess::Of(cartovault)); });
}

int OpenCartovault(const std::wstring& path, Cartovault& cartovault) {
  CloseCartovault(cartovault);
  return Guarded(
      [&] { return CatalogRegistry::Global().Open(FromWide(path), &ApiAccess::Of(cartovault)); });
}

int CloseCartovault(Cartovault& cartovault) {
  const std::shared_ptr<Session> session = std::move(ApiAccess::Of(cartovault));
  if (session == nullptr) return E_UNEXPECTED;
  return Guarded([&] { return CatalogRegistry::Global().Close(*session); });
}

int DeleteCartovault(const std::wstring& path) {
  return Guarded([&] { return CatalogRegistry::Global().Delete(FromWide(path)); });
}

}  // namespace TabrinxAPI
