#include "schema/classtable.h"

#include "schema/fidset.h"
#include "schema/fieldset.h"
#include "schema/geometrydef.h"
#include "schema/indexset.h"
#include "schema/rasterdef.h"
#include "system/classregistry.h"
#include "system/envelope.h"
#include "system/geometryenvironment.h"
#include "system/memoryblobstream.h"
#include "system/spatialreferenceenvironment.h"
#include "system/unknowncoordinatesystem.h"

namespace tabrinx {

void InitClassRegistryTable() {
  RegisterClass<MemoryBlobStream>(u"MemoryBlobStream");
  RegisterClass<GeometryEnvironment>(u"GeometryEnvironment");
  RegisterClass<SpatialReferenceEnvironment>(u"SpatialReferenceEnvironment");
  RegisterClass<UnknownCoordinateSystem>(u"UnknownCoordinateSystem");
  RegisterClass<QARV::Envelope>(u"Envelope");
  RegisterClass<Field>(u"Field");
  RegisterClass<FieldSet>(u"Fields");
  RegisterClass<Index>(u"Index");
  RegisterClass<IndexSet>(u"Indexes");
  RegisterClass<GeometryDef>(u"GeometryDef");
  RegisterClass<FIDSet>(u"FIDSet");
  RegisterClass<RasterDef>(u"RasterDef");
}

}  // namespace tabrinx
