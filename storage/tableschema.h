#pragma once

#include <cmath>
#include <cstdint>

#include "system/interfaceptr.h"
#include "system/nanvalues.h"
#include "system/shapetype.h"
#include "system/wksenvelope.h"

namespace tabrinx {

struct IField;
struct IFields;
struct ISpatialReference;

inline constexpr int32_t kNoField = -1;

// How the values of a raster field are kept. The numbers are stored in table headers.
enum RasterKind : uint8_t { ReferencedRaster = 0, ManagedRaster = 1, FunctionRaster = 2 };

RasterKind RasterKindOfField(IField* field);

// A table's field set and what follows from it. A value; its copies share the field set.
struct TableSchema {
  TableSchema();
  // Finds the special fields. E_INVALIDARG when a field or a geometry definition is missing.
  static HRESULT FromFields(IFields* fields, TableSchema* schema);
  TableSchema(const TableSchema&);
  TableSchema& operator=(const TableSchema&);
  ~TableSchema();

  InterfacePtr<IFields> fields;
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

  // A digest of the fields' names and types, never 0. Values and cursors that were made for
  // another generation do not fit the table.
  uint64_t generation = 0;
};

// The least and greatest of some values; NaN while there are none.
struct ValueRange {
  double minimum = NaNDouble;
  double maximum = NaNDouble;

  bool IsEmpty() const { return std::isnan(minimum); }
  bool Contains(const ValueRange& other) const {
    return other.IsEmpty() || (minimum <= other.minimum && other.maximum <= maximum);
  }
  void Union(const ValueRange& other) {
    minimum = std::fmin(minimum, other.minimum);
    maximum = std::fmax(maximum, other.maximum);
  }
};

// The bounds of one shape, or of all shapes that a table has held since it was last empty.
struct TableExtent {
  WKSEnvelope envelope;
  ValueRange z;
  ValueRange m;

  bool Contains(const TableExtent& other) const {
    return (other.envelope.IsEmpty() || envelope.Contains(other.envelope)) && z.Contains(other.z) &&
           m.Contains(other.m);
  }
  void Union(const TableExtent& other) {
    envelope.Union(other.envelope);
    z.Union(other.z);
    m.Union(other.m);
  }
};

}  // namespace tabrinx
