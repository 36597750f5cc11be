// Finding the record of an object by code or name, through code changes and synonyms.
//
// `id` is a database or KX_ALL_DATABASES, and a kind may be a union, whose members are tried in
// turn. Not finding is no error. Nothing here allocates.

#pragma once

#include "coordsys/database/query.h"

namespace tabrinx {

// These three return the kind found, or 0.

// By KX_KEY_CODE or KX_KEY_NAME, exactly as given. Methods, projections and parameters come from
// the library's lists.
uint32_t kx_factory_lookup(int id, const char* language, uint32_t kind, const void* key,
                           kx_key_type keyType, kx_dbrec* record);
// Follows one code change; the record then has KX_STATUS_CODECHANGE and the code asked for.
uint32_t kx_factory_lookup_code(int id, uint32_t kind, int code, kx_dbrec* record);
// Understands the context's synonyms, and names that lack their "GCS_" or "D_".
uint32_t kx_factory_lookup_name(int id, uint32_t kind, const char* name, const char* context,
                                kx_dbrec* record);

// The record of a kind such as metadata that describes the object of `key`, following a change of
// the object's code. 0 or -1.
int kx_factory_lookup_pair(int id, uint32_t kind, const kx_kind_key* key, kx_dbrec* record);

// KX_KEY_CODE finds the code on either side of a change. `kindFound` may be null.
bool kx_factory_lookup_change(int id, const char* language, uint32_t kind, int code,
                              kx_key_type keyType, kx_dbrec* record, uint32_t* kindFound);
// The synonym of that context, else one without a context.
bool kx_factory_lookup_synonym(int id, const char* language, uint32_t kind, const char* name,
                               const char* context, kx_dbrec* record);

// kx_name_from_synonym and kx_name_to_synonym, answered by the databases.
const char* kx_db_name_to_canonical(uint32_t kind, const char* name, const char* context,
                                    char* buffer, char* spelling);
const char* kx_db_name_to_synonym(uint32_t kind, const char* name, const char* context,
                                  char* buffer, char* spelling);

}  // namespace tabrinx
