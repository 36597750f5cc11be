/*
 * Creates, fills and destroys the record of constants; its owned blocks are replaced through one
 * helper, which frees the old block.
 */
#include "coordsys/projections/slots.h"

#include "coordsys/runtime/memory.h"

namespace tabrinx {
namespace {

template <class T>
void ReplaceBlock(kx_constants* constants, T* kx_constants::*member, T* block) {
  // Setting the block already held must change nothing, or it would be freed while the record
  // still pointed to it. With a null object the block stays with the caller.
  if (!constants || constants->*member == block) return;
  kx_mem_free(constants->*member);
  constants->*member = block;
}

}  // namespace

kx_constants* kx_constants_new() { return NewHeapRecord<kx_constants>(); }

void kx_constants_del(kx_constants* constants) {
  if (!constants) return;
  // Setting null frees the block held. The grid in data is left for its owner to release.
  kx_constants_set_info(constants, nullptr);
  kx_constants_set_aux(constants, nullptr);
  kx_constants_set_values(constants, nullptr);
  kx_mem_free(constants);
}

void kx_constants_set_info(kx_constants* constants, int32_t* info) {
  ReplaceBlock(constants, &kx_constants::info, info);
}

void kx_constants_set_aux(kx_constants* constants, void* aux) {
  ReplaceBlock(constants, &kx_constants::aux, aux);
}

void kx_constants_set_values(kx_constants* constants, double* values) {
  ReplaceBlock(constants, &kx_constants::values, values);
}

bool kx_constants_set_data(kx_constants* constants, void* data) {
  if (constants) constants->data = data;
  return constants != nullptr;
}

}  // namespace tabrinx
