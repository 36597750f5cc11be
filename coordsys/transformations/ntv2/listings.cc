// Texts that let a person look into an NTv2 grid.

#include "coordsys/transformations/ntv2/ntv2.h"

namespace tabrinx {
namespace {

// The parent column holds the index that the parent shows in the first column of its own row, and
// stays at the dashes for a sub-grid without one. The widths have to match the heading in
// kx_ntv2_list().
void ListSubgrid(FILE* out, const kx_ntv2_subgrid& s) {
  char parent[KX_NUMBER_MAX] = " --";
  if (s.parent) PrintTo(parent, "%3d", s.parent->index);
  Print(out, "  %3d %-8s %3s %8.3f %8.3f %8.3f %8.3f %6.3f %6.3f %4d %4d\n", s.index,
        s.name.c_str(), parent, s.lon.min, s.lat.min, s.lon.max, s.lat.max, s.lon.step, s.lat.step,
        s.lat.count, s.lon.count);
}

// With the names as they are stored. Given the degrees of the unit, numbers are angles.
template <class Header>
void DumpHeader(FILE* out, const Header& header, std::optional<double> degreesPerUnit) {
  // The visitor ignores the name that the record should have, so a misnamed record shows up as it
  // is. With a grid in seconds, an angle of 162000 prints as 162000.0 and, times 1/3600, as 45.0
  // in the brackets.
  Header::ForEach(header, [&]<class Value>(const Ntv2Record<Value>& record, const char*) {
    const Ntv2ValueText value(record.value);
    Print(out, "%-8s ", record.name.Trimmed().c_str());
    if constexpr (std::is_same_v<Value, double>) {
      if (degreesPerUnit) {
        const Ntv2ValueText degrees(record.value * *degreesPerUnit);
        Print(out, "%-14s [ %13s ]\n", value.c_str(), degrees.c_str());
        // Ends the visit of this one record; ForEach() goes on with the next.
        return;
      }
    }
    Print(out, "%s\n", value.c_str());
  });
  Print(out, "\n");
}

// The label stands on the first line alone, and an empty list prints nothing at all, not even the
// label.
void DumpSiblings(FILE* out, const char* label, const kx_ntv2_subgrid* first) {
  for (auto* subgrid = first; subgrid; subgrid = subgrid->next) {
    Print(out, "%-11s %4d [ %s ]\n", subgrid == first ? label : "", subgrid->index,
          subgrid->name.c_str());
  }
}

void DescribeOverview(FILE* out, const kx_ntv2& grid, bool withTitle) {
  if (withTitle) Print(out, "filename    %s\n========  overview ==============\n", grid.path);
  Print(out, "num-recs    %6zu\nnum-parents %6d\n", grid.subgrids.size(), grid.top_level_count);
  DumpSiblings(out, "parents", grid.first_top_level);
  Print(out, "conversion  %s  [ %s ]\n\n", Ntv2ValueText(grid.degrees_per_unit).c_str(),
        grid.unit.c_str());
}

void DescribeAxis(FILE* out, const char* word, const GridAxis& axis) {
  Print(out, "%s min     %s\n", word, Ntv2ValueText(axis.min).c_str());
  Print(out, "%s max     %s\n", word, Ntv2ValueText(axis.max).c_str());
  Print(out, "%s inc     %s\n", word, Ntv2ValueText(axis.step).c_str());
}

void DescribeSubgrid(FILE* out, const kx_ntv2_subgrid& subgrid, bool withTitle) {
  if (withTitle) Print(out, "======== sub-file %d ==============\n", subgrid.index);
  Print(out, "name        %s\nparent      %s", subgrid.name.c_str(), subgrid.parent_name.c_str());
  // The name comes from the header and the index from the link, so a name without an index means
  // that no parent is linked.
  if (subgrid.parent) Print(out, "  [ %d ]", subgrid.parent->index);
  Print(out, "\nnum subs    %d\n", subgrid.child_count);
  DumpSiblings(out, "sub files", subgrid.first_child);
  Print(out, "num recs    %d\nnum cols    %d\nnum rows    %d\n", subgrid.node_count,
        subgrid.lon.count, subgrid.lat.count);
  DescribeAxis(out, "lat", subgrid.lat);
  DescribeAxis(out, "lon", subgrid.lon);
  Print(out, "\n");
}

void DumpNodes(FILE* out, const kx_ntv2_subgrid& subgrid, bool withAccuracies) {
  constexpr char kLine[] = "%6d  %6d  %14.8f  %14.8f  %14.8f  %14.8f\n";
  const char* columns = withAccuracies
                            ? "lat-shift       lon-shift    lat-accuracy    lon-accuracy"
                            : " latitude       longitude       lat-shift       lon-shift";
  // A sub-grid that is not sound may have fewer nodes than its rows and columns ask for.
  int64_t node = 0;
  // Keeps the node index inside shifts and accuracies, which hold node_count pairs. With 3 rows of
  // 4 columns but 6 nodes, row 0 prints four, row 1 two, and row 2 is left out. Without columns
  // the index would never advance, and each row would print an empty table, hence the first test.
  const auto hasMore = [&] { return subgrid.lon.count > 0 && node < subgrid.node_count; };
  for (int row = 0; row < subgrid.lat.count && hasMore(); ++row) {
    Print(out, "   row     col       %s\n", columns);
    Print(out, "------  ------  --------------  --------------  --------------  --------------\n");
    for (int column = 0; column < subgrid.lon.count && hasMore(); ++column, ++node) {
      const float* shift = &subgrid.shifts[2 * node];
      if (withAccuracies) {
        const float* accuracy = &subgrid.accuracies[2 * node];
        Print(out, kLine, row, column, shift[KX_NTV2_LATITUDE], shift[KX_NTV2_LONGITUDE],
              accuracy[KX_NTV2_LATITUDE], accuracy[KX_NTV2_LONGITUDE]);
      } else {
        // Columns count from the east, so the longitude falls from lon.max: with a maximum of 10
        // and a step of 0.5, column 3 lies at 8.5.
        Print(out, kLine, row, column, subgrid.lat.NodeAt(row),
              subgrid.lon.max - column * subgrid.lon.step, shift[KX_NTV2_LATITUDE],
              shift[KX_NTV2_LONGITUDE]);
      }
    }
    Print(out, "\n");
  }
}

}  // namespace

void kx_ntv2_list(const kx_ntv2* grid, FILE* out, int options, bool heading) {
  if (!grid || !out) return;
  // Taken from the headers before any clipping, so for a clipped grid this box can be larger than
  // the sub-grids listed. The count from subgrids.size() likewise includes those that clipping has
  // dropped.
  const DegreeBox& all = grid->extent;
  if (options & KX_NTV2_SHOW_BRIEF) {
    if (heading) {
      Print(out, "filename                             num  lon-min  lat-min  lon-max  lat-max\n");
      Print(out, "-----------------------------------  --- -------- -------- -------- --------\n");
    }
    Print(out, "%-36s %3zu %8.3f %8.3f %8.3f %8.3f\n", grid->path, grid->subgrids.size(), all.west,
          all.south, all.east, all.north);
    return;
  }
  if (heading) {
    Print(out, "filename\n");
    Print(out, "  num sub-file par  lon-min  lat-min  lon-max  lat-max  d-lon  d-lat nrow ncol\n");
    Print(out, "  --- -------- --- -------- -------- -------- -------- ------ ------ ---- ----\n");
  }
  Print(out, "%s\n", grid->path);
  for (const kx_ntv2_subgrid& subgrid : grid->subgrids) {
    if (subgrid.used) ListSubgrid(out, subgrid);
  }
  // With a single sub-grid the total would only repeat its row.
  if (grid->subgrids.size() > 1) {
    Print(out, "  tot --------     %8.3f %8.3f %8.3f %8.3f\n", all.west, all.south, all.east,
          all.north);
  }
  Print(out, "\n");
}

void kx_ntv2_dump(const kx_ntv2* grid, FILE* out, int options) {
  if (!grid || !out) return;
  const bool brief = options & KX_NTV2_SHOW_BRIEF;
  // The header dump prints the file name and separators of its own, so the descriptions leave out
  // theirs when headers are asked for.
  const bool titles = !(options & KX_NTV2_SHOW_HEADERS);
  const bool headers = !titles && grid->keep_headers;
  const bool descriptions = (options & KX_NTV2_SHOW_DESCRIPTION) && !brief;
  if (headers) {
    Print(out, "filename %s\n========  hdr ===================================\n", grid->path);
    // The numbers of the overview are not in the unit of the grid, so they get no degrees beside
    // them.
    DumpHeader(out, grid->overview, std::nullopt);
  }
  if (descriptions) DescribeOverview(out, *grid, titles);
  for (const kx_ntv2_subgrid& subgrid : grid->subgrids) {
    if (!subgrid.used) continue;
    if (headers && !brief) {
      Print(out, "======== %4d ===================================\n", subgrid.index);
      DumpHeader(out, subgrid.header, grid->degrees_per_unit);
    }
    if (descriptions) DescribeSubgrid(out, subgrid, titles);
    // Shifts are null when the grid was opened without loading, or when the file does not hold all
    // nodes of this sub-grid. Its nodes are then skipped without a message.
    if ((options & KX_NTV2_SHOW_NODES) && subgrid.shifts) {
      // Accuracies exist only in a grid opened with its headers; without them the dump falls back
      // to the coordinates of the nodes.
      DumpNodes(out, subgrid, (options & KX_NTV2_SHOW_ACCURACIES) && subgrid.accuracies);
    }
  }
}

}  // namespace tabrinx
