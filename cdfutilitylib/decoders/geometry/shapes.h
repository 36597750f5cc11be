// A column of shapes. Its streams are 64 bits wide, or 32 if the field says so.
//
//   1 bit    has residuals
//   1 bit    exact: has corrections
//   1 bit    no shape has points; then only this follows:
//              1 bit  some are empty, not null; then: align, 32 bits record count, 1 bit for each
//   header   7 times, for the coordinates and curve parameters (coordinates.h)
//   header   record count
//   header   part counts
//   header   point counts and part sizes
//   header   what is not a parameter of curves
//   header   residuals; only with residuals
//   header   corrections; only when exact
//   4 bits and headers of the values beside x and y (modifiers.h)
//   align
//   the prologue of the coordinates (coordinates.h)
//   the record count
//
// Then for each record:
//
//   part count p, point count n, curve count; unless that is 0, the curves' size in bytes
//   the size of a multipatch's tail (modifiers.h)
//   for each curve: the index of its first point, its type, its parameters, its bits if it has any
//   unless n is 0: the values beside x and y, p - 1 part sizes, and the points of each part
//
// A point or multipoint can have p = 0, and is then read as one part.
#pragma once

#include <memory>

#include "cdfutilitylib/decoders/decompressor.h"

namespace tabrinx::cdf {

// Its columns are of Shapes, in which a shape without points is null.
std::unique_ptr<ICDFDecompressor> CreateGeometryDecompressor(const TableInfo& table,
                                                             const field_info_t& field);

}  // namespace tabrinx::cdf
