#include "coordsys/objects/class_table.h"

namespace tabrinx {
namespace {

template <uint32_t Kind>
constexpr kx_class_entry kWithoutObjects = {.kind = Kind};

}  // namespace

const kx_class_entry* kx_class_lookup(uint32_t kind) {
  // clang-format off
  switch (kind) {
    case KX_TYPE_ANGUNIT:    return &kAngunitClass;
    case KX_TYPE_AREAUNIT:   return &kAreaunitClass;
    case KX_TYPE_AUTHORITY:  return &kAuthorityClass;
    case KX_TYPE_DATUM:      return &kDatumClass;
    case KX_TYPE_DISPNAME:   return &kDispnameClass;
    case KX_TYPE_GEOGCS:     return &kGeogcsClass;
    case KX_TYPE_GEOXYZCS:   return &kGeoxyzcsClass;
    case KX_TYPE_HVCOORDSYS: return &kHvcoordsysClass;
    case KX_TYPE_LINUNIT:    return &kLinunitClass;
    case KX_TYPE_METADATA:   return &kMetadataClass;
    case KX_TYPE_PARAMETER:  return &kParameterClass;
    case KX_TYPE_PRIMEM:     return &kPrimemClass;
    case KX_TYPE_PROJCS:     return &kProjcsClass;
    case KX_TYPE_PROJECTION: return &kProjectionClass;
    case KX_TYPE_SPHEROID:   return &kSpheroidClass;
    case KX_TYPE_TIMEUNIT:   return &kTimeunitClass;
    case KX_TYPE_UNIT:       return &kUnitClass;
    case KX_TYPE_VDATUM:     return &kVdatumClass;
    case KX_TYPE_VERTCS:     return &kVertcsClass;
    case KX_TYPE_ADJHCS:     return &kWithoutObjects<KX_TYPE_ADJHCS>;
    case KX_TYPE_ARRAY:      return &kWithoutObjects<KX_TYPE_ARRAY>;
    case KX_TYPE_GEOGTRAN:   return &kWithoutObjects<KX_TYPE_GEOGTRAN>;
    case KX_TYPE_HTMETHOD:   return &kWithoutObjects<KX_TYPE_HTMETHOD>;
    case KX_TYPE_METHOD:     return &kWithoutObjects<KX_TYPE_METHOD>;
    case KX_TYPE_VERTTRAN:   return &kWithoutObjects<KX_TYPE_VERTTRAN>;
    case KX_TYPE_VTMETHOD:   return &kWithoutObjects<KX_TYPE_VTMETHOD>;
    default:                 return nullptr;
  }
  // clang-format on
}

const kx_class_entry* BuiltClass(uint32_t kind) {
  const kx_class_entry* row = kx_class_lookup(kind);
  return row && row->del ? row : nullptr;
}

}  // namespace tabrinx
