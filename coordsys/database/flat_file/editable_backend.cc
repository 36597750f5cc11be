// The slots of "objedit" and "xmledit", which differ only in the format that their open chooses.

#include "coordsys/database/flat_file/backends.h"
#include "coordsys/database/flat_file/store.h"

namespace tabrinx {
namespace {

// `state` is null before Open and after Close, so every slot but open needs an open database.
kx_db_ff_store& StoreOf(kx_db* db) { return *static_cast<kx_db_ff_store*>(db->state); }

int Open(kx_db* db, const kx_db_ff_format& format, kx_err* err) {
  kx_err_clear(err);
  // A second open keeps the store that is there, with whatever it holds.
  if (db->state != nullptr) return 0;
  if (!CheckFolder(*db, /*create=*/db->flags & KX_DB_WRITABLE, err)) return -1;
  // The format and its options go into `db` before the store is made from it and loads.
  db->format_vector = &format;
  db->format_options = format.parse_options(db->user_options);
  db->flags &= ~(KX_DB_LOAD_DATA | KX_DB_LOAD_LAZY);
  try {
    // From here `db->state` owns the store, until Close deletes it.
    db->state = MakeHeapObject<kx_db_ff_store>(*db).release();
  } catch (const std::bad_alloc&) {
    kx_err_set(err, KX_SEVERITY_ERROR, KX_CATEGORY_ENTRY, KX_ERR_NO_MEMORY, db->location);
    return -1;
  }
  // What Load reports in `err` does not fail the open: the result is 0 all the same, so a caller
  // who cares has to look at the error record.
  StoreOf(db).Load(err);
  return 0;
}

// Plain functions with the slot's signature, since kVector takes its open function as a template
// argument.
int kx_db_ff_text_open(kx_db* db, kx_err* err) { return Open(db, kx_db_ff_text_format, err); }
int kx_db_ff_xml_open(kx_db* db, kx_err* err) { return Open(db, kx_db_ff_xml_format, err); }

// A save that fails here reaches only the log.
void Close(kx_db* db) {
  StoreOf(db).Save(KX_TYPE_NONE, 0, nullptr);
  HeapObjectDeleter()(&StoreOf(db));
  db->state = nullptr;
}

// The slots that create, erase, flush or change records run through here, so that a read-only
// database is refused in one place and std::bad_alloc does not leave through the function table.
// The result of `change` is passed on as it is.
template <class Change>
int Write(kx_db* db, kx_err* err, Change change) {
  if (!(db->flags & KX_DB_WRITABLE)) {
    kx_err_set(err, KX_SEVERITY_ERROR, KX_CATEGORY_FACTORY, KX_ERR_DB_READ_ONLY, db->location);
    return -1;
  }
  try {
    return change(StoreOf(db));
  } catch (const std::bad_alloc&) {
    kx_err_set(err, KX_SEVERITY_ERROR, KX_CATEGORY_FACTORY, KX_ERR_DB_FAILED, db->location);
    return -1;
  }
}

int Create(kx_db* db, uint32_t kind, uint32_t type, kx_err* err) {
  return Write(db, err, [&](kx_db_ff_store& store) { return store.Create(kind, type, err); });
}

int Erase(kx_db* db, uint32_t kind, uint32_t type, kx_err* err) {
  return Write(db, err, [&](kx_db_ff_store& store) { return store.Empty(kind, type); });
}

// Unlike the save in Close, this one is refused for a database that is not writable, and it
// reports to `err`.
int Flush(kx_db* db, uint32_t kind, uint32_t type, kx_err* err) {
  return Write(db, err, [&](kx_db_ff_store& store) { return store.Save(kind, type, err); });
}

template <bool kUpdates>
int Put(kx_db* db, uint32_t kind, uint32_t type, const kx_dbrec* record, kx_err* err) {
  return Write(db, err, [&](auto& store) { return store.Put(kind, type, *record, kUpdates, err); });
}

int Remove(kx_db* db, uint32_t kind, uint32_t type, const void* key, kx_err* err) {
  return Write(db, err, [&](kx_db_ff_store& store) { return store.Remove(kind, type, key, err); });
}

// A missing table is simply empty here, while Get and Lookup answer -1 for it.
int Count(kx_db* db, uint32_t kind, uint32_t type) {
  const RecordTable* table = StoreOf(db).Find(kind, type);
  return table != nullptr ? table->count() : 0;
}

int Get(kx_db* db, uint32_t kind, uint32_t type, int index, kx_dbrec* record) {
  const RecordTable* table = StoreOf(db).Find(kind, type);
  return table != nullptr ? AnswerWith(table->At(index), record) : -1;
}

int Lookup(kx_db* db, uint32_t kind, uint32_t type, const void* key, kx_key_type keyType,
           kx_dbrec* record) {
  const RecordTable* table = StoreOf(db).Find(kind, type);
  return table != nullptr ? AnswerWith(table->Find(key, keyType), record) : -1;
}

// One table of slots for each open function; the other slots work with whichever format Open put
// into `db`.
template <auto kOpen>
constexpr kx_database_vector kVector = {
    .open = kOpen,
    .close = Close,
    .objtypes = [](kx_db* db) { return db->kinds; },
    .create = Create,
    .erase = Erase,
    .flush = Flush,
    .addrec = Put<false>,
    .updrec = Put<true>,
    .delrec = Remove,
    .count = Count,
    .get = Get,
    .lookup = Lookup,
};

}  // namespace

const kx_database_vector* kx_db_objedit_vector() { return &kVector<kx_db_ff_text_open>; }
const kx_database_vector* kx_db_xmledit_vector() { return &kVector<kx_db_ff_xml_open>; }

}  // namespace tabrinx
