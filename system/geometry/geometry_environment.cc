/*
 * Maps a geometry type to the class that implements it. CreateGeometry does the choosing, and the
 * factory method only turns its null into an error code.
 */
#include "system/geometry/geometry_environment.h"

#include "system/geometry/envelope.h"
#include "system/geometry/shape_geometry.h"

namespace tabrinx {

InterfacePtr<IGeometry> CreateGeometry(GeometryType type) {
  switch (type) {
    case GeometryType::kPoint:
      return MakeObject<QARV::Point>();
    case GeometryType::kMultipoint:
      return MakeObject<QARV::Multipoint>();
    case GeometryType::kPolyline:
      return MakeObject<QARV::Polyline>();
    case GeometryType::kPolygon:
      return MakeObject<QARV::Polygon>();
    case GeometryType::kEnvelope:
      return MakeObject<QARV::Envelope>();
    case GeometryType::kMultiPatch:
      return MakeObject<QARV::MultiPatch>();
    default:
      return nullptr;
  }
}

HRESULT GeometryEnvironment::CreateGeometryByType(GeometryType type, IGeometry** geometry) {
  RETURN_IF_FAILED(CreateGeometry(type).CopyTo(geometry));
  // Read only after CopyTo has succeeded. A type outside the switch leaves null in the output
  // along with E_INVALIDARG.
  return *geometry ? S_OK : E_INVALIDARG;
}

}  // namespace tabrinx
