// A grid of geoid heights or height offsets, whatever format it came from (formats.h). Behind its
// header every format has one record for each row: l_pad bytes, a float32 for each node from the
// west, r_pad bytes.
#pragma once

#include "coordsys/runtime/kinds.h"
#include "coordsys/transformations/grids/grid.h"

namespace tabrinx {

enum { KX_VGRID_SOUTH_TO_NORTH = 1, KX_VGRID_NORTH_TO_SOUTH = 2 };
// What the forward does with a value: subtracts it from the height, or adds it.
enum { KX_VGRID_ABOVE = 1, KX_VGRID_ADD = 2 };
enum { KX_VGRID_FORWARD = 0, KX_VGRID_INVERSE = 1 };
// Interpolation types.
enum {
  KX_VGRID_BILINEAR = 2,
  KX_VGRID_BIQUADRATIC = 3,
  KX_VGRID_BICUBIC = 4,
  KX_VGRID_NATURAL_SPLINE = 12,
};

// Owned by whoever opened it. Once it is attached, any number of threads may convert through it.
struct kx_vgrid {
  GridFile file;            // open while the values are read on demand, or for writing
  HeapBlock<float[]> data;  // else the rows from the south, each from the west, in metres

  char pathname[KX_PATH_MAX];
  char info[128];
  GridAxis lon, lat;
  int32_t hdrlen;  // where the first record begins
  int32_t reclen;
  int32_t l_pad, r_pad;
  bool qbyteflip;  // the file is not in the host's byte order
  int32_t lat_dir = KX_VGRID_SOUTH_TO_NORTH;
  int32_t mode = KX_VGRID_ABOVE;
  int32_t version, reserved, file_type;
  bool wrap;  // the file spans exactly 360 degrees
  int interpolation;
  double scale = 1;       // a value of the file divided by this is metres
  double cm;              // the meridian in the middle of the file
  double empty = 9999.0;  // marks a node without data
};

inline void kx_vgrid_del(kx_vgrid* grid) { GridDeleter()(grid); }

// Reads the values within `area`, which may be null, and closes the file. Answers as a load.
int kx_vgrid_load_data(kx_vgrid* grid, const kx_extent* area);
// Writes the values in memory to the grid's file, behind its header. Returns 0 or -1.
int kx_vgrid_write_data(kx_vgrid* grid);

// Makes a grid whose header is read the data of `constants`, or frees it. Answers as a load.
int kx_vgrid_attach(kx_constants* constants, kx_vgrid* grid, bool load, const kx_extent* area);
inline constexpr auto& kx_vgrid_detach = UnloadGrid<kx_vgrid>;

// Values of one row from `column` on, which must be nodes. False when they cannot be read.
bool kx_vgrid_values(const kx_vgrid& grid, int column, int row, std::span<float> values);
// The square of 2, 3 or 4 nodes each way from that one on, the southern row first. 0 or -1.
int kx_vgrid_window(const kx_vgrid* grid, int size, int column, int row, float* window);
// `t` and `u` run from 0 to 1 across the window. 0.0 for an unknown type.
double kx_vgrid_evaluate(int interpolation, double t, double u, const float* window);

// The value at a point of the grid, in degrees. -1 where there is none. A window that is larger
// than the grid or holds an empty node gives way to the bilinear one.
int kx_vgrid_interpolate(const kx_vgrid* grid, double lon, double lat, double* value);
// The same for the spline of EGM96, whose nodes are up to two degrees apart.
int kx_vgrid_interpolate_egm96(const kx_vgrid* grid, double lon, double lat, double* value);
using VgridInterpolator = decltype(&kx_vgrid_interpolate);

// The arguments are those of kx_vtmethod_fn.
int kx_vgrid_transform(const kx_vgrid* grid, double angularFactor, double referenceLongitude,
                       double factor1, double factor2, int direction, int n, const double* points,
                       double* heights, VgridInterpolator interpolate = kx_vgrid_interpolate);
int kx_vgrid_method_transform(const kx_verttran* transformation, const double* spheroid,
                              double angularFactor, double referenceLongitude, double factor1,
                              double factor2, const double* values, int direction, int n,
                              const double* points, double* heights,
                              VgridInterpolator interpolate = kx_vgrid_interpolate);

// Every field, or one line that may have a heading.
void kx_vgrid_dump_header(FILE* stream, const kx_vgrid* grid, bool full, bool heading);
// The values in memory. `order` is a direction of rows, else the file's; `maxRows` below 1 is all.
void kx_vgrid_dump_data(FILE* stream, const kx_vgrid* grid, bool heading, bool coordinates,
                        int order, int maxRows);

}  // namespace tabrinx
