// The backends that keep a user's definitions in a folder (docs/own_coordinate_systems.md).
//
// "objedit" (text files) and "xmledit" (XML files) load the folder when they open and can write it
// back. "objfile" only reads: it indexes the four single text files and parses an entry when it is
// asked for. Any number of threads may read while nobody writes.

#pragma once

#include "coordsys/database/backend.h"

namespace tabrinx {

inline constexpr char KX_DRIVER_OBJEDIT[] = "objedit";
inline constexpr char KX_DRIVER_OBJFILE[] = "objfile";
inline constexpr char KX_DRIVER_XMLEDIT[] = "xmledit";

const kx_database_vector* kx_db_objedit_vector();
const kx_database_vector* kx_db_objfile_vector();
const kx_database_vector* kx_db_xmledit_vector();

}  // namespace tabrinx
