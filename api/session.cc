#include "api/session.h"

#include "catalog/datasets/extended_catalog.h"
#include "system/objects/error_manager.h"

namespace tabrinx {

OpenFolder::OpenFolder(std::u16string canonicalPath)
    : path(std::move(canonicalPath)), catalog(std::make_unique<ExtendedCatalog>(Path(path))) {
  catalog->ListenForDeletions([this](const Datafile& table) {
    for (Session* session : sessions) session->FreeLocksOn(table);
  });
}

OpenFolder::~OpenFolder() = default;

HRESULT Session::Close() {
  HRESULT first = S_OK;
  while (!m_members.empty()) first = FirstFailure(first, (*m_members.begin())->Unbind());
  m_open = false;
  return first;
}

void Session::FreeLocksOn(const Datafile& deletedTable) {
  for (SessionMember* member : m_members) member->FreeLocksOn(deletedTable);
}

SessionMember::SessionMember(std::shared_ptr<Session> session) : m_session(std::move(session)) {
  m_session->m_members.insert(this);
}

HRESULT SessionMember::CheckUsable() const {
  if (!m_bound) return E_UNEXPECTED;
  const Datafile& table = HeldTable();
  return table.IsRetired() ? ReportError(kErrTableNotFound, table.GetName()) : S_OK;
}

HRESULT SessionMember::Unbind() noexcept {
  return Guarded([&] {
    const std::lock_guard lock(Folder().mutex);
    if (!std::exchange(m_bound, false)) return S_OK;
    m_session->m_members.erase(this);
    return GiveBack();
  });
}

}  // namespace tabrinx
