// The tree of an NTv2 grid's sub-grids: linking it, clipping it and walking it.
#pragma once

#include "coordsys/transformations/ntv2/ntv2.h"

namespace tabrinx {

// Both return a result code. The second needs the links, and builds them anew.
int LinkSubgrids(kx_ntv2& grid);
int ClipSubgrids(kx_ntv2& grid, const DegreeBox& box);

// The sub-grid behind this one, depth first, or null. A file can nest them too deep for recursion.
kx_ntv2_subgrid* NextInTree(const kx_ntv2_subgrid* subgrid);

inline bool Ntv2Below(double a, double b) { return IsBelow(a, b, KX_NTV2_TOLERANCE); }
inline bool Ntv2Equal(double a, double b) { return kx_double_eq(a, b, KX_NTV2_TOLERANCE); }
inline bool Ntv2Overlaps(const GridAxis& axis, double low, double high) {
  return Ntv2Below(low, axis.max) && Ntv2Below(axis.min, high);
}

}  // namespace tabrinx
