#pragma once

#include <initializer_list>
#include <string>

#include "schema/field_set.h"
#include "system/objects/error_manager.h"
#include "system/text/bstr.h"

namespace tabrinx {

// What IClone::IsEqual stores.
inline bool AreEqual(IClone* a, IClone* b) {
  VARIANT_BOOL equal = 1;
  a->IsEqual(b, &equal);
  return equal == VARIANT_TRUE;
}

// The text that a getter gives.
template <class Object>
std::string TextOf(Object* object, HRESULT (Object::*getter)(BSTR*)) {
  Bstr text;
  return (object->*getter)(&text) == S_OK ? ToUtf8(text.View()) : "<failed>";
}

// The code of the only error record, or S_OK when there is not exactly one; clears the records.
inline HRESULT TakeRecordedError() {
  VymErrorManager& errors = VymErrorManager::Global();
  int32_t count = 0;
  HRESULT code = S_OK;
  Bstr text;
  errors.GetErrorRecordCount(&count);
  if (count == 1) errors.GetErrorRecord(0, &code, &text);
  errors.ClearErrors();
  return code;
}

inline InterfacePtr<FieldSet> FieldsOf(std::initializer_list<InterfacePtr<Field>> fields) {
  InterfacePtr<FieldSet> set = MakeObject<FieldSet>();
  for (Field* field : fields) set->AddField(field);
  return set;
}

inline InterfacePtr<Field> ShapeField(GeometryType type) {
  const InterfacePtr<GeometryDef> definition = MakeObject<GeometryDef>();
  definition->put_GeometryType(type);
  InterfacePtr<Field> field = MakeField(u"Shape", qarvFieldTypeGeometry);
  field->putref_GeometryDef(definition);
  return field;
}

}  // namespace tabrinx
