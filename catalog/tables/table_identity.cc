#include "catalog/tables/table_identity.h"

#include <cstddef>
#include <map>
#include <mutex>
#include <new>
#include <string>

namespace tabrinx {
namespace {

// The identities that somebody holds, by the row file's path.
struct Identities {
  std::mutex mutex;
  std::map<std::u16string, std::weak_ptr<const TableIdentity>> byPath;
};

Identities& AllIdentities() {
  // Never destroyed: destructors of the host's own globals may still work with tables.
  alignas(Identities) static std::byte room[sizeof(Identities)];
  static Identities* const identities = new (room) Identities;
  return *identities;
}

}  // namespace

class TableIdentity {};

std::shared_ptr<const TableIdentity> IdentifyTable(const Path& rowFile) {
  auto& [mutex, byPath] = AllIdentities();
  const std::lock_guard lock(mutex);
  if (const auto found = byPath.find(rowFile.Text()); found != byPath.end()) {
    if (auto identity = found->second.lock()) return identity;
  }
  std::erase_if(byPath, [](const auto& entry) { return entry.second.expired(); });
  auto identity = std::make_shared<const TableIdentity>();
  byPath.insert_or_assign(rowFile.Text(), identity);
  return identity;
}

void EndTableIdentity(const Path& rowFile) {
  auto& [mutex, byPath] = AllIdentities();
  const std::lock_guard lock(mutex);
  byPath.erase(rowFile.Text());
}

}  // namespace tabrinx
