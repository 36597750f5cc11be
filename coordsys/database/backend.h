// The contract between the registry of definition databases and their backends: the record in
// which every database answers, the open database, and a backend's twelve functions. Backends
// built apart from the library rely on these layouts.

#pragma once

#include <cstddef>
#include <cstdint>

#include "coordsys/horizons/extent_rectangle.h"
#include "coordsys/runtime/errors.h"
#include "coordsys/runtime/kinds.h"

namespace tabrinx {

// Record types, which are also the bits of a database's mask.
inline constexpr uint32_t KX_RECORD_OBJECT = 1;
inline constexpr uint32_t KX_RECORD_CHANGE = 2;
inline constexpr uint32_t KX_RECORD_STATUS = 4;
inline constexpr uint32_t KX_RECORD_SYNONYM = 8;
inline constexpr uint32_t KX_RECORD_ALL = 15;

// What the key of a look-up points to.
enum kx_key_type : int32_t {
  KX_KEY_CODE = 1,       // int32_t: objects and statuses
  KX_KEY_NAME = 2,       // a text, compared loosely: objects
  KX_KEY_KIND_CODE = 3,  // kx_kind_key: records that describe another object
  KX_KEY_SYNONYM = 4,    // kx_synonym_key with the synonym
  KX_KEY_CANONICAL = 5,  // kx_synonym_key with the canonical name
  KX_KEY_OLD_CODE = 6,   // int32_t: code changes
  KX_KEY_NEW_CODE = 7,   // int32_t: code changes
};

struct kx_kind_key {
  uint32_t kind;
  int32_t code;
};

struct kx_synonym_key {
  char name[KX_NAME_MAX];
  char context[KX_VERSION_MAX];  // see kx_synonym_context_matches
};

// The value blocks of the records. All but the synonym's begin with a code.

// The index is the parameter's slot; code 0 marks an empty one.
struct kx_parameter_entry {
  int32_t code;
  double value;
};
using kx_parameter_entries = kx_parameter_entry[KX_PARAMETER_SLOTS];

struct kx_geogcs_values {
  int32_t code, datum, primem, angunit;
};
struct kx_projcs_values {
  int32_t code, geogcs, projection, linunit;
  kx_parameter_entries parameters;
};
struct kx_geoxyzcs_values {
  int32_t code, geogcs, linunit;
};
struct kx_vertcs_values {
  int32_t code, hvdatum, linunit;
  kx_parameter_entries parameters;
};
struct kx_hvcoordsys_values {
  int32_t code, coordsys, vertcs;  // either part may be 0
};
struct kx_datum_values {
  int32_t code, spheroid;
};
// Metres, arc-seconds and parts per million.
struct kx_geogtran_values {
  int32_t code, geogcs1, geogcs2, method;
  char dataset[KX_NAME_MAX];
  kx_parameter_entries parameters;
};
struct kx_verttran_values {
  int32_t code, geogcs, vertcs1, vertcs2, vtmethod;
  char dataset[KX_NAME_MAX];
  kx_parameter_entries parameters;
};
struct kx_unit_values {
  int32_t code;
  double factor;
  char16_t display[KX_NAME_MAX];
  char16_t plural[KX_NAME_MAX];
  char16_t abbreviation[KX_ABBREVIATION_MAX];
  int32_t refcode;  // linear and area units; no part of an angular unit's block
};
struct kx_primem_values {
  int32_t code;
  double longitude;
};
struct kx_spheroid_values {
  int32_t code;
  double axis, flattening;
};

// Records that describe the object of that code and kind.
struct kx_described_values {
  int32_t code;
  uint32_t kind;
};
struct kx_metadata_values {
  int32_t code;
  uint32_t kind;
  int32_t area_code;
  kx_extent extent;
  double accuracy;
};
struct kx_areainfo_values {
  int32_t code;
  uint32_t kind;
  char16_t display[KX_NAME_MAX];
  char16_t folder[KX_MESSAGE_MAX];
};
struct kx_description_values {
  int32_t code;
  uint32_t kind;
  char16_t text[KX_MESSAGE_MAX];
};

struct kx_change_values {
  int32_t old_code, new_code;
};
struct kx_status_values {
  int32_t code;
  uint32_t status;
};
struct kx_synonym_values {
  char synonym[KX_NAME_MAX];
  char canonical[KX_NAME_MAX];
  char context[KX_VERSION_MAX];
  int32_t mistake;
};

// One record of any type and kind. Backends get it zeroed.
struct kx_dbrec {
  char name[KX_NAME_MAX];  // UTF-8
  char16_t display_name[KX_NAME_MAX];
  char authority_name[KX_NAME_MAX];
  char authority_version[KX_VERSION_MAX];
  char definition[KX_BUFFER_MAX];  // WKT or XML that stands in for the values, or empty
  uint32_t status;
  int32_t database_id;
  int32_t authority_code;  // the superseded code that led to this record, or 0
  int32_t reserved;
  union {
    int32_t code;
    kx_geogcs_values geogcs;
    kx_projcs_values projcs;
    kx_geoxyzcs_values geoxyzcs;
    kx_vertcs_values vertcs;
    kx_hvcoordsys_values hvcoordsys;
    kx_datum_values datum;
    kx_geogtran_values geogtran;
    kx_verttran_values verttran;
    kx_unit_values unit;
    kx_primem_values primem;
    kx_spheroid_values spheroid;
    kx_described_values described;  // a display name; a macro name (defstring) in `name`
    kx_metadata_values metadata;
    kx_areainfo_values areainfo;
    kx_description_values description;
    kx_change_values change;
    kx_status_values status;
    kx_synonym_values synonym;
  } values;
};

// The size of a kind's value block; 0 for kinds that are not stored as records.
constexpr size_t kx_dbrec_kind_size(uint32_t kind) {
  switch (kind) {
    case KX_TYPE_GEOGCS:
      return sizeof(kx_geogcs_values);
    case KX_TYPE_PROJCS:
      return sizeof(kx_projcs_values);
    case KX_TYPE_GEOXYZCS:
      return sizeof(kx_geoxyzcs_values);
    case KX_TYPE_VERTCS:
      return sizeof(kx_vertcs_values);
    case KX_TYPE_HVCOORDSYS:
      return sizeof(kx_hvcoordsys_values);
    case KX_TYPE_DATUM:
      return sizeof(kx_datum_values);
    case KX_TYPE_VDATUM:
      return sizeof(int32_t);
    case KX_TYPE_GEOGTRAN:
      return sizeof(kx_geogtran_values);
    case KX_TYPE_VERTTRAN:
      return sizeof(kx_verttran_values);
    case KX_TYPE_ANGUNIT:
      return offsetof(kx_unit_values, refcode);
    case KX_TYPE_LINUNIT:
    case KX_TYPE_AREAUNIT:
    case KX_TYPE_TIMEUNIT:
      return sizeof(kx_unit_values);
    case KX_TYPE_PRIMEM:
      return sizeof(kx_primem_values);
    case KX_TYPE_SPHEROID:
      return sizeof(kx_spheroid_values);
    case KX_TYPE_DISPNAME:
    case KX_TYPE_DEFSTRING:
      return sizeof(kx_described_values);
    case KX_TYPE_METADATA:
      return sizeof(kx_metadata_values);
    case KX_TYPE_AREAINFO:
      return sizeof(kx_areainfo_values);
    case KX_TYPE_DESCRIPTION:
      return sizeof(kx_description_values);
    default:
      return 0;
  }
}
constexpr size_t kx_dbrec_size(uint32_t kind) {
  return offsetof(kx_dbrec, values) + kx_dbrec_kind_size(kind);
}

static_assert(sizeof(kx_dbrec) == 4112 && offsetof(kx_dbrec, values) == 3432);
static_assert(sizeof(kx_projcs_values) == 272 && sizeof(kx_vertcs_values) == 272);
static_assert(sizeof(kx_geogtran_values) == 352 && sizeof(kx_verttran_values) == 360);
static_assert(sizeof(kx_unit_values) == 376 && kx_dbrec_kind_size(KX_TYPE_ANGUNIT) == 368);
static_assert(sizeof(kx_metadata_values) == 72 && sizeof(kx_synonym_values) == 188);

// Flags of a database.
inline constexpr uint32_t KX_DB_WRITABLE = 0x1;
inline constexpr uint32_t KX_DB_WRITE_THROUGH = 0x2;
inline constexpr uint32_t KX_DB_ANY_LOCATION = 0x4;  // the same database at every location
inline constexpr uint32_t KX_DB_CACHED = 0x8;        // read-only or wholly in memory
inline constexpr uint32_t KX_DB_LOAD_DATA = 0x10;
inline constexpr uint32_t KX_DB_LOAD_LAZY = 0x20;
inline constexpr uint32_t KX_DB_RESTRICT = 0x40;   // hides older databases for its kinds
inline constexpr uint32_t KX_DB_USER_ONLY = 0x80;  // supplies only codes of the CUSTOM ranges
inline constexpr uint32_t KX_DB_NO_UNLOAD = 0x100;

inline constexpr int KX_LANGUAGE_MAX = 8;

struct kx_database_vector;

// An open database. The registry owns it; the backend may change flags and kinds when it opens.
struct kx_db {
  const kx_database_vector* vector;
  void* state;  // the backend's own
  char name[KX_PATH_MAX];
  char location[KX_PATH_MAX];
  char language[KX_LANGUAGE_MAX];
  char user_options[KX_PATH_MAX];
  int32_t id;
  int32_t enabled;
  uint32_t flags;
  uint32_t kinds;
  uint32_t record_types;
  uint32_t version[3];
  // Defaults for records that have none.
  uint32_t status;
  char authority_name[KX_NAME_MAX];
  char authority_version[KX_VERSION_MAX];
  // For backends that keep files in several formats.
  uint32_t format_options;
  const void* format_vector;
  decltype(&kx_err_printf) report_error;
};

// A backend. `kind` is a single kind, `type` a single record type. Results are 0 or -1 unless
// said otherwise. count, get and lookup report no errors and may be called by several threads.
//
// Where open, get or lookup fails for want of memory or descriptors, it leaves ENOMEM, EMFILE or
// ENFILE in errno. Otherwise the library goes on with the answers of other databases.
struct kx_database_vector {
  int (*open)(kx_db* db, kx_err* err);
  void (*close)(kx_db* db);
  uint32_t (*objtypes)(kx_db* db);  // the kinds held
  // Make, empty and write back the table of one kind and type.
  int (*create)(kx_db* db, uint32_t kind, uint32_t type, kx_err* err);
  int (*erase)(kx_db* db, uint32_t kind, uint32_t type, kx_err* err);
  int (*flush)(kx_db* db, uint32_t kind, uint32_t type, kx_err* err);
  int (*addrec)(kx_db* db, uint32_t kind, uint32_t type, const kx_dbrec* record, kx_err* err);
  int (*updrec)(kx_db* db, uint32_t kind, uint32_t type, const kx_dbrec* record, kx_err* err);
  int (*delrec)(kx_db* db, uint32_t kind, uint32_t type, const void* key, kx_err* err);
  int (*count)(kx_db* db, uint32_t kind, uint32_t type);  // the number of records
  int (*get)(kx_db* db, uint32_t kind, uint32_t type, int index, kx_dbrec* record);
  int (*lookup)(kx_db* db, uint32_t kind, uint32_t type, const void* key, kx_key_type keyType,
                kx_dbrec* record);
};

}  // namespace tabrinx
