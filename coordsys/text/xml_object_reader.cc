// XML to objects; coordsys/text/xml_objects.h has the form.

#include <cmath>
#include <cstring>

#include "coordsys/geodesy/angles.h"
#include "coordsys/objects/objects.h"
#include "coordsys/runtime/errors.h"
#include "coordsys/runtime/names.h"
#include "coordsys/runtime/number_text.h"
#include "coordsys/text/object_text.h"
#include "coordsys/text/xml_objects.h"
#include "coordsys/text/xml_text.h"

namespace tabrinx {
namespace {

// In bytes, many times what the longest definition needs. The tree of a text takes hundreds of
// times the text's own size.
constexpr size_t kLongestText = 64 * 1024;

// What an element is read as where one of `kinds` is wanted, or null. A UNIT element so takes the
// dimension of its place.
const kx_class_entry* KindOfElement(const kx_xd& element, uint32_t kinds) {
  // The name must be a kind of its own, and so must the bits it shares with `kinds`. A name
  // without a class entry is turned down even where the mask would leave a valid kind.
  const uint32_t named = kx_type_from_name(element.name);
  return kx_class_lookup(named) ? kx_class_lookup(named & kinds) : nullptr;
}

// Reports under the name of the converter of `kind`.
void ReportAs(uint32_t kind, int code, const char* message, kx_err* err) {
  char function[KX_NAME_MAX];
  kx_snprintf(function, sizeof function, "kx_pxml_xd_to_%s", kx_type_to_name(kind));
  kx_err_set_text(err, KX_SEVERITY_ERROR, KX_CATEGORY_WKT, code, function, message);
}

// Reads one element. It stops at the first error, which so stays in the record.
class ElementReader {
 public:
  ElementReader(const kx_class_entry& kind, const kx_xd& element, const char* auth, kx_err* err)
      : m_kind(kind),
        m_element(element),
        m_auth(auth),
        m_err(err),
        m_name(kind.kind, Text("name"), auth) {
    kx_err_clear(err);
  }

  kx_object* Read() { return m_parts.HandOver(Construct(), m_name.spelling()); }

 private:
  // Kinds with values of their own have a case here; the rest are assembled from their parts.
  // Required attributes are looked for before the children are read, so a missing one is reported
  // ahead of a broken child. DISPNAME and AUTHORITY do not look at their children.
  kx_object* Construct() {
    // clang-format off
    switch (m_kind.kind) {
      case KX_TYPE_UNIT:      return Unit<kx_unit>();
      case KX_TYPE_ANGUNIT:   return Unit<kx_angunit>();
      case KX_TYPE_LINUNIT:   return Unit<kx_linunit>();
      case KX_TYPE_AREAUNIT:  return Unit<kx_areaunit>();
      case KX_TYPE_TIMEUNIT:  return Unit<kx_timeunit>();
      case KX_TYPE_SPHEROID:  return Spheroid();
      case KX_TYPE_PRIMEM:    return Primem();
      case KX_TYPE_PARAMETER: return Parameter();
      case KX_TYPE_ARRAY:     return Array();
      case KX_TYPE_METADATA:  return Metadata();
      case KX_TYPE_AUTHORITY: return Authority();
      case KX_TYPE_DISPNAME:  return kx_dispname_new_utf8(Text("uname"), m_err);
    }
    // clang-format on
    return ReadChildren() ? m_kind.assemble(m_name.name(), m_parts, m_err) : nullptr;
  }

  template <class T>
  kx_object* Unit() {
    if (!Require("factor", KX_ERR_WKT_MISSING_FACTOR) || !ReadChildren()) return nullptr;
    return UnitFamily<T>::NewErrExt(m_name.name(), Text("display"), Text("plural"), Text("abbr"),
                                    Number("factor"), m_err);
  }

  kx_object* Spheroid() {
    if (!Require("axis", KX_ERR_WKT_MISSING_AXIS) ||
        !Require("flattening", KX_ERR_WKT_MISSING_FLATTENING) || !ReadChildren()) {
      return nullptr;
    }
    const double inverse = Number("flattening");
    // The attribute holds the inverse: 250 gives 0.004. A value within the tolerance of 0 means a
    // sphere and is taken as it is, which also avoids dividing by zero.
    const double flattening = std::fabs(inverse) > KX_TOLERANCE ? 1 / inverse : inverse;
    return kx_spheroid_new_errext(m_name.name(), Number("axis"), flattening, m_err);
  }

  kx_object* Primem() {
    if (!Require("longitude", KX_ERR_WKT_MISSING_LONGITUDE) || !ReadChildren()) return nullptr;
    return kx_primem_new_errext(m_name.name(), Number("longitude"), m_err);
  }

  kx_object* Parameter() {
    if (!Require("value", KX_ERR_WKT_MISSING_PARAMETER_VALUE) || !ReadChildren()) return nullptr;
    const double value = Number("value");
    if (std::isfinite(value)) return kx_parameter_new_errext(m_name.name(), value, m_err);
    Refuse(KX_ERR_WKT_MISSING_PARAMETER_VALUE);
    return nullptr;
  }

  kx_object* Array() {
    if (!Require("num_values", KX_ERR_WKT_MISSING_NUM_VALUES) || !ReadChildren()) return nullptr;
    double values[KX_ARRAY_MAX];
    int count = 0;
    bool sound = true;
    // The loop ends at the first number that is not finite or finds the array full, so `values` is
    // not written beyond its end.
    for (const kx_xd* child = m_element.first_child; child && sound; child = child->next) {
      if (kx_name_compare(child->name, "value") != 0) continue;
      const double value = kx_string_to_double(child->value);
      sound = count < KX_ARRAY_MAX && std::isfinite(value);
      if (sound) values[count++] = value;
    }
    // num_values has to match the children: 3 with only two VALUE elements is refused, and so is
    // an array without any.
    if (sound && count > 0 && count == kx_atoi(Text("num_values"))) {
      return kx_array_new_errext(m_name.name(), count, values, m_err);
    }
    Refuse(KX_ERR_WKT_NUM_VALUES);
    return nullptr;
  }

  kx_object* Metadata() {
    for (const char* bound : {"llon", "slat", "rlon", "nlat"}) {
      if (!Require(bound, KX_ERR_WKT_MISSING_EXTENT)) return nullptr;
    }
    if (!ReadChildren()) return nullptr;
    // Without their attributes primem is 0 and the factor is that of a degree, so plain bounds
    // count as degrees.
    const kx_extent extent = {Number("llon"),   Number("slat"),
                              Number("rlon"),   Number("nlat"),
                              Number("primem"), Number("factor", kRadiansPerDegree)};
    return kx_metadata_new_errext(m_name.name(), &extent, Number("accuracy", KX_ACCURACY_UNKNOWN),
                                  kx_atoi(Text("areacode")), m_err);
  }

  kx_object* Authority() {
    const char* name = Text("authname", nullptr);
    const char* code = Text("authcode", nullptr);
    if (name && code) return kx_authority_new_errext(name, kx_atoi(code), Text("authver"), m_err);
    // With the code missing, the message gives the authority's name; with the name missing there
    // is none to give, and the function stands in.
    if (name) {
      Report(KX_ERR_WKT_MISSING_AUTHORITY_CODE, name);
    } else {
      Report(KX_ERR_WKT_MISSING_AUTHORITY_NAME, "kx_pxml_xd_to_authority");
    }
    return nullptr;
  }

  bool ReadChildren() {
    for (const kx_xd* child = m_element.first_child; child; child = child->next) {
      // Only a kind that takes parameters reads a PARAMETER here; elsewhere it goes through the
      // places like any other child.
      const bool isParameter = m_kind.takesParameters && KindOfElement(*child, KX_TYPE_PARAMETER);
      if (!(isParameter ? ReadParameter(*child) : ReadPart(*child))) return false;
    }
    return true;
  }

  bool ReadPart(const kx_xd& child) {
    const kx_class_entry* kind = nullptr;
    // Find() offers the kinds of a place, and the test leaves in `kind` what the element is read
    // as there, for the reader that is made below.
    const ObjectParts::Place place = m_parts.Find(m_kind, [&](uint32_t kinds) {
      kind = KindOfElement(child, kinds);
      return kind != nullptr;
    });
    // An element without a place is skipped, which is also how the VALUE children of an array
    // pass.
    if (!place.object) return true;
    if (*place.object) return Refuse(place.rule->duplicateError);

    // A broken description is left out, and the constructor refuses to go without a required part.
    // But an optional part must not just vanish, for the rest would pass as the whole. Nor may a
    // part of a transformation, for the next of its kind would take its place.
    kx_err own;
    // The child reports into a record of its own, so the error of a part that is left out does not
    // remain in the caller's.
    place.object->reset(ElementReader(*kind, child, m_auth, &own).Read());
    const bool transforms = m_kind.kind & (KX_TYPES_OF_TRANSFORMATIONS | KX_TYPE_ADJHCS);
    const bool fatal = !place.isDescription && (place.rule->missingError == 0 || transforms);
    // Running out of memory is fatal even for a description, for it says nothing about the text.
    if (*place.object || !(fatal || own.code == KX_ERR_NO_MEMORY)) return true;
    if (m_err) *m_err = own;
    return false;
  }

  bool ReadParameter(const kx_xd& child) {
    OwnedObject parameter(
        ObjectAs<kx_parameter>(ElementReader(kParameterClass, child, m_auth, m_err).Read()));
    // Apart from a duplicate, what goes wrong with a parameter is reported as
    // KX_ERR_XML_PARAMETER, with this element's name and the child's tag as the detail.
    const int error =
        parameter ? m_parts.AddParameter(m_kind.kind, parameter) : KX_ERR_XML_PARAMETER;
    if (error == 0) return true;
    char detail[KX_MESSAGE_MAX];
    kx_snprintf(detail, sizeof detail, "%s: %s", Text("name"), child.name);
    Report(error == KX_ERR_WKT_DUPLICATE_PARAMETER ? error : KX_ERR_XML_PARAMETER, detail);
    return false;
  }

  // Gives `fallback` for an absent attribute; callers pass null to learn whether it is there.
  const char* Text(const char* attribute, const char* fallback = "") const {
    return kx_xd_attribute_get(&m_element, attribute, fallback);
  }

  double Number(const char* attribute, double fallback = 0.0) const {
    const char* text = Text(attribute, nullptr);
    return text ? kx_string_to_double(text) : fallback;
  }

  bool Require(const char* attribute, int missingError) const {
    return Text(attribute, nullptr) || Refuse(missingError);
  }

  bool Refuse(int code) const {
    Report(code, Text("name"));
    return false;
  }

  void Report(int code, const char* message) const { ReportAs(m_kind.kind, code, message, m_err); }

  const kx_class_entry& m_kind;
  const kx_xd& m_element;
  const char* m_auth;
  kx_err* m_err;
  // Has to stand after m_element: its initialiser calls Text(), which reads that member, and
  // members are initialised in the order of their declaration.
  CanonicalName m_name;
  ObjectParts m_parts;
};

// A nameless compound of a horizontal or a vertical system alone.
kx_object* CompoundOfOne(const kx_class_entry& kind, const kx_xd& element, const char* auth,
                         kx_err* err) {
  OwnedObject part(ElementReader(kind, element, auth, err).Read());
  if (!part) return nullptr;
  // ObjectAs() gives null for the kind that the part is not, so one of the two arguments is set.
  // The part is released only once the compound exists; after a failure it is freed here.
  kx_object* compound = kx_hvcoordsys_new_err(ObjectAs<kx_coordsys>(part.get()),
                                              ObjectAs<kx_vertcs>(part.get()), err);
  if (compound) part.release();
  return compound;
}

}  // namespace

kx_object* ElementToObject(uint32_t kinds, const kx_xd* element, const char* auth, kx_err* err) {
  kx_err_clear(err);
  if (!element) return nullptr;
  const kx_class_entry* kind = KindOfElement(*element, kinds);
  // A single kind is read from the element whatever its name, so the converter for a datum takes
  // an element named otherwise. A union has no entry to fall back on, and there the name has to
  // decide.
  if (!kind) kind = kx_class_lookup(kinds);
  if (kind) return ElementReader(*kind, *element, auth, err).Read();
  ReportAs(kinds, KX_ERR_WKT_OBJECT_TYPE, element->name, err);
  return nullptr;
}

kx_object* kx_pxml_str_to_object(uint32_t kinds, const char* text, const char* auth, kx_err* err) {
  const auto fail = [err](int code, const char* function, const char* message) {
    kx_err_set_text(err, KX_SEVERITY_ERROR, KX_CATEGORY_WKT, code, function, message);
    return nullptr;
  };
  kx_err_clear(err);
  if (kx_str_is_empty(text)) return fail(KX_ERR_XML_NULL_STRING, __func__, nullptr);
  // strnlen() looks at no more than one byte beyond the limit, however long the text. 65536 bytes
  // pass and 65537 are refused.
  if (strnlen(text, kLongestText + 1) > kLongestText) {
    return fail(KX_ERR_XML_INVALID_STRING, __func__, "The text is longer than 64 KiB");
  }
  char message[KX_MESSAGE_MAX];
  const XmlTree root(kx_xd_read_buffer_default(text, message));
  if (!root) return fail(KX_ERR_XML_INVALID_STRING, __func__, message);

  if (const kx_class_entry* kind = KindOfElement(*root, kinds == 0 ? KX_TYPE_ALL : kinds)) {
    return ElementReader(*kind, *root, auth, err).Read();
  }
  if (kinds == 0) return fail(KX_ERR_XML_TYPE, root->name, root->name);

  // A compound is not searched for below the root; a lone system at the root is wrapped instead.
  if (kinds == KX_TYPE_HVCOORDSYS) {
    const kx_class_entry* kind = KindOfElement(*root, KX_TYPE_COORDSYS | KX_TYPE_VERTCS);
    if (kind) return CompoundOfOne(*kind, *root, auth, err);
  } else if (const kx_class_entry* kind = kx_class_lookup(kinds)) {
    // The root was not of the wanted kind, so its descendants are searched by name. A union has no
    // class entry and goes straight to the error.
    const kx_xd* element = kx_xd_find_deep(root.get(), kx_type_to_name(kinds));
    if (element) return ElementReader(*kind, *element, auth, err).Read();
  }
  kx_snprintf(message, sizeof message, "%s (%s)", root->name, kx_type_to_name(kinds));
  return fail(KX_ERR_XML_TYPE, root->name, message);
}

}  // namespace tabrinx
