// The backend of every database whose name is no driver's. It loads the shared library of that
// name, which exports  extern "C" const kx_database_vector* kx_database_vector(),  and passes the
// calls on to it one at a time. With KX_DB_LOAD_DATA it copies the records and lets the library go;
// with KX_DB_LOAD_LAZY it keeps each record that it has found.

#pragma once

#include "coordsys/database/backend.h"

namespace tabrinx {

const kx_database_vector* kx_db_dll_vector_get();

}  // namespace tabrinx
