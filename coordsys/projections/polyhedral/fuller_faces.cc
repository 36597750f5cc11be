// The pieces of Fuller's map as plain polygons in longitude and latitude, and the same on the map.
// A piece that crosses the antimeridian or holds a pole takes two rings.

#include "coordsys/geodesy/lines/geodesic.h"
#include "coordsys/projections/frame/cuts.h"
#include "coordsys/projections/frame/outline.h"
#include "coordsys/projections/polyhedral/fuller.h"

namespace tabrinx::fuller {
namespace {

// Sphere points, the first repeated. A negative one is taken at longitude -180 instead of 180.
using Corners = std::initializer_list<int>;

struct PieceRings {
  int option;
  Corners first;
  Corners second = {};
};

// clang-format off
const PieceRings kRings[] = {
    {1, {2, 1, 3, 2}},
    {2, {1, 4, 3, 1}},
    {3, {1, 5, 4, 1}},
    {4, {1, 6, 5, 1}},
    {5, {1, 2, 6, 1}},
    {7, {2, 3, 8, 2}},
    {8, {3, 9, 8, 3}},
    {9, {3, 4, 9, 3}},
    {11, {4, 5, 10, 4}},
    {12, {5, 11, 10, 5}},
    {13, {5, 6, 11, 5}},
    {14, {6, 7, 11, 6}},
    {17, {8, 9, 12, 8}},
    {117, {8, 9, 0, 12, 8}},
    {206, {2, 8, 13, 2}},
    {217, {9, 12, 0, 9}},
    {106, {14, 19, 2, 13, 14}, {-19, -14, 7, -19}},
    {16, {15, 14, 8, 12, 15}, {-14, -15, 7, -14}},
    {18, {16, 17, 12, 9, 16}, {-17, -16, 10, -17}},
    {19, {17, 18, 12, 17}, {-18, -17, 10, 11, -18}},
    {20, {18, 15, 12, 18}, {-15, -18, 11, 7, -15}},
    {6, {14, 19, 2, 8, 14}, {-19, -14, 7, -19}},
    {10, {20, 16, 9, 4, 20}, {20, 4, 10, -16, -20}},
    {15, {21, 2, 19, 21}, {-21, -19, 7, 6, 2, 21}},
};
// clang-format on

constexpr int kPiecesOfNet[] = {1,  2,  3,   4,   5,   106, 7,  8,  9,  11, 12,
                                13, 14, 117, 217, 206, 16,  18, 19, 20, 10, 15};

bool AtPole(int corner) { return std::abs(corner) >= kFirstPole; }
bool IsVertex(int corner) { return std::abs(corner) < kFirstOnAntimeridian; }

double LongitudeOf(int corner) {
  return IsVertex(corner) ? SpherePoint(corner).lon : std::copysign(kPi, corner);
}

// With a point every quarter degree.
LonLatPath Edge(int from, int to) {
  const LonLat start = SpherePoint(std::abs(from));
  const LonLat end = SpherePoint(std::abs(to));
  double arc;
  kx_geodesic_inverse(1, 0, start.lon, start.lat, end.lon, end.lat, &arc, nullptr, nullptr);
  LonLatPath edge = GreatArc(start, end, StepCount(arc / kRadiansPerDegree, 0.25).value_or(1) + 1);

  // The longitude of a pole, and the side of the antimeridian, are the ring's to choose.
  const double lon = LongitudeOf(AtPole(from) ? to : from);
  const bool alongMeridian = AtPole(from) || AtPole(to) || (!IsVertex(from) && !IsVertex(to));
  for (LonLat& point : std::span(edge).first(alongMeridian ? edge.size() : 1)) point.lon = lon;
  return edge;
}

LonLatPath Ring(Corners corners) {
  LonLatPath ring;
  LonLat end = {};
  for (const int* corner = corners.begin(); corner + 1 != corners.end(); ++corner) {
    const LonLatPath edge = Edge(corner[0], corner[1]);
    ring.insert(ring.end(), edge.begin(), edge.end() - 1);
    end = edge.back();
  }
  if (AtPole(*corners.begin())) {
    // The ring leaves the pole on one meridian and comes back on another; it closes along the pole.
    ring.erase(ring.begin());
    ring.insert(ring.end(), {end, {ring.front().lon, end.lat}});
  }
  ring.push_back(ring.front());
  return ring;
}

// The list of newPart(piece, corners) for each ring of the pieces that Option chooses.
template <class NewPart>
kx_horizon* NewFaces(const MapParameters& p, NewPart newPart) {
  const int chosen[] = {OptionOf(p)};
  HorizonParts parts;
  for (const int piece : chosen[0] == kWholeNet ? std::span<const int>(kPiecesOfNet) : chosen) {
    const PieceRings& rings = *std::ranges::find(kRings, piece, &PieceRings::option);
    parts.Add(newPart(piece, rings.first));
    if (rings.second.size() > 0) parts.Add(newPart(piece, rings.second));
  }
  return parts.Finish();
}

}  // namespace

kx_horizon* FacesOnGlobe(const double* spheroid, double* values) {
  return NewFaces(MapParameters(spheroid, values), [](int, Corners corners) {
    const LonLatPath ring = Ring(corners);
    return NewValidRing(ring, WrapOfPath(ring));
  });
}

kx_horizon* FacesOnMap(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  return NewFaces(p, [&p](int piece, Corners corners) {
    LonLatPath ring = Ring(corners);
    // The second point at a pole falls onto the first. Face 6 whole is one point short as well.
    if (AtPole(*corners.begin()) || piece == kHalvedFace) ring.erase(ring.end() - 2);
    // With the piece as its Option the map keeps the points of its edge from the neighbours.
    return ProjectOutline<Map>(NewValidRing(ring), p.With(KX_SLOT_OPTION, piece));
  });
}

}  // namespace tabrinx::fuller
