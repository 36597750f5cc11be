/*
 * Registers twelve classes from the schema and system headers, each through RegisterClass under a
 * UTF-16 name.
 */
#include "schema/class_table.h"

#include "schema/fid_set.h"
#include "schema/field_set.h"
#include "schema/geometry_def.h"
#include "schema/index_set.h"
#include "schema/raster_def.h"
#include "system/geometry/envelope.h"
#include "system/geometry/geometry_environment.h"
#include "system/objects/class_registry.h"
#include "system/objects/memory_blob_stream.h"
#include "system/references/spatial_reference_environment.h"
#include "system/references/unknown_coordinate_system.h"

namespace tabrinx {

void InitClassRegistryTable() {
  RegisterClass<MemoryBlobStream>(u"MemoryBlobStream");
  RegisterClass<GeometryEnvironment>(u"GeometryEnvironment");
  RegisterClass<SpatialReferenceEnvironment>(u"SpatialReferenceEnvironment");
  RegisterClass<UnknownCoordinateSystem>(u"UnknownCoordinateSystem");
  // The name leaves out the namespace.
  RegisterClass<QARV::Envelope>(u"Envelope");
  RegisterClass<Field>(u"Field");
  // The name need not be that of the type: FieldSet goes by "Fields" and IndexSet by "Indexes".
  // Renaming a type therefore does not change the name it is registered under.
  RegisterClass<FieldSet>(u"Fields");
  RegisterClass<Index>(u"Index");
  RegisterClass<IndexSet>(u"Indexes");
  RegisterClass<GeometryDef>(u"GeometryDef");
  RegisterClass<FIDSet>(u"FIDSet");
  RegisterClass<RasterDef>(u"RasterDef");
}

}  // namespace tabrinx
