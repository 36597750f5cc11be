// The Field element. Its children, in their order:
//
//   Name, Type, IsNullable, Length, Precision, Scale   always
//   Required        written when true; false when missing
//   Editable        written when false; true when missing
//   DomainFixed     written when true; true when missing too, so false does not come back
//   GeometryDef     see geometry_def_element.h
//   AliasName, ModelName
//   DefaultValue    see default_value_element.h
//   Domain          the whole domain, of which only the DomainName is read
//   RasterDef       see geometry_def_element.h
//
// Readers and writers pass on what those of the children throw.
#pragma once

#include <libxml/tree.h>

#include <string>

#include "schema/field_set.h"
#include "xml/elements/table_context_properties.h"

namespace tabrinx::XMLImplementation {

// What the field's type does not allow, such as a nullable object id, is passed over.
InterfacePtr<Field> ReadFieldElement(const xmlNode* element);
// Empty for a field without a domain.
std::u16string ReadFieldDomainName(const xmlNode* element);
// The fields of a Fields element. Throws kErrMultipleOidFields for a second object id.
InterfacePtr<FieldSet> ReadFieldsElement(const xmlNode* element);

// Appends the children. Throws kErrFieldTypeInvalid for a type that is none.
void WriteFieldContent(const TableContextProperties& properties, xmlNode* fieldElement,
                       const Field& field);
// Appends a FieldArray with one Field for each field.
void WriteFieldArray(const TableContextProperties& properties, xmlNode* parent,
                     const FieldSet& fields);

}  // namespace tabrinx::XMLImplementation
