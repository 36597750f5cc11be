// Finding the code of an object that was read from text or built by hand.

#pragma once

#include <cstdint>

namespace tabrinx {

struct kx_header;

// The code of an object of any kind. When it has none yet, a stored definition of the same name
// that equals the object supplies it. The answer, also 0 for "none", is kept in the object, so
// the first call must not race with other users of the object.
int kx_unit_code(kx_header* object);

// Resolves the codes of the object and all its parts; returns how many have none.
int kx_object_count_uncoded(kx_header* object);

// The look-up behind kx_unit_code, in one database or (0) in all.
int kx_object_code_from_database(int databaseId, kx_header* object, uint32_t kind);

}  // namespace tabrinx
