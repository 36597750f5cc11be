// The headers of vertical grids. Angles are degrees; all but EGM84 come in either byte order.
//
// EGM84    None: 19 rows of 37 big-endian values, 10 degrees apart from (0, 90) on.
// EGM96    float32 lat-min, lat-max, lon-min, lon-max, delta-lat, delta-lon. Rows from the north.
// GEOID    float64 lat-min, lon-min, delta-lat, delta-lon; int32 nrows, ncols, kind (1).
// GTX      The same without the kind.
// VERTCON  char text[64]; int32 ncols, nrows, nz (1); float32 lon-min, delta-lon, lat-min,
//          delta-lat. It fills a record, every record begins with a spare word, and the values are
//          millimetres.
// vtd        0  int32    magic 0x11235813, format version 1, version, reserved
//           16  char     info[128]
//          144  int32    ncols, nrows, hdrlen (240), reclen, lat-dir, mode
//          168  float64  lon-min, lon-max, lat-min, lat-max, delta-lon, delta-lat, scale, cm, empty

#include "coordsys/transformations/vertical/formats.h"

#include <climits>
#include <cmath>

#include "coordsys/runtime/data_home.h"
#include "coordsys/runtime/text_util.h"

namespace tabrinx {
namespace {

constexpr int kWord = 4;

// Leaves a record length of 0, which no check accepts, for a count that cannot be.
void LayOut(kx_vgrid& grid, int headerLength, int leftPad = 0) {
  const int64_t length = int64_t{grid.lon.count} * kWord + leftPad;
  grid.reclen = length > 0 && length <= INT_MAX ? static_cast<int32_t>(length) : 0;
  grid.hdrlen = headerLength;
  grid.l_pad = leftPad;
  grid.r_pad = 0;
}

void Describe(kx_vgrid& grid, const char* info, int direction, int mode) {
  kx_str_copy(grid.info, info);
  grid.lat_dir = direction;
  grid.mode = mode;
  grid.cm = (grid.lon.min + grid.lon.max) / 2;
}

bool IsSound(const kx_vgrid& grid, int headerSize) {
  return grid.lon.IsSound() && grid.lat.IsSound() &&
         std::isnormal(static_cast<float>(grid.scale)) && std::isfinite(grid.cm) &&
         grid.hdrlen >= headerSize && grid.reclen >= int64_t{grid.lon.count} * kWord + grid.l_pad &&
         grid.file.Holds(grid.hdrlen, grid.lat.count, grid.reclen);
}

// Whether the records of `grid` mean the same behind the header that gave `read`. A header of
// another format may imply another order of rows, scale or mark of empty nodes.
bool HasSameRecords(const kx_vgrid& read, const kx_vgrid& grid) {
  return read.lon.count == grid.lon.count && read.lat.count == grid.lat.count &&
         read.lat_dir == grid.lat_dir && read.scale == grid.scale &&
         !std::islessgreater(read.empty, grid.empty);
}

// A format is a struct with kSize, Read(), which is false for a header that cannot be in this byte
// order, and Write(), which is false for a grid that the format cannot hold.

struct Egm96 {
  static constexpr int kSize = 24;

  static bool Read(FieldCodec fields, kx_vgrid& grid) {
    float values[6];
    for (float& value : values) fields(value);
    const auto& [south, north, west, east, latStep, lonStep] = values;
    grid.lat = GridAxis::OfBounds(south, north, latStep);
    grid.lon = GridAxis::OfBounds(west, east, lonStep);
    LayOut(grid, kSize);
    Describe(grid, "EGM96", KX_VGRID_NORTH_TO_SOUTH, KX_VGRID_ABOVE);
    return std::ranges::all_of(values, [](float value) {
      return value == 0 || (std::fabs(value) >= 1e-20 && std::fabs(value) <= 1e20);
    });
  }

  static bool Write(FieldCodec fields, kx_vgrid& grid) {
    for (const double value :
         {grid.lat.min, grid.lat.max, grid.lon.min, grid.lon.max, grid.lat.step, grid.lon.step}) {
      const auto narrow = static_cast<float>(value);
      fields(narrow);
    }
    LayOut(grid, kSize);
    return true;
  }
};

// What GEOID and GTX have alike.
void CornerAndCounts(FieldCodec& fields, kx_vgrid& grid) {
  fields(grid.lat.min, grid.lon.min, grid.lat.step, grid.lon.step, grid.lat.count, grid.lon.count);
}

void DeriveBounds(kx_vgrid& grid) {
  for (GridAxis* axis : {&grid.lon, &grid.lat}) {
    *axis = GridAxis::OfCount(axis->min, axis->step, axis->count);
  }
}

struct Geoid {
  static constexpr int kSize = 44;
  static constexpr int32_t kKind = 1;
  static constexpr int32_t kLastKind = 10;

  static bool Read(FieldCodec fields, kx_vgrid& grid) {
    int32_t kind;
    CornerAndCounts(fields, grid);
    fields(kind);
    DeriveBounds(grid);
    LayOut(grid, kSize);
    Describe(grid, "geoid", KX_VGRID_SOUTH_TO_NORTH, KX_VGRID_ABOVE);
    return kind <= kLastKind;
  }

  static bool Write(FieldCodec fields, kx_vgrid& grid) {
    CornerAndCounts(fields, grid);
    fields(kKind);
    LayOut(grid, kSize);
    return true;
  }
};

// Nothing marks the byte order but that the file is too short for the counts in the wrong one.
struct Gtx {
  static constexpr int kSize = 40;

  static bool Read(FieldCodec fields, kx_vgrid& grid) {
    CornerAndCounts(fields, grid);
    grid.lon.min = WithinHalfTurn(grid.lon.min);
    DeriveBounds(grid);
    LayOut(grid, kSize);
    Describe(grid, "vdatum", KX_VGRID_SOUTH_TO_NORTH, KX_VGRID_ADD);
    grid.empty = -88.8888;
    return true;
  }

  static bool Write(FieldCodec fields, kx_vgrid& grid) {
    CornerAndCounts(fields, grid);
    LayOut(grid, kSize);
    return true;
  }
};

struct Vertcon {
  static constexpr int kSize = 92;

  static bool Read(FieldCodec fields, kx_vgrid& grid) {
    Vertcon header;
    header.Fields(fields);
    grid.lon = GridAxis::OfCount(header.west, header.lonStep, header.ncols);
    grid.lat = GridAxis::OfCount(header.south, header.latStep, header.nrows);
    LayOutRecords(grid);
    Describe(grid, "", KX_VGRID_SOUTH_TO_NORTH, KX_VGRID_ADD);
    std::ranges::copy(header.text, grid.info);
    grid.info[sizeof header.text] = '\0';
    grid.scale = 1000;
    return header.nz == 1;
  }

  static bool Write(FieldCodec fields, kx_vgrid& grid) {
    const auto narrow = [](double value) { return static_cast<float>(value); };
    Vertcon header = {{},
                      grid.lon.count,
                      grid.lat.count,
                      1,
                      narrow(grid.lon.min),
                      narrow(grid.lon.step),
                      narrow(grid.lat.min),
                      narrow(grid.lat.step)};
    std::copy_n(grid.info, strnlen(grid.info, sizeof header.text), header.text);
    header.Fields(fields);
    LayOutRecords(grid);
    return grid.hdrlen >= kSize;
  }

  static void LayOutRecords(kx_vgrid& grid) {
    LayOut(grid, 0, kWord);
    grid.hdrlen = grid.reclen;
  }
  void Fields(FieldCodec& fields) { fields(text, ncols, nrows, nz, west, lonStep, south, latStep); }

  char text[64];
  int32_t ncols, nrows, nz;
  float west, lonStep, south, latStep;
};

struct Vtd {
  static constexpr int kSize = 240;
  static constexpr uint32_t kMagic = 0x11235813;
  static constexpr int32_t kFormatVersion = 1;

  static bool Read(FieldCodec fields, kx_vgrid& grid) {
    uint32_t magic;
    int32_t formatVersion;
    fields(magic, formatVersion);
    Fields(fields, grid);
    grid.info[sizeof grid.info - 1] = '\0';
    return magic == kMagic;
  }

  static bool Write(FieldCodec fields, kx_vgrid& grid) {
    LayOut(grid, kSize);
    std::fill(grid.info + strnlen(grid.info, sizeof grid.info), std::end(grid.info), '\0');
    fields(kMagic, kFormatVersion);
    Fields(fields, grid);
    return true;
  }

  static void Fields(FieldCodec& fields, kx_vgrid& g) {
    fields(g.version, g.reserved, g.info, g.lon.count, g.lat.count, g.hdrlen, g.reclen, g.lat_dir,
           g.mode);
    fields(g.lon.min, g.lon.max, g.lat.min, g.lat.max, g.lon.step, g.lat.step, g.scale, g.cm,
           g.empty);
  }
};

int Accept(kx_vgrid& grid, bool swapped, int interpolation) {
  grid.qbyteflip = swapped;
  grid.wrap = grid.lon.max - grid.lon.min == 360;
  grid.interpolation = interpolation;
  return 0;
}

template <class Format>
int ReadHeader(kx_vgrid* grid, int interpolation) {
  char bytes[Format::kSize];
  if (!grid || !grid->file.Read(0, bytes, sizeof bytes)) return -1;
  grid->data.reset();  // Values of an earlier header would not fit this one's counts.
  for (const bool swapped : {false, true}) {
    const bool plausible = Format::Read({FieldCodec::kRead, bytes, swapped}, *grid);
    if (plausible && IsSound(*grid, Format::kSize)) return Accept(*grid, swapped, interpolation);
  }
  return -1;
}

template <class Format>
int WriteHeader(kx_vgrid* grid) {
  char bytes[Format::kSize];
  if (!grid || !grid->file.stream()) return -1;
  if (!Format::Write({FieldCodec::kWrite, bytes, grid->qbyteflip}, *grid)) return -1;
  kx_vgrid readBack = {};
  Format::Read({FieldCodec::kRead, bytes, grid->qbyteflip}, readBack);
  if (!HasSameRecords(readBack, *grid)) return -1;
  grid->file.Write(bytes);
  grid->file.WriteZeros(grid->hdrlen - Format::kSize);
  const bool written = grid->file.Flush();
  return written ? 0 : -1;
}

void DescribeEgm84(kx_vgrid& grid) {
  grid.lon = GridAxis::OfBounds(0, 360, 10);
  grid.lat = GridAxis::OfBounds(-90, 90, 10);
  LayOut(grid, 0);
  Describe(grid, "EGM84", KX_VGRID_NORTH_TO_SOUTH, KX_VGRID_ABOVE);
}

int ReadEgm84Header(kx_vgrid* grid, int interpolation) {
  if (!grid) return -1;
  grid->data.reset();
  DescribeEgm84(*grid);
  return IsSound(*grid, 0) ? Accept(*grid, kx_is_little_endian(), interpolation) : -1;
}

// Without a header the file cannot tell that a grid was clipped.
int WriteEgm84Header(kx_vgrid* grid) {
  kx_vgrid whole = {};
  DescribeEgm84(whole);
  if (!grid || !grid->file.stream() || !HasSameRecords(whole, *grid)) return -1;
  LayOut(*grid, 0);
  grid->qbyteflip = kx_is_little_endian();
  return 0;
}

}  // namespace

constexpr kx_vgrid_format kEgm84Format = {"egm", "grd", ReadEgm84Header, WriteEgm84Header};
constexpr kx_vgrid_format kEgm96Format = {"egm", "grd", ReadHeader<Egm96>, WriteHeader<Egm96>};
constexpr kx_vgrid_format kGeoidFormat = {"geoid", "bin", ReadHeader<Geoid>, WriteHeader<Geoid>};
constexpr kx_vgrid_format kGtxFormat = {"vdatum", "gtx", ReadHeader<Gtx>, WriteHeader<Gtx>};
constexpr kx_vgrid_format kVertconFormat = {"vertcon", "", ReadHeader<Vertcon>,
                                            WriteHeader<Vertcon>};
constexpr kx_vgrid_format kVtdFormat = {"vtgridfiles", "vtd", kx_vgrid_read_header,
                                        kx_vgrid_write_header};

int kx_vgrid_read_header(kx_vgrid* grid, int interpolation) {
  return ReadHeader<Vtd>(grid, interpolation);
}

int kx_vgrid_write_header(kx_vgrid* grid) { return WriteHeader<Vtd>(grid); }

void kx_vgrid_init_vtd(kx_vgrid* grid) {
  kx_str_copy(grid->info, "VTGridFile");
  grid->hdrlen = Vtd::kSize;
  grid->qbyteflip = kx_is_little_endian();
}

bool kx_vgrid_find(const kx_vgrid_format& format, const char* dataset, std::span<char> path) {
  return kx_data_path(path, "vertical", format.folder, dataset, format.extension, KX_DATA_PATTERN);
}

kx_vgrid* kx_vgrid_open(const kx_vgrid_format& format, const char* dataset, FILE* stream) {
  if (kx_str_is_empty(dataset)) return nullptr;
  OwnedGrid<kx_vgrid> grid(NewHeapRecord<kx_vgrid>());
  if (!grid) return nullptr;
  if (stream) {
    kx_str_copy_n(grid->pathname, dataset, KX_PATH_MAX);
  } else if (kx_vgrid_find(format, dataset, grid->pathname)) {
    stream = kx_fopen_utf8(grid->pathname, "rb");
  }
  if (!grid->file.Adopt(stream)) return nullptr;
  return grid.release();
}

}  // namespace tabrinx
