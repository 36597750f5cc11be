// The ways into the readers: which form a text has, and which kind it is to be read as.

#include "coordsys/objects/object.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "coordsys/objects/systems/hvcoordsys.h"
#include "coordsys/runtime/names.h"
#include "coordsys/text/wkt_reader.h"
#include "coordsys/text/xml_objects.h"

namespace tabrinx {
namespace {

constexpr uint32_t kAnyKind = kx_object::kKind;

struct Keyword {
  const char* word;
  uint32_t kind;
};

// These may hold a horizontal and a vertical system without being the bare form of a compound.
constexpr Keyword kEnclosingKeywords[] = {
    {"ADJHCS", KX_TYPE_ADJHCS},
    {"VERTTRAN", KX_TYPE_VERTTRAN},
    {"HVCOORDSYS", KX_TYPE_HVCOORDSYS},
    {"COMPD_CS", KX_TYPE_HVCOORDSYS},
};

constexpr Keyword kOtherKeywords[] = {
    {"GEOGTRAN", KX_TYPE_GEOGTRAN},
    {"PROJCS", KX_TYPE_PROJCS},
    {"GEOGCS", KX_TYPE_GEOGCS},
    {"VERTCS", KX_TYPE_VERTCS},
    {"GEOXYZCS", KX_TYPE_GEOXYZCS},
    {"DATUM", KX_TYPE_DATUM},
    {"VDATUM", KX_TYPE_VDATUM},
    {"VERT_DATUM", KX_TYPE_VDATUM},
    {"LINUNIT", KX_TYPE_LINUNIT},
    {"ANGUNIT", KX_TYPE_ANGUNIT},
    {"TIMEUNIT", KX_TYPE_TIMEUNIT},
    {"AREAUNIT", KX_TYPE_AREAUNIT},
    {"UNIT", KX_TYPE_UNIT},
    {"PRIMEM", KX_TYPE_PRIMEM},
    {"SPHEROID", KX_TYPE_SPHEROID},
    {"ELLIPSOID", KX_TYPE_SPHEROID},
    {"METHOD", KX_TYPE_METHOD},
    {"HTMETHOD", KX_TYPE_HTMETHOD},
    {"PROJECTION", KX_TYPE_PROJECTION},
    {"PARAMETER", KX_TYPE_PARAMETER},
    {"AUTHORITY", KX_TYPE_AUTHORITY},
    {"DISPNAME", KX_TYPE_DISPNAME},
    {"METADATA", KX_TYPE_METADATA},
    {"ARRAY", KX_TYPE_ARRAY},
    {"VTMETHOD", KX_TYPE_VTMETHOD},
};

// The kind of the keyword that `text` begins with, or 0.
uint32_t LeadingKind(const char* text, std::span<const Keyword> keywords) {
  for (const Keyword& keyword : keywords) {
    if (kx_name_compare_len2(text, keyword.word) == 0) return keyword.kind;
  }
  return 0;
}

// Where the first clause of a kind begins, or null.
const char* FindClause(const char* text, const kx_class_entry& kind) {
  const char* clause = kx_wkt_find_keyword(text, kind.keyword);
  return clause || !kind.otherKeyword ? clause : kx_wkt_find_keyword(text, kind.otherKeyword);
}

// The kind of the horizontal system in a text, or 0. A projected one holds a geographic one.
uint32_t HorizontalKind(const char* text) {
  if (FindClause(text, kProjcsClass)) return KX_TYPE_PROJCS;
  return FindClause(text, kGeogcsClass) ? KX_TYPE_GEOGCS : 0;
}

// Whether the text breaks off behind a comma, before the bracket of a system that was to follow.
bool EndsBeforeASystem(const char* text) {
  const char* tail = kx_wkt_tail(text);
  if (*tail != ',') return false;
  return std::ranges::any_of(std::array{&kGeogcsClass, &kProjcsClass, &kVertcsClass},
                             [&](const kx_class_entry* kind) {
                               return kx_name_compare_len1(tail + 1, kind->keyword) == 0;
                             });
}

// Whether a text that begins with a clause of `leadingKind` holds two systems side by side, or was
// about to.
bool IsBareCompound(const char* text, uint32_t leadingKind) {
  if (FindClause(text, kVertcsClass) && HorizontalKind(text)) return true;
  return (leadingKind & (KX_TYPE_COORDSYS | KX_TYPE_VERTCS)) && EndsBeforeASystem(text);
}

kx_object* ReadAnyKind(const char* text, const char* auth, kx_err* err) {
  while (*text && !kx_isalpha(*text)) ++text;
  if (!*text) return nullptr;

  uint32_t kind = LeadingKind(text, kEnclosingKeywords);
  if (!kind) {
    kind = LeadingKind(text, kOtherKeywords);
    if (IsBareCompound(text, kind)) kind = KX_TYPE_HVCOORDSYS;
  }
  if (kind) return kx_object_from_wkt_by_type_errext(kind, text, auth, err);

  char start[KX_MESSAGE_MAX];
  kx_str_copy_n(start, text, static_cast<int>(std::min(strcspn(text, "]") + 1, sizeof start)));
  return Reporter(err, KX_CATEGORY_WKT, kAnyKind, "from_wkt_errext")
      .Error(KX_ERR_WKT_UNKNOWN_KEYWORD, start);
}

// A horizontal and a vertical system side by side, or one of them alone. A vertical one that is all
// there but cannot be read is left out, which stored texts rely on. A horizontal one that cannot be
// read fails the whole, and so does a text that was cut off.
kx_object* ReadBareCompound(const char* text, kx_err* err) {
  OwnedObject<kx_object> horizontal;
  if (const uint32_t kind = HorizontalKind(text)) {
    horizontal.reset(family::FromString(kind, text, nullptr, err));
    if (!horizontal) return nullptr;
  }
  OwnedObject<kx_vertcs> vertical;
  if (const char* clause = FindClause(text, kVertcsClass)) {
    kx_err own;
    kx_err* record = err ? err : &own;
    vertical.reset(kx_vertcs_from_string_err(clause, record));
    if (record->code == KX_ERR_NO_MEMORY) return nullptr;
    // The reader forgives more when it has no record to report to.
    if (!vertical && !err) vertical.reset(kx_vertcs_from_string(clause));
    if (!vertical && kx_wkt_is_unclosed(clause)) return nullptr;
  }

  const Reporter reporter(err, KX_CATEGORY_WKT, KX_TYPE_HVCOORDSYS, "from_wkt_errext");
  if (!horizontal && !vertical) return reporter.Error(KX_ERR_WKT_MISSING_COORDSYS_AND_VERTCS);
  if (!(horizontal && vertical) && EndsBeforeASystem(text)) {
    return reporter.Error(KX_ERR_WKT_EXPECTING_DELIMITER);
  }
  kx_hvcoordsys* compound = kx_hvcoordsys_new(horizontal.get(), vertical.get());
  if (!compound) return reporter.NoMemory("");
  horizontal.release();
  vertical.release();
  compound->status = KX_STATUS_STRING;
  return compound;
}

// The text from its first character that is not white space; null, and reported, without one.
const char* StartOfText(const char* text, const Reporter& reporter) {
  kx_err_clear(reporter.err());
  text = kx_str_skip_space(text);
  return kx_str_is_empty(text) ? reporter.Error(KX_ERR_WKT_NULL_STRING) : text;
}

}  // namespace

namespace family {

kx_object* FromString(uint32_t kind, const char* text, const char* auth, kx_err* err) {
  text = StartOfText(text, Reporter(err, KX_CATEGORY_WKT, kind, "from_string_errext"));
  if (!text) return nullptr;
  kx_object* object = (*text == '<' ? FromXml : FromWkt)(kind, text, auth, err);
  const kx_class_entry* row = kx_class_lookup(kind);
  if (row && row->correct) row->correct(object);
  return object;
}

kx_object* FromWkt(uint32_t kind, const char* text, const char* auth, kx_err* err) {
  if (!text) text = "";
  switch (kind) {
    case kAnyKind:
      return ReadAnyKind(text, auth, err);
    case KX_TYPE_COORDSYS:
      kind = FindClause(text, kProjcsClass) ? KX_TYPE_PROJCS : KX_TYPE_GEOGCS;
      return FromString(kind, text, auth, err);
    case KX_TYPE_HVDATUM:
      kind = FindClause(text, kVdatumClass) ? KX_TYPE_VDATUM : KX_TYPE_DATUM;
      return FromString(kind, text, auth, err);
    case KX_TYPE_HVCOORDSYS:
      if (!FindClause(text, kHvcoordsysClass)) return ReadBareCompound(text, err);
      [[fallthrough]];
    default:
      return ReadWktText(*kx_class_lookup(kind), text, auth, err);
  }
}

kx_object* FromXml(uint32_t kind, const char* text, const char* auth, kx_err* err) {
  return kx_pxml_str_to_object(kind == kAnyKind ? 0 : kind, text, auth, err);
}

kx_object* FromTokens(uint32_t kind, const kx_tokens* tokens, const char* auth, int start,
                      int* next, kx_err* err) {
  return tokens ? ReadWktTokens(kind, *tokens, auth, start, next, err) : nullptr;
}

}  // namespace family

kx_object* kx_object_from_string_by_type_errext(uint32_t kind, const char* text, const char* auth,
                                                kx_err* err) {
  text = StartOfText(text, Reporter(err, KX_CATEGORY_WKT, kAnyKind, "from_string_by_type_errext"));
  if (!text) return nullptr;
  return *text == '<' ? kx_object_from_xml(kind, text, auth, err)
                      : kx_object_from_wkt_by_type_errext(kind, text, auth, err);
}

kx_object* kx_object_from_wkt_by_type_errext(uint32_t kind, const char* text, const char* auth,
                                             kx_err* err) {
  if (kind == 0) return kx_object_from_string_errext(text, auth, err);
  if (kx_class_lookup(kind) || kind == KX_TYPE_COORDSYS || kind == KX_TYPE_HVDATUM) {
    return family::FromString(kind, text, auth, err);
  }
  kx_err_set_arg(err, KX_SEVERITY_ERROR, KX_CATEGORY_WKT, KX_ERR_WKT_OBJECT_TYPE, __func__, 'x',
                 kind);
  return nullptr;
}

kx_object* kx_object_from_xml(uint32_t kind, const char* text, const char* auth, kx_err* err) {
  return kx_pxml_str_to_object(kind, text, auth, err);
}

}  // namespace tabrinx
