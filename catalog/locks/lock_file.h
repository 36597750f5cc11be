// Lock files: empty files in the workspace folder whose names say who holds what.
//
//   <table>.<computer>.<thread>.rd.lock             read
//   <table>.wr.lock                                 write
//   <table>.ed.lock                                 edit
//   <table>.<computer>.<thread>.<process>.sr.lock   shared schema
//   <table>.sw.lock                                 exclusive schema
//
// They are labels for people, backup programs and error messages. No lock is granted or refused by
// them. A holder keeps its label open, so one that can be deleted was left by a dead process.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "storage/table_catalog.h"
#include "system/files/file.h"
#include "system/files/paths.h"

namespace tabrinx {

struct LockOwner {
  static LockOwner OfCallingThread();

  std::u16string computer;
  int32_t threadId = 0;
  int32_t processId = 0;
};

// Whatever `table` holds, the result is one valid file name.
std::u16string LockFileName(std::u16string_view table, LockKind kind, const LockOwner& owner);

// The label of one kind of lock on one table, with the number of times the lock is held.
class LockFile {
 public:
  LockFile() = default;
  LockFile(const LockFile&) = delete;
  LockFile& operator=(const LockFile&) = delete;
  ~LockFile() { SetCount(0); }

  // A label that is shown moves to the new name.
  void SetPath(const Path& path);
  // While `anchor` is held, this label is shown as a second name of the anchor's file. That counts
  // as open just the same, and costs far less than making a file, which every single insert would
  // pay.
  void SetAnchor(const LockFile* anchor) { m_anchor = anchor; }

  int32_t GetCount() const { return m_nLocks; }
  bool IsHeld() const { return m_nLocks > 0; }
  // The file exists while the count is above 0, if it can be made at all.
  void SetCount(int32_t count);

 private:
  void Show();
  void Hide();

  std::string m_nativeName;
  File m_lockFile;
  const LockFile* m_anchor = nullptr;
  bool m_isLink = false;
  int32_t m_nLocks = 0;
};

// Those who have a live shared-schema label on the table. Deletes the dead ones on the way.
std::vector<LockOwner> ListSchemaLockOwners(const Path& folder, std::u16string_view table);

// Whether somebody has a live exclusive-schema label on the table, which names nobody.
bool HasExclusiveSchemaLabel(const Path& folder, std::u16string_view table);

void DeleteDeadLockFiles(const Path& folder);

}  // namespace tabrinx
