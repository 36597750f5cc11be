#include "coordsys/transformations/ntv2/hierarchy.h"

#include <ranges>
#include <utility>

#include "coordsys/runtime/text_util.h"

namespace tabrinx {
namespace {

constexpr char kNoParent[] = "NONE";

// Equal for names that differ only in case.
uint64_t NameKey(const Ntv2Text& name) {
  uint64_t key = 0;
  for (int i = 0; i < Ntv2Text::kLength; ++i) {
    key = key << 8 | static_cast<uint8_t>(kx_toupper(name.text[i]));
  }
  return key;
}

struct NamedSubgrid {
  auto operator<=>(const NamedSubgrid&) const = default;

  uint64_t key;
  int index;
};

// The used sub-grids, sorted by name and then by their order in the file. Searching them one by one
// for each parent would take minutes for a file of a few megabytes.
std::span<NamedSubgrid> SortByName(const kx_ntv2& grid, NamedSubgrid* room) {
  NamedSubgrid* end = room;
  for (const kx_ntv2_subgrid& subgrid : grid.subgrids) {
    if (subgrid.used) *end++ = {NameKey(subgrid.name), subgrid.index};
  }
  std::sort(room, end);
  return {room, end};
}

int FindParent(kx_ntv2& grid, std::span<const NamedSubgrid> names, kx_ntv2_subgrid& subgrid) {
  if (subgrid.name.Is("")) grid.fixes |= KX_NTV2_FIX_BLANK_NAME;
  const uint64_t key = NameKey(subgrid.parent_name);
  if (key == NameKey(Ntv2Text::Of(kNoParent))) return KX_NTV2_OK;
  if (key == NameKey(subgrid.name)) return KX_NTV2_PARENT_NAME;
  const auto found = std::ranges::lower_bound(names, key, {}, &NamedSubgrid::key);
  if (found != names.end() && found->key == key) {
    subgrid.parent = &grid.subgrids[found->index];
    return KX_NTV2_OK;
  }
  if (!subgrid.parent_name.Is("")) return KX_NTV2_PARENT_NOT_FOUND;
  subgrid.parent_name = subgrid.header.parent.value = Ntv2Text::Of(kNoParent);
  grid.fixes |= KX_NTV2_FIX_BLANK_PARENT;
  return KX_NTV2_OK;
}

// A child is cut in whole cells of its parent, so that its edges stay on the parent's lines.
void Cut(kx_ntv2_subgrid& subgrid, const DegreeBox& box) {
  const kx_ntv2_subgrid& cells =
      subgrid.parent && subgrid.parent->sound ? *subgrid.parent : subgrid;
  const AxisCut columns = subgrid.lon.Clip(box.west, box.east, cells.lon.step);
  const AxisCut rows = subgrid.lat.Clip(box.south, box.north, cells.lat.step);
  subgrid.node_count = subgrid.lon.count * subgrid.lat.count;
  subgrid.data_position += rows.low * subgrid.row_length + columns.high * kNtv2NodeSize;

  // In the file's unit these stay exact, which the way back from degrees would not leave them.
  Ntv2SubfileHeader& header = subgrid.header;
  header.gs_count.value = subgrid.node_count;
  header.s_lat.value += rows.low * header.lat_inc.value;
  header.n_lat.value -= rows.high * header.lat_inc.value;
  header.e_long.value += columns.high * header.long_inc.value;
  header.w_long.value -= columns.low * header.long_inc.value;
}

}  // namespace

kx_ntv2_subgrid* NextInTree(const kx_ntv2_subgrid* subgrid) {
  if (subgrid->first_child) return subgrid->first_child;
  while (subgrid && !subgrid->next) subgrid = subgrid->parent;
  return subgrid ? subgrid->next : nullptr;
}

int LinkSubgrids(kx_ntv2& grid) {
  const HeapBlock<NamedSubgrid[]> room = NewNodes<NamedSubgrid>(std::ssize(grid.subgrids));
  if (!room) return KX_NTV2_NO_MEMORY;
  const std::span<const NamedSubgrid> names = SortByName(grid, room.get());
  grid.first_top_level = nullptr;
  grid.top_level_count = 0;
  int unreached = 0;
  for (kx_ntv2_subgrid& subgrid : grid.subgrids) {
    subgrid.parent = subgrid.first_child = subgrid.next = nullptr;
    subgrid.child_count = 0;
    if (!subgrid.used) continue;
    if (const int error = FindParent(grid, names, subgrid)) return error;
    ++unreached;
  }
  // From the last to the first, so that putting each in front leaves the order of the file.
  for (kx_ntv2_subgrid& subgrid : std::views::reverse(grid.subgrids)) {
    if (!subgrid.used) continue;
    kx_ntv2_subgrid* parent = subgrid.parent;
    subgrid.next = std::exchange(parent ? parent->first_child : grid.first_top_level, &subgrid);
    ++(parent ? parent->child_count : grid.top_level_count);
  }
  if (!grid.first_top_level) return KX_NTV2_NO_TOP_LEVEL;
  // No way leads from the top into a loop.
  for (auto* subgrid = grid.first_top_level; subgrid; subgrid = NextInTree(subgrid)) --unreached;
  return unreached == 0 ? KX_NTV2_OK : KX_NTV2_PARENT_LOOP;
}

int ClipSubgrids(kx_ntv2& grid, const DegreeBox& box) {
  if (Ntv2Equal(box.west, box.east) || Ntv2Equal(box.south, box.north)) return KX_NTV2_OK;
  if (!(box.south < box.north)) return KX_NTV2_EXTENT;
  int left = 0;
  for (auto* subgrid = grid.first_top_level; subgrid; subgrid = NextInTree(subgrid)) {
    const std::optional<DegreeBox> turned = TurnedTo(subgrid->lon, box, KX_NTV2_TOLERANCE);
    subgrid->used = (!subgrid->parent || subgrid->parent->used) && turned &&
                    Ntv2Overlaps(subgrid->lat, box.south, box.north);
    if (!subgrid->used) continue;
    if (subgrid->sound) Cut(*subgrid, *turned);
    ++left;
  }
  grid.overview.num_file.value = left;
  return left > 0 ? LinkSubgrids(grid) : KX_NTV2_EXTENT;
}

}  // namespace tabrinx
