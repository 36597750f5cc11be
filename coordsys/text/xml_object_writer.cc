// Objects to XML; coordsys/text/xml_objects.h has the form.

#include "coordsys/objects/objects.h"
#include "coordsys/runtime/number_text.h"
#include "coordsys/runtime/utf_text.h"
#include "coordsys/text/object_text.h"
#include "coordsys/text/xml_objects.h"
#include "coordsys/text/xml_text.h"

namespace tabrinx {
namespace {

// An element under construction. When anything cannot be added there is no element at all: one
// that lacked a parameter would read back as another definition.
class ElementBuilder {
 public:
  // A kind with the kx_coded::kKind bit opens as an element. The others open as a value with empty
  // text and get no name attribute later.
  explicit ElementBuilder(uint32_t kind)
      : m_node((kind & kx_coded::kKind)
                   ? kx_xd_element_new_opts(kx_type_to_name(kind), KX_XD_UPPER_CASE)
                   : kx_xd_value_new_opts(kx_type_to_name(kind), "", KX_XD_UPPER_CASE)) {}

  kx_xd* Finish() { return m_node.release(); }

  void Text(const char* attribute, const char* text) {
    if (kx_xd_attribute_add(m_node.get(), attribute, text) != 0) m_node.reset();
  }
  // An empty text is left out, which the reader takes as empty again.
  void OptionalText(const char* attribute, const char* text) {
    if (*text) Text(attribute, text);
  }
  void Number(const char* attribute, double value) {
    char text[KX_NUMBER_MAX];
    Text(attribute, kx_double_to_string(value, text, KX_DIGITS_MAX));
  }
  void Integer(const char* attribute, int value) {
    char text[KX_NUMBER_MAX];
    Text(attribute, kx_int_to_string(value, text));
  }

  // Nothing for a null object.
  void Child(uint32_t kinds, const kx_object* object, const char* auth, uint32_t options) {
    // Without an element to hang it on, a child would be built for nothing.
    if (object && m_node) Add(ObjectToElement(kinds, object, auth, options));
  }
  void NumberChild(const char* name, double value) {
    char text[KX_NUMBER_MAX];
    if (m_node) Add(kx_xd_value_new(name, kx_double_to_string(value, text, KX_DIGITS_MAX)));
  }

 private:
  void Add(kx_xd* child) {
    kx_xd_add_child(m_node.get(), child);
    // A child that failed empties this element too. Finish() then gives null to the parent's
    // Add(), and so on up to the root, so the caller gets the whole tree or none. A part whose
    // kind does not suit its place has the same effect.
    if (!child) m_node.reset();
  }

  XmlTree m_node;
};

void AddUnitValues(const kx_measure& unit, uint32_t options, ElementBuilder& element) {
  // The texts are left out unless asked for, but the factor is written in any case, as the reader
  // refuses a unit without it.
  if (options & KX_OPT_UNIT_STRINGS) {
    const auto add = [&](const char* attribute, const auto& field) {
      char text[KX_UTF8_PER_UNIT * KX_NAME_MAX];
      kx_wcs_to_utf8_n(text, field, sizeof text);
      element.OptionalText(attribute, text);
    };
    add("display", unit.display);
    add("plural", unit.plural);
    add("abbr", unit.abbreviation);
  }
  element.Number("factor", unit.factor);
}

void AddMetadataValues(const kx_metadata& metadata, ElementBuilder& element) {
  // The reader insists on the four bounds and can do without the rest, yet all are written, so
  // nothing depends on its defaults.
  element.Number("llon", metadata.extent.llon);
  element.Number("slat", metadata.extent.slat);
  element.Number("rlon", metadata.extent.rlon);
  element.Number("nlat", metadata.extent.nlat);
  element.Number("primem", metadata.extent.primem);
  element.Number("factor", metadata.extent.factor);
  element.Number("accuracy", metadata.accuracy);
  element.Integer("areacode", metadata.area_code);
}

// The attributes other than "name", and the numbers of an array.
void AddValues(const kx_object* object, uint32_t options, ElementBuilder& element) {
  // At most one branch applies, and a kind without one, such as PROJCS, has no values besides its
  // name. The test for kx_measure serves the unit kinds together.
  if (const auto* unit = ObjectAs<kx_measure>(object)) {
    AddUnitValues(*unit, options, element);
  } else if (const auto* spheroid = ObjectAs<kx_spheroid>(object)) {
    const double flattening = spheroid->flattening;
    element.Number("axis", spheroid->axis);
    // A flattening of 0.004 is written as 250, and the reader turns it back. For a sphere 0 stays
    // 0, as it has no inverse.
    element.Number("flattening", flattening > KX_TOLERANCE ? 1 / flattening : flattening);
  } else if (const auto* primem = ObjectAs<kx_primem>(object)) {
    element.Number("longitude", primem->longitude);
  } else if (const auto* parameter = ObjectAs<kx_parameter>(object)) {
    element.Number("value", parameter->value);
  } else if (const auto* array = ObjectAs<kx_array>(object)) {
    element.Integer("num_values", array->num_values);
    // The number of VALUE children has to equal num_values, or the reader refuses the array.
    for (int i = 0; i < array->num_values; ++i) element.NumberChild("VALUE", array->values[i]);
  } else if (const auto* metadata = ObjectAs<kx_metadata>(object)) {
    AddMetadataValues(*metadata, element);
  } else if (const auto* dispname = ObjectAs<kx_dispname>(object)) {
    char text[KX_UTF8_PER_UNIT * KX_NAME_MAX];
    kx_wcs_to_utf8_n(text, dispname->text, sizeof text);
    element.Text("uname", text);
  } else if (const auto* authority = ObjectAs<kx_authority>(object)) {
    element.Text("authname", authority->name);
    element.Integer("authcode", authority->number);
    element.OptionalText("authver", authority->version);
  }
}

}  // namespace

kx_xd* ObjectToElement(uint32_t kinds, const kx_object* object, const char* auth,
                       uint32_t options) {
  // A unit of unknown dimension takes that of the place it fills.
  const kx_class_entry* kind = kx_class_lookup(kx_object_type(object) & kinds);
  if (!kind) return nullptr;

  ElementBuilder element(kind->kind);
  if (kind->kind & kx_coded::kKind) {
    char synonym[KX_NAME_MAX];
    const bool translate = !(options & KX_OPT_CANONICAL_NAMES);
    element.Text("name", WrittenName(*object, translate ? auth : nullptr, synonym));
  }
  AddValues(object, options, element);

  const WrittenDescriptions descriptions(*object, options);
  // In this form the parts of an adjusted system count as outermost for display names too.
  const uint32_t inner = kind->kind == KX_TYPE_ADJHCS ? options : descriptions.innerOptions;
  const PartList list = kind->listParts(*object);
  // Each part is written with the kinds its rule allows, which settles the dimension of a unit
  // that has none of its own. Child() skips the null of an absent part.
  for (size_t i = 0; i < kind->partRules.size(); ++i) {
    element.Child(kind->partRules[i].kinds, list.parts[i], auth, inner);
  }
  // All parts come before the parameters here, unlike in WKT, where the unit follows them.
  if (list.parameters) {
    for (const kx_parameter* parameter : *list.parameters) {
      element.Child(KX_TYPE_PARAMETER, parameter, auth, inner);
    }
  }
  for (const kx_object* description : descriptions.objects) {
    element.Child(KX_TYPE_ALL, description, auth, inner);
  }
  return element.Finish();
}

int kx_pxml_object_to_str(const kx_object* object, const char* auth, uint32_t options, int length,
                          char* buffer) {
  if (!buffer) return -1;
  uint32_t layout = KX_XD_NO_DECLARATION;
  // When both indents are asked for, spaces win.
  if (options & KX_OPT_INDENT_SPACES) {
    layout |= KX_XD_INDENT_SPACES;
  } else if (options & KX_OPT_INDENT_TABS) {
    layout |= KX_XD_INDENT_TABS;
  }
  const XmlTree element(ObjectToElement(KX_TYPE_ALL, object, auth, options));
  const int result = kx_xd_write_buffer(buffer, length, element.get(), layout, nullptr);
  // On failure the caller gets an empty string and not a cut text; with a length of 0 there is no
  // byte to write.
  if (result != 0 && length > 0) buffer[0] = '\0';
  return result;
}

}  // namespace tabrinx
