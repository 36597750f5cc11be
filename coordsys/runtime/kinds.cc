/*
 * Translates kinds and statuses to their words and back by scanning two constant tables. Numbers
 * go through FindKind and FindStatus, whose fallback rows turn an unknown value into empty texts.
 * Words are compared as keywords, and an unknown one gives 0. A new kind or status needs a row
 * here, or it has no name in either direction.
 */
#include "coordsys/runtime/kinds.h"

#include "coordsys/runtime/names.h"
#include "coordsys/runtime/number_text.h"

namespace tabrinx {
namespace {

struct KindRow {
  uint32_t kind;
  const char* word;
  const char* abbreviation;
};

// The unions have rows of their own because FindKind compares whole values, not bits: 0x3 is
// "coordsys", while a mix without a row, such as 0x21, has no word.
constexpr KindRow kKinds[] = {
    {KX_TYPE_GEOGCS, "geogcs", "gcs"},
    {KX_TYPE_PROJCS, "projcs", "pcs"},
    {KX_TYPE_COORDSYS, "coordsys", "crs"},
    {KX_TYPE_VERTCS, "vertcs", "vcs"},
    {KX_TYPE_GEOXYZCS, "geoxyzcs", "xyz"},
    {KX_TYPE_HVCOORDSYS, "hvcoordsys", "hvc"},
    {KX_TYPE_DATUM, "datum", "dat"},
    {KX_TYPE_VDATUM, "vdatum", "vdt"},
    {KX_TYPE_HVDATUM, "hvdatum", "hvd"},
    {KX_TYPE_GEOGTRAN, "geogtran", "gtf"},
    {KX_TYPE_VERTTRAN, "verttran", "vtf"},
    {KX_TYPE_LINUNIT, "linunit", "lin"},
    {KX_TYPE_ANGUNIT, "angunit", "ang"},
    {KX_TYPE_TIMEUNIT, "timeunit", "tim"},
    {KX_TYPE_AREAUNIT, "areaunit", "are"},
    {KX_TYPE_UNIT, "unit", "uni"},
    {KX_TYPE_PRIMEM, "primem", "pri"},
    {KX_TYPE_SPHEROID, "spheroid", "sph"},
    {KX_TYPE_METHOD, "method", "mth"},
    {KX_TYPE_HTMETHOD, "htmethod", "htm"},
    {KX_TYPE_VTMETHOD, "vtmethod", "vtm"},
    {KX_TYPE_PROJECTION, "projection", "prj"},
    {KX_TYPE_PARAMETER, "parameter", "par"},
    {KX_TYPE_AUTHORITY, "authority", "ath"},
    {KX_TYPE_DISPNAME, "dispname", "dsp"},
    {KX_TYPE_ADJHCS, "adjhcs", "adj"},
    {KX_TYPE_ARRAY, "array", "arr"},
    {KX_TYPE_AREAINFO, "areainfo", "inf"},
    {KX_TYPE_DESCRIPTION, "description", "dsc"},
    {KX_TYPE_METADATA, "metadata", "mda"},
    {KX_TYPE_DEFSTRING, "defstring", "def"},
};

struct StatusRow {
  uint32_t status;
  const char* macro;
  const char* keyword;
};

constexpr StatusRow kStatuses[] = {
    {KX_STATUS_NONE, "KX_STATUS_NONE", "none"},
    {KX_STATUS_NEW, "KX_STATUS_NEW", "new"},
    {KX_STATUS_STRING, "KX_STATUS_STRING", "string"},
    {KX_STATUS_CODE, "KX_STATUS_CODE", "code"},
    {KX_STATUS_USER, "KX_STATUS_USER", "user"},
    {KX_STATUS_CODECHANGE, "KX_STATUS_CODECHANGE", "codechange"},
    {KX_STATUS_DISCONTINUED, "KX_STATUS_DISCONTINUED", "discontinued"},
    {KX_STATUS_DEAD, "KX_STATUS_DEAD", "dead"},
    {KX_STATUS_DONOTUSE, "KX_STATUS_DONOTUSE", "do_not_use"},
};

constexpr uint32_t kStatusByte = 0xff;

// Returned by value, since the fallback row is a temporary. The texts are string literals, so
// callers may keep the pointers.
KindRow FindKind(uint32_t kind) {
  for (const KindRow& row : kKinds) {
    if (row.kind == kind) return row;
  }
  return {KX_TYPE_NONE, "", ""};
}

StatusRow FindStatus(uint32_t status) {
  // Drops the flag when it accompanies another status: 132 (128 + 4) is looked up as 4, "code",
  // while 128 alone remains "do_not_use".
  if (status != KX_STATUS_DONOTUSE) status &= ~KX_STATUS_DONOTUSE;
  for (const StatusRow& row : kStatuses) {
    // The row for 0 serves only kx_status_from_string, which reads "none"; in this direction 0
    // falls through to the empty texts.
    if (row.status == status && status != KX_STATUS_NONE) return row;
  }
  return {KX_STATUS_NONE, "", ""};
}

}  // namespace

const char* kx_type_to_name(uint32_t kind) { return FindKind(kind).word; }

const char* kx_type_to_abbr(uint32_t kind) { return FindKind(kind).abbreviation; }

uint32_t kx_type_from_name(const char* word) {
  for (const KindRow& row : kKinds) {
    if (kx_keyword_compare(word, row.word) == 0) return row.kind;
  }
  return KX_TYPE_NONE;
}

// The abbreviations have three letters and the words at least four, so it does not matter which
// are tried first.
uint32_t kx_type_from_name_or_abbr(const char* text) {
  for (const KindRow& row : kKinds) {
    if (kx_keyword_compare(text, row.abbreviation) == 0) return row.kind;
  }
  return kx_type_from_name(text);
}

const char* kx_status_to_keyword(uint32_t status) { return FindStatus(status).keyword; }

const char* kx_status_to_macro(uint32_t status) { return FindStatus(status).macro; }

uint32_t kx_status_from_string(const char* text) {
  // A leading digit decides for a number, which is masked but not looked up: "260" gives 4, and
  // "12" gives 12 although no row has that value.
  if (text != nullptr && kx_isdigit(*text)) return kx_atoi(text) & kStatusByte;
  for (const StatusRow& row : kStatuses) {
    if (kx_keyword_compare(text, row.keyword) == 0 || kx_keyword_compare(text, row.macro) == 0) {
      return row.status;
    }
  }
  return KX_STATUS_NONE;
}

}  // namespace tabrinx
