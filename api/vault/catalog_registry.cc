#include "api/vault/catalog_registry.h"

#include <limits.h>
#include <unistd.h>

#include <filesystem>

#include "catalog/datasets/extended_catalog.h"
#include "catalog/locks/lock_report.h"
#include "schema/class_table.h"
#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

namespace fs = std::filesystem;

// The library's load and unload. Its globals are made before the host's and die after them.
const struct Lifetime {
  Lifetime() { InitClassRegistryTable(); }
  ~Lifetime() {
    Guarded([] { return CatalogRegistry::Global().CloseAll(); });
  }
} g_lifetime;

// Absolute, without links, "..", or a separator at the end. A part that does not exist stays.
std::u16string Canonical(const fs::path& path) {
  std::error_code error;
  const fs::path absolute = fs::absolute(path, error);
  fs::path resolved = fs::weakly_canonical(absolute, error);
  if (error) resolved = absolute;  // opening it will tell what is wrong
  return FromNativeFileName((resolved.has_filename() ? resolved : resolved.parent_path()).native());
}

HRESULT CheckPath(TextView path) {
  if (path.empty() || path.find(u'\0') != TextView::npos) return E_INVALIDARG;
  return path.size() < PATH_MAX ? S_OK : kErrPathNotFound;
}

// The locks of an open folder's catalogue would not protect another that lies at its path now.
HRESULT CheckFolder(const OpenFolder& folder) {
  return folder.catalog->GetLockManager().HoldsCurrentMarker() ? S_OK : ReportReplacedFolder();
}

// Under the registry's mutex.
void Join(const std::shared_ptr<OpenFolder>& folder, std::shared_ptr<Session>* session) {
  auto joined = std::make_shared<Session>(folder);
  const std::lock_guard lock(folder->mutex);
  folder->sessions.push_back(joined.get());
  *session = std::move(joined);
}

}  // namespace

CatalogRegistry& CatalogRegistry::Global() {
  static auto* const registry = new CatalogRegistry;
  return *registry;
}

HRESULT CatalogRegistry::Open(TextView path, std::shared_ptr<Session>* session) {
  RETURN_IF_FAILED(CheckPath(path));
  const std::u16string key = Canonical(NativeFileName(path));
  const std::lock_guard lock(m_lock);
  const auto entry = m_catalogs.find(key);
  if (entry == m_catalogs.end()) return OpenNew(key, false, session);
  OpenFolder& folder = *entry->second;
  const std::lock_guard folderLock(folder.mutex);
  RETURN_IF_FAILED(CheckFolder(folder));
  Join(entry->second, session);
  return S_OK;
}

HRESULT CatalogRegistry::Create(TextView path, std::shared_ptr<Session>* session) {
  RETURN_IF_FAILED(CheckPath(path));
  fs::path folder = NativeFileName(path);
  if (!folder.has_filename()) folder = folder.parent_path();
  // The dots of these begin no extension.
  if (folder.filename() == "." || folder.filename() == "..") {
    folder = NativeFileName(Canonical(folder));
  }
  if (folder.filename().native().find('.') == std::string::npos) folder += ".kvt";
  const std::u16string key = Canonical(folder);
  const std::lock_guard lock(m_lock);
  const auto entry = m_catalogs.find(key);
  if (entry == m_catalogs.end()) return OpenNew(key, true, session);
  const std::lock_guard folderLock(entry->second->mutex);
  RETURN_IF_FAILED(CheckFolder(*entry->second));
  return kErrFileExists;
}

HRESULT CatalogRegistry::OpenNew(const std::u16string& path, bool create,
                                 std::shared_ptr<Session>* session) {
  const auto folder = std::make_shared<OpenFolder>(path);
  std::shared_ptr<Session> first;
  Join(folder, &first);
  if (m_catalogs.empty()) m_openingProcess = getpid();
  // Entered beforehand, so that nothing can fail once the Cartovault has been made.
  const auto entry = m_catalogs.emplace(path, folder).first;
  const HRESULT result =
      Guarded([&] { return create ? folder->catalog->Create() : folder->catalog->Open(); });
  if (FAILED(result)) {
    m_catalogs.erase(entry);
    return result;
  }
  *session = std::move(first);
  return S_OK;
}

HRESULT CatalogRegistry::Close(Session& session) {
  OpenFolder& folder = session.Folder();
  const std::lock_guard registryLock(m_lock);
  const std::lock_guard folderLock(folder.mutex);
  if (!session.IsSetup()) return E_UNEXPECTED;
  const HRESULT unbound = session.Close();
  std::erase(folder.sessions, &session);
  if (!folder.sessions.empty()) return unbound;

  m_catalogs.erase(folder.path);
  return FirstFailure(unbound, std::exchange(folder.catalog, nullptr)->Close());
}

HRESULT CatalogRegistry::Delete(TextView path) {
  RETURN_IF_FAILED(CheckPath(path));
  const std::lock_guard registryLock(m_lock);
  std::shared_ptr<Session> session;
  if (const HRESULT opened = Open(path, &session); FAILED(opened)) {
    const Path folder(Canonical(NativeFileName(path)));
    return SUCCEEDED(Catalog::DeleteIncompleteWorkspace(folder)) ? S_OK : opened;
  }
  OpenFolder& folder = session->Folder();
  const std::lock_guard folderLock(folder.mutex);
  while (folder.sessions.front() != session.get()) Close(*folder.sessions.front());
  const HRESULT deleted = Guarded([&] { return folder.catalog->DeleteWorkspace(); });
  Close(*session);
  return std::min(deleted, S_OK);
}

HRESULT CatalogRegistry::CloseAll() {
  // A forked child that calls exit() would cut its parent's files and free its parent's locks.
  if (m_openingProcess != getpid()) return S_FALSE;
  const std::lock_guard lock(m_lock);
  while (!m_catalogs.empty()) {
    const std::shared_ptr<OpenFolder> folder = m_catalogs.begin()->second;
    Close(*folder->sessions.back());
  }
  return S_OK;
}

}  // namespace tabrinx
