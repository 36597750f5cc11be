// The net of the cube is cut along the antimeridian across the band, and along the edge of each cap
// but for the face that it is attached to. The horizons also give the folds, as lines.

#include "coordsys/horizons/part.h"
#include "coordsys/projections/frame/cuts.h"
#include "coordsys/projections/polyhedral/cube.h"

namespace tabrinx {
namespace {

// The latitudes on the two sides of the cut around the north cap.
constexpr double kCapSide = kCubeEdge + kCutMargin;
constexpr double kBandSide = kCubeEdge - kCutMargin;

void AppendReversed(LonLatPath* path, const LonLatPath& more) {
  path->insert(path->end(), more.rbegin(), more.rend());
}

// Appends the quarter turns from `first` to `last`, either way, on one parallel.
void AppendQuarters(LonLatPath* path, int first, int last, double lat) {
  const int step = last < first ? -1 : 1;
  for (int i = first; i != last + step; i += step) path->push_back({i * kHalfPi, lat});
}

// In the next two, longitudes count from the antimeridian.
// Around the cut of a cap on `face`, from west of the cut across the band to east of it.
LonLatPath AroundCapCut(int face, double pole) {
  LonLatPath path = {{-kCutMargin, pole * (face < 3 ? kBandSide : kCapSide)}};
  if (face < 3) AppendQuarters(&path, -1, face - 3, pole * kBandSide);
  AppendQuarters(&path, face - 3, face, pole * kCapSide);
  if (face > 0) AppendQuarters(&path, face, 1, pole * kBandSide);
  path.push_back({kCutMargin, pole * (face > 0 ? kBandSide : kCapSide)});
  return path;
}

// Around all that is cut east of the antimeridian.
LonLatPath AroundEasternCuts(int north, int south) {
  const auto aroundBranch = [](int face, double pole) {
    LonLatPath path = {{-kCutMargin / 2, pole * kCapSide}};
    if (face > 0) {
      AppendQuarters(&path, 1, face, pole * kCapSide);
      AppendQuarters(&path, face, 1, pole * kBandSide);
    }
    path.push_back({kCutMargin, pole * (face > 0 ? kBandSide : kCapSide)});
    return path;
  };
  LonLatPath ring = aroundBranch(north, 1);
  AppendReversed(&ring, aroundBranch(south, -1));
  ring.push_back(ring.front());
  return ring;
}

// For cuts that reach over at most one turn.
void AddOneRing(HorizonParts* parts, const CubeLayout& layout, double antimeridian) {
  const double east = std::max(layout.north, layout.south) * kHalfPi;
  const double west = (3 - std::min(layout.north, layout.south)) * kHalfPi;
  const double reach = (west + east) / 2;
  if (-kTwoPi + reach > antimeridian + east - reach) antimeridian += kTwoPi;
  const double middle = antimeridian + east - reach;
  const int wrap = (middle - kTwoPi + reach > -kTwoPi ? KX_WRAP_EAST : KX_WRAP_NONE) |
                   (kTwoPi > middle + kTwoPi - reach ? KX_WRAP_WEST : KX_WRAP_NONE);

  LonLatPath ring = AroundCapCut(layout.north, 1);
  AppendReversed(&ring, AroundCapCut(layout.south, -1));
  ring.push_back(ring.front());
  for (LonLat& point : ring) point.lon += antimeridian;
  parts->Add(NewExcludedRing(ring, wrap));
}

// One ring at each end of the band. The second is the first of the net turned upside down.
void AddTwoRings(HorizonParts* parts, const CubeLayout& layout, double antimeridian) {
  double meridian = antimeridian + kPi;
  if (meridian >= kPi) meridian -= kTwoPi;
  const int wrap = IsHalfTurn(meridian) ? WrapOfMeridian(meridian) : KX_WRAP_BOTH;

  LonLatPath western = AroundEasternCuts(layout.north, layout.south);
  for (LonLat& point : western) point.lon = meridian + (point.lon - kPi);
  parts->Add(NewExcludedRing(western, wrap));
  LonLatPath eastern = AroundEasternCuts(3 - layout.south, 3 - layout.north);
  for (LonLat& point : eastern) point = {meridian + (kPi - point.lon), -point.lat};
  parts->Add(NewExcludedRing(eastern, wrap));
}

// The four meridians along the diagonals of a cap, beginning with the one at `first`.
void AddDiagonalMeridians(HorizonParts* parts, double first, double south, double north) {
  for (int i = 0; i < 4; ++i) {
    const double lon = kx_angle_normalize(first + i * kHalfPi);
    parts->Add(NewLine({lon, south}, {lon, north}, WrapOfMeridian(lon)));
  }
}

void AddHinge(HorizonParts* parts, double meridian, int face, double lat) {
  double west = kx_angle_normalize(WestOfFace(face) + meridian);
  if (west + kCubeEdge > kPi) west -= kTwoPi;
  parts->Add(
      NewLine({west, lat}, {west + kHalfPi, lat}, WrapOfMeridian(west + kCubeEdge, kCubeEdge)));
}

// Horizon parts hold points of the plane as they hold those of the globe: x for the longitude.
LonLatPath Scaled(LonLatPath path, double radius, XY origin = {0, 0}) {
  for (LonLat& point : path) point = {radius * point.lon + origin.x, radius * point.lat + origin.y};
  return path;
}

// The corners of the square around a pole, the lower left and the upper right.
LonLatPath CapCorners(const CubeLayout& layout, double pole, double reach) {
  const LonLat middle = {MiddleOfFace(layout.FaceOf(pole)), pole * kHalfPi};
  return {{middle.lon - reach, middle.lat - reach}, {middle.lon + reach, middle.lat + reach}};
}

void AddDiagonals(HorizonParts* parts, const LonLatPath& corners) {
  parts->Add(NewLine(corners[0], corners[1]));
  parts->Add(NewLine({corners[0].lon, corners[1].lat}, {corners[1].lon, corners[0].lat}));
}

LonLatPath NetOutline(const CubeLayout& layout) {
  LonLatPath ring;
  for (const int pole : {1, -1}) {
    // Eastward along the top, westward along the bottom.
    const int capAt = pole > 0 ? layout.north : 3 - layout.south;
    for (int i = 0; i <= 4; ++i) {
      ring.push_back({pole * WestOfFace(i), pole * kCubeEdge});
      if (i != capAt) continue;
      ring.push_back({pole * WestOfFace(i), pole * 3 * kCubeEdge});
      ring.push_back({pole * WestOfFace(i + 1), pole * 3 * kCubeEdge});
    }
  }
  ring.push_back(ring.front());
  return ring;
}

bool HasFaces(const MapParameters& p) {
  return ChoiceOf(p[KX_SLOT_OPTION]) == 1 &&
         IsNearZero(kx_angle_normalize(p[KX_SLOT_CENTRAL_MERIDIAN]));
}

LonLatPath Band() {
  return {{-kPi, -kCubeEdge},
          {-kPi, kCubeEdge},
          {kPi, kCubeEdge},
          {kPi, -kCubeEdge},
          {-kPi, -kCubeEdge}};
}

}  // namespace

kx_horizon* CubeRegion(const double* spheroid, double* values) {
  const CubeLayout layout(MapParameters(spheroid, values));
  const double meridian = kx_angle_normalize(values[KX_SLOT_CENTRAL_MERIDIAN]);
  HorizonParts parts;
  if (layout.onlyPole) {
    const double south = layout.onlyPole > 0 ? 0 : -kHalfPi;
    const double reach = kTwoPi + kCutMargin;
    parts.Add(NewBoxHorizon({-reach, south}, {reach, south + kHalfPi}, KX_WRAP_NONE));
    AddDiagonalMeridians(&parts, meridian - kHalfPi, south, south + kHalfPi);
    return parts.Finish();
  }

  const double antimeridian = kx_angle_normalize(meridian + kPi);
  if (std::abs(layout.north - layout.south) <= 1) {
    AddOneRing(&parts, layout, antimeridian);
  } else {
    AddTwoRings(&parts, layout, antimeridian);
  }
  AddDiagonalMeridians(&parts, meridian, kCubeEdge, kHalfPi);
  AddDiagonalMeridians(&parts, meridian, -kHalfPi, -kCubeEdge);
  AddHinge(&parts, meridian, layout.south, -kCubeEdge);
  AddHinge(&parts, meridian, layout.north, kCubeEdge);
  return parts.Finish();
}

kx_horizon* CubeOutline(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  const CubeLayout layout(p);
  HorizonParts parts;
  if (layout.onlyPole) {
    const LonLatPath corners = Scaled(CapCorners(layout, layout.onlyPole, kHalfPi), p.a);
    parts.Add(NewBoxHorizon(corners[0], corners[1], KX_WRAP_NONE));
    AddDiagonals(&parts, corners);
    return parts.Finish();
  }
  parts.Add(NewValidRing(Scaled(NetOutline(layout), p.a)));
  for (const double pole : {1, -1})
    AddDiagonals(&parts, Scaled(CapCorners(layout, pole, kCubeEdge), p.a));
  return parts.Finish();
}

// Both lists hold the band, then the four triangles of each cap from west to east.
kx_horizon* CubeFacesOnGlobe(const double* spheroid, double* values) {
  if (!HasFaces(MapParameters(spheroid, values))) return nullptr;
  HorizonParts parts;
  parts.Add(NewValidRing(Band(), KX_WRAP_BOTH));
  for (const int pole : {1, -1}) {
    for (int face = 0; face < 4; ++face) {
      const double first = MiddleOfFace(face) + pole * kCubeEdge;
      const double second = MiddleOfFace(face) - pole * kCubeEdge;
      const double edge = pole * kCubeEdge;
      const double top = pole * kHalfPi;
      parts.Add(
          NewValidRing({{first, edge}, {second, edge}, {second, top}, {first, top}, {first, edge}},
                       WrapOfMeridian(MiddleOfFace(face))));
    }
  }
  return parts.Finish();
}

kx_horizon* CubeFacesOnMap(const double* spheroid, double* values) {
  const MapParameters p(spheroid, values);
  if (!HasFaces(p)) return nullptr;
  const CubeLayout layout(p);
  const XY origin = {p[KX_SLOT_FALSE_EASTING], p[KX_SLOT_FALSE_NORTHING]};
  HorizonParts parts;
  parts.Add(NewValidRing(Scaled(Band(), p.a, origin)));
  for (const int pole : {1, -1}) {
    const LonLat middle = {MiddleOfFace(layout.FaceOf(pole)), pole * kHalfPi};
    // Where the western meridian of a face ends on the edge of the cap.
    const auto corner = [&](int face) {
      constexpr XY kFromHinge[] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
      const XY way = kFromHinge[(face - layout.FaceOf(pole) + 4) % 4];
      return LonLat{middle.lon + way.x * kCubeEdge, middle.lat + pole * way.y * kCubeEdge};
    };
    for (int face = 0; face < 4; ++face) {
      const LonLat first = corner(pole > 0 ? face + 1 : face);
      const LonLat second = corner(pole > 0 ? face : face + 1);
      parts.Add(NewValidRing(Scaled({first, second, middle, first}, p.a, origin)));
    }
  }
  return parts.Finish();
}

}  // namespace tabrinx
