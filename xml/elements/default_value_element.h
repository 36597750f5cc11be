// The DefaultValue element of a field. The field's type alone decides how its text is read:
//
//   the four number types   xs:double     "12", "-1.5E+20"
//   Date                    xs:dateTime   "2010-05-01T12:30:15"; written in whole seconds
//   every other type        xs:string     the text itself; an XML field keeps its UTF-8 bytes
//
// A default that does not convert to the field's type would be dropped by the table without a word.
// Both functions throw kErrValueTypeMismatch for it and leave a record with the field's name.
#pragma once

#include <libxml/tree.h>

#include "schema/field.h"

namespace tabrinx::XMLImplementation {

// Gives the field the default that the text stands for. The empty text takes its default away.
void ReadDefaultValue(TextView text, Field& field);

// Appends the element, if the field has a default.
void WriteDefaultValueElement(xmlNode* fieldElement, const Field& field);

}  // namespace tabrinx::XMLImplementation
