#include "coordsys/database/lookups.h"

#include <cstring>
#include <string_view>

#include "coordsys/objects/parameter.h"
#include "coordsys/objects/systems/projection.h"
#include "coordsys/runtime/code_ranges.h"
#include "coordsys/runtime/text_util.h"
#include "coordsys/runtime/utf_text.h"
#include "coordsys/transformations/method_lists.h"

namespace tabrinx {
namespace {

bool StartDatabases() { return kx_database_init(nullptr, /*cleanUpAtExit=*/true); }

template <typename Entry>
bool LookupInList(const Entry* (*byCode)(int), const Entry* (*byName)(const char*), const void* key,
                  kx_key_type keyType, kx_dbrec* record) {
  const Entry* entry = nullptr;
  if (keyType == KX_KEY_CODE) entry = byCode(*static_cast<const int32_t*>(key));
  if (keyType == KX_KEY_NAME) entry = byName(static_cast<const char*>(key));
  *record = {};
  if (entry == nullptr) return false;
  kx_str_copy_n(record->name, entry->name, KX_NAME_MAX);
  kx_str_copy_n(record->authority_name, entry->authority, KX_NAME_MAX);
  kx_str_copy_n(record->authority_version, entry->version, KX_VERSION_MAX);
  record->status = KX_STATUS_CODE;
  record->values.code = entry->code;
  return true;
}

bool LookupSingleKind(int id, const char* language, uint32_t kind, const void* key,
                      kx_key_type keyType, kx_dbrec* record) {
  const auto inList = [&](auto byCode, auto byName) {
    return LookupInList(byCode, byName, key, keyType, record);
  };
  switch (kind) {
    case KX_TYPE_METHOD:
      return inList(kx_methlist_entry_from_code, kx_methlist_entry_from_name);
    case KX_TYPE_HTMETHOD:
      return inList(kx_htmethlist_entry_from_code, kx_htmethlist_entry_from_name);
    case KX_TYPE_VTMETHOD:
      return inList(kx_vtmethlist_entry_from_code, kx_vtmethlist_entry_from_name);
    case KX_TYPE_PROJECTION:
      return inList(kx_projlist_entry_from_code, kx_projlist_entry_from_name);
    case KX_TYPE_PARAMETER:
      return inList(kx_parmlist_entry_from_code, kx_parmlist_entry_from_name);
    default:
      if (!(kind & KX_TYPES_WITH_CODES) || kx_dbrec_kind_size(kind) == 0) {
        *record = {};
        return false;
      }
      return kx_database_query(id, language, kind, KX_RECORD_OBJECT, key, keyType, record) == 0;
  }
}

void AddDisplayName(const char* language, uint32_t kind, kx_dbrec* record) {
  if ((record->status & KX_STATUS_DONOTUSE) || *record->display_name != 0) return;
  const kx_kind_key key = {kind, record->values.code};
  kx_dbrec found;
  if (kx_database_query(KX_ALL_DATABASES, language, KX_TYPE_DISPNAME, KX_RECORD_OBJECT, &key,
                        KX_KEY_KIND_CODE, &found) == 0) {
    kx_wcs_copy_n(record->display_name, found.display_name, KX_NAME_MAX);
  }
}

// Runs `lookup` with the code that replaces `code`, or else with `code` itself.
template <typename Lookup>
bool LookupThroughChange(int id, uint32_t kind, int code, kx_dbrec* record, Lookup lookup) {
  if (!StartDatabases()) return false;
  kx_dbrec change;
  if (!kx_factory_lookup_change(id, nullptr, kind, code, KX_KEY_OLD_CODE, &change, nullptr)) {
    return lookup(code);
  }
  if (!lookup(change.values.change.new_code)) return false;
  record->authority_code = code;
  record->status = KX_STATUS_CODECHANGE | (record->status & KX_STATUS_DONOTUSE);
  if (*change.authority_name != '\0' && *change.authority_version != '\0') {
    kx_str_copy(record->authority_name, change.authority_name);
    kx_str_copy(record->authority_version, change.authority_version);
  }
  return true;
}

// The prefix that names of the kind have in the databases but often lack in the field.
const char* NamePrefix(uint32_t kind) {
  if (kind == KX_TYPE_GEOGCS || kind == KX_TYPE_COORDSYS) return "GCS_";
  return kind == KX_TYPE_DATUM ? "D_" : "";
}

bool QuerySynonym(int id, const char* language, uint32_t kind, const char* name,
                  const char* context, kx_key_type keyType, kx_dbrec* record) {
  kx_synonym_key key = {};
  kx_str_copy_n(key.name, name, sizeof key.name);
  kx_str_copy_n(key.context, context, sizeof key.context);
  return kx_database_query(id, language, kind, KX_RECORD_SYNONYM, &key, keyType, record) == 0;
}

// The frame of the two translations. `find` fills the record and returns the translated name.
template <typename Find>
const char* Translate(const char* name, char* buffer, char* spelling, Find find) {
  kx_str_copy(spelling, "");
  if (buffer == nullptr) return name;
  const char* translated = "";
  kx_dbrec record;
  if (!kx_str_is_empty(name)) {
    translated = find(record);
    if (translated == nullptr) return name;
    const kx_synonym_values& found = record.values.synonym;
    if (!found.mistake) kx_str_copy_n(spelling, found.synonym, KX_NAME_MAX);
  }
  kx_str_copy_n(buffer, translated, KX_NAME_MAX);
  return buffer;
}

}  // namespace

uint32_t kx_factory_lookup(int id, const char* language, uint32_t kind, const void* key,
                           kx_key_type keyType, kx_dbrec* record) {
  if (key == nullptr || record == nullptr) return KX_TYPE_NONE;
  uint32_t restrictedKind = KX_TYPE_NONE;
  int restrictingId = 0;
  for (const uint32_t member : KindMembers(kind)) {
    if (!LookupSingleKind(id, language, member, key, keyType, record)) continue;
    if (!kx_dbrec_is_restricted(*record)) {
      AddDisplayName(language, member, record);
      return member;
    }
    // That says only that the key is not of this member; it may well be of the next.
    restrictedKind = member;
    restrictingId = record->database_id;
  }
  if (restrictedKind != KX_TYPE_NONE) {
    record->status = KX_STATUS_DONOTUSE;
    record->database_id = restrictingId;
  }
  return restrictedKind;
}

uint32_t kx_factory_lookup_code(int id, uint32_t kind, int code, kx_dbrec* record) {
  uint32_t found = KX_TYPE_NONE;
  LookupThroughChange(id, kind, code, record, [&](int32_t current) {
    found = kx_factory_lookup(id, nullptr, kind, &current, KX_KEY_CODE, record);
    return found != KX_TYPE_NONE;
  });
  return found;
}

uint32_t kx_factory_lookup_name(int id, uint32_t kind, const char* name, const char* context,
                                kx_dbrec* record) {
  if (name == nullptr || record == nullptr || !StartDatabases()) return KX_TYPE_NONE;
  kx_dbrec synonym;
  if (kx_factory_lookup_synonym(id, nullptr, kind, name, context, &synonym)) {
    name = synonym.values.synonym.canonical;
  }
  const uint32_t found = kx_factory_lookup(id, nullptr, kind, name, KX_KEY_NAME, record);
  if (found != KX_TYPE_NONE && !kx_dbrec_is_restricted(*record)) return found;

  const char* prefix = NamePrefix(kind);
  if (std::string_view(name).starts_with(prefix)) return found;
  if (std::strlen(prefix) + std::strlen(name) >= KX_NAME_MAX) return found;
  char prefixed[KX_NAME_MAX];
  kx_str_copy(prefixed + kx_str_copy(prefixed, prefix), name);
  return kx_factory_lookup(id, nullptr, kind, prefixed, KX_KEY_NAME, record);
}

int kx_factory_lookup_pair(int id, uint32_t kind, const kx_kind_key* key, kx_dbrec* record) {
  if (key == nullptr) return -1;
  const bool found = LookupThroughChange(id, key->kind, key->code, record, [&](int32_t code) {
    const kx_kind_key current = {key->kind, code};
    return kx_database_query(id, nullptr, kind, KX_RECORD_OBJECT, &current, KX_KEY_KIND_CODE,
                             record) == 0;
  });
  return found ? 0 : -1;
}

bool kx_factory_lookup_change(int id, const char* language, uint32_t kind, int code,
                              kx_key_type keyType, kx_dbrec* record, uint32_t* kindFound) {
  for (const uint32_t member : KindMembers(kind)) {
    for (const kx_key_type side : {KX_KEY_OLD_CODE, KX_KEY_NEW_CODE}) {
      if ((keyType == side || keyType == KX_KEY_CODE) &&
          kx_database_query(id, language, member, KX_RECORD_CHANGE, &code, side, record) == 0) {
        if (kindFound != nullptr) *kindFound = member;
        return true;
      }
    }
  }
  return false;
}

bool kx_factory_lookup_synonym(int id, const char* language, uint32_t kind, const char* name,
                               const char* context, kx_dbrec* record) {
  for (const uint32_t member : KindMembers(kind)) {
    if (QuerySynonym(id, language, member, name, context, KX_KEY_SYNONYM, record)) return true;
    if (kx_str_is_empty(context)) continue;
    if (QuerySynonym(id, language, member, name, "", KX_KEY_SYNONYM, record)) return true;
  }
  return false;
}

const char* kx_db_name_to_canonical(uint32_t kind, const char* name, const char* context,
                                    char* buffer, char* spelling) {
  return Translate(name, buffer, spelling, [&](kx_dbrec& record) {
    const bool found =
        kx_factory_lookup_synonym(KX_ALL_DATABASES, nullptr, kind, name, context, &record);
    return found ? record.values.synonym.canonical : nullptr;
  });
}

const char* kx_db_name_to_synonym(uint32_t kind, const char* name, const char* context,
                                  char* buffer, char* spelling) {
  return Translate(name, buffer, spelling, [&](kx_dbrec& record) {
    const bool found =
        QuerySynonym(KX_ALL_DATABASES, nullptr, kind, name, context, KX_KEY_CANONICAL, &record);
    return found && !record.values.synonym.mistake ? record.values.synonym.synonym : nullptr;
  });
}

}  // namespace tabrinx
