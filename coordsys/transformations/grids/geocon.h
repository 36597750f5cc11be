// GEOCON grids: shifts of latitude, longitude and height, in a binary (".gcb") or a text file
// (".gca"). geocon_file.cc has the layouts.
#pragma once

#include "coordsys/transformations/grids/grid.h"

namespace tabrinx {

enum kx_geocon_error : int {
  KX_GEOCON_OK,
  KX_GEOCON_NO_MEMORY,
  KX_GEOCON_IO_ERROR,
  KX_GEOCON_NULL_PARAMETER,
  KX_GEOCON_INVALID_EXTENT,
  KX_GEOCON_FILE_NOT_FOUND,
  KX_GEOCON_INVALID_FILE,
  KX_GEOCON_CANNOT_OPEN,
  KX_GEOCON_UNKNOWN_FILETYPE,
  KX_GEOCON_UNEXPECTED_EOF,
  KX_GEOCON_TOKEN_COUNT,
};

// Interpolation modes. Any other value is quadratic too.
enum { KX_GEOCON_QUADRATIC = 0, KX_GEOCON_BILINEAR = 1, KX_GEOCON_CUBIC = 2, KX_GEOCON_SMOOTH = 4 };

inline constexpr double KX_GEOCON_TOLERANCE = 0x1p-51;

// Describes one end of the shift, and takes no part in it.
struct GeoconSystem {
  char gcs[80];
  char vcs[80];
  double semi_major;
  double flattening;
};

// Owned by whoever opened it. Any number of threads may shift points through it.
struct kx_geocon {
  static constexpr int kNodeValues = 3;  // latitude, longitude and height shift

  char path[1024];
  char info[80];
  char source[80];
  char date[24];
  int32_t version = 1;
  int32_t reserved;
  int32_t lat_dir;  // 1 when the file's rows run from north to south
  int32_t lon_dir;  // 1 when they run from east to west
  GridAxis lat, lon;
  double horz_scale, vert_scale;  // a node's values divided by these are degrees and heights
  GeoconSystem from, to;
  bool swapped;

  GridFile file;             // open while the nodes are read on demand
  HeapBlock<float[]> nodes;  // else the rows from the south, each from the west
};

// Wherever a function has `error`, that may be null.

// `extent` is null or {south, west, north, east} in degrees; it clips a binary grid that is loaded.
// A text grid is always loaded, and whole.
kx_geocon* kx_geocon_open(const char* path, const double* extent, bool load, int* error);
inline void kx_geocon_del(kx_geocon* grid) { GridDeleter()(grid); }
// The format follows from the extension. Returns 0 or -1; the nodes must be in memory.
int kx_geocon_write(const kx_geocon* grid, const char* path, int byteOrder, int* error);
// Three values; zeros outside the grid. False when they cannot be read.
bool kx_geocon_node(const kx_geocon& grid, int row, int column, float* values);

// An angle times `angleFactor` is degrees, a height times `heightFactor` in the grid's unit.
// `heights` may be null. The shifts fall to zero across one cell around the grid; points beyond
// that stay as they are. Return the number of points shifted.
int kx_geocon_forward(const kx_geocon* grid, int mode, double angleFactor, double heightFactor,
                      int n, double* points, double* heights);
int kx_geocon_inverse(const kx_geocon* grid, int mode, double angleFactor, double heightFactor,
                      int n, double* points, double* heights);
// Direction 1 is forward.
inline int kx_geocon_transform(const kx_geocon* grid, int mode, double angleFactor,
                               double heightFactor, int n, double* points, double* heights,
                               int direction) {
  const auto shift = direction == 1 ? kx_geocon_forward : kx_geocon_inverse;
  return shift(grid, mode, angleFactor, heightFactor, n, points, heights);
}

void kx_geocon_list(const kx_geocon* grid, FILE* stream, bool heading);
void kx_geocon_dump_header(const kx_geocon* grid, FILE* stream);
// Nothing unless the nodes are in memory.
void kx_geocon_dump_data(const kx_geocon* grid, FILE* stream);
const char* kx_geocon_errmsg(int code, char* buffer);

}  // namespace tabrinx
