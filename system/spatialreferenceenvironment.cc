/*
 * Turns a definition text into a spatial reference, through a factory that the free function makes
 * for one call.
 */
#include "system/spatialreferenceenvironment.h"

#include "system/unknowncoordinatesystem.h"

namespace tabrinx {

HRESULT SpatialReferenceEnvironment::CreateSpatialReference(TextView text,
                                                            ISpatialReference** reference,
                                                            int32_t*) {
  // The match is with the whole text; on E_NOTIMPL `reference` is left unwritten.
  if (text != UnknownCoordinateSystem::kDefinitionText) return E_NOTIMPL;
  return MakeObject<UnknownCoordinateSystem>().CopyTo(reference);
}

HRESULT CreateSpatialReference(TextView text, ISpatialReference** reference) {
  return MakeObject<SpatialReferenceEnvironment>()->CreateSpatialReference(text, reference);
}

}  // namespace tabrinx
