// Translation between the library's canonical names and those that other systems use.
//
// A naming context ("EPSG", "Oracle") tells whose names are meant. A synonym without a context
// is understood from every system, but written for none. The context "*" matches the synonyms of
// all contexts when reading, "!" only those without one.

#pragma once

#include <cstdint>
#include <span>

#include "coordsys/database/builtin/text.h"

namespace tabrinx {

struct kx_synonym_entry {
  BuiltinText synonym;
  BuiltinText canonical;
  BuiltinText context;
  int32_t mistake;  // 1: a superseded spelling, understood but never kept or written
};

inline constexpr char KX_CONTEXT_ANY[] = "*";
inline constexpr char KX_CONTEXT_NONE[] = "!";

// Whether a synonym of the context `own` answers a question about the context `asked`.
bool kx_synonym_context_matches(const char* asked, const char* own);

// The built-in synonyms of one kind, ordered by synonym and context; empty when it has none.
std::span<const kx_synonym_entry> kx_synonym_table(uint32_t kind);

// In both translations `buffer` and `spelling` (which may be null) hold KX_NAME_MAX characters,
// and the result is `name` itself, with `spelling` empty, when there is nothing to translate.

// For readers: returns the canonical name; `spelling` receives the synonym.
const char* kx_name_from_synonym(uint32_t kind, const char* name, const char* context, char* buffer,
                                 char* spelling);
// For writers: returns the name that the context uses; `spelling` receives the same.
const char* kx_name_to_synonym(uint32_t kind, const char* name, const char* context, char* buffer,
                               char* spelling);

// The built-in row for a reader or for a writer, under exactly that context; null when none.
const kx_synonym_entry* kx_synonym_find(uint32_t kind, const char* synonym, const char* context);
const kx_synonym_entry* kx_synonym_find_canonical(uint32_t kind, const char* canonical,
                                                  const char* context);

using kx_synonym_hook = const char* (*)(uint32_t kind, const char* name, const char* context,
                                        char* buffer, char* spelling);

// Lets the database layer answer in place of the built-in tables; null hands the work back.
void kx_synonym_set_hooks(kx_synonym_hook fromSynonym, kx_synonym_hook toSynonym);

}  // namespace tabrinx
