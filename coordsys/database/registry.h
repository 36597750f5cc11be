// The process-wide list of open definition databases. The one opened last is asked first.
//
// The registry starts itself on first use, safely from any thread, with the built-in database, the
// folder of KXOBJEDITHOME and those that KXDATABASE lists. Queries take no lock, so opening,
// closing, enabling and writing to databases must not race with them.

#pragma once

#include "coordsys/database/descriptor.h"

namespace tabrinx {

// Where a function takes it, stands for every open database.
inline constexpr int KX_ALL_DATABASES = 0;

// Unless the registry has started: starts it with the list (see kx_database_startup) and lets the
// databases answer for the synonyms. False when it could not be started.
bool kx_database_init(const char* list, bool cleanUpAtExit);
// Closes everything; the next use starts afresh.
void kx_database_term();
bool kx_database_started();

// Opens the built-in database and the folder of kx_objedit_home(), unless the list begins with '-',
// and then the list. An empty list stands for KXDATABASE, and does nothing once the registry has
// started. `kinds` 0 means all. False when the first start lacked memory or descriptors (see
// kx_shortages): what was opened is closed again, and the next use starts afresh.
bool kx_database_startup(const char* list, uint32_t kinds);
// Opens what it can of a list of descriptor texts with ';' between them, each also in every
// language of the language list unless it names one. The entry "-" closes all opened before.
void kx_database_open_list(const char* list, uint32_t kinds);

// The id of the database, which may have been open already, or -1. Ids are never reused. A name
// that is no driver's is that of a module. Faulty entries are reported but do not fail the open.
int kx_database_open(const kx_database* descriptor, kx_err* err);
// The same through the given backend instead of the driver that the descriptor names.
int kx_database_open_with(const kx_database* descriptor, const kx_database_vector* backend,
                          kx_err* err);
void kx_database_close(int id);

int kx_database_count();
// In the order of opening; -1 out of range.
int kx_database_id_by_index(int index);
// 0 or -1. The status is left 0.
int kx_database_info(int id, kx_database* descriptor);
// -1 for an id that is not open.
int kx_database_flags(int id);
// Queries pass over a disabled database, and it takes no records.
bool kx_database_enabled(int id);
int kx_database_set_enabled(int id, bool enabled);
uint32_t kx_database_objtypes(int id);
kx_db* kx_database_find(int id);

// For walking the list from the database opened last (`db` null) to the first. Null at the end.
kx_db* kx_database_next(const kx_db* db);

struct kx_database_driver {
  const char* name;
  const kx_database_vector* (*vector)();
  void (*start_up)(uint32_t kinds);  // opens what the driver has without being asked; may be null
};

// A folder before the name and an extension behind it do not count. Null when there is none.
const kx_database_driver* kx_database_driver_from_name(const char* name);

// The language list, with ';' between the languages. KXDBLANG supplies it unless it is set here.
inline constexpr int KX_LANGUAGE_LIST_MAX = 128;
void kx_database_set_language(const char* languages);
char* kx_database_language(char* buffer);

// The folder of text files that the start-up opens; empty when there is none. KXOBJEDITHOME
// supplies it unless it is set here.
const char* kx_objedit_home();
const char16_t* kx_objedit_home_w();
void kx_objedit_home_set(const char* folder);
void kx_objedit_home_set_w(const char16_t* folder);
void kx_objedit_home_set_from(const char* (*provider)());

}  // namespace tabrinx
