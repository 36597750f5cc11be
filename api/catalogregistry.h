#pragma once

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
  // Closes the folder's other Sessions and removes it. After a failure `session` is still open.
  HRESULT Delete(Session& session);
  // For the end of the process.
  void CloseAll();

 private:
  HRESULT OpenNew(const std::u16string& path, bool create, std::shared_ptr<Session>* session);

  std::recursive_mutex m_lock;
  std::map<std::u16string, std::shared_ptr<OpenFolder>> m_catalogs;  // by canonical path
};

}  // namespace tabrinx
