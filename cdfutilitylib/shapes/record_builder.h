// Puts together the shape records of a column, in the layout of docs/formats/geometry.md.
#pragma once

#include <cstdint>
#include <span>

#include "cdfutilitylib/format/column.h"
#include "cdfutilitylib/format/size_budget.h"
#include "cdfutilitylib/shapes/curve_box.h"
#include "system/planar/shape_type.h"
#include "system/planar/wks_point.h"

namespace tabrinx::cdf {

// The basic type where that can say it all, else the general one with its bits. A multipatch is
// always general and has Z.
uint32_t MakeShapeType(GeometryType type, bool hasZ, bool hasM, bool hasCurves, bool hasIDs);

// What a decoder has found of one shape. The elements stay the decoder's. A shape has Z values, M
// values or ids when it has one for each point, and else none.
struct ShapeContent {
  GeometryType type = GeometryType::kNull;
  std::span<const WKSPoint> points;
  std::span<const uint32_t> partEnds;  // rising; the last is the number of points
  std::span<const double> zs;
  std::span<const double> ms;
  std::span<const int32_t> ids;
  std::span<const Curve> curves;  // only polylines and polygons have a place for them

  // Of a multipatch. Without them, its parts have the type 0, and it has no normals, textures and
  // materials, which the tail holds with their count words as in the record.
  std::span<const uint32_t> partTypes;
  std::span<const uint8_t> tail;
};

// Builds one column after another. Belongs to a decoder, and keeps its room between columns, so
// that each gets one allocation of its exact size.
class ShapeColumnBuilder {
 public:
  void Begin();
  // Adds the next record, with its box and ranges; a shape that is empty becomes a null. Throws
  // Error when the content is no shape of its type, or the budget is used up.
  void Append(const ShapeContent& shape, SizeBudget& budget);
  // Gives the column its values and nulls.
  void Finish(Column* column) const;

 private:
  Shapes m_shapes;
};

}  // namespace tabrinx::cdf
