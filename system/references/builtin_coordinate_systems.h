// The geographic and projected coordinate systems that the public API offers by well-known id and
// by name. The tables are constant, made by data/generator from the same definitions as the
// coordinate-system library's own, and independent of that library at run time.

#pragma once

#include <cstdint>

#include "coordsys/database/builtin/text.h"
#include "platform/unicode.h"

namespace tabrinx {

extern const char kBuiltinCoordinateSystemTextBlock[];

struct BuiltinCoordinateSystemRecord {
  // Converts to const char*.
  using Text = TextInBlock<kBuiltinCoordinateSystemTextBlock>;

  int32_t wkid;  // 0 only in the row that ends a table
  Text name;
  Text wkt;
  Text authority;     // "EPSG" or "QARV"
  double unitFactor;  // radians or metres per unit
  // The default XY domain and resolution, in the system's unit.
  double xmin, ymin, xmax, ymax;
  double resolution;
};

// Ascending by wkid. Ids are unique over both tables, names within each.
extern const BuiltinCoordinateSystemRecord BuiltinGeographicCoordinateSystems[];
extern const BuiltinCoordinateSystemRecord BuiltinProjectedCoordinateSystems[];

enum class BuiltinSystemKind : int32_t {
  kGeographic = 0,
  kProjected = 1,
  kUnknown = 2,     // no such id; or the text that stands for the unknown coordinate system
  kUnreadable = 3,  // a text that is none of the above
};

// Each of these stores the row, or null when it finds none. Names compare without ASCII case.

bool FindBuiltinSpatialReferenceByWkid(int32_t wkid, const BuiltinCoordinateSystemRecord** row,
                                       BuiltinSystemKind* kind);
bool FindBuiltinSpatialReferenceByName(TextView name, const BuiltinCoordinateSystemRecord** row);
// Looks for the name that the definition text bears; the rest of it is not compared. The unknown
// coordinate system gives true without a row.
bool ClassifyAndFindBuiltinSpatialReference(TextView wkt, const BuiltinCoordinateSystemRecord** row,
                                            BuiltinSystemKind* kind);

}  // namespace tabrinx
