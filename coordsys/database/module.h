// Loading of shared libraries that hold a database backend.

#pragma once

namespace tabrinx {

// The library of the driver "name" is called "name" or "kx_db_name".
inline constexpr char kModulePrefix[] = "kx_db_";

struct kx_db_dll;

// A name without a folder is searched as the system searches libraries; one without an extension
// gets ".so". Null when it cannot be loaded.
kx_db_dll* kx_db_dll_load(const char* name);
// The address of an exported symbol, or null.
void* kx_db_dll_symbol(const kx_db_dll* module, const char* symbol);
// Frees the handle. Unless `unload` is set the library stays in the process.
void kx_db_dll_free(kx_db_dll* module, bool unload);

}  // namespace tabrinx
