// The file formats of vertical grids. formats.cc has their headers.
#pragma once

#include "coordsys/transformations/vertical/vgrid.h"

namespace tabrinx {

struct kx_vgrid_format {
  const char* folder;  // in the folder "vertical" of the data home
  const char* extension;
  // Fills a grid from the header of its file. Returns 0, or -1 unless the header is sound and the
  // file holds all its nodes.
  int (*read_header)(kx_vgrid* grid, int interpolation);
  // Writes to the grid's file, in the byte order that was read, and gives the grid this format's
  // record layout for kx_vgrid_write_data(). Returns 0, or -1 also for a grid that would be read
  // back as another.
  int (*write_header)(kx_vgrid* grid);
};

extern const kx_vgrid_format kEgm84Format, kEgm96Format, kGeoidFormat, kGtxFormat, kVertconFormat,
    kVtdFormat;

// Those of kVtdFormat, the library's own.
int kx_vgrid_read_header(kx_vgrid* grid, int interpolation);
int kx_vgrid_write_header(kx_vgrid* grid);
// The fields of a vtd grid that is yet to get its nodes. New files are big-endian.
void kx_vgrid_init_vtd(kx_vgrid* grid);

// `path`, unless empty, gets the file of a dataset.
bool kx_vgrid_find(const kx_vgrid_format& format, const char* dataset, std::span<char> path = {});
// A new grid with the dataset's file open and nothing read, or null. If `stream` is given, a grid
// takes that over instead.
kx_vgrid* kx_vgrid_open(const kx_vgrid_format& format, const char* dataset, FILE* stream = nullptr);

}  // namespace tabrinx
