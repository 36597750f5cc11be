#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/guid.h"
#include "platform/hresult.h"

namespace tabrinx {

class Datafile;
struct IFields;
struct ISpatialReference;

enum class OpenMode : int32_t { kReadOnly = 0, kReadWrite = 1 };

enum class LockKind : int32_t {
  kNone = 0,
  kRead = 1,
  kWrite = 2,
  kEdit = 3,
  kSharedSchema = 4,
  kExclusiveSchema = 5,
};

// What a configuration keyword says about the storage of a new table. The initial values are those
// of the built-in keyword DEFAULTS.
struct StorageParameters {
  std::u16string characterFormat = u"UTF8";
  std::u16string geometryFormat = u"Compressed";
  std::u16string geometryStorage = u"InLine";
  std::u16string blobStorage = u"InLine";
  std::u16string maxFileSize = u"1TB";
  std::u16string rasterStorage = u"InLine";
};

// What a table needs of the catalogue that owns it. The catalogue outlives its tables.
//
// The catalogue's share of the write protocol, for a table that is open and in its cache:
//  - after the first read, write, edit or exclusive schema lock is granted it calls
//    Datafile::Refresh, or for a read lock Datafile::RefreshForReading;
//  - before the last write lock is given back it calls Datafile::Flush, while HoldsLock still
//    answers true.
// A table that is asked to write while the write lock is not held takes it for that one call.
//
// Opening and locking. Either order leaves the object current once both are done: a lock refreshes
// an open table, and opening under a lock reads the files as they are. What counts is this:
//  - Look at fields, indexes and counts only when the table is both open and locked.
//  - New code opens first. Opening may have to wait for the list of tables, and a lock held
//    meanwhile keeps others out for nothing. Before a write lock it also lets the table wait for
//    the disk while nobody waits for the lock. SELECT locks first, so that a table in use is
//    refused as such before anything is read.
//  - Give the lock back before the table, so declare the table's holder first. The last write lock
//    flushes the table, and a table that is closed under it waits for the disk.
//  - New code holds the table in a DatafilePtr (catalog/tables/datafile_ptr.h), which stays right
//    when the table is renamed. DatafileHolder goes by the name. It is for code that has only this
//    interface, and for the system tables, which keep their names.
class TableCatalog {
 public:
  virtual ~TableCatalog() = default;

  // The folder that holds the tables' files.
  virtual std::u16string GetPath() const = 0;
  // The database version, 1 to 5.
  virtual int32_t GetVersion() const = 0;
  // Whether there is one; else `guid` is null. A compressed table may name the one it belongs to.
  virtual bool GetWorkspaceGuid(GUID* guid) const {
    *guid = GUID_NULL;
    return false;
  }

  // Hands out the shared object of a table; each success needs one ReleaseDatafile.
  virtual HRESULT OpenDatafile(std::u16string_view name, OpenMode mode, Datafile** table) = 0;
  virtual HRESULT ReleaseDatafile(std::u16string_view name) = 0;
  // Makes a table that serves another and has no item. With `table`, it is handed out open for
  // writing, as by OpenDatafile.
  virtual HRESULT CreateSideTable(std::u16string_view name, IFields* fields,
                                  std::u16string_view keyword, Datafile** table) = 0;

  // Locks nest: each successful SetTableLock needs one FreeTableLock.
  virtual HRESULT SetTableLock(std::u16string_view name, LockKind kind) = 0;
  virtual HRESULT FreeTableLock(std::u16string_view name, LockKind kind) = 0;
  // Whether this catalogue holds a lock of exactly this kind on the table.
  virtual bool HoldsLock(std::u16string_view name, LockKind kind) const = 0;
  // Whether a power cut would be followed by a repair of the system tables.
  virtual bool HasNote() const { return true; }

  // The storage parameters of a configuration keyword; the empty keyword means DEFAULTS.
  virtual HRESULT ResolveStorageParameters(std::u16string_view keyword,
                                           StorageParameters* parameters) = 0;
  // Enters a spatial reference in the catalogue's list of them, unless it is there already.
  virtual HRESULT RegisterSpatialReference(ISpatialReference* spatialReference) = 0;
  // The fields of a built-in table that has no files to hold them; E_FAIL for any other name.
  virtual HRESULT GetSystemTableFields(std::u16string_view /*name*/, IFields** /*fields*/) const {
    return E_FAIL;
  }
};

// Gives a table back to the catalogue at the end of a scope. Make it after OpenDatafile succeeded.
class DatafileHolder {
 public:
  DatafileHolder(TableCatalog* catalog, std::u16string_view name)
      : m_catalog(catalog), m_name(name) {}
  DatafileHolder(const DatafileHolder&) = delete;
  DatafileHolder& operator=(const DatafileHolder&) = delete;
  ~DatafileHolder() { m_catalog->ReleaseDatafile(m_name); }

 private:
  TableCatalog* m_catalog;
  std::u16string m_name;
};

// Holds one count of a table lock from Acquire until Release or the end of the scope.
class TableLockHolder {
 public:
  TableLockHolder(TableCatalog* catalog, std::u16string_view name, LockKind kind)
      : m_catalog(catalog), m_name(name), m_kind(kind) {}
  TableLockHolder(const TableLockHolder&) = delete;
  TableLockHolder& operator=(const TableLockHolder&) = delete;
  ~TableLockHolder() { Release(); }

  HRESULT Acquire() {
    if (m_held) return S_OK;
    const HRESULT result = m_catalog->SetTableLock(m_name, m_kind);
    m_held = !FAILED(result);
    return result;
  }

  bool IsHeld() const { return m_held; }

  // Giving back the last write lock flushes the table. A failure of that takes no row back: the
  // next holder derives what is missing. So it must not pass for a failed change, which gets
  // repeated.
  HRESULT Release() {
    if (!m_held) return S_OK;
    m_held = false;
    return m_catalog->FreeTableLock(m_name, m_kind);
  }

 private:
  TableCatalog* m_catalog;
  std::u16string m_name;
  LockKind m_kind;
  bool m_held = false;
};

}  // namespace tabrinx
