// KVT_SpatialRefs: one row for each distinct spatial reference that a workspace's tables use.
#pragma once

#include <cstdint>
#include <vector>

#include "storage/table_catalog.h"
#include "system/objects/interface_ptr.h"
#include "system/references/spatial_reference.h"

namespace tabrinx {

struct SpatialReferenceRow {
  int32_t id = 0;
  InterfacePtr<ISpatialReference> reference;
};

// In the order of the ids. A row whose text or precision makes no spatial reference is left out.
HRESULT LoadSpatialReferenceRows(TableCatalog* catalog, std::vector<SpatialReferenceRow>* rows);

// The id of the first row with an equal coordinate system and precision, whatever its tolerances,
// or else of a new row.
HRESULT FindOrAddSpatialReference(TableCatalog* catalog, ISpatialReference* reference,
                                  int32_t* rowId);

}  // namespace tabrinx
