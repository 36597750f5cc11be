// Shifting points through a GEOCON grid.

#include "coordsys/transformations/grids/geocon.h"
#include "coordsys/transformations/grids/interpolation.h"

namespace tabrinx {
namespace {

constexpr int kMaxWindow = 4;

// Nodes each way. A grid that has fewer is interpolated bilinearly.
int WindowSize(const kx_geocon& grid, int mode) {
  if (mode == KX_GEOCON_BILINEAR || mode == KX_GEOCON_SMOOTH) return 2;
  const int size = mode == KX_GEOCON_CUBIC ? 4 : 3;
  return std::min(grid.lon.count, grid.lat.count) >= size ? size : 2;
}

// The first node of the window around a position. Only in the margin may it reach the zero nodes
// around the grid: they would bend the shifts of the outermost cells.
int WindowStart(double position, int count, int size) {
  const int node = NodeBefore(position);
  if (size == 2) return node;
  const bool inside = position >= 0 && position <= count - 1;
  if (size == 4) return inside ? std::clamp(node - 1, 0, count - size) : node - 1;
  const int start = std::min(node, inside ? count - size : count - size + 1);
  return position - start < 0.5 && start >= 1 ? start - 1 : start;
}

// Without heights those of the nodes do not matter, and may be missing.
GridShift ShiftAt(const kx_geocon& grid, int mode, bool withHeight, Vector3 point) {
  const int size = WindowSize(grid, mode);
  double x = grid.lon.PositionOf(point.x);
  double y = grid.lat.PositionOf(point.y);
  const int column = WindowStart(x, grid.lon.count, size);
  const int row = WindowStart(y, grid.lat.count, size);
  x -= column;
  y -= row;
  if (mode == KX_GEOCON_SMOOTH) {
    x = SmoothStep(x);
    y = SmoothStep(y);
  }

  float windows[kx_geocon::kNodeValues][kMaxWindow * kMaxWindow];
  for (int i = 0; i < size * size; ++i) {
    float node[kx_geocon::kNodeValues];
    if (!kx_geocon_node(grid, row + i / size, column + i % size, node)) {
      return {GridShift::kUnreadable};
    }
    for (int value = 0; value < kx_geocon::kNodeValues; ++value) windows[value][i] = node[value];
  }
  const auto& [lat, lon, height] = windows;
  return GridShift::Of({SurfaceThrough(lon, size, x, y) / grid.horz_scale,
                        SurfaceThrough(lat, size, x, y) / grid.horz_scale,
                        withHeight ? SurfaceThrough(height, size, x, y) / grid.vert_scale : 0});
}

// Leaves both -180 and 180 as they are.
double Normalized(double lon) {
  const bool inRange =
      std::fabs(lon) <= 180 || kx_double_eq(std::fabs(lon), 180, KX_GEOCON_TOLERANCE);
  return inRange ? lon : std::remainder(lon, 360);
}

// The longitude in the turn of 360 degrees in which the grid holds it, or else reaches it.
double LongitudeOn(const GridAxis& axis, double lon) {
  for (const double turn : kTurns) {
    if (axis.min <= lon + turn && lon + turn <= axis.max) return lon + turn;
  }
  for (const double turn : kTurns) {
    if (axis.Reaches(lon + turn, KX_GEOCON_TOLERANCE)) return lon + turn;
  }
  return lon;
}

// `move` gives the new place of a point in degrees, or nothing.
template <class Move>
int MovePoints(const kx_geocon* grid, double angleFactor, double heightFactor, int n,
               double* points, double* heights, Move move) {
  if (!grid || !points) return 0;
  int count = 0;
  for (int i = 0; i < n; ++i, points += 2) {
    const Vector3 point = {LongitudeOn(grid->lon, Normalized(points[0] * angleFactor)),
                           points[1] * angleFactor, heights ? heights[i] * heightFactor : 0};
    if (!grid->lon.Reaches(point.x, KX_GEOCON_TOLERANCE) ||
        !grid->lat.Reaches(point.y, KX_GEOCON_TOLERANCE)) {
      continue;
    }
    const std::optional<Vector3> moved = move(point);
    if (!moved) continue;
    points[0] = Normalized(moved->x) / angleFactor;
    points[1] = moved->y / angleFactor;
    if (heights) heights[i] = moved->z / heightFactor;
    ++count;
  }
  return count;
}

}  // namespace

int kx_geocon_forward(const kx_geocon* grid, int mode, double angleFactor, double heightFactor,
                      int n, double* points, double* heights) {
  const auto move = [&](Vector3 point) {
    return Shifted(point, ShiftAt(*grid, mode, heights != nullptr, point));
  };
  return MovePoints(grid, angleFactor, heightFactor, n, points, heights, move);
}

int kx_geocon_inverse(const kx_geocon* grid, int mode, double angleFactor, double heightFactor,
                      int n, double* points, double* heights) {
  const auto move = [&](Vector3 target) {
    return FindOrigin(target, KX_GEOCON_TOLERANCE, [&](Vector3 point) {
      return ShiftAt(*grid, mode, heights != nullptr, point);
    });
  };
  return MovePoints(grid, angleFactor, heightFactor, n, points, heights, move);
}

}  // namespace tabrinx
