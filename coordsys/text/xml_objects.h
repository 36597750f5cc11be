// The XML form of the definitions. It mirrors their WKT: an element named after the kind, in
// capitals, with the values as attributes and the parts as children.
//
//   GEOGCS, PROJCS, VERTCS, GEOXYZCS, HVCOORDSYS, DATUM, VDATUM, PROJECTION   name
//   GEOGTRAN, VERTTRAN, ADJHCS, METHOD, VTMETHOD, HTMETHOD                    name
//   ARRAY        name num_values, and a child <VALUE>number</VALUE> for each
//   ANGUNIT, LINUNIT, AREAUNIT, TIMEUNIT, UNIT     name [display] [plural] [abbr] factor
//   SPHEROID     name axis flattening (which holds the inverse flattening, 0 for a sphere)
//   PRIMEM       name longitude
//   PARAMETER    name value
//   METADATA     name llon slat rlon nlat [primem] [factor] [accuracy] [areacode]
//   DISPNAME     uname
//   AUTHORITY    authname authcode [authver]
//
// Children are written in the order parts, parameters, METADATA, DISPNAME, AUTHORITY and read in
// any; unknown ones are skipped. Readers ignore the case of element and attribute names.
#pragma once

#include "coordsys/objects/types.h"

namespace tabrinx {

struct kx_err;
struct kx_xd;

// Results as of Family<T>::ToStringExt(). No declaration is written.
int kx_pxml_object_to_str(const kx_object* object, const char* auth, uint32_t options, int length,
                          char* buffer);

// Reads the root if it is of one of `kinds` (0 for any), else the first element of that kind below
// it. A compound is also made of a lone horizontal or vertical system.
kx_object* kx_pxml_str_to_object(uint32_t kinds, const char* text, const char* auth, kx_err* err);

// A new element for an object of one of `kinds`; null for any other, and without memory.
kx_xd* ObjectToElement(uint32_t kinds, const kx_object* object, const char* auth, uint32_t options);
// A new object of that kind. Among the members of a union the element's name decides.
kx_object* ElementToObject(uint32_t kinds, const kx_xd* element, const char* auth, kx_err* err);

// The two converters of a kind under their own names.
#define KX_XML_CONVERTERS(kind, KIND)                                                           \
  inline kx_xd* kx_pxml_##kind##_to_xd(const kx_object* object, const char* auth = nullptr,     \
                                       uint32_t options = 0) {                                  \
    return ObjectToElement(KX_TYPE_##KIND, object, auth, options);                              \
  }                                                                                             \
  inline kx_object* kx_pxml_xd_to_##kind(const kx_xd* element, const char* auth, kx_err* err) { \
    return ElementToObject(KX_TYPE_##KIND, element, auth, err);                                 \
  }
KX_XML_CONVERTERS(adjhcs, ADJHCS)
KX_XML_CONVERTERS(angunit, ANGUNIT)
KX_XML_CONVERTERS(areaunit, AREAUNIT)
KX_XML_CONVERTERS(array, ARRAY)
KX_XML_CONVERTERS(authority, AUTHORITY)
KX_XML_CONVERTERS(coordsys, COORDSYS)
KX_XML_CONVERTERS(datum, DATUM)
KX_XML_CONVERTERS(dispname, DISPNAME)
KX_XML_CONVERTERS(geogcs, GEOGCS)
KX_XML_CONVERTERS(geogtran, GEOGTRAN)
KX_XML_CONVERTERS(geoxyzcs, GEOXYZCS)
KX_XML_CONVERTERS(htmethod, HTMETHOD)
KX_XML_CONVERTERS(hvcoordsys, HVCOORDSYS)
KX_XML_CONVERTERS(hvdatum, HVDATUM)
KX_XML_CONVERTERS(linunit, LINUNIT)
KX_XML_CONVERTERS(metadata, METADATA)
KX_XML_CONVERTERS(method, METHOD)
KX_XML_CONVERTERS(parameter, PARAMETER)
KX_XML_CONVERTERS(primem, PRIMEM)
KX_XML_CONVERTERS(projcs, PROJCS)
KX_XML_CONVERTERS(projection, PROJECTION)
KX_XML_CONVERTERS(spheroid, SPHEROID)
KX_XML_CONVERTERS(timeunit, TIMEUNIT)
KX_XML_CONVERTERS(unit, UNIT)
KX_XML_CONVERTERS(vdatum, VDATUM)
KX_XML_CONVERTERS(vertcs, VERTCS)
KX_XML_CONVERTERS(verttran, VERTTRAN)
KX_XML_CONVERTERS(vtmethod, VTMETHOD)
#undef KX_XML_CONVERTERS

}  // namespace tabrinx
