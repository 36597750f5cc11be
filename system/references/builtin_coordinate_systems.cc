/*
 * Looks up rows of two constant tables, one projected and one geographic, by id, by name or by the
 * name inside a definition text. Ids go through a binary search over spans measured once; names
 * are compared row by row up to the row with id 0. The results point into the tables, so callers
 * do not free them.
 */
#include "system/references/builtin_coordinate_systems.h"

#include <algorithm>
#include <span>

#include "coordsys/runtime/text_util.h"

namespace tabrinx {
namespace {

using Record = BuiltinCoordinateSystemRecord;

constexpr TextView kUnknownSystemText = u"{B286C06B-0879-11D2-AACA-00C04FA33C20}";

std::span<const Record> RowsOf(const Record* table) {
  size_t count = 0;
  while (table[count].wkid != 0) ++count;
  return {table, count};
}

const Record* FindId(std::span<const Record> rows, int32_t wkid) {
  // Relies on the ascending order of the ids. The closing row is outside the span, so an id of 0
  // finds nothing.
  const auto row = std::ranges::lower_bound(rows, wkid, {}, &Record::wkid);
  return row != rows.end() && row->wkid == wkid ? &*row : nullptr;
}

bool EqualsAsciiNoCase(TextView text, const char* ascii) {
  for (const char16_t c : text) {
    // The end of `ascii` is tested before it is advanced, so a longer `text` cannot run past it.
    // The final return rejects a `text` that is only a prefix.
    if (*ascii == '\0' || kx_tolower(c) != kx_tolower(*ascii++)) return false;
  }
  return *ascii == '\0';
}

const Record* FindName(const Record* table, TextView name) {
  for (const Record* row = table; row->wkid != 0; ++row) {
    if (EqualsAsciiNoCase(name, row->name)) return row;
  }
  return nullptr;
}

// From the first quote to the next one, as far as there are any.
TextView QuotedName(TextView wkt) {
  const size_t quote = wkt.find(u'"');
  // Without a quote the whole text serves as the name, and without a closing one everything after
  // the first.
  const TextView rest = wkt.substr(quote != TextView::npos ? quote + 1 : 0);
  return TrimSpace(rest.substr(0, rest.find(u'"')));
}

}  // namespace

bool FindBuiltinSpatialReferenceByWkid(int32_t wkid, const Record** row, BuiltinSystemKind* kind) {
  static const std::span<const Record> projected = RowsOf(BuiltinProjectedCoordinateSystems);
  static const std::span<const Record> geographic = RowsOf(BuiltinGeographicCoordinateSystems);
  if ((*row = FindId(projected, wkid))) {
    *kind = BuiltinSystemKind::kProjected;
  } else if ((*row = FindId(geographic, wkid))) {
    *kind = BuiltinSystemKind::kGeographic;
  } else {
    *kind = BuiltinSystemKind::kUnknown;
  }
  return *row != nullptr;
}

bool FindBuiltinSpatialReferenceByName(TextView name, const Record** row) {
  *row = FindName(BuiltinProjectedCoordinateSystems, name);
  // A name present in both tables gives the projected row.
  if (*row == nullptr) *row = FindName(BuiltinGeographicCoordinateSystems, name);
  return *row != nullptr;
}

bool ClassifyAndFindBuiltinSpatialReference(TextView wkt, const Record** row,
                                            BuiltinSystemKind* kind) {
  *row = nullptr;
  // The keyword alone sets the kind and picks the table. False with kGeographic or kProjected
  // therefore means that the keyword was recognised but the name is not in that table.
  if (StartsWithNoCase(TrimSpace(wkt), u"GEOGCS")) {
    *kind = BuiltinSystemKind::kGeographic;
    *row = FindName(BuiltinGeographicCoordinateSystems, QuotedName(wkt));
  } else if (StartsWithNoCase(TrimSpace(wkt), u"PROJCS")) {
    *kind = BuiltinSystemKind::kProjected;
    *row = FindName(BuiltinProjectedCoordinateSystems, QuotedName(wkt));
  } else if (EqualsNoCase(wkt, kUnknownSystemText)) {
    *kind = BuiltinSystemKind::kUnknown;
  } else {
    *kind = BuiltinSystemKind::kUnreadable;
  }
  return *row != nullptr || *kind == BuiltinSystemKind::kUnknown;
}

}  // namespace tabrinx
