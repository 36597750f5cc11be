// The icosahedron of Fuller's map and the net that it unfolds into, both for the unit sphere.
//
// The faces are numbered from 1 to 20. Two are cut, so that no continent is: face 6 into halves
// along a median, face 17 into a third and the rest. Option chooses the whole net, a face, or one
// of those four parts; each but the first is a "piece".
#pragma once

#include <array>

#include "coordsys/projections/frame/map.h"

namespace tabrinx::fuller {

inline constexpr int kFaceCount = 20;
inline constexpr int kHalvedFace = 6;
inline constexpr int kNotchedFace = 17;

// The values of Option beside the faces. The last two digits are the face.
inline constexpr int kWholeNet = 0;
inline constexpr int kEasternHalf = 106;
inline constexpr int kWesternHalf = 206;
inline constexpr int kTwoThirds = 117;
inline constexpr int kOneThird = 217;

// Every corner and centre of a triangle of the net lies on a grid, in quarters of a triangle's side
// and sixths of its height.
struct GridPoint {
  constexpr XY InPlane() const { return {x * 0.2767871794485226, y * 0.15980315256284178}; }

  int x;
  int y;
};

// The corners of the net's triangles, numbered from 1 to 26 in rows from the upper left.
XY NetPoint(int number);

// From 1 to 12 the vertices, 0 the centre of face 17 and 13 the end of the median of face 6. From
// 14 on, where edges cross the antimeridian; then the north and the south pole.
LonLat SpherePoint(int number);
inline constexpr int kFirstOnAntimeridian = 14;
inline constexpr int kFirstPole = 20;

// How a ring on the globe is made continuous in longitude.
enum Unwrapping { kAsComputed, kEastward, kWestward, kAroundNorthPole, kAroundSouthPole };

struct Piece {
  int option;
  int cornerCount;
  std::array<int, 4> spherePoints;
  std::array<int, 4> netPoints;
  Unwrapping unwrapping;
};

// Null for the whole net, which is what any Option without a meaning stands for.
const Piece* PieceOf(const MapParameters& p);
int OptionOf(const MapParameters& p);

}  // namespace tabrinx::fuller
