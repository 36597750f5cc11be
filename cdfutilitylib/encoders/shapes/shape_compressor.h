// A chunk of shapes:
//
//   32 bits          the chunk marker
//   3 bits           the block has a step of its own; it is exact; no shape has points
//   stream headers   of the streams of point_coder.h
//   headers          of Z, M, ids and multipatch extras (modifier_compressor.h)
//   padding          to the next byte
//   double           the step, if the block has its own
//   32 bits          the number of points of all shapes
//   values           the residuals of all points, then their corrections (point_coder.h)
//   value            the number of shapes
//   for each shape   the numbers of its parts, points and curves; all 0 for a null or empty one
//                    if it has curves, the bytes that they and their count take in a record
//                    in a block of multipatches, the bytes that its tail takes
//                    for each curve: start index, type, parameters, and for an arc its flags
//                    if it has points: its Z, M, ids and extras, the sizes of all parts but the
//                    last, and the points, part by part
//
// If no shape has points, the three bits are followed only by:
//
//   1 bit            some shape is empty, not null; if so:
//   padding          to the next byte
//   32 bits          the number of shapes
//   1 bit each       the shape is empty, not null
#pragma once

#include <cstdint>

#include "cdfutilitylib/encoders/compressor.h"
#include "system/planar/shape_type.h"

namespace tabrinx::cdf {

// Encodes columns of shapes of one geometry type, not only polylines, with codes of int32_t or
// int64_t. Unless `exact`, x, y and Z are rounded to their resolutions and M is cut to thousandths.
// With 32-bit codes not even an exact chunk keeps every bit of x, y and the curves.
template <typename T>
class CDFPolylineCompressor final : public ICDFCompressor {
 public:
  CDFPolylineCompressor(GeometryType type, double xyResolution, double zResolution, bool exact)
      : m_type(type), m_xyResolution(xyResolution), m_zResolution(zResolution), m_exact(exact) {}

  CdfFieldType GetFieldType() const override { return CdfFieldType::kGeometry; }

 private:
  void WriteChunk(const Column& column, CdfWrtBitStream* writer) override;

  GeometryType m_type;
  double m_xyResolution;
  double m_zResolution;
  bool m_exact;
};

extern template class CDFPolylineCompressor<int32_t>;
extern template class CDFPolylineCompressor<int64_t>;

}  // namespace tabrinx::cdf
