// Opening an NTv2 file; records.h has the layouts.

#include "coordsys/runtime/names.h"
#include "coordsys/transformations/ntv2/hierarchy.h"

namespace tabrinx {
namespace {

// 11 records of 16 bytes make 176, with the integers padded. This is the larger of the two
// layouts, so a buffer of this size takes either.
constexpr int kHeaderSize = kNtv2Records * kNtv2RecordSize;
constexpr int kPadSize = 4;
constexpr int kOverviewIntegers = 3;
// One character and a line end. It gives a lower bound for the size of a text file, to test counts
// against before memory is allocated for them.
constexpr int64_t kShortestLine = 2;

// The unit word: capitals, and blanks from the first other character on.
Ntv2Text UnitWord(const Ntv2Text& stored, uint32_t& fixes) {
  // "seconds" becomes "SECONDS" and notes the lower case. "SEC.OND" becomes "SEC" and blanks, and
  // notes the point; what follows the point is blanked without a further note. Blanks and
  // underscores pass.
  Ntv2Text word = stored.Cleaned(fixes);
  bool ended = false;
  for (char& c : word.chars()) {
    if (!ended && kx_islower(c)) fixes |= KX_NTV2_FIX_LOWER_CASE;
    if (!ended && !kx_isalpha(c) && c != ' ' && c != '_') {
      fixes |= KX_NTV2_FIX_NOT_A_LETTER;
      ended = true;
    }
    c = ended ? ' ' : static_cast<char>(kx_toupper(c));
  }
  return word;
}

// Checks the overview and makes room for the sub-grids, each of which takes `leastSize` bytes.
int TakeOverview(kx_ntv2& grid, int64_t leastSize, int tooShort) {
  const Ntv2Overview& overview = grid.overview;
  const int count = overview.num_file.value;
  if (overview.num_orec.value != kNtv2Records) return KX_NTV2_NUM_OREC;
  if (overview.num_srec.value != kNtv2Records) return KX_NTV2_NUM_SREC;
  if (count < 1) return KX_NTV2_NUM_FILE;

  grid.unit = UnitWord(overview.gs_type.value, grid.fixes);
  // Relies on seconds_per_unit being 0 beforehand: if it still is after the three tests, the unit
  // is unknown.
  if (grid.unit.Is("SECONDS")) grid.seconds_per_unit = 1;
  if (grid.unit.Is("MINUTES")) grid.seconds_per_unit = 60;
  if (grid.unit.Is("DEGREES")) grid.seconds_per_unit = 3600;
  if (grid.seconds_per_unit == 0) return KX_NTV2_GS_TYPE;
  grid.degrees_per_unit = grid.seconds_per_unit / 3600;

  // Must come before the allocation, so that a wild NUM_FILE cannot ask for memory out of
  // proportion to the file. For a binary file, 176 bytes each is a true lower bound even without
  // padding: a header of 172 bytes is followed by at least one node of 16.
  if (!grid.file.Holds(0, count, leastSize)) return tooShort;
  grid.storage.reset(kx_mem_alloc(count * sizeof(kx_ntv2_subgrid)));
  if (!grid.storage) return KX_NTV2_NO_MEMORY;
  grid.subgrids = std::span(static_cast<kx_ntv2_subgrid*>(grid.storage.get()), count);
  // The destructor of the grid destroys the whole span, so each element has to be constructed
  // here, before a later header can fail to read. It also starts the links and node blocks as
  // null.
  std::ranges::uninitialized_value_construct(grid.subgrids);
  return KX_NTV2_OK;
}

// Fills a sub-grid from its header.
int TakeSubfile(kx_ntv2& grid, kx_ntv2_subgrid& subgrid) {
  const Ntv2SubfileHeader& header = subgrid.header;
  const double unit = grid.degrees_per_unit;
  // The cleaned copies serve for linking and listing; the header keeps the text as stored.
  subgrid.name = header.sub_name.value.Cleaned(grid.fixes);
  subgrid.parent_name = header.parent.value.Cleaned(grid.fixes);
  subgrid.used = true;
  subgrid.index = static_cast<int>(&subgrid - grid.subgrids.data());
  subgrid.node_count = header.gs_count.value;
  subgrid.lat = GridAxis::OfBounds(header.s_lat.value * unit, header.n_lat.value * unit,
                                   header.lat_inc.value * unit);
  // The file counts longitudes positive west, so the signs turn and the bounds change places. In
  // seconds, W_LONG 36000 and E_LONG 18000 give a minimum of -10 and a maximum of -5 degrees.
  subgrid.lon = GridAxis::OfBounds(-(header.w_long.value * unit), -(header.e_long.value * unit),
                                   header.long_inc.value * unit);
  subgrid.row_length = subgrid.lon.count * kNtv2NodeSize;
  // The product is taken in 64 bits, since rows times columns from a bad header can exceed an int.
  subgrid.sound = subgrid.lat.IsSound() && subgrid.lon.IsSound() &&
                  int64_t{subgrid.lat.count} * subgrid.lon.count == subgrid.node_count;

  DegreeBox& all = grid.extent;
  all = {std::min(all.west, subgrid.lon.min), std::min(all.south, subgrid.lat.min),
         std::max(all.east, subgrid.lon.max), std::max(all.north, subgrid.lat.max)};
  // An unsound sub-grid is let through only with the headers, for the check to report on.
  return subgrid.sound || grid.keep_headers ? KX_NTV2_OK : KX_NTV2_DELTA;
}

bool AllocateNodes(const kx_ntv2& grid, kx_ntv2_subgrid& subgrid) {
  const int64_t values = 2 * int64_t{subgrid.node_count};
  subgrid.shifts = NewNodes<float>(values);
  if (grid.keep_headers) subgrid.accuracies = NewNodes<float>(values);
  return subgrid.shifts && (subgrid.accuracies || !grid.keep_headers);
}

// `record` is in the order of the file, latitudes first.
void StoreNode(kx_ntv2_subgrid& subgrid, int64_t node, const float* record) {
  // The file has latitude before longitude, memory has KX_NTV2_LONGITUDE at 0 and KX_NTV2_LATITUDE
  // at 1, so each pair is reversed.
  std::reverse_copy(record, record + 2, &subgrid.shifts[2 * node]);
  if (subgrid.accuracies) std::reverse_copy(record + 2, record + 4, &subgrid.accuracies[2 * node]);
}

// The binary form.

// NUM_OREC tells the byte order, and what follows it whether integers are padded.
int ReadLayout(kx_ntv2& grid) {
  // These are the 8 bytes behind the first record's name: the value of NUM_OREC, then either its
  // zero padding or the start of the next record's name, which is not zero. Zero reads the same in
  // both byte orders, so the second word needs no swap. If the first is not 11 even after
  // swapping, the file is rejected.
  int32_t words[2];
  if (!grid.file.Read(Ntv2Text::kLength, words, sizeof words)) return KX_NTV2_IO_ERROR;
  grid.swapped = words[0] != kNtv2Records;
  grid.padded = words[1] == 0;
  if (grid.swapped) kx_byteswap_int32(words, 1);
  return words[0] == kNtv2Records ? KX_NTV2_OK : KX_NTV2_NUM_OREC;
}

// Moves `position` behind the header.
template <class Header>
bool ReadBinaryHeader(const kx_ntv2& grid, Header& header, int integers, int64_t& position) {
  char bytes[kHeaderSize];
  // Without padding an overview takes 176 - 3 * 4 = 164 bytes and a sub-grid header 176 - 4 = 172.
  const int size = kHeaderSize - (grid.padded ? 0 : integers * kPadSize);
  if (!grid.file.Read(position, bytes, size)) return false;
  CodeNtv2Header({FieldCodec::kRead, bytes, grid.swapped}, header, grid.padded);
  position += size;
  return true;
}

void ReadEndRecord(kx_ntv2& grid, int64_t position) {
  Ntv2Text name;
  uint64_t pad;
  // A missing or odd end record does not fail the open; it is noted in fixes. The pad is only
  // compared with zero, so its byte order does not matter.
  if (!grid.file.Read(position, name.text, Ntv2Text::kLength) ||
      !grid.file.Read(position + Ntv2Text::kLength, &pad, sizeof pad)) {
    grid.fixes |= KX_NTV2_FIX_NO_END;
    return;
  }
  if (!name.Is("END")) grid.fixes |= KX_NTV2_FIX_END_NAME;
  if (pad != 0) grid.fixes |= KX_NTV2_FIX_END_PAD;
}

bool HoldsAllNodes(const kx_ntv2& grid, const kx_ntv2_subgrid& subgrid) {
  // Goes by the count in the header, as node_count may have been cut down to what the file holds.
  return grid.file.Holds(subgrid.data_position, subgrid.header.gs_count.value, kNtv2NodeSize);
}

int ReadBinaryHeaders(kx_ntv2& grid) {
  if (const int error = ReadLayout(grid)) return error;
  int64_t position = 0;
  if (!ReadBinaryHeader(grid, grid.overview, kOverviewIntegers, position)) return KX_NTV2_IO_ERROR;
  if (const int error = TakeOverview(grid, kHeaderSize, KX_NTV2_IO_ERROR)) return error;
  for (kx_ntv2_subgrid& subgrid : grid.subgrids) {
    if (!ReadBinaryHeader(grid, subgrid.header, 1, position)) return KX_NTV2_IO_ERROR;
    // The count moves the position to the next header, so zero or less would leave it in place or
    // send it back.
    if (subgrid.header.gs_count.value < 1) return KX_NTV2_GS_COUNT;
    if (const int error = TakeSubfile(grid, subgrid)) return error;
    subgrid.data_position = position;
    if (!HoldsAllNodes(grid, subgrid)) {
      if (!grid.keep_headers) return KX_NTV2_IO_ERROR;
      // The check then finds fewer nodes than rows and columns, and not just the END missing.
      if (subgrid.sound) {
        // A sound sub-grid of 10 by 10 nodes with 640 bytes left in the file gets a node_count of
        // 40. If more sub-grids should follow, the position lands behind the end of the file and
        // reading the next header fails.
        subgrid.node_count = static_cast<int>((grid.file.size() - position) / kNtv2NodeSize);
      }
      subgrid.sound = false;
    }
    position += subgrid.header.gs_count.value * kNtv2NodeSize;
  }
  ReadEndRecord(grid, position);
  return LinkSubgrids(grid);
}

// The rows of a sub-grid that is not sound mean nothing, so its nodes are read as one run. When the
// file does not hold them it stays without.
int LoadNodes(const kx_ntv2& grid, kx_ntv2_subgrid& subgrid) {
  if (!HoldsAllNodes(grid, subgrid)) return KX_NTV2_OK;
  // A sound sub-grid has at least one row, because its rows times columns equal a count of at
  // least 1, so the division below cannot be by zero.
  const int rows = subgrid.sound ? subgrid.lat.count : 1;
  const int64_t columns = subgrid.node_count / rows;
  const HeapBlock<float[]> records = NewNodes<float>(columns * kNtv2NodeValues);
  if (!records || !AllocateNodes(grid, subgrid)) return KX_NTV2_NO_MEMORY;
  const std::span values(records.get(), columns * kNtv2NodeValues);
  for (int row = 0; row < rows; ++row) {
    // The step is the row length in the file, not the number of columns kept. With rows of 21
    // nodes clipped to 5, each pass reads 80 bytes and the next starts 336 bytes further on.
    const int64_t offset = subgrid.data_position + row * subgrid.row_length;
    if (!grid.file.ReadFloats(offset, values, grid.swapped)) return KX_NTV2_IO_ERROR;
    for (int64_t column = 0; column < columns; ++column) {
      StoreNode(subgrid, row * columns + column, &values[column * kNtv2NodeValues]);
    }
  }
  return KX_NTV2_OK;
}

int ReadBinary(kx_ntv2& grid, bool load, const double* extent) {
  if (const int error = ReadBinaryHeaders(grid)) return error;
  // Clipping comes before loading, so that the nodes of dropped sub-grids are not read.
  if (extent) {
    const DegreeBox box = {extent[0], extent[1], extent[2], extent[3]};
    if (const int error = ClipSubgrids(grid, box)) return error;
  }
  // Without loading, the file stays open for the nodes to be read on demand.
  if (!load) return grid.file.Share() ? KX_NTV2_OK : KX_NTV2_NO_MEMORY;
  for (kx_ntv2_subgrid& subgrid : grid.subgrids) {
    if (!subgrid.used) continue;
    if (const int error = LoadNodes(grid, subgrid)) return error;
  }
  grid.file.Close();
  return KX_NTV2_OK;
}

// The text form.

void Parse(const char* text, int32_t& value) { value = kx_atoi(text); }
void Parse(const char* text, double& value) { value = kx_string_to_double(text); }
// The type of a record's value picks the overload. Text is cut at 8 characters or padded with
// blanks.
void Parse(const char* text, Ntv2Text& value) { value = Ntv2Text::Of(text); }

template <class Header>
bool ReadTextHeader(FILE* stream, Header& header) {
  // ForEach() cannot stop early, so a failed line is remembered here while the remaining records
  // are still visited.
  bool complete = true;
  Header::ForEach(header, [&](auto& record, const char*) {
    GridLine line;
    if (!line.Read(stream, 2)) complete = false;
    Parse(line[0], record.name);
    Parse(line[1], record.value);
  });
  return complete;
}

int ReadTextNodes(const kx_ntv2& grid, kx_ntv2_subgrid& subgrid) {
  // Tests GS_COUNT against the file size before the allocation: a million nodes need at least two
  // million bytes.
  if (!grid.file.Holds(0, std::max(subgrid.node_count, 0), kShortestLine)) {
    return KX_NTV2_UNEXPECTED_EOF;
  }
  if (!AllocateNodes(grid, subgrid)) return KX_NTV2_NO_MEMORY;
  GridLine line;
  for (int node = 0; node < subgrid.node_count; ++node) {
    if (!line.Read(grid.file.stream(), kNtv2NodeValues)) return KX_NTV2_UNEXPECTED_EOF;
    // Two numbers are the shifts alone, four add the accuracies.
    if (line.count() != 2 && line.count() != kNtv2NodeValues) return KX_NTV2_INVALID_LINE;
    float record[kNtv2NodeValues];
    for (int i = 0; i < kNtv2NodeValues; ++i) {
      record[i] = static_cast<float>(kx_string_to_double(line[i]));
    }
    StoreNode(subgrid, node, record);
  }
  return KX_NTV2_OK;
}

int ReadText(kx_ntv2& grid) {
  FILE* stream = grid.file.stream();
  if (!ReadTextHeader(stream, grid.overview)) return KX_NTV2_UNEXPECTED_EOF;
  const int64_t leastSize = kNtv2Records * kShortestLine;
  if (const int error = TakeOverview(grid, leastSize, KX_NTV2_UNEXPECTED_EOF)) return error;
  // The stream is read straight through, so each header has to be followed at once by its own
  // nodes. Linking waits until the names of all sub-grids are in.
  for (kx_ntv2_subgrid& subgrid : grid.subgrids) {
    if (!ReadTextHeader(stream, subgrid.header)) return KX_NTV2_UNEXPECTED_EOF;
    if (const int error = TakeSubfile(grid, subgrid)) return error;
    if (const int error = ReadTextNodes(grid, subgrid)) return error;
  }
  GridLine line;
  if (!line.Read(stream, 1) || kx_keyword_compare(line[0], "END") != 0) {
    grid.fixes |= KX_NTV2_FIX_NO_END;
  }
  grid.file.Close();
  return LinkSubgrids(grid);
}

int Open(OwnedGrid<kx_ntv2>& grid, const char* path, bool keepHeaders, bool load,
         const double* extent) {
  if (kx_str_is_empty(path)) return KX_NTV2_NULL_PATH;
  const int type = kx_ntv2_file_type(path);
  if (type == KX_NTV2_UNKNOWN) return KX_NTV2_FILE_TYPE;
  // The caller owns the grid from here on, so the early returns below need no cleanup.
  grid.reset(NewHeapRecord<kx_ntv2>());
  if (!grid) return KX_NTV2_NO_MEMORY;
  kx_str_copy_n(grid->path, path, sizeof grid->path);
  grid->file_type = type;
  grid->keep_headers = keepHeaders;
  if (!grid->file.Open(path, "rb")) return KX_NTV2_CANNOT_OPEN;
  return type == KX_NTV2_TEXT ? ReadText(*grid) : ReadBinary(*grid, load, extent);
}

}  // namespace

kx_ntv2* kx_ntv2_open(const char* path, bool keepHeaders, bool load, const double* extent,
                      int* code) {
  OwnedGrid<kx_ntv2> grid;
  const int result = Open(grid, path, keepHeaders, load, extent);
  if (code) *code = result;
  // On failure the owner frees the half-read grid, and the caller gets null and the code.
  return result == KX_NTV2_OK ? grid.release() : nullptr;
}

int kx_ntv2_file_type(const char* path) {
  if (HasExtension(path, "gsb")) return KX_NTV2_BINARY;
  return HasExtension(path, "gsa") ? KX_NTV2_TEXT : KX_NTV2_UNKNOWN;
}

const char* kx_ntv2_errmsg(int code, char* buffer) {
  // Built from the same list as the enum kx_ntv2_result, so a new code gets its text in one place.
  static constexpr GridMessage kMessages[] = {
#define KX_NTV2_RESULT(code, constant, text) {code, text},
#include "coordsys/transformations/ntv2/results.def"
#undef KX_NTV2_RESULT
  };
  return GridMessageText(kMessages, code, buffer);
}

}  // namespace tabrinx
