/*
 * Converts fields between Field objects and their XML. Reading goes from ReadFieldsElement through
 * ReadFieldElement to ReadNameAndType, which creates the object that the remaining children then
 * fill in. Writing goes from WriteFieldArray to WriteFieldContent, and kFieldTypeNames maps
 * between type name and code in both directions. ReadFieldElement does not put a domain on the
 * Field: ReadFieldDomainName fetches its name separately, and the writer takes domains from the
 * TableContextProperties it is given.
 */
#include "xml/elements/field_element.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "system/objects/error_manager.h"
#include "xml/elements/default_value_element.h"
#include "xml/elements/geometry_def_element.h"
#include "xml/tree/nodes.h"

namespace tabrinx::XMLImplementation {
namespace {

// In the order of their codes.
constexpr std::string_view kFieldTypeNames[] = {
    "qarvFieldTypeSmallInteger", "qarvFieldTypeInteger",  "qarvFieldTypeSingle",
    "qarvFieldTypeDouble",       "qarvFieldTypeString",   "qarvFieldTypeDate",
    "qarvFieldTypeOID",          "qarvFieldTypeGeometry", "qarvFieldTypeBlob",
    "qarvFieldTypeRaster",       "qarvFieldTypeGUID",     "qarvFieldTypeGlobalID",
    "qarvFieldTypeXML"};
// A name's position is its code, so a missing name would shift those after it. This checks the
// number of names, 13 for the codes 0 to 12, but not their order.
static_assert(std::size(kFieldTypeNames) == qarvFieldTypeXML + 1);

[[noreturn]] void RefuseType(TextView fieldName) {
  throw XmlException(ReportError(kErrFieldTypeInvalid, fieldName), "The field type is invalid");
}

// The name is read first so that a refusal of the type can carry it. The code is the position in
// the list: qarvFieldTypeString is found at index 4 and so becomes code 4.
InterfacePtr<Field> ReadNameAndType(ChildCursor& children) {
  const std::u16string name = GetNodeTextWide(children.Require("Name"));
  const auto type = std::ranges::find(kFieldTypeNames, GetNodeText(children.Require("Type")));
  if (type == std::end(kFieldTypeNames)) RefuseType(name);
  return MakeField(name, static_cast<qarvFieldType>(type - kFieldTypeNames));
}

}  // namespace

// The children are asked for in the order in which WriteFieldContent appends them; keep the two in
// step. The setters' results are not checked, whereas a default value that does not fit throws.
InterfacePtr<Field> ReadFieldElement(const xmlNode* element) {
  ChildCursor children(element);
  InterfacePtr<Field> field = ReadNameAndType(children);
  // A field that its type has made not nullable would refuse, and leave an error record.
  const bool isNullable = ReadFlag(children.Require("IsNullable")) && field->IsNullable();
  field->put_IsNullable(ToVariantBool(isNullable));
  field->put_Length(ReadInteger(children.Require("Length")));
  field->put_Precision(ReadInteger(children.Require("Precision")));
  field->put_Scale(ReadInteger(children.Require("Scale")));
  field->put_Required(ToVariantBool(children.FindFlag("Required", false)));
  field->put_Editable(ToVariantBool(children.FindFlag("Editable", true)));
  field->put_DomainFixed(ToVariantBool(children.FindFlag("DomainFixed", true)));
  if (const xmlNode* geometry = children.Find("GeometryDef")) {
    field->putref_GeometryDef(ReadGeometryDefElement(geometry));
  }
  field->put_AliasName(GetChildText(element, "AliasName").c_str());
  // The alias is set even when it is empty, but an empty model name leaves the field's own
  // untouched.
  if (const std::u16string modelName = GetChildText(element, "ModelName"); !modelName.empty()) {
    field->put_ModelName(modelName.c_str());
  }
  // The conversion goes by the type that the field was made with: for an integer field, 12 becomes
  // a number and abc throws. A missing element reads as empty text and clears the default.
  ReadDefaultValue(GetChildText(element, "DefaultValue"), *field);
  if (const xmlNode* raster = children.Find("RasterDef")) {
    field->putref_RasterDef(ReadRasterDefElement(raster));
  }
  return field;
}

std::u16string ReadFieldDomainName(const xmlNode* element) {
  return GetChildText(FindChild(element, "Domain"), "DomainName");
}

InterfacePtr<FieldSet> ReadFieldsElement(const xmlNode* element) {
  const std::vector<xmlNode*> elements = FindChildren(FindChild(element, "FieldArray"), "Field");
  InterfacePtr<FieldSet> fields = MakeObject<FieldSet>();
  // Adding them one by one would take quadratic time.
  fields->put_FieldCount(static_cast<int32_t>(elements.size()));
  for (int32_t position = 0; position < fields->Count(); ++position) {
    const InterfacePtr<Field> field = ReadFieldElement(elements[position]);
    ThrowIfFailed(fields->putref_Field(position, field), "Cannot add the field");
  }
  // This comes after the loop, when the fields are in their positions.
  fields->ResetFieldMap();
  return fields;
}

void WriteFieldContent(const TableContextProperties& properties, xmlNode* fieldElement,
                       const Field& field) {
  // Guards the index into kFieldTypeNames before any child is appended: -1 and 13 are refused, 0
  // to 12 pass.
  if (field.Type() < 0 || field.Type() >= std::ssize(kFieldTypeNames)) RefuseType(field.Name());
  AppendElement(fieldElement, "Name", field.Name().View());
  AppendElement(fieldElement, "Type", kFieldTypeNames[field.Type()]);
  AppendFlagElement(fieldElement, "IsNullable", field.IsNullable());
  AppendNumberElement(fieldElement, "Length", field.Length());
  AppendNumberElement(fieldElement, "Precision", field.Precision());
  AppendNumberElement(fieldElement, "Scale", field.Scale());
  if (field.IsRequired()) AppendFlagElement(fieldElement, "Required", true);
  if (!field.IsEditable()) AppendFlagElement(fieldElement, "Editable", false);
  if (field.IsDomainFixed()) AppendFlagElement(fieldElement, "DomainFixed", true);
  if (const GeometryDef* geometry = field.GetGeometryDef()) {
    WriteGeometryDefElement(fieldElement, *geometry);
  }
  if (!field.AliasName().IsEmpty())
    AppendElement(fieldElement, "AliasName", field.AliasName().View());
  if (!field.ModelName().IsEmpty())
    AppendElement(fieldElement, "ModelName", field.ModelName().View());
  WriteDefaultValueElement(fieldElement, field);
  // The domain is looked up by the field's name, so it must have been loaded into the properties
  // beforehand.
  properties.AppendDomainElement(field.Name(), fieldElement);
  if (const RasterDef* raster = field.GetRasterDef()) {
    WriteRasterDefElement(fieldElement, *raster, properties.GetNamespaceVersion());
  }
}

void WriteFieldArray(const TableContextProperties& properties, xmlNode* parent,
                     const FieldSet& fields) {
  // A set without fields still gets its FieldArray, with nothing in it.
  xmlNode* array = AppendTypedElement(parent, "FieldArray", "qarv:ArrayOfField");
  for (const Field* field : fields) {
    WriteFieldContent(properties, AppendTypedElement(array, "Field", "qarv:Field"), *field);
  }
}

}  // namespace tabrinx::XMLImplementation
