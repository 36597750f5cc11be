// NADCON grids, which HARN uses too: a file of latitude shifts (".las") and one of longitude shifts
// (".los"). nadcon.cc has the layout.
#pragma once

#include "coordsys/runtime/kinds.h"
#include "coordsys/transformations/grids/grid.h"

namespace tabrinx {

// Owned by whoever opened it. Once it is set up, any number of threads may shift points through it.
struct kx_nadcon {
  // One file of the pair. The shifts are arc-seconds, those of longitude positive west.
  struct Component {
    char path[KX_PATH_MAX];
    GridFile file;              // open until the shifts are loaded
    HeapBlock<float[]> shifts;  // the rows from the south, each from the west
  };

  Component las, los;
  GridAxis lon, lat;
  int32_t nz;             // words before the shifts of a record
  int64_t record_length;  // in the files, whatever was clipped
  float angle;            // only written back
  bool swapped;
};

// Opens the pair in the first of the folders, separated by commas and under the data home, that
// holds both files. Reads nothing yet.
kx_nadcon* kx_nadcon_open(const char* dataset, const char* folders);
// Reads the header and, with `load`, the shifts within `area`. Answers as a load function. On
// success the grid becomes the data of `constants`, unless that is null; on failure it is freed.
int kx_nadcon_setup(kx_constants* constants, kx_nadcon* grid, bool load, const kx_extent* area);
inline void kx_nadcon_del(kx_nadcon* grid) { GridDeleter()(grid); }
void kx_nadcon_unload(kx_constants* constants);

// Radians. The shifts fall to zero across one cell around the grid; points beyond that stay as
// they are. Return the number of points shifted.
int kx_nadcon_forward(const kx_nadcon* grid, int n, double* points);
int kx_nadcon_inverse(const kx_nadcon* grid, int n, double* points);

// Writes a grid in memory as a pair in `folder` (null for "."), under its own name or, for a
// `subset`, that name with its bounds. The grid's paths become the new ones. Returns 0 or -1.
int kx_nadcon_write_subset(kx_nadcon* grid, const char* folder, bool subset);
// Returns the length of the summary line.
int kx_nadcon_list(const kx_nadcon* grid, FILE* stream, bool heading);
// Returns the number of rows; 0 unless the shifts are in memory.
int kx_nadcon_dump(const kx_nadcon* grid, FILE* stream);

}  // namespace tabrinx
