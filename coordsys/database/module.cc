#include "coordsys/database/module.h"

#include <dlfcn.h>

#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/text_files.h"
#include "coordsys/runtime/text_util.h"

namespace tabrinx {

struct kx_db_dll {
  void* library;
};

kx_db_dll* kx_db_dll_load(const char* name) {
  char path[PATH_MAX];
  if (kx_str_is_empty(name) || !kx_path_assign(path, name)) return nullptr;
  if (kx_path_extension(path) == nullptr && !kx_path_add_extension(path, "so")) return nullptr;
  kx_path_set_separators(path, KX_SEPARATOR_PLATFORM);

  HeapBlock<kx_db_dll> module(NewHeapRecord<kx_db_dll>());
  if (module == nullptr) return nullptr;
  module->library = dlopen(path, RTLD_NOW | RTLD_LOCAL);
  return module->library != nullptr ? module.release() : nullptr;
}

void* kx_db_dll_symbol(const kx_db_dll* module, const char* symbol) {
  return module != nullptr && symbol != nullptr ? dlsym(module->library, symbol) : nullptr;
}

void kx_db_dll_free(kx_db_dll* module, bool unload) {
  if (module != nullptr && unload) dlclose(module->library);
  kx_mem_free(module);
}

}  // namespace tabrinx
