// The natural spline of EGM96. On the global grid of quarter degrees it takes its four nodes from
// a coarser lattice, whose width depends on how rough the geoid is there.

#include "coordsys/transformations/vertical/vgrid.h"

namespace tabrinx {
namespace {

constexpr double kQuarterDegree = 0.25;

// Each range holds its start and not its end.
struct Region {
  double south, north, west, east;
};

constexpr Region kRoughRegions[] = {
    {74.5, 75.5, 273.5, 280},   {66.5, 67.5, 293.5, 295},   {62.5, 64, 133, 136.5},
    {60.5, 61.5, 208.5, 210},   {60.5, 61, 219, 220.5},     {51, 53, 172, 174.5},
    {52, 53, 192.5, 194},       {51, 52, 188.5, 191},       {50, 52, 178, 182.5},
    {43, 46, 148, 153.5},       {43, 45, 84, 89.5},         {40, 41, 70.5, 72},
    {36.5, 37, 78.5, 79},       {36, 37, 348, 349.5},       {35, 36, 171, 172.5},
    {34, 35, 140.5, 142},       {29.5, 31, 78.5, 81},       {28.5, 30, 81.5, 83},
    {26.5, 30, 142, 143.5},     {26, 29, 91.5, 96},         {27.5, 29, 84, 86.5},
    {28, 29, 342.5, 344},       {26.5, 28, 88.5, 90},       {25, 26, 189, 190.5},
    {23, 24, 195, 196.5},       {21, 21.5, 204, 204.5},     {20, 21, 283.5, 288},
    {18.5, 20.5, 204, 205.5},   {18, 20, 291, 296.5},       {17, 18, 298, 299.5},
    {15, 16, 122, 123.5},       {12, 14, 144.5, 147},       {11, 12, 141.5, 144},
    {9.5, 11.5, 125, 127.5},    {10, 11, 286, 287.5},       {6, 9.5, 287, 289.5},
    {5, 7, 124, 128.5},         {-1, 1, 125, 128.5},        {-3, -1.5, 281, 282.5},
    {-7, -5, 150.5, 155},       {-8, -7, 107, 108.5},       {-9, -7, 147, 149.5},
    {-11, -10, 161.5, 163},     {-14.5, -13.5, 166, 167.5}, {-18.5, -17, 186.5, 188},
    {-20.5, -20, 168, 169.5},   {-23, -20, 184.5, 187},     {-27, -24, 288, 290.5},
    {-53, -52, 312, 313.5},     {-56, -55, 333, 334.5},     {-61.5, -60, 312.5, 317},
    {-61.5, -60.5, 300.5, 303}, {-73, -72, 24.5, 26},
};
static_assert(std::size(kRoughRegions) == 53);

bool IsGlobalQuarterDegreeGrid(const kx_vgrid& grid) {
  return grid.lat.min == -90 && grid.lat.max == 90 && grid.lon.min == 0 && grid.lon.max == 360 &&
         grid.lat.step == kQuarterDegree && grid.lon.step == kQuarterDegree;
}

// In degrees.
double LatticeWidth(const kx_vgrid& grid, double lon, double lat) {
  if (!IsGlobalQuarterDegreeGrid(grid)) return kQuarterDegree;
  const bool rough = std::ranges::any_of(kRoughRegions, [&](const Region& region) {
    return region.south <= lat && lat < region.north && region.west <= lon && lon < region.east;
  });
  if (rough) return 0.5;
  return -60 <= lat && lat < 60 ? 1.0 : 2.0;
}

// The two nodes of the lattice around a point, on one axis.
struct LatticeCell {
  LatticeCell(const GridAxis& axis, double degrees, double width, bool wraps) {
    const int cells = std::max(1, RoundedIndex(width / axis.step));
    const double position = axis.PositionOf(degrees);
    nodes[0] = std::clamp(TruncatedIndex(position), 0, axis.count - 1) / cells * cells;
    nodes[1] = nodes[0] + cells;
    if (nodes[1] >= axis.count) nodes[1] = wraps ? nodes[1] % axis.count : nodes[0];
    fraction = (position - nodes[0]) / cells;
  }

  int nodes[2];
  double fraction;
};

}  // namespace

int kx_vgrid_interpolate_egm96(const kx_vgrid* grid, double lon, double lat, double* value) {
  if (!grid) return -1;
  const bool spline = grid->interpolation == KX_VGRID_NATURAL_SPLINE;
  if (!spline && grid->interpolation != KX_VGRID_BILINEAR) return -1;
  const double width = spline ? LatticeWidth(*grid, lon, lat) : 0;
  // Behind the east edge of a regional grid does not lie its west edge.
  const bool global = grid->lon.max - grid->lon.min + grid->lon.step >= 360;
  const LatticeCell x(grid->lon, lon, width, global);
  const LatticeCell y(grid->lat, lat, width, /*wraps=*/false);
  float window[4];
  for (int i = 0; i < 4; ++i) {
    if (!kx_vgrid_values(*grid, x.nodes[i % 2], y.nodes[i / 2], {&window[i], 1})) return -1;
  }
  *value = kx_vgrid_evaluate(grid->interpolation, x.fraction, y.fraction, window);
  return 0;
}

}  // namespace tabrinx
