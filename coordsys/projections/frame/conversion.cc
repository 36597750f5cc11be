/*
 * Copies the bytes of a map into a heap block that the constants object takes over, so that
 * ConvertPoints() can read the map back from there.
 */
#include "coordsys/projections/frame/conversion.h"

#include <cstring>

#include "coordsys/runtime/memory.h"

namespace tabrinx {

int StoreConstants(kx_constants* constants, const void* bytes, size_t size) {
  constexpr int32_t kInfoLength = 2;
  // Rounds up to whole doubles: 20 bytes take (20 + 7) / 8 = 3.
  const auto count = static_cast<int32_t>((size + sizeof(double) - 1) / sizeof(double));
  HeapBlock<int32_t> info(static_cast<int32_t*>(kx_mem_alloc(kInfoLength * sizeof(int32_t))));
  HeapBlock<double> values(static_cast<double*>(kx_mem_alloc(count * sizeof(double))));
  if (!constants || !info || !values) return -1;

  info.get()[0] = kInfoLength;
  info.get()[1] = count;
  std::memcpy(values.get(), bytes, size);
  kx_constants_set_info(constants, info.release());
  kx_constants_set_values(constants, values.release());
  return count;
}

}  // namespace tabrinx
