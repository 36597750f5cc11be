// A NADCON file is a run of records of 4 (nz + ncols) bytes, all in either byte order. The first
// holds the header, padded with zeros:
//
//    0  char     text[64]
//   64  int32    ncols, nrows, nz
//   76  float32  xmin, dx, ymin, dy (degrees), angle
//
// Each further one is a row, the southernmost first: nz words, then ncols float32 from the west.
// Both files of a pair have the same header; that of the latitudes is read.

#include "coordsys/transformations/grids/nadcon.h"

#include "coordsys/geodesy/angles.h"
#include "coordsys/runtime/data_home.h"
#include "coordsys/runtime/text_files.h"
#include "coordsys/runtime/text_util.h"
#include "coordsys/transformations/grids/interpolation.h"
#include "coordsys/transformations/slots.h"

namespace tabrinx {
namespace {

using Component = kx_nadcon::Component;

// The text and eight words: 64 + 3 * 4 + 5 * 4.
constexpr int kHeaderSize = 96;
constexpr int64_t kWord = 4;
constexpr double kSecondsPerDegree = 3600;
// East of this a longitude is counted westwards, so that the Aleutians and Guam join America.
constexpr double kLastEastLongitude = 140;
// West of this the grids of the southern hemisphere, American Samoa's, lie mirrored to the north.
constexpr double kMirrorLongitude = -164;

// Fields() names the members in file order for both reading and writing, so their sequence there
// is the file layout and must not change.
struct Header {
  void Fields(FieldCodec fields) { fields(text, ncols, nrows, nz, xmin, dx, ymin, dy, angle); }

  char text[64];
  int32_t ncols, nrows, nz;
  float xmin, dx, ymin, dy, angle;
};

// Adopt() closes what an earlier folder had opened. The path stays in the component, since the
// name of the pair is later taken from it.
bool OpenComponent(Component& component, const char* folder, const char* dataset,
                   const char* extension) {
  return component.file.Adopt(
      kx_data_fopen(component.path, folder, nullptr, dataset, extension, KX_DATA_PATTERN));
}

// False when the header makes no sense in this byte order, or the files are too short for it.
bool TakeHeader(kx_nadcon& grid, std::span<char> bytes, bool swapped) {
  Header header;
  header.Fields({FieldCodec::kRead, bytes, swapped});
  grid.lon = GridAxis::OfCount(WithinHalfTurn(header.xmin), header.dx, header.ncols);
  grid.lat = GridAxis::OfCount(header.ymin, header.dy, header.nrows);
  grid.nz = header.nz;
  // In 64 bits, as the sum of two unchecked counts may not fit into an int.
  grid.record_length = (int64_t{header.ncols} + header.nz) * kWord;
  grid.angle = header.angle;
  grid.swapped = swapped;
  // The rows begin behind the header's record. With 101 columns and nz of 1 a record has 408
  // bytes, so 51 rows need a file of 52 * 408 = 21216.
  const auto holdsAll = [&](const Component& component) {
    return component.file.Holds(grid.record_length, grid.lat.count, grid.record_length);
  };
  return grid.lon.IsSound() && grid.lat.IsSound() && grid.nz >= 0 &&
         grid.record_length >= kHeaderSize && holdsAll(grid.las) && holdsAll(grid.los);
}

// The host's order is tried first. Read in the wrong order, a count of 101 becomes 1694498816,
// above the limit that GridAxis::IsSound() sets, and the header is tried again swapped.
bool kx_nadcon_read_header(kx_nadcon& grid) {
  char bytes[kHeaderSize];
  return grid.las.file.Read(0, bytes, sizeof bytes) &&
         (TakeHeader(grid, bytes, false) || TakeHeader(grid, bytes, true));
}

// Row and column count from the file's first node, not from a clipped axis. With records of 408
// bytes and nz of 1, row 2 and column 10 lie at 3 * 408 + 11 * 4 = 1268.
bool ReadShifts(const kx_nadcon& grid, const Component& component, int row, int column,
                std::span<float> shifts) {
  const int64_t offset = (row + 1) * grid.record_length + (int64_t{grid.nz} + column) * kWord;
  return component.file.ReadFloats(offset, shifts, grid.swapped);
}

std::span<float> RowOf(const kx_nadcon& grid, const Component& component, int row) {
  const size_t columns = grid.lon.count;
  return {&component.shifts[row * columns], columns};
}

// Clipping comes first, so the blocks are allocated and indexed by the new counts, while the cut
// is added to reach the nodes in the file. On failure the grid is left half filled, and the caller
// has to drop it.
int kx_nadcon_load(kx_nadcon& grid, const kx_extent* area) {
  const std::optional<GridCut> cut = ClipToExtent(grid.lon, grid.lat, area);
  if (!cut) return KX_LOAD_OUTSIDE;
  for (Component* component : {&grid.las, &grid.los}) {
    component->shifts = NewNodes<float>(int64_t{grid.lon.count} * grid.lat.count);
    if (!component->shifts) return KX_LOAD_FAILED;
    for (int row = 0; row < grid.lat.count; ++row) {
      const std::span<float> shifts = RowOf(grid, *component, row);
      if (!ReadShifts(grid, *component, cut->lat.low + row, cut->lon.low, shifts)) {
        return KX_LOAD_FAILED;
      }
    }
    component->file.Close();
  }
  return KX_LOAD_DONE;
}

// The four nodes from (row, column) on, the southern two first.
bool kx_nadcon_cell(const kx_nadcon& grid, const Component& component, int column, int row,
                    std::span<float, 4> cell) {
  // A grid without nodes in memory reads the file anew for each pair. MarginCell holds the first
  // column and row to count - 2, so that the second ones exist.
  for (const int above : {0, 1}) {
    const std::span<float> pair = cell.subspan(2 * above, 2);
    if (component.shifts) {
      std::ranges::copy(RowOf(grid, component, row + above).subspan(column, 2), pair.begin());
    } else if (!ReadShifts(grid, component, row + above, column, pair)) {
      return false;
    }
  }
  return true;
}

// In degrees; nothing when the file cannot be read.
std::optional<double> kx_nadcon_interpolate(const kx_nadcon& grid, const Component& component,
                                            const MarginCell& x, const MarginCell& y) {
  float cell[4];
  if (!kx_nadcon_cell(grid, component, x.first, y.first, cell)) return std::nullopt;
  return BilinearWithMargin(cell, x, y) / kSecondsPerDegree;
}

// Beyond the outer nodes the shift fades to zero across one cell: column -0.25 gives side -1 and
// fraction 0.75, so three quarters of the edge value apply. The range is tested here as well as in
// MovePoints(), because the iteration of the inverse may step off the grid.
GridShift ShiftAt(const kx_nadcon& grid, Vector3 point) {
  const double column = grid.lon.PositionOf(point.x);
  const double row = grid.lat.PositionOf(point.y);
  const bool withinMargin =
      column > -1 && column < grid.lon.count && row > -1 && row < grid.lat.count;
  if (!withinMargin) return {GridShift::kOutside};
  const MarginCell x(column, grid.lon.count);
  const MarginCell y(row, grid.lat.count);
  const std::optional<double> west = kx_nadcon_interpolate(grid, grid.los, x, y);
  const std::optional<double> north = kx_nadcon_interpolate(grid, grid.las, x, y);
  if (!west || !north) return {GridShift::kUnreadable};
  // The file counts longitude shifts positive to the west, while points count east.
  return GridShift::Of({-*west, *north, 0});
}

// `move` gives the new place of a point in the grid's degrees, or nothing.
template <class Move>
int MovePoints(const kx_nadcon* grid, int n, double* points, Move move) {
  if (!grid || !points) return 0;
  int count = 0;
  for (int i = 0; i < n; ++i, points += 2) {
    double lon = points[0] * kDegreesPerRadian;
    double lat = points[1] * kDegreesPerRadian;
    if (lon > kLastEastLongitude) lon -= 360;
    // A point at latitude -14.3 and longitude -170.7 is looked up at 14.3, and the sign later
    // turns the result back to the south. A southern point at 150 is at -210 by now and is
    // mirrored too.
    const double sign = lat < 0 && lon < kMirrorLongitude ? -1 : 1;
    lat *= sign;
    // A header's west edge of -194, as Alaska's, was taken as 166.
    if (!grid->lon.Reaches(lon)) lon += 360;
    // A point off the grid, or one for which no new place is found, stays as the caller gave it
    // and is not counted.
    if (!grid->lon.Reaches(lon) || !grid->lat.Reaches(lat)) continue;
    const std::optional<Vector3> moved = move(Vector3{lon, lat, 0});
    if (!moved) continue;
    points[0] = kx_angle_normalize(moved->x * kRadiansPerDegree);
    points[1] = moved->y * kRadiansPerDegree * sign;
    ++count;
  }
  return count;
}

// The name of the pair, without folder and extension.
struct BaseName {
  explicit BaseName(const kx_nadcon& grid) {
    kx_str_copy(text, kx_path_basename(grid.las.path));
    if (char* dot = strrchr(text, '.')) *dot = '\0';
  }

  char text[KX_PATH_MAX];
};

bool kx_nadcon_write_file(const kx_nadcon& grid, Component& component, const char* stem,
                          const char* extension, const char* text) {
  char path[KX_PATH_MAX];
  if (PrintTo(path, "%s.%s", stem, extension) >= KX_PATH_MAX) return false;
  // From here on the component carries the new path, so the caller must take the base name before
  // the first write.
  kx_str_copy(component.path, path);
  GridFile file;
  if (!file.Open(path, "wb")) return false;

  // The records of a narrow grid get more leading words, so that the header fits into one.
  const int32_t nz = std::max<int32_t>(grid.nz, kHeaderSize / kWord - grid.lon.count);
  const auto narrow = [](double value) { return static_cast<float>(value); };
  Header header = {{},
                   grid.lon.count,
                   grid.lat.count,
                   nz,
                   narrow(grid.lon.min),
                   narrow(grid.lon.step),
                   narrow(grid.lat.min),
                   narrow(grid.lat.step),
                   grid.angle};
  std::ranges::fill(header.text, ' ');
  std::copy_n(text, strnlen(text, sizeof header.text), header.text);
  char bytes[kHeaderSize];
  header.Fields({FieldCodec::kWrite, bytes, grid.swapped});
  file.Write(bytes);
  // Fills up the header's record: with 101 columns and nz of 0 that takes 404 - 96 = 308 zeros.
  // With 10 columns nz has become 14, the record has 96 bytes, and no zeros are needed.
  file.WriteZeros((int64_t{grid.lon.count} + nz) * kWord - kHeaderSize);
  for (int row = 0; row < grid.lat.count; ++row) {
    file.WriteZeros(nz * kWord);
    file.WriteFloats(RowOf(grid, component, row), grid.swapped);
  }
  // Close() also reports writes that failed earlier, which are not checked one by one.
  return file.Close();
}

}  // namespace

// Opens the files without reading them; kx_nadcon_setup() does that. If a folder yields just one
// of the pair, the next folder is tried.
kx_nadcon* kx_nadcon_open(const char* dataset, const char* folders) {
  OwnedGrid<kx_nadcon> grid(NewHeapRecord<kx_nadcon>());
  if (!grid) return nullptr;
  kx_strlist list;
  const int count = kx_str_split_list(&list, kx_str_is_empty(folders) ? "." : folders, ",", 0);
  for (int i = 0; i < count; ++i) {
    if (OpenComponent(grid->las, list.field[i], dataset, "las") &&
        OpenComponent(grid->los, list.field[i], dataset, "los")) {
      return grid.release();
    }
  }
  return nullptr;
}

// Owns the opened grid from the first line, so a failure frees it. Loading clips to the area and
// closes the files; on demand the area is ignored, and the files stay open with the locks that
// reading from several threads needs.
int kx_nadcon_setup(kx_constants* constants, kx_nadcon* opened, bool load, const kx_extent* area) {
  OwnedGrid<kx_nadcon> grid(opened);
  if (!grid || !kx_nadcon_read_header(*grid)) return KX_LOAD_FAILED;
  if (load) {
    const int result = kx_nadcon_load(*grid, area);
    if (result != KX_LOAD_DONE) return result;
  } else if (!grid->las.file.Share() || !grid->los.file.Share()) {
    return KX_LOAD_FAILED;
  }
  kx_constants_set_data(constants, grid.release());
  return KX_LOAD_DONE;
}

void kx_nadcon_unload(kx_constants* constants) { UnloadGrid<kx_nadcon>(constants); }

int kx_nadcon_forward(const kx_nadcon* grid, int n, double* points) {
  return MovePoints(grid, n, points,
                    [&](Vector3 point) { return Shifted(point, ShiftAt(*grid, point)); });
}

// For a constant shift of 0.001 the first step moves the estimate back by 0.001, and the second
// finds next to no miss. An estimate that has left the grid still counts as moved.
int kx_nadcon_inverse(const kx_nadcon* grid, int n, double* points) {
  return MovePoints(grid, n, points, [&](Vector3 target) {
    return FindOrigin(target, KX_TOLERANCE, [&](Vector3 point) { return ShiftAt(*grid, point); });
  });
}

// Needs loaded nodes, as the rows are written from memory. The second file is attempted even when
// the first fails; the result is 0 when both succeed, else -1.
int kx_nadcon_write_subset(kx_nadcon* grid, const char* folder, bool subset) {
  if (!grid || !grid->las.shifts || !grid->los.shifts) return -1;
  const BaseName name(*grid);
  char suffix[KX_NAME_MAX] = "";
  char text[KX_NAME_MAX];
  PrintTo(text, "%s", name.text);
  if (subset) {
    const int west = TruncatedIndex(grid->lon.min);
    const int south = TruncatedIndex(grid->lat.min);
    // On positive degrees, adding 0.999 before the fraction is dropped rounds up: a northern edge
    // of 39.25 gives 40, while a southern one of 30.5 gives 30.
    const int east = TruncatedIndex(grid->lon.max + 0.999);
    const int north = TruncatedIndex(grid->lat.max + 0.999);
    PrintTo(suffix, "_%d_%d_%d_%d", west, south, east, north);
    PrintTo(text, "%s subset (%d, %d) to (%d, %d)", name.text, west, south, east, north);
  }
  char stem[KX_PATH_MAX];
  if (PrintTo(stem, "%s/%s%s", folder ? folder : ".", name.text, suffix) >= KX_PATH_MAX) return -1;
  const bool latitudesWritten = kx_nadcon_write_file(*grid, grid->las, stem, "las", text);
  const bool longitudesWritten = kx_nadcon_write_file(*grid, grid->los, stem, "los", text);
  return latitudesWritten && longitudesWritten ? 0 : -1;
}

// Returns the characters of the data line, with the headings and a long name's own line left out.
// The axes suffice, so the nodes need not be loaded.
int kx_nadcon_list(const kx_nadcon* grid, FILE* out, bool heading) {
  if (!grid || !out) return 0;
  if (heading) {
    Print(out, "name           cols rows   lon-min  lat-min  lon-max  lat-max  lon-inc  lat-inc\n");
    Print(out, "-------------- ---- ---- --------- -------- -------- -------- -------- --------\n");
  }
  const int nameWidth = PrintNameColumn(out, BaseName(*grid).text, 14);
  return nameWidth + Print(out, " %4d %4d %8.3f %8.3f %8.3f %8.3f %8.3f %8.3f\n", grid->lon.count,
                           grid->lat.count, grid->lon.min, grid->lat.min, grid->lon.max,
                           grid->lat.max, grid->lon.step, grid->lat.step);
}

// Positions are in degrees, while the shifts appear as stored: in seconds of arc, longitudes
// positive to the west. Returns the number of rows, or 0 if the nodes are not loaded.
int kx_nadcon_dump(const kx_nadcon* grid, FILE* out) {
  if (!grid || !grid->las.shifts || !grid->los.shifts || !out) return 0;
  for (int row = 0; row < grid->lat.count; ++row) {
    Print(out, "\n row   col       longitude        latitude       lon-shift       lat-shift\n");
    Print(out, "----  ----  --------------  --------------  --------------  --------------\n");
    for (int column = 0; column < grid->lon.count; ++column) {
      Print(out, "%4d  %4d  %14.8f  %14.8f  %14.8f  %14.8f\n", row, column,
            grid->lon.NodeAt(column), grid->lat.NodeAt(row), RowOf(*grid, grid->los, row)[column],
            RowOf(*grid, grid->las, row)[column]);
    }
  }
  return grid->lat.count;
}

}  // namespace tabrinx
