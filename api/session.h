// The state behind Cartovault, Table and EnumRows, and who keeps whom alive:
//
//   Cartovault -> Session -> OpenFolder -> ExtendedCatalog
//   Table, EnumRows -> SessionMember -> Session
//
// The arrows are shared ownership, so the public objects can die in any order. Closing a Session
// makes its members let go of the catalogue; from then on they are empty shells.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <unordered_set>
#include <vector>

#include "api/internal.h"
#include "system/objects/error_count.h"
#include "system/objects/error_manager.h"

namespace tabrinx {

class Datafile;
class ExtendedCatalog;
class SessionMember;

// One folder that this process has open, however many Cartovault objects use it.
struct OpenFolder {
  explicit OpenFolder(std::u16string canonicalPath);
  ~OpenFolder();

  const std::u16string path;
  // The engine is for one thread at a time. This guards the catalogue, everything that came from
  // it, and the Sessions of the folder. The registry's mutex is taken before it, never after.
  std::recursive_mutex mutex;
  std::unique_ptr<ExtendedCatalog> catalog;
  std::vector<Session*> sessions;  // the open ones
};

// One Cartovault object's use of a folder, from opening to closing. CatalogRegistry makes and
// closes it, possibly on another thread than the object's.
class Session {
 public:
  explicit Session(std::shared_ptr<OpenFolder> folder) : m_folder(std::move(folder)) {}

  OpenFolder& Folder() const { return *m_folder; }

  // All other members need the folder's mutex.
  bool IsSetup() const { return m_open; }
  HRESULT CheckUsable() const { return m_open ? S_OK : E_UNEXPECTED; }
  ExtendedCatalog& Catalog() const { return *m_folder->catalog; }
  // Returns the first failure of a member.
  HRESULT Close();
  void FreeLocksOn(const Datafile& deletedTable);

 private:
  friend class SessionMember;

  const std::shared_ptr<OpenFolder> m_folder;
  std::unordered_set<SessionMember*> m_members;
  bool m_open = true;
};

// Something that holds tables or locks of a Session's catalogue. It is made under the folder's
// mutex; the destructor of a derived class calls Unbind.
class SessionMember {
 public:
  SessionMember(const SessionMember&) = delete;
  SessionMember& operator=(const SessionMember&) = delete;

  OpenFolder& Folder() const { return m_session->Folder(); }
  const std::shared_ptr<Session>& GetSession() const { return m_session; }
  // E_UNEXPECTED once it is unbound, kErrTableNotFound once its table is deleted. Needs the
  // folder's mutex.
  HRESULT CheckUsable() const;
  // Gives everything back, if that has not happened yet.
  HRESULT Unbind() noexcept;

 protected:
  explicit SessionMember(std::shared_ptr<Session> session);
  ~SessionMember() = default;

  // Asked only while it is bound.
  virtual const Datafile& HeldTable() const = 0;
  virtual HRESULT GiveBack() = 0;
  // Gives back the locks that it holds on this table, if any. They go by name, so later would be
  // too late: another table may have the name by then.
  virtual void FreeLocksOn(const Datafile& deletedTable) = 0;

 private:
  friend class Session;

  const std::shared_ptr<Session> m_session;
  bool m_bound = true;
};

// The frame of a public member: runs `body` with the state of its object, under the folder's
// mutex, if the object is set up.
template <class State, class Body>
int WhenSetup(const State& state, Body&& body) noexcept {
  if (state == nullptr) return E_UNEXPECTED;
  return Guarded([&]() -> HRESULT {
    const std::lock_guard lock(state->Folder().mutex);
    RETURN_IF_FAILED(state->CheckUsable());
    return body(*state);
  });
}

// Runs `body`, whose failure must leave an error record. If nothing below has left one, the record
// names `subject`.
template <class Body>
HRESULT Explained(std::wstring_view subject, Body&& body) {
  const uint64_t records = CountErrorsOfThisThread();
  const HRESULT result = body();
  const bool isUnexplained = FAILED(result) && CountErrorsOfThisThread() == records;
  return isUnexplained ? ReportError(result, FromWide(subject)) : result;
}

template <class State, class Body>
int WhenSetup(const State& state, std::wstring_view subject, Body&& body) noexcept {
  return WhenSetup(state,
                   [&](auto& held) { return Explained(subject, [&] { return body(held); }); });
}

template <class State>
int TestSetup(const State& state) noexcept {
  return WhenSetup(state, [](const auto&) { return S_OK; });
}

}  // namespace tabrinx
