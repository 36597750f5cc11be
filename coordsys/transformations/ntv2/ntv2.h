// NTv2 grids: shifts of latitude and longitude in a hierarchy of sub-grids, in a binary (".gsb") or
// a text file (".gsa"). records.h has the layouts.
#pragma once

#include "coordsys/transformations/ntv2/records.h"

namespace tabrinx {

// Above 100 a check has found something to repair, above 200 something wrong.
enum kx_ntv2_result : int {
#define KX_NTV2_RESULT(code, constant, text) constant = code,
#include "coordsys/transformations/ntv2/results.def"
#undef KX_NTV2_RESULT
};

// What the reader has mended or let pass.
enum : uint32_t {
  KX_NTV2_FIX_UNPRINTABLE = 1,
  KX_NTV2_FIX_LOWER_CASE = 2,
  KX_NTV2_FIX_NOT_A_LETTER = 4,
  KX_NTV2_FIX_BLANK_PARENT = 8,
  KX_NTV2_FIX_BLANK_NAME = 16,
  KX_NTV2_FIX_NO_END = 32,
  KX_NTV2_FIX_END_NAME = 64,
  KX_NTV2_FIX_END_PAD = 128,
};

enum { KX_NTV2_UNKNOWN = 0, KX_NTV2_BINARY = 1, KX_NTV2_TEXT = 2 };

// Where a point lies in a sub-grid. The south and east edges are inside.
enum {
  KX_NTV2_OUTSIDE = 0,
  KX_NTV2_INSIDE = 1,
  KX_NTV2_NORTH_EDGE = 2,
  KX_NTV2_WEST_EDGE = 3,
  KX_NTV2_NORTH_WEST_CORNER = 4,
  KX_NTV2_MARGIN = 5,  // within one cell of a sub-grid without a parent
};

enum { KX_NTV2_LONGITUDE = 0, KX_NTV2_LATITUDE = 1 };

inline constexpr double KX_NTV2_TOLERANCE = 0x1p-50;

// Rows count from the south and columns from the east. Shifts are in the file's unit, those of
// longitude positive west.
struct kx_ntv2_subgrid {
  Ntv2Text name, parent_name;
  kx_ntv2_subgrid* parent;
  kx_ntv2_subgrid* first_child;
  kx_ntv2_subgrid* next;  // with the same parent or none, in the order of the file
  bool used;              // false once clipping has dropped it
  bool sound;             // else it is only there to be checked, and serves no point
  int child_count;
  int index;
  int node_count;
  GridAxis lon, lat;  // longitudes positive east

  int64_t data_position;  // of the first node that clipping has left
  int64_t row_length;     // in the file, in bytes
  // Pairs by component. Accuracies are loaded only with the headers.
  HeapBlock<float[]> shifts, accuracies;
  Ntv2SubfileHeader header;
};

// Owned by whoever opened it. Any number of threads may shift points through it; the check and the
// writers repair its headers, and need it alone.
struct kx_ntv2 {
  ~kx_ntv2() { std::ranges::destroy(subgrids); }

  char path[1024];
  int file_type;
  int top_level_count;
  bool keep_headers;  // without, the headers are neither checked nor written nor dumped
  bool padded;
  bool swapped;
  uint32_t fixes;
  double degrees_per_unit;
  double seconds_per_unit;
  Ntv2Text unit;
  DegreeBox extent = {360, 90, -360, -90};  // of all sub-grids, before any clipping

  HeapBlock<void> storage;  // of the sub-grids
  std::span<kx_ntv2_subgrid> subgrids;
  kx_ntv2_subgrid* first_top_level;
  GridFile file;  // open while the nodes are read on demand
  Ntv2Overview overview;
};

// Reading (reader.cc).

// `extent` is null or {west, south, east, north} in degrees, and clips a binary grid. A text grid
// is always loaded, and whole. A grid with a sub-grid that is not sound opens only with
// `keepHeaders`. `code` may be null.
kx_ntv2* kx_ntv2_open(const char* path, bool keepHeaders, bool load, const double* extent,
                      int* code);
inline void kx_ntv2_del(kx_ntv2* grid) { GridDeleter()(grid); }
int kx_ntv2_file_type(const char* path);
const char* kx_ntv2_errmsg(int code, char* buffer);

// Shifting (shift.cc). Degrees, positive east and north.

// One shift of a node; 0 when there is no such node or it cannot be read.
double kx_ntv2_node(const kx_ntv2* grid, const kx_ntv2_subgrid* subgrid, int column, int row,
                    int component);
// The finest sub-grid that serves a point, or null. `place`, unless null, gets where it lies there.
const kx_ntv2_subgrid* kx_ntv2_find_subgrid(const kx_ntv2* grid, double lon, double lat,
                                            int* place);
// False, with shifts of 0, when the nodes cannot be read.
bool kx_ntv2_interpolate(const kx_ntv2* grid, const kx_ntv2_subgrid* subgrid, double lon,
                         double lat, int place, double* lonShift, double* latShift);
// A point times `factor` is degrees. Its longitude may count in another turn of 360 degrees than
// the grid's, and stays in its own. The forward returns the number of points that a sub-grid
// served, the inverse the number that it changed.
int kx_ntv2_forward(const kx_ntv2* grid, double factor, int n, double* points);
int kx_ntv2_inverse(const kx_ntv2* grid, double factor, int n, double* points);
inline int kx_ntv2_transform(const kx_ntv2* grid, double factor, int n, double* points,
                             int direction) {
  return (direction != 0 ? kx_ntv2_forward : kx_ntv2_inverse)(grid, factor, n, points);
}

// Checking (check.cc). Each reports to `stream` unless that is null, and returns the code of the
// last problem found, or else the `result` that it was given.

int kx_ntv2_check(kx_ntv2* grid, FILE* stream);
// Repair the names and texts of a header. That counts as a problem only with a stream.
int kx_ntv2_fix_overview_names(kx_ntv2* grid, FILE* stream, int result);
int kx_ntv2_fix_subfile_names(kx_ntv2* grid, FILE* stream, int index, int result);
int kx_ntv2_check_child(const char* path, const kx_ntv2_subgrid* parent,
                        const kx_ntv2_subgrid* child, FILE* stream, int result);
// Not for two that only touch.
bool kx_ntv2_overlap(const kx_ntv2_subgrid* a, const kx_ntv2_subgrid* b);

// Writing (writer.cc). The grid needs its headers and its nodes.

// The format follows from the extension.
int kx_ntv2_write(kx_ntv2* grid, const char* path, int byteOrder);
int kx_ntv2_write_binary(kx_ntv2* grid, const char* path, int byteOrder);
int kx_ntv2_write_text(kx_ntv2* grid, const char* path);

// Listings (listings.cc).

enum : int {
  KX_NTV2_SHOW_HEADERS = 1,
  KX_NTV2_SHOW_DESCRIPTION = 2,
  KX_NTV2_SHOW_BRIEF = 4,  // one line for the file, or nothing but its overview header
  KX_NTV2_SHOW_NODES = 16,
  KX_NTV2_SHOW_ACCURACIES = 32,  // in the place of the nodes' coordinates
};
void kx_ntv2_list(const kx_ntv2* grid, FILE* stream, int options, bool heading);
void kx_ntv2_dump(const kx_ntv2* grid, FILE* stream, int options);

}  // namespace tabrinx
