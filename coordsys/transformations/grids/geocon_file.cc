// A binary GEOCON file, all in either byte order:
//
//     0  int32    magic 0x47434F4E, version 1, header size 632, reserved
//    16  char     info[80], source[80], date[24]
//   200  int32    lat_dir, lon_dir, nrows, ncols
//   216  float64  lat_south, lat_north, lon_west, lon_east, lat_delta, lon_delta
//   264  float64  horz_scale, vert_scale
//   280           from_gcs[80], from_vcs[80], float64 from_semi_major, from_flattening
//   456           the same four of the target
//   632  float32  latitude, longitude and height shift of each node, row by row
//
// A text file has the fields from `info` on as 23 lines of a key and a value, of which only the
// order counts, and then a line of three numbers for each node.

#include <cmath>

#include "coordsys/runtime/names.h"
#include "coordsys/runtime/number_text.h"
#include "coordsys/transformations/grids/geocon.h"

namespace tabrinx {
namespace {

// Reads, checks, clips, writes and prints GEOCON grids. Opening takes the header first, then
// checks its counts and scales against the file, and only then allocates nodes or leaves the file
// open for reading on demand. HeaderFields fixes the field order for the text reader and for the
// binary reader and writer, while WriteText repeats that order by hand. In memory the nodes run
// from the south and the west whatever the file's directions are, and Directed converts between
// the two orders.
constexpr int32_t kMagic = 0x47434F4E;
// The target's block starts at 456 and takes 80 + 80 + 8 + 8 = 176 bytes, which gives 632. The
// nodes are looked for at this offset.
constexpr int32_t kHeaderSize = 632;
constexpr int kNodeValues = kx_geocon::kNodeValues;
constexpr int64_t kNodeSize = kNodeValues * sizeof(float);
// A lower bound without the line break, since the last line may lack one.
constexpr int64_t kShortestNodeLine = 5;  // "0 0 0"

// The fields that both forms have, in their order. The directions are passed apart, because a text
// file has words for them.
template <class Codec, class Grid, class Direction>
void HeaderFields(Codec& fields, Grid& g, Direction& latDir, Direction& lonDir) {
  // The order of these calls is the file layout itself, so moving a field breaks both forms. Grid
  // is a template parameter so that the writer can pass a const grid.
  fields(g.info, g.source, g.date, latDir, lonDir, g.lat.count, g.lon.count);
  fields(g.lat.min, g.lat.max, g.lon.min, g.lon.max, g.lat.step, g.lon.step);
  fields(g.horz_scale, g.vert_scale);
  for (auto* system : {&g.from, &g.to}) {
    fields(system->gcs, system->vcs, system->semi_major, system->flattening);
  }
}

// Fills each field from the next line, up to the first error.
struct TextHeaderReader {
  // The comma fold runs from left to right, which matters because each NextValue consumes a line.
  template <class... Fields>
  void operator()(Fields&... fields) {
    (Take(fields, NextValue()), ...);
  }

  const char* NextValue() {
    // After an error no more lines are read, so the first error is the one reported. The remaining
    // fields are filled from an empty text, and the caller must look at error before using them.
    if (error != KX_GEOCON_OK) return "";
    if (!line.Read(stream, 2)) {
      error = KX_GEOCON_UNEXPECTED_EOF;
    } else if (line.count() != 2) {
      error = KX_GEOCON_TOKEN_COUNT;
    }
    return line[1];
  }
  // The character arrays of the header arrive here as spans, so the size of each one limits its
  // copy.
  static void Take(std::span<char> field, const char* text) {
    kx_str_copy_n(field.data(), text, static_cast<int>(field.size()));
  }
  static void Take(int32_t& field, const char* text) { field = kx_atoi(text); }
  static void Take(double& field, const char* text) { field = kx_string_to_double(text); }

  FILE* stream;
  GridLine line = {};
  int error = KX_GEOCON_OK;
};

// Leaves the stream behind the header, where LoadText goes on with the nodes.
int ReadTextHeader(kx_geocon& grid) {
  TextHeaderReader reader{grid.file.stream()};
  char latDir[8];
  char lonDir[8];
  HeaderFields(reader, grid, latDir, lonDir);
  // Text files hold words where binary ones hold numbers. A word other than "N-S" or "E-W" gives
  // 0, which means rows from the south or columns from the west.
  grid.lat_dir = kx_keyword_compare(latDir, "N-S") == 0;
  grid.lon_dir = kx_keyword_compare(lonDir, "E-W") == 0;
  return reader.error;
}

int ReadBinaryHeader(kx_geocon& grid) {
  char bytes[kHeaderSize];
  if (!grid.file.Read(0, bytes, sizeof bytes)) return KX_GEOCON_IO_ERROR;
  int32_t magic;
  int32_t size;
  // The magic is first read without swapping. If it differs, the file is taken to be in the other
  // byte order and the header is decoded again with swapping; only if the magic is still wrong is
  // the file rejected. A swapped file shows 0x4E4F4347 at first.
  FieldCodec(FieldCodec::kRead, bytes, false)(magic);
  grid.swapped = magic != kMagic;
  FieldCodec fields(FieldCodec::kRead, bytes, grid.swapped);
  fields(magic, grid.version, size, grid.reserved);
  if (magic != kMagic) return KX_GEOCON_INVALID_FILE;
  HeaderFields(fields, grid, grid.lat_dir, grid.lon_dir);
  // These texts are raw bytes of the file and may fill their arrays without a terminator. They are
  // printed as C strings later, so the last byte is given up for one.
  for (const std::span<char> text :
       std::initializer_list<std::span<char>>{grid.info, grid.source, grid.date, grid.from.gcs,
                                              grid.from.vcs, grid.to.gcs, grid.to.vcs}) {
    text.back() = '\0';
  }
  return KX_GEOCON_OK;
}

// Must run before nodes are allocated: it keeps a damaged header from asking for more nodes than
// the file can hold.
int CheckHeader(const kx_geocon& grid, bool isText) {
  // Shifts are divided by the scales, so zero, subnormal, infinite and NaN values are refused.
  const auto divides = [](double scale) { return std::isnormal(scale); };
  const bool sound = grid.lat.IsSound() && grid.lon.IsSound() && divides(grid.horz_scale) &&
                     divides(grid.vert_scale);
  if (!sound) return KX_GEOCON_INVALID_FILE;
  // Widened before multiplying, because 50000 rows of 50000 columns already exceed 32 bits.
  const int64_t count = int64_t{grid.lat.count} * grid.lon.count;
  if (isText) {
    // Text lines vary in length, so this only rules out files that are surely too short: 100 by
    // 200 nodes need 100000 bytes at least. The binary form needs 632 + 20000 * 12 = 240632 bytes.
    return grid.file.Holds(0, count, kShortestNodeLine) ? KX_GEOCON_OK : KX_GEOCON_UNEXPECTED_EOF;
  }
  return grid.file.Holds(kHeaderSize, count, kNodeSize) ? KX_GEOCON_OK : KX_GEOCON_IO_ERROR;
}

// From an index in memory to the one in the file, and back.
int Directed(int index, const GridAxis& axis, int direction) {
  // The reversal undoes itself, so one function serves both ways: with 5 nodes, 1 becomes 3 and 3
  // becomes 1.
  return direction == 1 ? axis.count - 1 - index : index;
}

// The node in memory that is at this place of the file.
float* NodeInFileOrder(const kx_geocon& grid, int row, int column) {
  // With 3 rows of 4 columns, rows from the north and columns from the west, file row 0, column 1
  // is memory row 2, index 2 * 4 + 1 = 9, and its values start at 27. The counts are those of the
  // grid in memory, so clipping must be done before.
  const int64_t index = int64_t{Directed(row, grid.lat, grid.lat_dir)} * grid.lon.count +
                        Directed(column, grid.lon, grid.lon_dir);
  return &grid.nodes[index * kNodeValues];
}

bool AllocateNodes(kx_geocon& grid) {
  // Sized by the current counts, so a binary grid has to be clipped first.
  grid.nodes = NewNodes<float>(int64_t{grid.lat.count} * grid.lon.count * kNodeValues);
  return grid.nodes != nullptr;
}

int LoadText(kx_geocon& grid) {
  if (!AllocateNodes(grid)) return KX_GEOCON_NO_MEMORY;
  GridLine line;
  for (int row = 0; row < grid.lat.count; ++row) {
    for (int column = 0; column < grid.lon.count; ++column) {
      // Nodes come in the order of the file and are placed by direction. An error midway leaves
      // the block partly filled, and the caller then discards the whole grid.
      if (!line.Read(grid.file.stream(), kNodeValues)) return KX_GEOCON_UNEXPECTED_EOF;
      if (line.count() != kNodeValues) return KX_GEOCON_TOKEN_COUNT;
      float* node = NodeInFileOrder(grid, row, column);
      for (int i = 0; i < kNodeValues; ++i) {
        node[i] = static_cast<float>(kx_string_to_double(line[i]));
      }
    }
  }
  return KX_GEOCON_OK;
}

std::optional<GridCut> Clip(kx_geocon& grid, const double* extent) {
  if (!extent) return GridCut{};
  // The extent has latitude first and the box longitude first: {40, -100, 45, -90} becomes {-100,
  // 40, -90, 45}.
  const DegreeBox box = {extent[1], extent[0], extent[3], extent[2]};
  const auto equal = [](double a, double b) { return kx_double_eq(a, b, KX_GEOCON_TOLERANCE); };
  // A box without height or width counts as no extent and keeps the whole grid, rather than being
  // an error.
  if (equal(box.south, box.north) || equal(box.west, box.east)) return GridCut{};
  return ClipToBox(grid.lon, grid.lat, box, KX_GEOCON_TOLERANCE);
}

int LoadBinary(kx_geocon& grid, const double* extent) {
  // Taken before Clip, which changes the axes of the grid. Offsets in the file still need the full
  // row length, while rowValues below needs the clipped one.
  const int64_t columnsInFile = grid.lon.count;
  const std::optional<GridCut> cut = Clip(grid, extent);
  if (!cut) return KX_GEOCON_INVALID_EXTENT;
  const size_t rowValues = size_t{kNodeValues} * grid.lon.count;
  const HeapBlock<float[]> values = NewNodes<float>(rowValues);
  if (!values || !AllocateNodes(grid)) return KX_GEOCON_NO_MEMORY;

  // The cut tells how many nodes go at each end. A file that starts in the north begins with the
  // ones cut at the high end: of 10 rows with 2 cut low and 3 cut high, file rows 3 to 7 are read,
  // and row 3 lands in memory row 4.
  const int firstRow = grid.lat_dir == 1 ? cut->lat.high : cut->lat.low;
  const int firstColumn = grid.lon_dir == 1 ? cut->lon.high : cut->lon.low;
  for (int row = 0; row < grid.lat.count; ++row) {
    // With 10 columns in the file, first row 3 and first column 2, reading starts at 632 + (3 * 10
    // + 2) * 12 = 1016.
    const int64_t offset =
        kHeaderSize + ((firstRow + row) * columnsInFile + firstColumn) * kNodeSize;
    if (!grid.file.ReadFloats(offset, {values.get(), rowValues}, grid.swapped)) {
      return KX_GEOCON_IO_ERROR;
    }
    for (int column = 0; column < grid.lon.count; ++column) {
      // Nodes move one at a time because a reversed row reverses the nodes but not the three
      // values within each.
      std::copy_n(&values[column * kNodeValues], kNodeValues, NodeInFileOrder(grid, row, column));
    }
  }
  return KX_GEOCON_OK;
}

int Open(OwnedGrid<kx_geocon>& grid, const char* path, const double* extent, bool load) {
  if (kx_str_is_empty(path)) return KX_GEOCON_NULL_PARAMETER;
  const bool isText = HasExtension(path, "gca");
  if (!isText && !HasExtension(path, "gcb")) return KX_GEOCON_UNKNOWN_FILETYPE;
  grid.reset(NewHeapRecord<kx_geocon>());
  if (!grid) return KX_GEOCON_NO_MEMORY;
  if (!grid->file.Open(path, "rb")) return KX_GEOCON_FILE_NOT_FOUND;
  kx_str_copy_n(grid->path, path, sizeof grid->path);

  // The order is fixed: the check needs the header, and both loaders rely on counts that passed
  // it.
  if (const int error = isText ? ReadTextHeader(*grid) : ReadBinaryHeader(*grid)) return error;
  if (const int error = CheckHeader(*grid, isText)) return error;
  // Only a binary grid can stay on file, since its nodes have computable offsets. The extent is
  // not used on this path, so the counts remain those of the file.
  if (!load && !isText) return grid->file.Share() ? KX_GEOCON_OK : KX_GEOCON_NO_MEMORY;
  const int error = isText ? LoadText(*grid) : LoadBinary(*grid, extent);
  // Closed whether loading worked or not, as nothing is read from the file afterwards.
  grid->file.Close();
  return error;
}

void WriteBinary(const kx_geocon& grid, GridFile& file, bool swapped) {
  char bytes[kHeaderSize];
  FieldCodec fields(FieldCodec::kWrite, bytes, swapped);
  fields(kMagic, grid.version, kHeaderSize, grid.reserved);
  HeaderFields(fields, grid, grid.lat_dir, grid.lon_dir);
  file.Write(bytes);
  for (int row = 0; row < grid.lat.count; ++row) {
    for (int column = 0; column < grid.lon.count; ++column) {
      // Nodes go out in the directions that the header has just stated, so a grid read from the
      // north is written from the north again.
      file.WriteFloats({NodeInFileOrder(grid, row, column), kNodeValues}, swapped);
    }
  }
}

// A line break in a text of a binary header would shift all the lines behind it.
void WriteTextField(FILE* out, const char* key, const char* text) {
  // Quoted because the text may contain spaces, and the reader accepts exactly two items on a
  // line.
  Print(out, "%-17s\"", key);
  for (; *text; ++text) fputc(kx_isspace(*text) ? ' ' : *text, out);
  Print(out, "\"\n");
}

// These words must match the ones that ReadTextHeader compares with. Only 1 means reversed, as in
// Directed.
const char* LatDirWord(const kx_geocon& grid) { return grid.lat_dir == 1 ? "N-S" : "S-N"; }
const char* LonDirWord(const kx_geocon& grid) { return grid.lon_dir == 1 ? "E-W" : "W-E"; }

void WriteText(const kx_geocon& grid, FILE* out) {
  // The reader ignores the keys and goes by position, so these lines must keep the order of
  // HeaderFields.
  WriteTextField(out, "info", grid.info);
  WriteTextField(out, "source", grid.source);
  WriteTextField(out, "date", grid.date);
  Print(out, "\nlat_dir          %s\nlon_dir          %s\n", LatDirWord(grid), LonDirWord(grid));
  Print(out, "nrows            %d\nncols            %d\n\n", grid.lat.count, grid.lon.count);
  // Seventeen significant digits are enough to get the same double back when the text is read.
  Print(out, "lat_south        %.17g\nlat_north        %.17g\n", grid.lat.min, grid.lat.max);
  Print(out, "lon_west         %.17g\nlon_east         %.17g\n", grid.lon.min, grid.lon.max);
  Print(out, "lat_delta        %.17g\nlon_delta        %.17g\n\n", grid.lat.step, grid.lon.step);
  Print(out, "horz_scale       %.17g\n", grid.horz_scale);
  Print(out, "vert_scale       %.17g\n\n", grid.vert_scale);
  WriteTextField(out, "from_gcs", grid.from.gcs);
  WriteTextField(out, "from_vcs", grid.from.vcs);
  Print(out, "from_semi_major  %.17g\n", grid.from.semi_major);
  Print(out, "from_flattening  %.17g\n\n", grid.from.flattening);
  WriteTextField(out, "to_gcs", grid.to.gcs);
  WriteTextField(out, "to_vcs", grid.to.vcs);
  Print(out, "to_semi_major    %.17g\n", grid.to.semi_major);
  Print(out, "to_flattening    %.17g\n", grid.to.flattening);
  for (int row = 0; row < grid.lat.count; ++row) {
    Print(out, "\n");
    for (int column = 0; column < grid.lon.count; ++column) {
      const float* node = NodeInFileOrder(grid, row, column);
      Print(out, "%16.9f %16.9f %16.9f\n", node[0], node[1], node[2]);
    }
  }
}

int Write(const kx_geocon* grid, const char* path, int byteOrder) {
  // A grid whose nodes are read on demand has no nodes here and is refused as well.
  if (!grid || !grid->nodes || kx_str_is_empty(path)) return KX_GEOCON_NULL_PARAMETER;
  const bool isText = HasExtension(path, "gca");
  // Tested before opening, since "wb" would empty an existing file.
  if (!isText && !HasExtension(path, "gcb")) return KX_GEOCON_UNKNOWN_FILETYPE;
  GridFile file;
  if (!file.Open(path, "wb")) return KX_GEOCON_CANNOT_OPEN;
  if (isText) {
    WriteText(*grid, file.stream());
  } else {
    WriteBinary(*grid, file, SwapsForWriting(byteOrder, grid->swapped));
  }
  // The writers return nothing, so the result of Close decides whether the file counts as written.
  const bool written = file.Close();
  return written ? KX_GEOCON_OK : KX_GEOCON_IO_ERROR;
}

void DumpSystem(FILE* out, const char* prefix, const GeoconSystem& system) {
  // Prefix and key together fill 15 columns, like the keys in kx_geocon_dump_header: "from_"
  // leaves 10, which "semi_major" just fits, and "to_" leaves 12.
  const int width = 15 - static_cast<int>(strlen(prefix));
  Print(out, "  %s%-*s = \"%s\"\n", prefix, width, "gcs", system.gcs);
  Print(out, "  %s%-*s = \"%s\"\n", prefix, width, "vcs", system.vcs);
  Print(out, "  %s%-*s = %.17g\n", prefix, width, "semi_major", system.semi_major);
  Print(out, "  %s%-*s = %.17g\n\n", prefix, width, "flattening", system.flattening);
}

}  // namespace

kx_geocon* kx_geocon_open(const char* path, const double* extent, bool load, int* error) {
  OwnedGrid<kx_geocon> grid;
  const int result = Open(grid, path, extent, load);
  if (error) *error = result;
  // On success the caller takes ownership and frees the grid with kx_geocon_del. Otherwise the
  // owner here frees it on return, along with whatever was loaded.
  return result == KX_GEOCON_OK ? grid.release() : nullptr;
}

int kx_geocon_write(const kx_geocon* grid, const char* path, int byteOrder, int* error) {
  const int result = Write(grid, path, byteOrder);
  if (error) *error = result;
  return result == KX_GEOCON_OK ? 0 : -1;
}

bool kx_geocon_node(const kx_geocon& grid, int row, int column, float* values) {
  // Outside the grid is not a failure: the zero nodes let the shifts fade out across the cell
  // around it.
  if (row < 0 || row >= grid.lat.count || column < 0 || column >= grid.lon.count) {
    std::fill_n(values, kNodeValues, 0.0f);
    return true;
  }
  if (grid.nodes) {
    // Nodes in memory already run from the south and west, so the directions play no part.
    const int64_t index = int64_t{row} * grid.lon.count + column;
    std::copy_n(&grid.nodes[index * kNodeValues], kNodeValues, values);
    return true;
  }
  // On file the directions do count. With 3 rows of 4 columns from the north, row 0, column 1 is
  // file index 9, read at 632 + 9 * 12 = 740.
  const int64_t index = int64_t{Directed(row, grid.lat, grid.lat_dir)} * grid.lon.count +
                        Directed(column, grid.lon, grid.lon_dir);
  return grid.file.ReadFloats(kHeaderSize + index * kNodeSize, {values, kNodeValues}, grid.swapped);
}

void kx_geocon_list(const kx_geocon* grid, FILE* out, bool heading) {
  if (!grid || !out) return;
  if (heading) {
    Print(out, "filename              lon-min lat-min  lon-max lat-max  d-lon  d-lat nrow ncol\n");
    Print(out, "-------------------- -------- ------- -------- ------- ------ ------ ---- ----\n");
  }
  // The name column and the widths below follow the dashes of the heading, so they must change
  // together.
  PrintNameColumn(out, grid->path, 20);
  Print(out, " %8.3f %7.3f %8.3f %7.3f %6.3f %6.3f %4d %4d\n", grid->lon.min, grid->lat.min,
        grid->lon.max, grid->lat.max, grid->lon.step, grid->lat.step, grid->lat.count,
        grid->lon.count);
}

void kx_geocon_dump_header(const kx_geocon* grid, FILE* out) {
  // Needs only the header, so it also works for a grid read on demand.
  if (!grid || !out) return;
  const auto pair = [&](const char* key1, double value1, const char* key2, double value2) {
    Print(out, "  %-15s = %.17g\n  %-15s = %.17g\n\n", key1, value1, key2, value2);
  };
  Print(out, "path              = %s\n", grid->path);
  Print(out, "  info            = \"%s\"\n", grid->info);
  Print(out, "  source          = \"%s\"\n", grid->source);
  Print(out, "  date            = \"%s\"\n\n", grid->date);
  Print(out, "  lat_dir         = %s\n", LatDirWord(*grid));
  Print(out, "  lon_dir         = %s\n\n", LonDirWord(*grid));
  Print(out, "  nrows           = %4d\n", grid->lat.count);
  Print(out, "  ncols           = %4d\n\n", grid->lon.count);
  pair("lat_south", grid->lat.min, "lat_north", grid->lat.max);
  pair("lon_west", grid->lon.min, "lon_east", grid->lon.max);
  pair("lat_delta", grid->lat.step, "lon_delta", grid->lon.step);
  pair("horz_scale", grid->horz_scale, "vert_scale", grid->vert_scale);
  DumpSystem(out, "from_", grid->from);
  DumpSystem(out, "to_", grid->to);
}

void kx_geocon_dump_data(const kx_geocon* grid, FILE* out) {
  if (!grid || !grid->nodes || !out) return;
  // The pointer moves with the inner loop, so the loops must keep the memory order, south to north
  // and west to east. The values are printed as stored, without dividing by the scales.
  const float* node = grid->nodes.get();
  for (int row = 0; row < grid->lat.count; ++row) {
    Print(out, "     lat       lon         lat-shift         lon-shift         hgt-shift\n");
    Print(out, "--------  --------  ----------------  ----------------  ----------------\n");
    for (int column = 0; column < grid->lon.count; ++column, node += kNodeValues) {
      Print(out, "%8.3f  %8.3f  %16.9f  %16.9f  %16.9f\n", grid->lat.NodeAt(row),
            grid->lon.NodeAt(column), node[0], node[1], node[2]);
    }
    Print(out, "\n");
  }
}

const char* kx_geocon_errmsg(int code, char* buffer) {
  // Looked up by code, so a new error code needs its own entry here.
  static constexpr GridMessage kMessages[] = {
      {KX_GEOCON_OK, "No error"},
      {KX_GEOCON_NO_MEMORY, "No memory"},
      {KX_GEOCON_IO_ERROR, "I/O error"},
      {KX_GEOCON_NULL_PARAMETER, "NULL parameter"},
      {KX_GEOCON_INVALID_EXTENT, "Invalid extent"},
      {KX_GEOCON_FILE_NOT_FOUND, "File not found"},
      {KX_GEOCON_INVALID_FILE, "Invalid file"},
      {KX_GEOCON_CANNOT_OPEN, "Cannot open file"},
      {KX_GEOCON_UNKNOWN_FILETYPE, "Unknown filetype"},
      {KX_GEOCON_UNEXPECTED_EOF, "Unexpected EOF"},
      {KX_GEOCON_TOKEN_COUNT, "Invalid token count"},
  };
  return GridMessageText(kMessages, code, buffer);
}

}  // namespace tabrinx
