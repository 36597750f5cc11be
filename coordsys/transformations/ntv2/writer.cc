// Writing an NTv2 file; records.h has the layouts. Integers are always padded, and each sub-grid is
// followed by its descendants.

#include <array>

#include "coordsys/runtime/text_util.h"
#include "coordsys/transformations/ntv2/hierarchy.h"

namespace tabrinx {
namespace {

using NodeRecord = std::array<float, kNtv2NodeValues>;

// Builds a record in file order, latitude before longitude, from pairs in memory order. Node 3 has
// its pair at 6 and 7. Where a grid has no accuracies, their two values stay 0.
NodeRecord RecordOf(const kx_ntv2_subgrid& subgrid, int64_t node) {
  NodeRecord record = {};
  const auto put = [&](const HeapBlock<float[]>& pairs, int at) {
    if (!pairs) return;
    record[at] = pairs[2 * node + KX_NTV2_LATITUDE];
    record[at + 1] = pairs[2 * node + KX_NTV2_LONGITUDE];
  };
  put(subgrid.shifts, 0);
  put(subgrid.accuracies, 2);
  return record;
}

// Write() drives this form and TextForm through the same four calls, so a change to one call must
// be made in both. A binary file has nothing between its parts.
struct BinaryForm {
  template <class Header>
  void PutHeader(Header& header) {
    char bytes[kNtv2Records * kNtv2RecordSize];
    CodeNtv2Header({FieldCodec::kWrite, bytes, swapped}, header, /*padded=*/true);
    file.Write(bytes);
  }
  void PutNode(const NodeRecord& record) { file.WriteFloats(record, swapped); }
  void Separate() {}
  void PutEnd() {
    // The closing record is the label followed by zeros up to the full record size.
    file.Write(Ntv2Text::Of("END").chars());
    file.WriteZeros(kNtv2RecordSize - Ntv2Text::kLength);
  }

  bool swapped;
  GridFile file = {};
};

struct TextForm {
  template <class Header>
  void PutHeader(Header& header) {
    Header::ForEach(header, [&](const auto& record, const char* name) {
      Print(file.stream(), "%-8s %s\n", name, Ntv2ValueText(record.value).c_str());
    });
  }
  // A number can fill its column, so the blank behind it is written apart.
  void PutNode(const NodeRecord& record) {
    for (int i = 0; i < kNtv2NodeValues; ++i) {
      const Ntv2ValueText number(record[i]);
      // The last number of a line gets the line break in place of padding.
      Print(file.stream(), i + 1 < kNtv2NodeValues ? "%-15s " : "%s\n", number.c_str());
    }
  }
  void Separate() { Print(file.stream(), "\n"); }
  void PutEnd() { Print(file.stream(), "\nEND\n"); }

  GridFile file;
};

// The null test comes first because the later ones read the grid.
int CheckWritable(const kx_ntv2* grid, const char* path) {
  if (!grid) return KX_NTV2_NULL_HEADER;
  if (kx_str_is_empty(path)) return KX_NTV2_NULL_PATH;
  if (grid->subgrids.empty()) return KX_NTV2_HEADERS_NOT_READ;
  if (!grid->keep_headers) return KX_NTV2_HEADERS_NOT_KEPT;
  // Only sub-grids marked as used must have their nodes in memory.
  const bool lacksNodes = std::ranges::any_of(grid->subgrids, [](const kx_ntv2_subgrid& subgrid) {
    return subgrid.used && !subgrid.shifts;
  });
  return lacksNodes ? KX_NTV2_NODES_NOT_READ : KX_NTV2_OK;
}

template <class Form>
int Write(kx_ntv2* grid, const char* path, Form form) {
  // Checked before opening, since "wb" empties a file that is already there.
  if (const int error = CheckWritable(grid, path)) return error;
  if (!form.file.Open(path, "wb")) return KX_NTV2_CANNOT_OPEN;
  // Takes the grid itself, not a copy, and comes before the header is put so that the header
  // carries the names as this call leaves them.
  kx_ntv2_fix_overview_names(grid, nullptr, KX_NTV2_OK);
  form.PutHeader(grid->overview);
  for (auto* subgrid = grid->first_top_level; subgrid; subgrid = NextInTree(subgrid)) {
    kx_ntv2_fix_subfile_names(grid, nullptr, subgrid->index, KX_NTV2_OK);
    form.Separate();
    form.PutHeader(subgrid->header);
    form.Separate();
    for (int node = 0; node < subgrid->node_count; ++node) form.PutNode(RecordOf(*subgrid, node));
  }
  form.PutEnd();
  // The calls that put data return nothing, so a failed write is reported only through the result
  // of closing.
  const bool written = form.file.Close();
  return written ? KX_NTV2_OK : KX_NTV2_IO_ERROR;
}

}  // namespace

int kx_ntv2_write_binary(kx_ntv2* grid, const char* path, int byteOrder) {
  // The grid can still be null here; Write() then reports it.
  return Write(grid, path, BinaryForm{SwapsForWriting(byteOrder, grid && grid->swapped)});
}

int kx_ntv2_write_text(kx_ntv2* grid, const char* path) { return Write(grid, path, TextForm{}); }

int kx_ntv2_write(kx_ntv2* grid, const char* path, int byteOrder) {
  // Comes before the look at the file type, so a null grid or empty path gets its own error.
  if (const int error = CheckWritable(grid, path)) return error;
  const int type = kx_ntv2_file_type(path);
  if (type == KX_NTV2_UNKNOWN) return KX_NTV2_FILE_TYPE;
  if (type == KX_NTV2_TEXT) return kx_ntv2_write_text(grid, path);
  // The byte order matters only here; text ignores it.
  return kx_ntv2_write_binary(grid, path, byteOrder);
}

}  // namespace tabrinx
