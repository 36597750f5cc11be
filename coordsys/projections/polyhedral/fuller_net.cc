/*
 * Holds the geometry of the icosahedron in constant tables and finds the piece that Option asks
 * for. Points of the net and of the sphere are numbered separately, and a piece names its corners
 * in both numberings, so reordering either table also changes the cuts, rings and net corners that
 * other code lists by number. The two corner lists of a piece are read as separate rings and need
 * not begin at the same corner.
 */
#include "coordsys/projections/polyhedral/fuller_net.h"

namespace tabrinx::fuller {
namespace {

// Point 1 at (-7, 9) comes out at about (-1.938, 1.438). Point 20, the centre of face 17, is the
// mean of its corners 13, 14 and 23: x = (-7 - 3 - 5) / 3 = -5 and y = (-3 - 3 - 9) / 3 = -5.
constexpr GridPoint kNetPoints[] = {
    {-7, 9},  {-3, 9},  {1, 9},    {5, 9},   {9, 9},   {-9, 3},  {-5, 3}, {-1, 3}, {3, 3},
    {7, 3},   {11, 3},  {-11, -3}, {-7, -3}, {-3, -3}, {1, -3},  {5, -3}, {9, -3}, {11, -3},
    {-8, -6}, {-5, -5}, {-3, -7},  {-9, -9}, {-5, -9}, {-1, -9}, {3, -9}, {7, -9}};

// In radians. The vertices form antipodal pairs, such as 1 and 12, with opposite latitudes and
// longitudes pi apart. The order counts, since kFirstOnAntimeridian and kFirstPole tell the kinds
// of point apart by number.
constexpr LonLat kSpherePoints[] = {
    {2.408163135023824, 0.07906611869194431},   // 0
    {-0.09154933611831, 0.04015796681551356},   // 1
    {0.6374205915920295, -0.8744658343327059},  // 2
    {1.015043447221943, 0.1823405689792388},    // 3
    {0.1838913627782051, 1.129228026040331},    // 4
    {-1.17168013348672, 0.413955888742599},     // 5
    {-1.007054978400728, -0.6824237375297829},  // 6
    {-2.957701290811588, -1.129228026040331},   // 7
    {1.969912520103073, -0.4139558887425988},   // 8
    {2.134537675189065, 0.6824237375297829},    // 9
    {-2.504172061997763, 0.8744658343327061},   // 10
    {-2.126549206367851, -0.1823405689792385},  // 11
    {3.050043317471483, -0.04015796681551367},  // 12
    {2.363005911721598, -0.8754529085432856},   // 13
    {kPi, -1.122184401755338},                  // 14
    {kPi, -0.6358628385013074},                 // 15
    {kPi, 0.9824080928728772},                  // 16
    {kPi, 0.127571313122641},                   // 17
    {kPi, -0.056962465614681844},               // 18
    {kPi, -1.282554680535921},                  // 19
    {0.0, kHalfPi},                             // 20
    {0.0, -kHalfPi},                            // 21
};

// clang-format off
constexpr Piece kPieces[] = {
    {1, 3, {1, 3, 2}, {1, 2, 7}, kAsComputed},
    {2, 3, {1, 4, 3}, {2, 8, 7}, kAsComputed},
    {3, 3, {1, 5, 4}, {2, 3, 8}, kAsComputed},
    {4, 3, {1, 6, 5}, {4, 10, 9}, kAsComputed},
    {5, 3, {1, 2, 6}, {5, 11, 10}, kAsComputed},
    {6, 3, {2, 8, 7}, {6, 13, 12}, kEastward},
    {7, 3, {2, 3, 8}, {6, 7, 13}, kAsComputed},
    {8, 3, {3, 9, 8}, {7, 14, 13}, kAsComputed},
    {9, 3, {3, 4, 9}, {7, 8, 14}, kAsComputed},
    {10, 3, {4, 10, 9}, {8, 15, 14}, kAroundNorthPole},
    {11, 3, {4, 5, 10}, {8, 9, 15}, kAsComputed},
    {12, 3, {5, 11, 10}, {9, 16, 15}, kAsComputed},
    {13, 3, {5, 6, 11}, {9, 10, 16}, kAsComputed},
    {14, 3, {6, 7, 11}, {10, 17, 16}, kAsComputed},
    {15, 3, {6, 2, 7}, {10, 11, 17}, kAroundSouthPole},
    {16, 3, {7, 8, 12}, {13, 23, 22}, kEastward},
    {17, 3, {8, 9, 12}, {13, 14, 23}, kAsComputed},
    {18, 3, {9, 10, 12}, {14, 15, 24}, kEastward},
    {19, 3, {10, 11, 12}, {15, 16, 25}, kWestward},
    {20, 3, {7, 12, 11}, {16, 26, 25}, kWestward},
    {106, 3, {2, 13, 7}, {11, 18, 17}, kEastward},
    {117, 4, {12, 8, 9, 0}, {13, 14, 20, 23}, kAsComputed},
    {206, 3, {2, 8, 13}, {12, 13, 19}, kAsComputed},
    {217, 3, {0, 9, 12}, {14, 24, 21}, kAsComputed},
};
// clang-format on

}  // namespace

XY NetPoint(int number) { return kNetPoints[number - 1].InPlane(); }

// The number is the index itself, as 0 is a point too. The signed corners of a ring must lose
// their sign first.
LonLat SpherePoint(int number) { return kSpherePoints[number]; }

const Piece* PieceOf(const MapParameters& p) {
  const Piece* piece = std::ranges::find(kPieces, ChoiceOf(p[KX_SLOT_OPTION]), &Piece::option);
  // No row has option 0, so the whole net and an unknown 99 both end here.
  return piece == std::end(kPieces) ? nullptr : piece;
}

// An unknown Option becomes 0, so the result is 0 or the option of a row above. NewFaces looks it
// up in kRings without a check for a miss, so a new piece needs a row there as well.
int OptionOf(const MapParameters& p) {
  const Piece* piece = PieceOf(p);
  return piece ? piece->option : kWholeNet;
}

}  // namespace tabrinx::fuller
