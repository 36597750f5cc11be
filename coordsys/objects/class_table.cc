/*
 * Turns the kind bits of an object into the row of functions and rules for that kind. The rows are
 * constants defined beside their kinds, and callers get a pointer to them that they must not free.
 */
#include "coordsys/objects/class_table.h"

namespace tabrinx {

// The whole value must match a case; the bits are not tested one by one. A new kind needs its own
// line here: without it the functions in family.cc find no row, so its objects are not copied,
// deleted or written and compare as unequal.
const kx_class_entry* kx_class_lookup(uint32_t kind) {
  // clang-format off
  switch (kind) {
    case KX_TYPE_ADJHCS:     return &kAdjhcsClass;
    case KX_TYPE_ANGUNIT:    return &kAngunitClass;
    case KX_TYPE_AREAUNIT:   return &kAreaunitClass;
    case KX_TYPE_ARRAY:      return &kArrayClass;
    case KX_TYPE_AUTHORITY:  return &kAuthorityClass;
    case KX_TYPE_DATUM:      return &kDatumClass;
    case KX_TYPE_DISPNAME:   return &kDispnameClass;
    case KX_TYPE_GEOGCS:     return &kGeogcsClass;
    case KX_TYPE_GEOGTRAN:   return &kGeogtranClass;
    case KX_TYPE_GEOXYZCS:   return &kGeoxyzcsClass;
    case KX_TYPE_HTMETHOD:   return &kHtmethodClass;
    case KX_TYPE_HVCOORDSYS: return &kHvcoordsysClass;
    case KX_TYPE_LINUNIT:    return &kLinunitClass;
    case KX_TYPE_METADATA:   return &kMetadataClass;
    case KX_TYPE_METHOD:     return &kMethodClass;
    case KX_TYPE_PARAMETER:  return &kParameterClass;
    case KX_TYPE_PRIMEM:     return &kPrimemClass;
    case KX_TYPE_PROJCS:     return &kProjcsClass;
    case KX_TYPE_PROJECTION: return &kProjectionClass;
    case KX_TYPE_SPHEROID:   return &kSpheroidClass;
    case KX_TYPE_TIMEUNIT:   return &kTimeunitClass;
    case KX_TYPE_UNIT:       return &kUnitClass;
    case KX_TYPE_VDATUM:     return &kVdatumClass;
    case KX_TYPE_VERTCS:     return &kVertcsClass;
    case KX_TYPE_VERTTRAN:   return &kVerttranClass;
    case KX_TYPE_VTMETHOD:   return &kVtmethodClass;
    // Unions such as KX_TYPE_HVDATUM end here too.
    default:                 return nullptr;
  }
  // clang-format on
}

}  // namespace tabrinx
