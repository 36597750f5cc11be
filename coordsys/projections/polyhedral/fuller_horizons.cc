// The horizons of Fuller's map. For the whole net they are the cuts on the globe and the edge of
// the net; for a piece, its own edge in both.

#include "coordsys/projections/frame/cuts.h"
#include "coordsys/projections/polyhedral/fuller.h"

namespace tabrinx::fuller {
namespace {

constexpr int kPointsPerEdge = 260;

// A cut is pointed where it ends, and rounded where others go on from it.
enum FarEnd { kRounded, kPointed };

struct Cut {
  int from;  // sphere points
  int to;
  FarEnd farEnd;
  Unwrapping unwrapping;
  int wrap;
};

// clang-format off
constexpr Cut kCuts[] = {
    {1, 2, kRounded, kAsComputed, KX_WRAP_BOTH},
    {1, 5, kRounded, kAsComputed, KX_WRAP_WEST},
    {2, 13, kRounded, kAsComputed, KX_WRAP_EAST},
    {12, 0, kRounded, kAsComputed, KX_WRAP_EAST},
    {7, 12, kRounded, kEastward, KX_WRAP_EAST},
    {7, 13, kRounded, kEastward, KX_WRAP_EAST},
    {1, 6, kPointed, kAsComputed, KX_WRAP_WEST},
    {2, 3, kPointed, kAsComputed, KX_WRAP_EAST},
    {2, 8, kPointed, kAsComputed, KX_WRAP_EAST},
    {5, 4, kPointed, kAsComputed, KX_WRAP_BOTH},
    {7, 11, kPointed, kEastward, KX_WRAP_EAST},
    {0, 9, kPointed, kAsComputed, KX_WRAP_EAST},
    {12, 10, kPointed, kEastward, KX_WRAP_EAST},
};
// clang-format on

struct NetCorner {
  int point;
  // In degrees: the direction that halves the inner angle, and that angle.
  int inward;
  int angle;
};

// Clockwise.
constexpr NetCorner kNetCorners[] = {
    {1, -30, 60},   {2, -90, 180}, {3, -150, 60},   {8, -150, 300}, {9, -60, 240}, {4, -90, 60},
    {10, -90, 300}, {5, -90, 60},  {11, -165, 150}, {18, 135, 90},  {17, 90, 180}, {16, 150, 300},
    {26, 150, 60},  {25, 60, 120}, {15, 90, 300},   {24, 105, 90},  {21, 30, 120}, {14, 60, 300},
    {20, 150, 240}, {23, 135, 90}, {22, 30, 60},    {19, 15, 270},  {12, -15, 30}, {13, -30, 300},
    {6, -30, 60},   {7, -30, 300}};

void Unwrap(LonLatPath* ring, Unwrapping unwrapping) {
  for (LonLat& point : *ring) {
    if (unwrapping == kEastward && point.lon < 0) point.lon += kTwoPi;
    if (unwrapping == kWestward && point.lon > 0) point.lon -= kTwoPi;
  }
}

kx_horizon* NewCut(const Cut& cut) {
  constexpr double kHalfWidth = 50.0 / 6378137;  // 50 metres on the Earth
  const LonLatPath arc = GreatArc(SpherePoint(cut.from), SpherePoint(cut.to), kPointsPerEdge);
  LonLatPath ring;
  const auto appendHalfCircle = [&ring](LonLat end, LonLat otherEnd) {
    constexpr int kSteps = 12;
    const double right = AzimuthOfArc(end, otherEnd) + kHalfPi;
    for (int i = 0; i <= kSteps; ++i)
      ring.push_back(EndOfArc(end, right + i * (kPi / kSteps), kHalfWidth));
  };

  appendHalfCircle(arc.front(), arc.back());
  LonLatPath rightSide = {ring.front()};
  for (int i = 1; i < kPointsPerEdge - 1; ++i) {
    const double ahead = AzimuthOfArc(arc[i], arc.back());
    ring.push_back(EndOfArc(arc[i], ahead - kHalfPi, kHalfWidth));
    rightSide.push_back(EndOfArc(arc[i], ahead + kHalfPi, kHalfWidth));
  }
  if (cut.farEnd == kRounded) {
    appendHalfCircle(arc.back(), arc.front());
  } else {
    ring.push_back(arc.back());
  }
  ring.insert(ring.end(), rightSide.rbegin(), rightSide.rend());
  Unwrap(&ring, cut.unwrapping);
  return NewExcludedRing(ring, cut.wrap);
}

// Without a closing point.
LonLatPath EdgeOf(const Piece& piece) {
  LonLatPath ring;
  for (int i = 0; i < piece.cornerCount; ++i) {
    const LonLat next = SpherePoint(piece.spherePoints[(i + 1) % piece.cornerCount]);
    const LonLatPath arc = GreatArc(SpherePoint(piece.spherePoints[i]), next, kPointsPerEdge);
    ring.insert(ring.end(), arc.begin(), arc.end() - 1);
  }
  return ring;
}

// The edge of a face around a pole (1 or -1) twice over, from a turn east of its last point before
// longitude 0 to a turn west of it, or the other way round in the south, and back along the pole.
LonLatPath AroundPole(LonLatPath edge, double pole) {
  const auto beyond =
      std::ranges::find_if(edge, [pole](LonLat point) { return pole * point.lon < 0; });
  std::ranges::rotate(edge, beyond - 1);
  const LonLat start = edge.front();
  const double turn = pole * kTwoPi;
  for (LonLat& point : edge) {
    if (pole * point.lon <= pole * start.lon) point.lon += turn;
  }
  LonLatPath ring = edge;
  for (const LonLat point : edge) ring.push_back({point.lon - turn, point.lat});
  ring.insert(ring.end(), {{start.lon - turn, start.lat},
                           {start.lon - turn, pole * kHalfPi},
                           {start.lon + turn, pole * kHalfPi},
                           edge.front()});
  return ring;
}

kx_horizon* NewPieceRegion(const Piece& piece) {
  LonLatPath ring = EdgeOf(piece);
  if (piece.unwrapping == kAroundNorthPole) return NewValidRing(AroundPole(ring, 1));
  if (piece.unwrapping == kAroundSouthPole) return NewValidRing(AroundPole(ring, -1));
  ring.push_back(ring.front());
  Unwrap(&ring, piece.unwrapping);
  return NewValidRing(ring, WrapOfPath(ring));
}

// A little inside the edge of the net, and in an arc around each corner that points inward.
LonLatPath NetOutline(double radius) {
  constexpr double kArcStep = 7.5;  // degrees
  const double inset = radius < 1e3 ? 0.01 : radius < 1e7 ? 0.1 : 1.0;
  LonLatPath ring;
  for (const NetCorner& corner : kNetCorners) {
    const auto append = [&](double degrees, double distance) {
      const XY point = NetPoint(corner.point);
      const SinCos way = SinCos::Of(degrees * kRadiansPerDegree);
      ring.push_back(
          {radius * point.x + distance * way.cos, radius * point.y + distance * way.sin});
    };
    const double arc = corner.angle - 180;
    if (arc <= 0) {
      append(corner.inward, inset / std::sin(corner.angle * kRadiansPerDegree / 2));
      continue;
    }
    for (int i = 0; i * kArcStep <= arc; ++i) append(corner.inward - arc / 2 + i * kArcStep, inset);
  }
  return ring;
}

LonLatPath PieceOutline(const Piece& piece, double radius) {
  LonLatPath ring;
  for (int i = 0; i < piece.cornerCount; ++i) {
    const XY point = NetPoint(piece.netPoints[i]);
    ring.push_back({radius * point.x, radius * point.y});
  }
  return ring;
}

}  // namespace

kx_horizon* Region(const double* spheroid, double* values) {
  if (const Piece* piece = PieceOf(MapParameters(spheroid, values))) return NewPieceRegion(*piece);
  HorizonParts cuts;
  for (const Cut& cut : kCuts) cuts.Add(NewCut(cut));
  return cuts.Finish();
}

kx_horizon* Outline(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  const Piece* piece = PieceOf(p);
  LonLatPath ring = piece ? PieceOutline(*piece, p.a) : NetOutline(p.a);
  ring.push_back(ring.front());
  return NewValidRing(ring);
}

}  // namespace tabrinx::fuller
