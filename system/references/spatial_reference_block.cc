#include "system/references/spatial_reference_block.h"

#include <algorithm>

#include "coordsys/database/object_codes.h"
#include "system/references/library_memory.h"

namespace tabrinx {

bool SpatialReferenceBlock::Release(bool deleteOnLast) {
  if (m_refCount.fetch_sub(1, std::memory_order_acq_rel) != 1) return false;
  if (deleteOnLast) delete this;
  return true;
}

int32_t SpatialReferenceBlock::ComputeFactoryCode() const {
  if (m_factoryCode == kCodeNotKnownYet) {
    // The look-up leaves its answer in the object, which other threads may be reading.
    const OwnedObject<kx_coordsys> copy = CopyOfLibraryObject(m_coordSys);
    m_factoryCode = std::max(WithLibraryMemory([&] { return kx_unit_code(copy.get()); }), 0);
  }
  return m_factoryCode;
}

}  // namespace tabrinx
