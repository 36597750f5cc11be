#pragma once

#include <sys/types.h>

#include <atomic>
#include <map>

#include "api/session.h"

namespace tabrinx {

// The folders that this process has open. Each has one catalogue, by whatever path it was reached,
// because two would keep separate caches of the same files. Any thread may use it.
class CatalogRegistry {
 public:
  static CatalogRegistry& Global();

  HRESULT Open(TextView path, std::shared_ptr<Session>* session);
  HRESULT Create(TextView path, std::shared_ptr<Session>* session);
  // Closes the catalogue with its last Session. E_UNEXPECTED when `session` is closed already.
  HRESULT Close(Session& session);
  // Closes the folder's Sessions and removes it.
  HRESULT Delete(TextView path);
  // For the end of the process.
  HRESULT CloseAll();

 private:
  HRESULT OpenNew(const std::u16string& path, bool create, std::shared_ptr<Session>* session);

  std::recursive_mutex m_lock;
  std::map<std::u16string, std::shared_ptr<OpenFolder>> m_catalogs;  // by canonical path
  std::atomic<pid_t> m_openingProcess = 0;
};

}  // namespace tabrinx
