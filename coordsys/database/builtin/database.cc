/*
 * Serves the compiled-in tables through the backend's vector of functions, for reading only. Open
 * narrows the handle's kinds and record types to those on offer and must come first, since Count,
 * Get and Lookup mask each request with the handle's record types. They then pick the tables of
 * the kind, find a row and leave the record to the Fill functions, whose -1 for a null row becomes
 * the answer to a miss. Descriptions, macros and metadata are gathered from the tables of the
 * kinds that they describe. The calls write only to the caller's handle, record and error.
 */
#include "coordsys/database/builtin/database.h"

#include "coordsys/database/builtin/records.h"
#include "coordsys/objects/metadata.h"
#include "coordsys/runtime/number_text.h"
#include "coordsys/runtime/text_util.h"

namespace tabrinx {
namespace {

// Open intersects the handle's kinds with this mask, so a request for one of the kinds taken out
// is dropped silently and not refused.
constexpr uint32_t kServedKinds =
    KX_TYPE_ALL & ~(KX_TYPE_AUTHORITY | KX_TYPE_ADJHCS | KX_TYPE_ARRAY | KX_TYPE_DISPNAME);

// Turns an index past the end into null, which the Fill functions answer with -1, so that callers
// need no range check of their own.
template <typename Row>
const Row* At(std::span<const Row> rows, size_t index) {
  return index < rows.size() ? &rows[index] : nullptr;
}

// The rows of one table of every kind, counted through.

template <typename Row>
size_t CountAll(std::span<const Row> BuiltinKind::*table) {
  // The member pointer selects the table, so one loop serves both usages and rows.
  size_t count = 0;
  for (const BuiltinKind& tables : kBuiltinKinds) count += (tables.*table).size();
  return count;
}

// The row of that number, or null; `owner` receives the tables of its kind.
template <typename Row>
const Row* AtAll(std::span<const Row> BuiltinKind::*table, size_t index,
                 const BuiltinKind** owner) {
  for (const BuiltinKind& tables : kBuiltinKinds) {
    *owner = &tables;
    if (index < (tables.*table).size()) return &(tables.*table)[index];
    // Makes the index relative to the next kind. With tables of 3 and 5 rows, index 4 fails in the
    // first, becomes 1 and finds the second row of the second.
    index -= (tables.*table).size();
  }
  // Past the last row `owner` names the last kind tried, so the row must be tested before the
  // owner means anything.
  return nullptr;
}

// Numbers the descriptions by ascending kind bit, and within a kind by row. A kind with nothing
// built in has empty tables and takes up no numbers.
int GetDescription(size_t index, kx_dbrec* record) {
  for (uint32_t kind = 1; kind & KX_TYPE_ALL; kind <<= 1) {
    const std::span<const BuiltinRow> rows = BuiltinTablesOf(kind).rows;
    if (index < rows.size()) return FillDescription(record, kind, &rows[index]);
    index -= rows.size();
  }
  return -1;
}

size_t CountObjects(uint32_t kind) {
  switch (kind) {
    case KX_TYPE_AREAINFO:
      return kBuiltinFolders.size();
    case KX_TYPE_METADATA:
      return CountAll(&BuiltinKind::usages);
    // Rows are counted for both. Alternate macros are neither counted here nor reached by
    // GetObject, though a lookup by name finds them.
    case KX_TYPE_DESCRIPTION:
    case KX_TYPE_DEFSTRING:
      return CountAll(&BuiltinKind::rows);
    default:
      return BuiltinTablesOf(kind).rows.size();
  }
}

int GetObject(uint32_t kind, size_t index, kx_dbrec* record) {
  // AtAll replaces this by the tables in which it found the row, because the record must name the
  // kind of the object described, not the kind asked for.
  const BuiltinKind* tables = &BuiltinTablesOf(kind);
  switch (kind) {
    case KX_TYPE_AREAINFO:
      return FillAreaInfo(record, At(kBuiltinFolders, index));
    case KX_TYPE_DESCRIPTION:
      return GetDescription(index, record);
    case KX_TYPE_METADATA: {
      const BuiltinUsage* usage = AtAll(&BuiltinKind::usages, index, &tables);
      return FillMetadata(record, tables->kind, usage);
    }
    case KX_TYPE_DEFSTRING: {
      // The index holds row numbers, so macros are numbered by their names within each kind and
      // the row is fetched in a second step.
      const uint16_t* row = AtAll(&BuiltinKind::rowsByMacro, index, &tables);
      if (row == nullptr) return -1;
      return FillMacro(record, tables->kind, tables->rows[*row].code, tables->rows[*row].macro);
    }
    default:
      return FillObject(record, *tables, At(tables->rows, index));
  }
}

// The key must point to an int32_t; the key type passed along with it is the only sign of that.
int CodeOf(const void* key) { return *static_cast<const int32_t*>(key); }

// Here `kind` says what sort of description is wanted, and `key.kind` with `key.code` says of
// which object.
int LookupDescribing(uint32_t kind, const kx_kind_key& key, kx_dbrec* record) {
  switch (kind) {
    case KX_TYPE_DESCRIPTION:
      return FillDescription(record, key.kind, FindCode(BuiltinTablesOf(key.kind).rows, key.code));
    case KX_TYPE_METADATA:
      return kx_db_builtin_metadata(record, key.kind, key.code);
    case KX_TYPE_DEFSTRING:
      return FillMacro(record, key.kind, key.code, kx_db_builtin_code_to_macro(key.kind, key.code));
    default:
      return -1;
  }
}

int LookupMacro(const char* macro, kx_dbrec* record) {
  uint32_t kind = KX_TYPE_NONE;
  // Code 0 stands for an unknown macro. The record takes the name as the caller wrote it, so an
  // alternate is not replaced by the main macro.
  const int code = kx_db_builtin_macro_to_code(macro, &kind);
  return code != 0 ? FillMacro(record, kind, code, macro) : -1;
}

int LookupObject(uint32_t kind, const void* key, kx_key_type keyType, kx_dbrec* record) {
  const BuiltinKind& tables = BuiltinTablesOf(kind);
  switch (keyType) {
    case KX_KEY_CODE:
      return FillObject(record, tables, FindCode(tables.rows, CodeOf(key)));
    case KX_KEY_NAME:
      // A macro belongs to a row of some other kind, so it is searched through all kinds and not
      // in `tables`.
      if (kind == KX_TYPE_DEFSTRING) return LookupMacro(static_cast<const char*>(key), record);
      return FillObject(record, tables, tables.FindName(static_cast<const char*>(key)));
    case KX_KEY_KIND_CODE:
      return LookupDescribing(kind, *static_cast<const kx_kind_key*>(key), record);
    default:
      return -1;
  }
}

int LookupChange(uint32_t kind, const void* key, kx_key_type keyType, kx_dbrec* record) {
  const BuiltinKind& tables = BuiltinTablesOf(kind);
  const BuiltinChange* change = nullptr;
  if (keyType == KX_KEY_OLD_CODE) {
    change = FindCode(tables.codeChanges, CodeOf(key));
  } else if (keyType == KX_KEY_NEW_CODE) {
    // Changes ascend by their old code only, so a new code needs a linear search, and the first of
    // several equal ones is given. On a miss the offset equals the size, which At turns into null.
    const auto found = std::ranges::find(tables.codeChanges, CodeOf(key), &BuiltinChange::newCode);
    change = At(tables.codeChanges, found - tables.codeChanges.begin());
  }
  // The authority is that of the code looked up, be it old or new. It is set only when a change
  // was found, so a miss leaves the record untouched.
  if (change != nullptr) FillAuthority(record, tables, CodeOf(key));
  return FillChange(record, change);
}

int LookupSynonym(uint32_t kind, const void* key, kx_key_type keyType, kx_dbrec* record) {
  // Other key types must be turned away before the cast, since only these two point to a name with
  // a context.
  if (keyType != KX_KEY_SYNONYM && keyType != KX_KEY_CANONICAL) return -1;
  const auto* names = static_cast<const kx_synonym_key*>(key);
  const auto find = keyType == KX_KEY_SYNONYM ? kx_synonym_find : kx_synonym_find_canonical;
  return FillSynonym(record, find(kind, names->name, names->context));
}

// The slots of the backend.

int Refuse(kx_db* db, kx_err* err) {
  kx_err_set(err, KX_SEVERITY_ERROR, KX_CATEGORY_DATABASE, KX_ERR_DB_READ_ONLY, db->location);
  return -1;
}

int Open(kx_db* db, kx_err* err) {
  // Comes before the refusal, because the error reports the location.
  if (*db->location == '\0') kx_str_copy(db->location, KX_DRIVER_BUILTIN);
  if (db->flags & KX_DB_WRITABLE) return Refuse(db, err);
  // Compiled-in data needs no loading, so a request to load it is dropped and the handle is marked
  // as cached at once.
  db->flags = (db->flags | KX_DB_CACHED | KX_DB_ANY_LOCATION) & ~KX_DB_LOAD_DATA;
  db->kinds &= kServedKinds;
  db->record_types &= KX_RECORD_ALL;
  return 0;
}

int Count(kx_db* db, uint32_t kind, uint32_t type) {
  const BuiltinKind& tables = BuiltinTablesOf(kind);
  // A record type excluded at opening becomes 0 here and falls to the default, as does a request
  // that still has several bits after the masking.
  switch (type & db->record_types) {
    case KX_RECORD_OBJECT:
      return static_cast<int>(CountObjects(kind));
    case KX_RECORD_CHANGE:
      return static_cast<int>(tables.codeChanges.size());
    case KX_RECORD_STATUS:
      return static_cast<int>(tables.statuses.size());
    case KX_RECORD_SYNONYM:
      return static_cast<int>(tables.synonyms.size());
    default:
      return 0;
  }
}

int Get(kx_db* db, uint32_t kind, uint32_t type, int index, kx_dbrec* record) {
  const BuiltinKind& tables = BuiltinTablesOf(kind);
  // The helpers count in size_t, where a negative index would become a huge number.
  if (index < 0) return -1;
  switch (type & db->record_types) {
    case KX_RECORD_OBJECT:
      return GetObject(kind, index, record);
    case KX_RECORD_CHANGE:
      return FillChange(record, At(tables.codeChanges, index));
    case KX_RECORD_STATUS:
      return FillStatus(record, At(tables.statuses, index));
    case KX_RECORD_SYNONYM:
      return FillSynonym(record, At(tables.synonyms, index));
    default:
      return -1;
  }
}

int Lookup(kx_db* db, uint32_t kind, uint32_t type, const void* key, kx_key_type keyType,
           kx_dbrec* record) {
  switch (type & db->record_types) {
    case KX_RECORD_OBJECT:
      return LookupObject(kind, key, keyType, record);
    case KX_RECORD_CHANGE:
      return LookupChange(kind, key, keyType, record);
    case KX_RECORD_STATUS:
      if (keyType != KX_KEY_CODE) return -1;
      return FillStatus(record, FindCode(BuiltinTablesOf(kind).statuses, CodeOf(key)));
    case KX_RECORD_SYNONYM:
      return LookupSynonym(kind, key, keyType, record);
    default:
      return -1;
  }
}

int RefuseTable(kx_db* db, uint32_t /*kind*/, uint32_t /*type*/, kx_err* err) {
  return Refuse(db, err);
}

// One template fits the slots that differ in the pointer they take; the type of each slot in the
// vector decides `Subject`.
template <typename Subject>
int RefuseRecord(kx_db* db, uint32_t /*kind*/, uint32_t /*type*/, const Subject*, kx_err* err) {
  return Refuse(db, err);
}

// Shared by all handles. Closing does nothing because Open acquires nothing.
constexpr kx_database_vector kVector = {
    .open = Open,
    .close = [](kx_db*) {},
    .objtypes = [](kx_db* db) { return db->kinds; },
    .create = RefuseTable,
    .erase = RefuseTable,
    .flush = RefuseTable,
    .addrec = RefuseRecord,
    .updrec = RefuseRecord,
    .delrec = RefuseRecord,
    .count = Count,
    .get = Get,
    .lookup = Lookup,
};

}  // namespace

const kx_database_vector* kx_db_builtin_vector() { return &kVector; }

int kx_db_builtin_macro_to_code(const char* text, uint32_t* kind) {
  text = kx_str_skip_space(text);
  // A number is not checked against the tables: "4326" gives 4326 whether or not a row has that
  // code.
  if (text != nullptr && kx_isdigit(*text)) return kx_atoi(text);
  // The first kind that knows the name wins, and its alternates are tried before the main names of
  // the next kind.
  for (const BuiltinKind& tables : kBuiltinKinds) {
    if (const int code = tables.CodeOfMacro(text)) {
      if (kind != nullptr) *kind = tables.kind;
      return code;
    }
  }
  if (kind != nullptr) *kind = KX_TYPE_NONE;
  return 0;
}

const char* kx_db_builtin_code_to_macro(uint32_t kind, int code) {
  // Where two members of a union use the same code, the macro of the earlier member is given.
  for (const uint32_t member : KindMembers(kind)) {
    if (const BuiltinRow* row = FindCode(BuiltinTablesOf(member).rows, code)) return row->macro;
  }
  return nullptr;
}

int kx_db_builtin_metadata(kx_dbrec* record, uint32_t kind, int code) {
  if (kind != KX_TYPE_METADATA) {
    return FillMetadata(record, kind, FindCode(BuiltinTablesOf(kind).usages, code));
  }
  // A bare area has no usage row, so one is made up with object code 0 and sent down the same
  // path; an area code that is not built in still ends in -1.
  const BuiltinUsage bareArea = {0, code, KX_ACCURACY_UNKNOWN};
  return FillMetadata(record, kind, &bareArea);
}

}  // namespace tabrinx
