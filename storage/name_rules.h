// The rules that the names of tables and domains and the fields of a table must keep.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/hresult.h"

namespace tabrinx {

class Field;
class FieldSet;
struct IField;
struct IFields;

enum class NameKind { kTable, kField };

// A name is one word of SQL, of up to 160 characters for a table and 64 for a field. Otherwise
// kErrTableNameInvalid or kErrFieldNameInvalid.
HRESULT ValidateObjectName(std::u16string_view name, NameKind kind);

// False for control characters and for half a surrogate pair, among others. A definition with such
// a name could not be read again.
bool CanStandInXml(std::u16string_view name);

// Whether the name is empty or all blanks, or holds an apostrophe or a backquote.
bool IsInvalidDomainName(std::u16string_view name);

// Checks the name and the type, gives the field the length and the flags that its type prescribes,
// and converts its default value to that type where that can be done. Records a refusal with the
// field's name.
HRESULT NormaliseFieldDefinition(IField* field);

// Normalises every field, and refuses an empty set, a repeated name and a second object-id,
// geometry, raster or GlobalID field. Records a refusal with the field's name.
HRESULT ValidateFieldSet(IFields* fields);

// For normalised fields: kErrValueTypeMismatch, with a record, for a default that could not be
// converted, which a table would drop without a word, and for a text that is longer than its field.
HRESULT ValidateDefaultValue(const Field& field);
HRESULT ValidateDefaultValues(const FieldSet& fields);

// The first field whose name, without qualifiers and case, is the last part of `name`. Otherwise
// E_FAIL and -1.
HRESULT FindFieldByQualifiedName(IFields* fields, std::u16string_view name, int32_t* position);

}  // namespace tabrinx
