// Winkel_Tripel, of the sphere of radius a: the mean of Aitoff and the equidistant cylinder with
// the standard parallel lat1. The inverse looks the point up in a coarse graticule and goes on from
// there by Newton's method.
//
// Unlike other maps it does not keep itself as its constants. They are:
//   values    cos lat1, and a / 2, the unit of the formulas here
//   info[0]   244, its own length
//   info[1]   2, the number of values
//   info[2]   11 rows of 11 nodes (x, y), in 100,000ths of the unit: every 10 degrees of latitude
//             and 20 of longitude in the north-eastern quarter, then a border beyond pole and rim

#include "coordsys/projections/world/aitoff.h"
#include "coordsys/projections/world/world_map.h"
#include "coordsys/runtime/memory.h"

namespace tabrinx {
namespace {

constexpr int kSide = 11;
constexpr int kLast = kSide - 2;  // the row of the pole and the column of the rim
constexpr LonLat kCell = {kPi / kLast, kHalfPi / kLast};
constexpr double kNodesPerUnit = 1e5;
constexpr int kInfoHead = 2;
constexpr int kInfoLength = kInfoHead + 2 * kSide * kSide;
constexpr int kValueCount = 2;

// Where the x of a node is in the info; its y follows.
constexpr int NodeAt(int row, int column) { return kInfoHead + 2 * (kSide * row + column); }

// A point of the map in its unit, and how it moves with the longitude and the latitude.
struct Image {
  XY point;
  XY byLon;
  XY byLat;
};

Image ImageOf(LonLat place, double cosStandard) {
  const SinCos half = SinCos::Of(place.lon / 2);
  const SinCos lat = SinCos::Of(place.lat);
  const HalvedPoint halved = HalvedPoint::Of(half, lat);
  const double stretch = halved.Stretch();
  // The slope of the stretch over `front`; near the centre its limit, since the quotient cancels.
  const double sine2 = halved.SquaredSine();
  const double slope = sine2 < 1e-8 ? -1.0 / 3 : (halved.front * stretch - 1) / sine2;
  const double stretchByLon = -slope * halved.east / 2;
  const double stretchByLat = -slope * lat.sin * half.cos;
  return {
      {2 * stretch * halved.east + cosStandard * place.lon, stretch * lat.sin + place.lat},
      {2 * stretchByLon * halved.east + stretch * halved.front + cosStandard,
       stretchByLon * lat.sin},
      {2 * (stretchByLat * halved.east - stretch * lat.sin * half.sin),
       stretchByLat * lat.sin + stretch * lat.cos + 1},
  };
}

void FillInfo(double cosStandard, int32_t* info) {
  info[0] = kInfoLength;
  info[1] = kValueCount;
  for (int row = 0; row < kSide; ++row) {
    for (int column = 0; column < kSide; ++column) {
      const LonLat place = {std::min(column, kLast) * kCell.lon, std::min(row, kLast) * kCell.lat};
      const XY point = ImageOf(place, cosStandard).point;
      const int32_t x = TruncateToInt(std::fabs(point.x) * kNodesPerUnit + 0.5);
      const int32_t y = TruncateToInt(std::fabs(point.y) * kNodesPerUnit + 0.5);
      // The border lies five degrees beyond the rim and one step beyond the pole.
      info[NodeAt(row, column)] = column > kLast ? x + x / 36 : x;
      info[NodeAt(row, column) + 1] = row > kLast ? y + 1 : y;
    }
  }
}

// The middle of the cell that holds a point of the north-eastern quarter, or of one beside it.
LonLat FirstGuess(XY point, const int32_t* info) {
  int row = 0;
  int column = 0;
  for (int pass = 0; pass < 2; ++pass) {
    while (column + 1 < kLast && info[NodeAt(row, column + 1)] <= point.x * kNodesPerUnit) ++column;
    row = 0;
    while (row + 1 < kLast && info[NodeAt(row + 1, column) + 1] <= point.y * kNodesPerUnit) ++row;
  }
  return {(column + 0.5) * kCell.lon, (row + 0.5) * kCell.lat};
}

// The place of that quarter whose image is `point`; NaN for a point off the map.
LonLat Solve(XY point, double cosStandard, LonLat place) {
  constexpr int kMaxPasses = 50;
  constexpr double kLastStep = 1e-9;
  // A point that rounding to a grid has put so far outside is on the edge.
  constexpr double kAllowedMiss = 2e-7;
  for (int pass = 0; pass < kMaxPasses; ++pass) {
    const auto [image, byLon, byLat] = ImageOf(place, cosStandard);
    const XY miss = {point.x - image.x, point.y - image.y};
    const double missLength = std::fabs(miss.x) + std::fabs(miss.y);
    // Where the pole is a point the steps in longitude never become small.
    if (missLength <= KX_TOLERANCE) return place;

    const double determinant = byLon.x * byLat.y - byLat.x * byLon.y;
    const LonLat next = {
        std::clamp(place.lon + (miss.x * byLat.y - miss.y * byLat.x) / determinant, 0.0, kPi),
        std::clamp(place.lat + (miss.y * byLon.x - miss.x * byLon.y) / determinant, 0.0, kHalfPi)};
    const double step = std::fabs(next.lon - place.lon) + std::fabs(next.lat - place.lat);
    if (!(step > kLastStep)) return missLength <= kAllowedMiss ? next : kNoLonLat;
    place = next;
  }
  return kNoLonLat;
}

int Constants(kx_constants* constants, const double* spheroid, double* values) {
  const double numbers[kValueCount] = {std::cos(values[KX_SLOT_STANDARD_PARALLEL_1]),
                                       spheroid[0] / 2};
  HeapBlock<int32_t> info(static_cast<int32_t*>(kx_mem_alloc(kInfoLength * sizeof(int32_t))));
  if (!info || StoreConstants(constants, numbers, sizeof numbers) < 0) return -1;
  FillInfo(numbers[0], info.get());
  kx_constants_set_info(constants, info.release());
  return kValueCount;
}

int Forward(const double* spheroid, double* values, int count, double* points, const int32_t*,
            const double* constants) {
  const CentralMeridian meridian(values[KX_SLOT_CENTRAL_MERIDIAN]);
  const double cosStandard =
      constants ? constants[0] : std::cos(values[KX_SLOT_STANDARD_PARALLEL_1]);
  const double unit = spheroid[0] / 2;
  return ConvertEach(count, points, [&](double lon, double lat) {
    const XY point = ImageOf({meridian.DifferenceTo(lon), lat}, cosStandard).point;
    return XY{unit * point.x, unit * point.y};
  });
}

int Inverse(const double* spheroid, double* values, int count, double* points, const int32_t* info,
            const double* constants) {
  if (!info || !constants) {
    const double numbers[kValueCount] = {std::cos(values[KX_SLOT_STANDARD_PARALLEL_1]),
                                         spheroid[0] / 2};
    int32_t ownInfo[kInfoLength];
    FillInfo(numbers[0], ownInfo);
    return Inverse(spheroid, values, count, points, ownInfo, numbers);
  }
  const CentralMeridian meridian(values[KX_SLOT_CENTRAL_MERIDIAN]);
  const double cosStandard = constants[0];
  const double unit = constants[1];
  return ConvertEach(count, points, [&](double x, double y) {
    const XY point = {std::fabs(x / unit), std::fabs(y / unit)};
    const LonLat place = Solve(point, cosStandard, FirstGuess(point, info));
    // The axes stay exactly on the central meridian and the equator.
    const auto withSign = [](double angle, double of) {
      return of == 0 ? 0 * angle : SignOf(of) * angle;
    };
    return LonLat{meridian.LongitudeAt(withSign(place.lon, x)), withSign(place.lat, y)};
  });
}

kx_horizon* Outline(const double* spheroid, double* values) {
  return ProjectOutline(FlatWorld(), Forward, MapParameters(spheroid, values).Centred());
}

uint32_t Flags(const MapParameters& p) {
  return IsPole(p[KX_SLOT_STANDARD_PARALLEL_1]) ? kWorldWithPointedPoles : kWorldWithPoleLines;
}

}  // namespace

extern constexpr ProjectionMethod kWinkelTripelMethod = {
    .forward = Forward,
    .inverse = Inverse,
    .constants = Constants,
    .check = WinkelParameters::Check,
    .horizon_gcs = kx_horizon_world,
    .horizon_pcs = Outline,
    .properties = PropertiesBy<Flags>,
    .parameter_list = WinkelParameters::List,
    .extent = kx_extent_pseudocylindrical,
};

}  // namespace tabrinx
