// Reading and writing records through the open databases. Every function starts the registry when
// need be. Results are 0 or -1 unless said otherwise.

#pragma once

#include "coordsys/database/registry.h"

namespace tabrinx {

// Finds one record in the database `id`, or in the newest that has it. A language, unless empty,
// narrows KX_ALL_DATABASES to the databases of that language.
//
// The search ends at a restricting database that holds the kind. If it lacks an object, the answer
// is a record that is empty but for the status KX_STATUS_DONOTUSE and the database's id.
int kx_database_query(int id, const char* language, uint32_t kind, uint32_t type, const void* key,
                      kx_key_type keyType, kx_dbrec* record);

// True for that empty record, as against one that a database marks do-not-use.
bool kx_dbrec_is_restricted(const kx_dbrec& record);

// The number of records in the databases that the query would ask.
int kx_database_count_records(int id, const char* language, uint32_t kind, uint32_t type);
int kx_database_get_record(int id, uint32_t kind, uint32_t type, int index, kx_dbrec* record);

int kx_database_create(int id, uint32_t kind, uint32_t type, kx_err* err);
int kx_database_delete(int id, uint32_t kind, uint32_t type, kx_err* err);
int kx_database_flush(int id, uint32_t kind, uint32_t type, kx_err* err);
int kx_database_addrec(int id, uint32_t kind, uint32_t type, const kx_dbrec* record, kx_err* err);
int kx_database_updrec(int id, uint32_t kind, uint32_t type, const kx_dbrec* record, kx_err* err);
// The key is a kx_synonym_key for a synonym and else begins with a positive number.
int kx_database_delrec(int id, uint32_t kind, uint32_t type, const void* key, kx_err* err);

}  // namespace tabrinx
