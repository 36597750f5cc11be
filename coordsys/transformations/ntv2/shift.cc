// Shifting points through an NTv2 grid.

#include "coordsys/transformations/grids/interpolation.h"
#include "coordsys/transformations/ntv2/hierarchy.h"

namespace tabrinx {
namespace {

// Both shifts of a node that exists, by component.
bool ReadNode(const kx_ntv2& grid, const kx_ntv2_subgrid& subgrid, int column, int row,
              float (&shifts)[2]) {
  // Nodes in memory lie row by row as pairs, already in the order of the component constants. The
  // index is widened to 64 bits before it is multiplied.
  if (subgrid.shifts) {
    std::copy_n(&subgrid.shifts[2 * (int64_t{row} * subgrid.lon.count + column)], 2, shifts);
    return true;
  }
  const int64_t offset = subgrid.data_position + row * subgrid.row_length + column * kNtv2NodeSize;
  if (!grid.file.ReadFloats(offset, shifts, grid.swapped)) return false;
  // A record in the file has the latitude shift first, so the pair is turned to match the order in
  // memory.
  std::swap(shifts[0], shifts[1]);
  return true;
}

// Lets a point that rounding has put just past an edge still count as on it.
bool IsAtMost(double a, double b) { return a < b || Ntv2Equal(a, b); }

// Only the north and west edges get places of their own; the south and east edges count as inside.
// With longitudes 0 to 10 and latitudes 40 to 50, (0, 50) is the north-west corner and (10, 40) is
// inside.
int PlaceIn(const kx_ntv2_subgrid& subgrid, double lon, double lat) {
  if (!subgrid.sound) return KX_NTV2_OUTSIDE;
  if (IsAtMost(subgrid.lon.min, lon) && IsAtMost(lon, subgrid.lon.max) &&
      IsAtMost(subgrid.lat.min, lat) && IsAtMost(lat, subgrid.lat.max)) {
    const bool north = Ntv2Equal(lat, subgrid.lat.max);
    if (Ntv2Equal(lon, subgrid.lon.min)) {
      return north ? KX_NTV2_NORTH_WEST_CORNER : KX_NTV2_WEST_EDGE;
    }
    return north ? KX_NTV2_NORTH_EDGE : KX_NTV2_INSIDE;
  }
  // Only a top-level sub-grid has a margin. A point just outside a child is left to the parent.
  const bool inMargin = !subgrid.parent && subgrid.lon.Reaches(lon, KX_NTV2_TOLERANCE) &&
                        subgrid.lat.Reaches(lat, KX_NTV2_TOLERANCE);
  return inMargin ? KX_NTV2_MARGIN : KX_NTV2_OUTSIDE;
}

struct Choice {
  const kx_ntv2_subgrid* subgrid = nullptr;
  int place = KX_NTV2_OUTSIDE;
};

// Of the siblings from `first` on, one in which the point has the lowest place, and none above
// `limit`. Of two with the same edge the first at the top level serves, below it the last.
Choice BestSibling(const kx_ntv2_subgrid* first, double lon, double lat, int limit) {
  Choice best;
  for (auto* sibling = first; sibling && best.place != KX_NTV2_INSIDE; sibling = sibling->next) {
    const int place = PlaceIn(*sibling, lon, lat);
    if (place == KX_NTV2_OUTSIDE || place > limit) continue;
    best = {sibling, place};
    // At the top level a later sibling must have a strictly lower place to win; below it an equal
    // place is enough.
    limit = sibling->parent ? place : place - 1;
  }
  return best;
}

// A sub-grid that holds the point serves before one that has it in its margin.
GridShift ShiftAt(const kx_ntv2& grid, Vector3 point) {
  Choice choice;
  double lon = point.x;
  for (const double turn : kTurns) {
    Choice other;
    other.subgrid = kx_ntv2_find_subgrid(&grid, point.x + turn, point.y, &other.place);
    // A margin found at a later turn never replaces an earlier choice, but the search goes on
    // after a margin in case another turn finds a sub-grid that holds the point.
    if (!other.subgrid || (choice.subgrid && other.place == KX_NTV2_MARGIN)) continue;
    choice = other;
    // Interpolation measures from the bounds of the sub-grid, so it needs the longitude with the
    // turn that matched.
    lon = point.x + turn;
    if (choice.place != KX_NTV2_MARGIN) break;
  }
  if (!choice.subgrid) return {GridShift::kOutside};
  Vector3 shift = {};
  const bool read =
      kx_ntv2_interpolate(&grid, choice.subgrid, lon, point.y, choice.place, &shift.x, &shift.y);
  return read ? GridShift::Of(shift) : GridShift{GridShift::kUnreadable};
}

// `move` gives the new place of a point in degrees, or nothing.
template <class Move>
int MovePoints(const kx_ntv2* grid, double factor, int n, double* points, Move move) {
  if (!grid || !points) return 0;
  // Without a positive factor the points are taken to be in degrees already.
  if (factor <= 0) factor = 1;
  int count = 0;
  for (int i = 0; i < n; ++i, points += 2) {
    // With a factor of 0.9 a coordinate of 100 becomes 90 degrees, and the result is divided by
    // 0.9 on the way back.
    const std::optional<Vector3> moved = move(Vector3{points[0] * factor, points[1] * factor, 0});
    if (!moved) continue;
    points[0] = moved->x / factor;
    points[1] = moved->y / factor;
    ++count;
  }
  return count;
}

}  // namespace

double kx_ntv2_node(const kx_ntv2* grid, const kx_ntv2_subgrid* subgrid, int column, int row,
                    int component) {
  // These bounds are what ReadNode relies on. A node that does not exist and one that cannot be
  // read both give 0, just like a shift of zero.
  const bool exists = grid && subgrid && subgrid->sound && column >= 0 &&
                      column < subgrid->lon.count && row >= 0 && row < subgrid->lat.count;
  float shifts[2];
  if (!exists || !ReadNode(*grid, *subgrid, column, row, shifts)) return 0;
  return shifts[component == KX_NTV2_LONGITUDE ? KX_NTV2_LONGITUDE : KX_NTV2_LATITUDE];
}

const kx_ntv2_subgrid* kx_ntv2_find_subgrid(const kx_ntv2* grid, double lon, double lat,
                                            int* place) {
  Choice choice = BestSibling(grid ? grid->first_top_level : nullptr, lon, lat, KX_NTV2_MARGIN);
  // The first step down accepts a child even on its edge; after that a child must have a place no
  // higher than its parent's. A point inside a child but on the west edge of a grandchild
  // therefore stays with the child.
  for (int limit = KX_NTV2_MARGIN; choice.subgrid && choice.place != KX_NTV2_MARGIN;) {
    const Choice child = BestSibling(choice.subgrid->first_child, lon, lat, limit);
    if (!child.subgrid) break;
    choice = child;
    limit = child.place;
  }
  if (place) *place = choice.place;
  return choice.subgrid;
}

bool kx_ntv2_interpolate(const kx_ntv2* grid, const kx_ntv2_subgrid* subgrid, double lon,
                         double lat, int place, double* lonShift, double* latShift) {
  *lonShift = *latShift = 0;
  if (!grid || !subgrid || !subgrid->sound) return false;
  // A point outside is no failure: its shifts stay 0 and the answer is true.
  if (place < KX_NTV2_INSIDE || place > KX_NTV2_MARGIN) return true;

  // An edge is the end of the last cell, whichever side of it rounding has put the point.
  const bool margin = place == KX_NTV2_MARGIN;
  // Columns run from east to west, so the position counts from the largest longitude: with a
  // maximum of 10 and a step of 0.5, longitude 8.75 is at 2.5. The file's longitude shifts are
  // positive westward too, hence the minus sign below.
  const MarginCell x((subgrid->lon.max - lon) / subgrid->lon.step, subgrid->lon.count, margin);
  const MarginCell y(subgrid->lat.PositionOf(lat), subgrid->lat.count, margin);
  float cells[2][4];
  for (int corner = 0; corner < 4; ++corner) {
    float node[2];
    // Corner 0 is the first node, 1 the next column, 2 the next row and 3 both.
    if (!ReadNode(*grid, *subgrid, x.first + corner % 2, y.first + corner / 2, node)) return false;
    cells[KX_NTV2_LONGITUDE][corner] = node[KX_NTV2_LONGITUDE];
    cells[KX_NTV2_LATITUDE][corner] = node[KX_NTV2_LATITUDE];
  }
  *lonShift = -BilinearWithMargin(cells[KX_NTV2_LONGITUDE], x, y) * grid->degrees_per_unit;
  *latShift = BilinearWithMargin(cells[KX_NTV2_LATITUDE], x, y) * grid->degrees_per_unit;
  return true;
}

int kx_ntv2_forward(const kx_ntv2* grid, double factor, int n, double* points) {
  return MovePoints(grid, factor, n, points,
                    [&](Vector3 point) { return Shifted(point, ShiftAt(*grid, point)); });
}

int kx_ntv2_inverse(const kx_ntv2* grid, double factor, int n, double* points) {
  return MovePoints(grid, factor, n, points, [&](Vector3 target) -> std::optional<Vector3> {
    if (std::isnan(target.x) || std::isnan(target.y)) return std::nullopt;
    const std::optional<Vector3> origin =
        FindOrigin(target, KX_NTV2_TOLERANCE, [&](Vector3 point) { return ShiftAt(*grid, point); });
    // An origin equal to the target counts as no move, so the point is neither rewritten nor
    // counted.
    return origin && !IsSamePoint(*origin, target) ? origin : std::nullopt;
  });
}

}  // namespace tabrinx
