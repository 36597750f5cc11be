#include "coordsys/database/module.h"

#include <dlfcn.h>

#include <cerrno>
#include <cstring>
#include <string_view>

#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/text_files.h"
#include "coordsys/runtime/text_util.h"

namespace tabrinx {
namespace {

// Called at once after a dlopen() that failed. It leaves in errno what its allocations met, but
// what its system calls met stands only at the end of its message.
void NoteLoadFailure() {
  kx_note_shortage(errno);
  const std::string_view message = dlerror();
  for (const int lack : {ENOMEM, EMFILE, ENFILE}) {
    if (message.ends_with(std::strerror(lack))) kx_note_shortage(lack);
  }
}

}  // namespace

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
  errno = 0;
  module->library = dlopen(path, RTLD_NOW | RTLD_LOCAL);
  if (module->library != nullptr) return module.release();
  NoteLoadFailure();
  return nullptr;
}

void* kx_db_dll_symbol(const kx_db_dll* module, const char* symbol) {
  return module != nullptr && symbol != nullptr ? dlsym(module->library, symbol) : nullptr;
}

void kx_db_dll_free(kx_db_dll* module, bool unload) {
  if (module != nullptr && unload) dlclose(module->library);
  kx_mem_free(module);
}

}  // namespace tabrinx
