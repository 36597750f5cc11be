#pragma once

#include <cstdint>

#include "schema/field_set.h"
#include "system/planar/shape_type.h"
#include "system/references/spatial_reference.h"

namespace tabrinx {

// What FieldSet::Find answers too.
inline constexpr int32_t kNoField = kNoPosition;

// How the values of a raster field are kept. The numbers are stored in table headers.
enum RasterKind : uint8_t { ReferencedRaster = 0, ManagedRaster = 1, FunctionRaster = 2 };

RasterKind RasterKindOfField(const Field& field);

// How a table stores its values; fixed when it is created.
struct StorageOptions {
  bool utf8 = true;  // else UTF-16
  bool compressedGeometry = true;
  bool geometryOutOfLine = false;
  bool blobOutOfLine = false;
  bool rasterOutOfLine = false;  // only for rasters that are defined by a function
};

// A table's field set and what follows from it. A value; its copies share the field set.
struct TableSchema {
  // Finds the special fields. Refuses a set that lacks a field or a geometry definition, or has two
  // of a kind of which a table can have one.
  static HRESULT FromFields(IFields* fields, TableSchema* schema);

  // Only for a table with a shape field.
  GeometryDef& GetGeometryDef() const { return *fields->At(shapeField)->GetGeometryDef(); }

  InterfacePtr<FieldSet> fields;
  int32_t fieldCount = 0;
  int32_t oidField = kNoField;
  int32_t shapeField = kNoField;
  int32_t rasterField = kNoField;
  int32_t globalIdField = kNoField;
  RasterKind rasterKind = ReferencedRaster;

  GeometryType geometryType = GeometryType::kNull;
  bool hasZ = false;
  bool hasM = false;
  InterfacePtr<ISpatialReference> spatialReference;

  // A digest of the fields' names, types and nullability, never 0. Values and cursors that were
  // made for another generation do not fit the table.
  uint64_t generation = 0;
};

}  // namespace tabrinx
