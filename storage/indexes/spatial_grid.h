// The key of a cell in a spatial index file is the signed 64-bit number
//
//   level * 2^62 + column * 2^31 + row
//
// so the cells of one column are neighbours in the tree. Cell (0, 0) of every level has its lower
// left corner at the grid's origin.

#pragma once

#include <cstdint>
#include <optional>

#include "storage/indexes/grid_sizes.h"
#include "system/planar/wks_envelope.h"

namespace tabrinx {

// A rectangle of cells on one level; as constructed, none.
struct CellRange {
  int level = 0;
  int64_t firstColumn = 0;
  int64_t lastColumn = -1;
  int64_t firstRow = 0;
  int64_t lastRow = -1;

  int64_t Count() const { return (lastColumn - firstColumn + 1) * (lastRow - firstRow + 1); }
  bool Contains(int cellLevel, int64_t column, int64_t row) const {
    return cellLevel == level && column >= firstColumn && column <= lastColumn && row >= firstRow &&
           row <= lastRow;
  }
};

struct Cell {
  int level;
  int64_t column;
  int64_t row;
};

int64_t MakeCellKey(const Cell& cell);
Cell CellOfKey(int64_t key);

// Which cells an envelope covers. What lies outside the extent, or beyond the highest or lowest
// column or row, counts as lying in the nearest cells, for shapes and queries alike; so two
// envelopes that meet share a cell on every level. A value.
class SpatialGrid {
 public:
  SpatialGrid() = default;
  // A centred grid has its origin kCentreCell cells below and left of (0, 0), the older kind at the
  // lower left corner of `extent`. An empty extent confines nothing.
  SpatialGrid(const WKSEnvelope& extent, const GridSizes& sizes, bool centred);

  bool HasLevel(int level) const { return level < kGridLevels && m_sizes[level] > 0; }
  CellRange GetCellRange(WKSEnvelope envelope, int level) const;
  // The cells of a shape, on the finest level where they are few enough; nothing if there is none.
  std::optional<CellRange> ChooseLevel(const WKSEnvelope& envelope) const;

 private:
  WKSEnvelope m_extent;
  GridSizes m_sizes{};
  double m_originX = 0;
  double m_originY = 0;
};

}  // namespace tabrinx
