// Shapes of every kind, built as a user builds them.
#pragma once

#include <cstring>
#include <memory>
#include <vector>

#include "api/tabrinxapi.h"

namespace TabrinxAPI {

using Bytes = std::vector<std::uint8_t>;

inline Bytes BytesOf(const ShapeBuffer& shape) {
  return {shape.buffer, shape.buffer + shape.usedSize};
}
// The buffer must be new. Its block is no larger than the bytes, so the sanitizers see an overrun.
void Fill(ShapeBuffer& shape, const Bytes& bytes);

// The doubles of a shape may be unaligned.
inline void Put(double* values, int index, double value) {
  std::memcpy(reinterpret_cast<char*>(values) + index * sizeof value, &value, sizeof value);
}
inline double At(const double* values, int index) {
  double value = 0;
  std::memcpy(&value, reinterpret_cast<const char*>(values) + index * sizeof value, sizeof value);
  return value;
}

// Every basic type, and the general ones with every choice of the bits that they can have.
std::vector<ShapeType> AllShapeTypes();

// A shape with a value of its own in every place; all are multiples of 1/4. Unless it is
// `finished`, neither CalculateExtent nor PackCurves was called.
std::unique_ptr<ShapeBuffer> SampleShape(ShapeType type, bool finished = true);

// A polyline or polygon with these parts, unfinished.
std::unique_ptr<MultiPartShapeBuffer> PolyShape(ShapeType type,
                                                const std::vector<std::vector<Point>>& parts);
// A closed, clockwise ring.
std::vector<Point> Ring(double xMin, double yMin, double xMax, double yMax);

}  // namespace TabrinxAPI
