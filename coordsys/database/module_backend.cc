#include "coordsys/database/module_backend.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>

#include "coordsys/database/module.h"
#include "coordsys/database/record_table.h"
#include "coordsys/runtime/text_files.h"
#include "coordsys/runtime/text_util.h"

namespace tabrinx {
namespace {

constexpr char kEntryPoint[] = "kx_database_vector";

constexpr uint32_t kMirroredKinds[] = {
    KX_TYPE_GEOGCS,      KX_TYPE_PROJCS,  KX_TYPE_VERTCS,   KX_TYPE_GEOXYZCS, KX_TYPE_HVCOORDSYS,
    KX_TYPE_DATUM,       KX_TYPE_VDATUM,  KX_TYPE_GEOGTRAN, KX_TYPE_VERTTRAN, KX_TYPE_ANGUNIT,
    KX_TYPE_LINUNIT,     KX_TYPE_PRIMEM,  KX_TYPE_SPHEROID, KX_TYPE_DISPNAME, KX_TYPE_METADATA,
    KX_TYPE_DESCRIPTION, KX_TYPE_AREAINFO};

int Fail(const kx_db& db, int code, const char* argument, kx_err* err) {
  kx_err_set_text(err, KX_SEVERITY_ERROR, KX_CATEGORY_DATABASE, code, db.location, argument);
  return -1;
}

// What is known of one table of the module.
struct Mirror {
  RecordTable table;
  int count;            // as the module gave it
  bool filled = false;  // the module has been asked for every index

  // Whether the module has nothing more to give. The count 0 is also the answer of a module that
  // cannot count, and a record that it failed to give by index may still be found by its key.
  bool IsComplete() const { return count > 0 && table.count() >= count; }
};

// The state of one open database, which owns it. Several threads may read: a module need not be
// written for threads, so each call into it and each use of a growing mirror takes the lock.
class ModuleDatabase {
 public:
  explicit ModuleDatabase(const kx_db& outer)
      : m_inner(outer), m_unloads(!(outer.flags & KX_DB_NO_UNLOAD)) {
    m_inner.vector = nullptr;
    m_inner.state = nullptr;
    m_inner.enabled = 0;
  }
  ~ModuleDatabase() { Release(); }

  int Open(kx_db& outer, kx_err* err) {
    if (OpenModule(err) != 0) return -1;
    outer.flags = m_inner.flags;
    outer.kinds = m_inner.kinds;
    m_unloads = !(outer.flags & KX_DB_NO_UNLOAD);
    if (outer.flags & KX_DB_WRITABLE) {
      outer.flags = (outer.flags & ~(KX_DB_LOAD_DATA | KX_DB_LOAD_LAZY)) | KX_DB_WRITE_THROUGH;
    }
    if (outer.flags & (KX_DB_LOAD_DATA | KX_DB_LOAD_LAZY)) {
      MakeMirrors();
      outer.flags |= KX_DB_CACHED;
    }
    if (outer.flags & KX_DB_LOAD_DATA) {
      for (Mirror& mirror : m_mirrors) Fill(mirror);
      Release();
      outer.flags &= ~KX_DB_WRITE_THROUGH;
    }
    return 0;
  }

  template <auto kSlot, class... Arguments>
  int Write(uint32_t* kinds, Arguments... arguments) {
    const auto lock = Lock();
    const int result = (m_inner.vector->*kSlot)(&m_inner, arguments...);
    if (result == 0 && kinds != nullptr) *kinds = m_inner.kinds;
    return result;
  }

  int Count(uint32_t kind, uint32_t type) {
    const auto lock = Lock();
    if (const Mirror* mirror = FindMirror(kind, type)) {
      return mirror->filled ? mirror->table.count() : mirror->count;
    }
    return m_isOpen ? m_inner.vector->count(&m_inner, kind, type) : 0;
  }

  int Get(uint32_t kind, uint32_t type, int index, kx_dbrec* record) {
    const auto lock = Lock();
    Mirror* mirror = FindMirror(kind, type);
    if (mirror == nullptr || mirror->count == 0) {
      return Ask<&kx_database_vector::get>(record, kind, type, index);
    }
    try {
      if (!mirror->filled && !mirror->IsComplete()) Fill(*mirror);
    } catch (const std::bad_alloc&) {
      return -1;
    }
    return AnswerWith(mirror->table.At(index), record);
  }

  int Lookup(uint32_t kind, uint32_t type, const void* key, kx_key_type keyType, kx_dbrec* record) {
    const auto lock = Lock();
    Mirror* mirror = FindMirror(kind, type);
    if (mirror != nullptr) {
      const StoredRecord* found = mirror->table.Find(key, keyType);
      if (found != nullptr || mirror->IsComplete()) return AnswerWith(found, record);
    }
    if (Ask<&kx_database_vector::lookup>(record, kind, type, key, keyType) != 0) return -1;
    if (mirror != nullptr) Remember(*mirror, *record);
    return 0;
  }

 private:
  int OpenModule(kx_err* err) {
    const char* name = m_inner.name;
    m_module = kx_db_dll_load(name);
    if (m_module == nullptr && kx_path_basename(name) == name) {
      char prefixed[sizeof kModulePrefix + KX_PATH_MAX];
      kx_snprintf(prefixed, sizeof prefixed, "%s%s", kModulePrefix, name);
      m_module = kx_db_dll_load(prefixed);
    }
    if (m_module == nullptr) return Fail(m_inner, KX_ERR_DB_LOAD_LIBRARY, name, err);
    void* entry = kx_db_dll_symbol(m_module, kEntryPoint);
    if (entry == nullptr) return Fail(m_inner, KX_ERR_DB_ENTRY_POINT, kEntryPoint, err);
    m_inner.vector = reinterpret_cast<const kx_database_vector* (*)()>(entry)();
    if (m_inner.vector == nullptr) return Fail(m_inner, KX_ERR_DB_NULL_VECTOR, nullptr, err);
    m_isOpen = NotingShortage([&] { return m_inner.vector->open(&m_inner, err); }) == 0;
    return m_isOpen ? 0 : -1;
  }

  void Release() {
    if (std::exchange(m_isOpen, false)) m_inner.vector->close(&m_inner);
    kx_db_dll_free(std::exchange(m_module, nullptr), m_unloads);
  }

  // Without a module nothing changes any more, and readers need not wait for each other.
  std::unique_lock<std::recursive_mutex> Lock() {
    return m_isOpen ? std::unique_lock(m_mutex) : std::unique_lock<std::recursive_mutex>();
  }

  // The answer of a call into the module, which tells by errno what it lacked.
  template <class Call>
  static int NotingShortage(Call call) {
    errno = 0;
    const int result = call();
    if (result != 0) kx_note_shortage(errno);
    return result;
  }

  // After a miss the record is zeroed again, because the query hands it to the next database.
  template <auto kSlot, class... Key>
  int Ask(kx_dbrec* record, uint32_t kind, uint32_t type, Key... key) {
    if (!m_isOpen) return -1;
    const auto ask = [&] { return (m_inner.vector->*kSlot)(&m_inner, kind, type, key..., record); };
    if (NotingShortage(ask) != 0) {
      std::memset(record, 0, sizeof *record);
      return -1;
    }
    TerminateTexts(kind, type, record);
    return 0;
  }

  void MakeMirrors() {
    for (const uint32_t kind : kMirroredKinds) {
      if (!(m_inner.kinds & kind)) continue;
      for (const uint32_t type : kRecordTypes) {
        const int count = std::max(m_inner.vector->count(&m_inner, kind, type), 0);
        m_mirrors.push_back({RecordTable(kind, type), count});
      }
    }
  }

  Mirror* FindMirror(uint32_t kind, uint32_t type) {
    for (Mirror& mirror : m_mirrors) {
      if (mirror.table.kind() == kind && mirror.table.type() == type) return &mirror;
    }
    return nullptr;
  }

  void Fill(Mirror& mirror) {
    RecordTable& table = mirror.table;
    StoredRecords records;
    for (int index = 0; index < mirror.count; ++index) {
      kx_dbrec record = {};
      if (Ask<&kx_database_vector::get>(&record, table.kind(), table.type(), index) != 0) continue;
      records.push_back(MakeHeapObject<StoredRecord>(record));
    }
    table.Assign(std::move(records));
    mirror.filled = true;
  }

  static void Remember(Mirror& mirror, const kx_dbrec& record) {
    if (mirror.table.FindWithKeyOf(record) != nullptr) return;
    try {
      mirror.table.Insert(MakeHeapObject<StoredRecord>(record));
    } catch (const std::bad_alloc&) {
      // The module is asked again next time.
    }
  }

  kx_db m_inner;  // what the module sees
  kx_db_dll* m_module = nullptr;
  bool m_unloads;
  bool m_isOpen = false;
  std::recursive_mutex m_mutex;
  HeapVector<Mirror> m_mirrors;
};

ModuleDatabase& StateOf(kx_db* db) { return *static_cast<ModuleDatabase*>(db->state); }

int kx_db_dll_open(kx_db* db, kx_err* err) {
  kx_err_clear(err);
  if (*db->name == '\0') return Fail(*db, KX_ERR_DB_NAME_SYNTAX, nullptr, err);
  try {
    auto state = MakeHeapObject<ModuleDatabase>(*db);
    if (state->Open(*db, err) != 0) return -1;
    db->state = state.release();
    return 0;
  } catch (const std::bad_alloc&) {
    kx_err_set(err, KX_SEVERITY_ERROR, KX_CATEGORY_MEMORY, KX_ERR_NO_MEMORY, db->location);
    return -1;
  }
}

void kx_db_dll_close(kx_db* db) {
  HeapObjectDeleter()(&StateOf(db));
  db->state = nullptr;
}

// `subject` is the record or the key of the slots that have one.
template <auto kSlot, bool kMayChangeKinds, class... Subject>
int Write(kx_db* db, uint32_t kind, uint32_t type, kx_err* err, Subject... subject) {
  kx_err_clear(err);
  if (!(db->flags & KX_DB_WRITABLE)) return Fail(*db, KX_ERR_DB_READ_ONLY, nullptr, err);
  uint32_t* kinds = kMayChangeKinds ? &db->kinds : nullptr;
  return StateOf(db).Write<kSlot>(kinds, kind, type, subject..., err);
}

template <auto kSlot, bool kMayChangeKinds, class Subject>
int WriteRecord(kx_db* db, uint32_t kind, uint32_t type, const Subject* subject, kx_err* err) {
  return Write<kSlot, kMayChangeKinds>(db, kind, type, err, subject);
}

int kx_db_dll_count(kx_db* db, uint32_t kind, uint32_t type) {
  return (db->kinds & kind) ? StateOf(db).Count(kind, type) : 0;
}

int kx_db_dll_get(kx_db* db, uint32_t kind, uint32_t type, int index, kx_dbrec* record) {
  return (db->kinds & kind) ? StateOf(db).Get(kind, type, index, record) : -1;
}

int kx_db_dll_lookup(kx_db* db, uint32_t kind, uint32_t type, const void* key, kx_key_type keyType,
                     kx_dbrec* record) {
  return (db->kinds & kind) ? StateOf(db).Lookup(kind, type, key, keyType, record) : -1;
}

constexpr kx_database_vector kVector = {
    .open = kx_db_dll_open,
    .close = kx_db_dll_close,
    .objtypes = [](kx_db* db) { return db->kinds; },
    .create = Write<&kx_database_vector::create, true>,
    .erase = Write<&kx_database_vector::erase, true>,
    .flush = Write<&kx_database_vector::flush, true>,
    .addrec = WriteRecord<&kx_database_vector::addrec, true>,
    .updrec = WriteRecord<&kx_database_vector::updrec, true>,
    .delrec = WriteRecord<&kx_database_vector::delrec, false>,
    .count = kx_db_dll_count,
    .get = kx_db_dll_get,
    .lookup = kx_db_dll_lookup,
};

}  // namespace

const kx_database_vector* kx_db_dll_vector_get() { return &kVector; }

}  // namespace tabrinx
