#include "coordsys/projections/polyhedral/fuller.h"

#include <numbers>
#include <optional>

#include "coordsys/geodesy/vectors.h"
#include "coordsys/projections/frame/corner_extent.h"
#include "coordsys/projections/frame/method.h"
#include "coordsys/projections/polyhedral/plane.h"

namespace tabrinx {
namespace fuller {
namespace {

using std::numbers::sqrt3;

// Of the icosahedron in the unit sphere.
constexpr double kHalfEdge = 0.5257311121191336;
constexpr double kEdgeDistance = 0.8506508083520399;
constexpr double kFaceDistance = 0.7946544722917661;

// Three turns of the globe bring the centre of a face to the north pole and a vertex onto the y
// axis: about the polar axis, about the x axis, and about the polar axis again.
struct FaceTurns {
  double first;
  double tilt;
  double second;
};

constexpr FaceTurns kFaceTurns[kFaceCount] = {
    {-2.077291908981555, 1.801757973853031, -1.185576034523458},   // 1
    {-1.972784525276525, 1.079080901107153, -2.247311285091269},   // 2
    {-1.120192414103419, 0.9706047321480954, 2.524864469470249},   // 3
    {-0.8373668082289278, 1.649862445486841, 1.399909904577838},   // 4
    {-1.38312699649713, 2.176725649891282, 0.1586296528331375},    // 5
    {2.91831368662726, 2.625547581759695, -1.827411210233713},     // 6
    {-2.823512775633688, 1.998166847539455, 1.703075751850868},    // 7
    {3.034242100443246, 1.398051001075497, -1.495912500396974},    // 8
    {-2.819193740185659, 0.7672136794967376, 1.43116806199316},    // 9
    {2.175443985364061, 0.2630484428505735, -0.5228462357039394},  // 10
    {-0.2232789669625335, 0.516045071830098, -1.314181443356081},  // 11
    {0.3180798779561054, 1.143425806050338, 1.438516901738925},    // 12
    {-0.1073505531465477, 1.743541652514296, -1.645680153192819},  // 13
    {0.3223989134041336, 2.374378974093055, 1.710424591596633},    // 14
    {-0.9661486682257328, 2.87854421073922, -2.618746417885854},   // 15
    {2.021400239486374, 2.170987921441698, 0.6167281841195429},    // 16
    {2.304225845360865, 1.491730208102952, 1.741682749011956},     // 17
    {1.758465657092664, 0.9648670036985111, 2.982963000756656},    // 18
    {1.064300744608238, 1.339834679736762, -1.956016619066336},    // 19
    {1.168808128313268, 2.06251175248264, -0.8942813684985254},    // 20
};

// The axes of a face after those turns, in the coordinates of the globe.
struct FaceFrame {
  Vector3 x;
  Vector3 y;
  Vector3 centre;
};

// Face 1 comes first.
const std::array<FaceFrame, kFaceCount>& FaceFrames() {
  static const auto frames = [] {
    std::array<FaceFrame, kFaceCount> all;
    for (int i = 0; i < kFaceCount; ++i) {
      const SinCos first = SinCos::Of(kFaceTurns[i].first);
      const SinCos tilt = SinCos::Of(kFaceTurns[i].tilt);
      const SinCos second = SinCos::Of(kFaceTurns[i].second);
      const Vector3 x = {first.cos, -first.sin, 0};
      const Vector3 level = {first.sin, first.cos, 0};
      const Vector3 up = {0, 0, 1};
      const Vector3 y = tilt.cos * level + tilt.sin * up;
      all[i] = {second.cos * x - second.sin * y, second.sin * x + second.cos * y,
                tilt.cos * up - tilt.sin * level};
    }
    return all;
  }();
  return frames;
}

// How a flat triangle is put into the net: turned, and with its centre moved to a point.
struct Placement {
  SinCos Turn() const {
    constexpr double kSine = sqrt3 / 2;
    constexpr SinCos kSixths[] = {{0, 1},  {kSine, 0.5},   {kSine, -0.5},
                                  {0, -1}, {-kSine, -0.5}, {-kSine, 0.5}};
    return kSixths[(sixths + 6) % 6];
  }

  int sixths;
  GridPoint centre;
};

// Numbered like the faces; those of the two cut faces hold the eastern half and the two thirds.
constexpr Placement kPlacements[] = {
    {-1, {-5, 7}},   // 1
    {0, {-3, 5}},    // 2
    {1, {-1, 7}},    // 3
    {0, {5, 5}},     // 4
    {0, {9, 5}},     // 5
    {0, {11, -1}},   // 6
    {3, {-7, 1}},    // 7
    {0, {-5, -1}},   // 8
    {3, {-3, 1}},    // 9
    {0, {-1, -1}},   // 10
    {3, {1, 1}},     // 11
    {0, {3, -1}},    // 12
    {3, {5, 1}},     // 13
    {0, {7, -1}},    // 14
    {3, {9, 1}},     // 15
    {-2, {-7, -7}},  // 16
    {3, {-5, -5}},   // 17
    {3, {-1, -5}},   // 18
    {3, {3, -5}},    // 19
    {2, {5, -7}},    // 20
    {1, {-9, -5}},   // 21
    {-2, {-3, -7}},  // 22
    {0, {-9, -1}},   // 23
};
constexpr int kWesternHalfPlacement = 21;
constexpr int kOneThirdPlacement = 22;
constexpr int kUnhalvedPlacement = 23;  // face 6 when it is drawn alone

int FaceAt(int placement) {
  if (placement <= kFaceCount) return placement;
  return placement == kOneThirdPlacement ? kNotchedFace : kHalvedFace;
}

// By their net points. The first 22 are numbered like the placements; the two thirds take a second
// one. The last two are the cut faces drawn whole, and no part of the net.
constexpr std::array<int, 3> kTriangles[] = {
    {2, 1, 7},    {2, 7, 8},    {2, 8, 3},    {4, 9, 10},   {5, 10, 11},
    {11, 17, 18}, {13, 7, 6},   {7, 13, 14},  {14, 8, 7},   {8, 14, 15},
    {15, 9, 8},   {9, 15, 16},  {16, 10, 9},  {10, 16, 17}, {17, 11, 10},
    {23, 13, 22}, {23, 13, 20}, {24, 15, 14}, {25, 16, 15}, {25, 26, 16},
    {12, 19, 13}, {24, 21, 14}, {20, 14, 13}, {6, 12, 13},  {13, 14, 23}};
constexpr int kSecondThirdTriangle = 23;
constexpr int kUnhalvedTriangle = 24;
constexpr int kUnnotchedTriangle = 25;

// The face with the nearest centre; on an edge, the one with the lower number.
int NearestFace(Vector3 point) {
  int nearest = 0;
  double nearness = -1;
  for (int face = 1; const FaceFrame& frame : FaceFrames()) {
    const double cosine = Dot(point, frame.centre);
    if (cosine > nearness + KX_TOLERANCE) {
      nearest = face;
      nearness = cosine;
    }
    ++face;
  }
  return nearest;
}

// A chosen face also takes its own edges and corners, and with them all of its circumscribed circle
// that lies in no other face's inscribed circle.
int FaceOf(Vector3 point, int option) {
  const int nearest = NearestFace(point);
  if (option == kWholeNet) return nearest;
  constexpr double kRounding = 1e-13;
  constexpr double kInscribedCosine = kFaceDistance / kEdgeDistance;
  const int chosen = option % 100;
  if (Dot(point, FaceFrames()[nearest - 1].centre) > kInscribedCosine + kRounding) return nearest;
  return Dot(point, FaceFrames()[chosen - 1].centre) >= kFaceDistance - kRounding ? chosen
                                                                                  : nearest;
}

// From the plane of a face to its flat triangle; both have their centre at the origin and a vertex
// on top. The three arcs count from the middle of an edge.
XY Flatten(XY point) {
  const double first = (point.y + kHalfEdge / sqrt3) / (sqrt3 / 2);
  const double second = kHalfEdge - first / 2 + point.x;
  const double third = 2 * kHalfEdge - first - second;
  const auto arc = [](double along) { return std::atan((along - kHalfEdge) / kEdgeDistance); };
  const double arcs[] = {arc(first), arc(second), arc(third)};
  return {(arcs[1] - arcs[2]) / 2, (2 * arcs[0] - arcs[1] - arcs[2]) / (2 * sqrt3)};
}

// The point gives the differences of the arcs; their size follows from the lengths that they cut
// off adding up to one edge.
XY Unflatten(XY point) {
  const double toFirst = sqrt3 * point.y - point.x;
  const double toThird = -2 * point.x;
  const auto equation = [&](double second) {
    ValueAndSlope sum = {kHalfEdge / kEdgeDistance, 0};
    for (const double arc : {second + toFirst, second, second + toThird}) {
      const double tangent = std::tan(arc);
      sum.value += tangent;
      sum.slope += 1 + tangent * tangent;
    }
    return sum;
  };
  // The mean of the arcs is close to this all over the triangle.
  constexpr double kMeanArc = -0.2;
  const double start = kMeanArc - (toFirst + toThird) / 3;
  const double arc = SolveRising(equation, start - 0.5, start + 0.5, start, 0x1p-27);
  const double first = std::tan(arc + toFirst) * kEdgeDistance + kHalfEdge;
  return {std::tan(arc) * kEdgeDistance + first / 2, sqrt3 / 2 * first - kHalfEdge / sqrt3};
}

int PlacementOf(int face, XY flat, int option) {
  if (face == kHalvedFace) {
    if (option == kHalvedFace) return kUnhalvedPlacement;
    if (option == kEasternHalf) return face;
    return option == kWesternHalf || flat.x >= -KX_TOLERANCE ? kWesternHalfPlacement : face;
  }
  if (face != kNotchedFace || option == kNotchedFace || option == kTwoThirds) return face;
  // The third lies between the top and the left vertex. It has its edges, but not the centre.
  const bool atCentre = IsNearZero(flat.x) && IsNearZero(flat.y);
  const bool inThird =
      flat.x <= KX_TOLERANCE && sqrt3 * flat.y >= flat.x - KX_TOLERANCE && !atCentre;
  return option == kOneThird || inThird ? kOneThirdPlacement : face;
}

// 0 inside a triangle. Outside, the largest area that the point spans with a side, negative.
double Shortfall(XY point, int triangle) {
  static const auto corners = [] {
    std::array<std::array<XY, 3>, std::size(kTriangles)> all;
    for (size_t i = 0; i < all.size(); ++i) {
      auto& [a, b, c] = all[i];
      std::ranges::transform(kTriangles[i], all[i].begin(), NetPoint);
      const bool clockwise = (b.x - a.x) * (c.y - a.y) < (c.x - a.x) * (b.y - a.y);
      if (clockwise) std::swap(b, c);
    }
    return all;
  }();
  const auto area = [point](XY from, XY to) {
    return ((to.x - from.x) * (point.y - from.y) - (to.y - from.y) * (point.x - from.x)) / 2;
  };
  const auto& [a, b, c] = corners[triangle - 1];
  const double least = std::min({area(a, b), area(b, c), area(c, a)});
  return least > 0 ? 0 : least;
}

// The first triangle that holds a point, or else the nearest if its shortfall is above `limit`.
std::optional<int> TriangleAt(XY point, int count, double limit) {
  std::optional<int> nearest;
  for (int triangle = 1; triangle <= count; ++triangle) {
    const double shortfall = Shortfall(point, triangle);
    if (shortfall == 0) return triangle;
    if (shortfall > limit) {
      limit = shortfall;
      nearest = triangle;
    }
  }
  return nearest;
}

std::optional<int> PlacementAt(XY point, int option, double limit) {
  const std::optional<int> found =
      TriangleAt(point, option == kWholeNet ? kSecondThirdTriangle : kUnnotchedTriangle, limit);
  if (!found) return std::nullopt;
  const int triangle = *found == kSecondThirdTriangle ? kNotchedFace : *found;
  // For a point that fell into a triangle beside the chosen piece: it may be on the piece's edge.
  const auto ifAt = [&](int own, int placement) {
    return Shortfall(point, own) > limit ? std::optional(placement) : std::nullopt;
  };

  if (option == kHalvedFace) {
    if (triangle == kHalvedFace) return std::nullopt;
    if (triangle == kUnhalvedTriangle) return kUnhalvedPlacement;
    if (triangle == kWesternHalfPlacement) return ifAt(kUnhalvedTriangle, kUnhalvedPlacement);
  }
  if (option == kNotchedFace) {
    if (triangle == kUnnotchedTriangle) return kNotchedFace;
    if (triangle == kOneThirdPlacement) return ifAt(kUnnotchedTriangle, kNotchedFace);
  }
  if (triangle < kUnhalvedTriangle) return triangle;
  switch (option) {
    case kEasternHalf:
      return std::nullopt;
    case kWesternHalf:
      return ifAt(kWesternHalfPlacement, kWesternHalfPlacement);
    case kOneThird:
      return ifAt(kOneThirdPlacement, kOneThirdPlacement);
    case kTwoThirds:
      return ifAt(Shortfall(point, kNotchedFace) > limit ? kNotchedFace : kSecondThirdTriangle,
                  kNotchedFace);
    default:
      return ifAt(option, option);
  }
}

int Properties(kx_properties* properties, const kx_projcs*, const double* spheroid,
               double angularFactor, double* values) {
  const int option = OptionOf(MapParameters(spheroid, values));
  properties->pole_longitude = 85 * kRadiansPerDegree / angularFactor;
  properties->flags |= BothPoles(KX_POLE_INSIDE, KX_POLE_POINT) | KX_PROPERTY_POLE_LINES;
  if (option == kWholeNet) {
    properties->flags |= KX_PROPERTY_INTERRUPTED | KX_PROPERTY_WHOLE_WORLD | KX_PROPERTY_FULLER;
  } else if (option != kTwoThirds) {
    properties->flags |= KX_PROPERTY_CONVEX;
  }
  return 0;
}

std::vector<XY> Corners(const MapParameters& p) {
  constexpr std::array kOutermost = {4, 12, 18, 22};
  const Piece* piece = PieceOf(p);
  std::vector<XY> corners;
  for (const int number :
       piece ? std::span(piece->netPoints).first(piece->cornerCount) : kOutermost) {
    corners.push_back({p.a * NetPoint(number).x, p.a * NetPoint(number).y});
  }
  return corners;
}

}  // namespace

XY Map::Forward(LonLat point) const {
  const SinCos lon = SinCos::Of(point.lon);
  const SinCos lat = SinCos::Of(point.lat);
  const Vector3 onSphere = {lat.cos * lon.cos, lat.cos * lon.sin, lat.sin};
  const int face = FaceOf(onSphere, m_option);
  const FaceFrame& frame = FaceFrames()[face - 1];
  const double toPlane = kFaceDistance / Dot(onSphere, frame.centre);
  const XY flat = Flatten({toPlane * Dot(onSphere, frame.x), toPlane * Dot(onSphere, frame.y)});

  const Placement& placement = kPlacements[PlacementOf(face, flat, m_option) - 1];
  const XY turned = Turned(flat, placement.Turn());
  const XY centre = placement.centre.InPlane();
  return {m_radius * (turned.x + centre.x), m_radius * (turned.y + centre.y)};
}

LonLat Map::Inverse(XY point) const {
  // On the Earth this lets a point lie some 600 metres outside the net.
  constexpr double kShortfallPerMetre = -5e-5 / 6378137;
  const XY inNet = {point.x / m_radius, point.y / m_radius};
  const std::optional<int> number = PlacementAt(inNet, m_option, kShortfallPerMetre * m_radius);
  if (!number) return kNoLonLat;

  const Placement& placement = kPlacements[*number - 1];
  const XY centre = placement.centre.InPlane();
  const XY onFace =
      Unflatten(TurnedBack({inNet.x - centre.x, inNet.y - centre.y}, placement.Turn()));
  const FaceFrame& frame = FaceFrames()[FaceAt(*number) - 1];
  const auto [x, y, z] = onFace.x * frame.x + onFace.y * frame.y + kFaceDistance * frame.centre;
  const double lat = std::atan2(z, std::sqrt(x * x + y * y));
  return {IsPole(lat) ? kPi : std::atan2(y, x), lat};
}

}  // namespace fuller

extern constexpr ProjectionMethod kFullerMethod =
    MethodOf<fuller::Map, Parameters<Optional(KX_PAR_OPTION)>>({
        .horizon_gcs = fuller::Region,
        .horizon_pcs = fuller::Outline,
        .face_gcs = fuller::FacesOnGlobe,
        .face_pcs = fuller::FacesOnMap,
        .properties = fuller::Properties,
        .extent = ExtentByCorners<fuller::Corners>,
    });

}  // namespace tabrinx
