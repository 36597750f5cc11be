// The two children of a Field element that describe a column of shapes or of rasters:
//
//   GeometryDef   AvgNumPoints, GeometryType, HasM, HasZ, SpatialReference, GridSize0 to GridSize2
//   RasterDef     Description, IsByRef, SpatialReference, IsByFunction
//
// The readers leave the default for a child that is missing, and pass on what the reader of the
// spatial reference throws.
#pragma once

#include <libxml/tree.h>

#include <string_view>

#include "schema/geometry_def.h"
#include "schema/raster_def.h"
#include "xml/namespaces.h"

namespace tabrinx::XMLImplementation {

// Such as "qarvGeometryPoint"; empty for a type that no table can hold.
std::string_view GeometryTypeName(GeometryType type);

// Throws E_FAIL for a GeometryType that is none.
InterfacePtr<GeometryDef> ReadGeometryDefElement(const xmlNode* element);
InterfacePtr<RasterDef> ReadRasterDefElement(const xmlNode* element);

// Appends the element.
void WriteGeometryDefElement(xmlNode* fieldElement, const GeometryDef& geometry);
// Appends the element. Documents before version 10 know no IsByFunction.
void WriteRasterDefElement(xmlNode* fieldElement, const RasterDef& raster,
                           NamespaceVersion version);

}  // namespace tabrinx::XMLImplementation
