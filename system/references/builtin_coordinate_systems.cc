#include "system/references/builtin_coordinate_systems.h"

#include "coordsys/runtime/text_util.h"

namespace tabrinx {
namespace {

using Record = BuiltinCoordinateSystemRecord;

constexpr TextView kUnknownSystemText = u"{B286C06B-0879-11D2-AACA-00C04FA33C20}";

template <typename Matches>
const Record* FindRow(const Record* table, Matches matches) {
  for (const Record* row = table; row->wkid != 0; ++row) {
    if (matches(*row)) return row;
  }
  return nullptr;
}

bool EqualsAsciiNoCase(TextView text, const char* ascii) {
  for (const char16_t c : text) {
    if (*ascii == '\0' || kx_tolower(c) != kx_tolower(*ascii++)) return false;
  }
  return *ascii == '\0';
}

const Record* FindName(const Record* table, TextView name) {
  return FindRow(table, [&](const Record& row) { return EqualsAsciiNoCase(name, row.name); });
}

// From the first quote to the next one, as far as there are any.
TextView QuotedName(TextView wkt) {
  const size_t quote = wkt.find(u'"');
  const TextView rest = wkt.substr(quote != TextView::npos ? quote + 1 : 0);
  return TrimSpace(rest.substr(0, rest.find(u'"')));
}

}  // namespace

bool FindBuiltinSpatialReferenceByWkid(int32_t wkid, const Record** row, BuiltinSystemKind* kind) {
  const auto hasId = [&](const Record& candidate) { return candidate.wkid == wkid; };
  if ((*row = FindRow(BuiltinProjectedCoordinateSystems, hasId))) {
    *kind = BuiltinSystemKind::kProjected;
  } else if ((*row = FindRow(BuiltinGeographicCoordinateSystems, hasId))) {
    *kind = BuiltinSystemKind::kGeographic;
  } else {
    *kind = BuiltinSystemKind::kUnknown;
  }
  return *row != nullptr;
}

bool FindBuiltinSpatialReferenceByName(TextView name, const Record** row) {
  *row = FindName(BuiltinProjectedCoordinateSystems, name);
  if (*row == nullptr) *row = FindName(BuiltinGeographicCoordinateSystems, name);
  return *row != nullptr;
}

bool ClassifyAndFindBuiltinSpatialReference(TextView wkt, const Record** row,
                                            BuiltinSystemKind* kind) {
  *row = nullptr;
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
