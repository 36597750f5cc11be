#pragma once

#include <cstdint>

#include "platform/automation.h"

namespace tabrinx {

// The codes are stored in table headers, and the names stand in XML definitions.
enum qarvFieldType : int32_t {
  qarvFieldTypeMD5 = -5,  // A 16-byte digest; only in sort records.
  qarvFieldTypeSmallInteger = 0,
  qarvFieldTypeInteger = 1,
  qarvFieldTypeSingle = 2,
  qarvFieldTypeDouble = 3,
  qarvFieldTypeString = 4,
  qarvFieldTypeDate = 5,
  qarvFieldTypeOID = 6,
  qarvFieldTypeGeometry = 7,
  qarvFieldTypeBlob = 8,
  qarvFieldTypeRaster = 9,
  qarvFieldTypeGUID = 10,
  qarvFieldTypeGlobalID = 11,
  qarvFieldTypeXML = 12,
};

// The kind of value that a column of this type holds; VT_NULL for an unknown type.
constexpr VARTYPE FieldTypeToVarType(qarvFieldType type) {
  switch (type) {
    case qarvFieldTypeSmallInteger:
      return VT_I2;
    case qarvFieldTypeInteger:
    case qarvFieldTypeOID:
      return VT_I4;
    case qarvFieldTypeSingle:
      return VT_R4;
    case qarvFieldTypeDouble:
      return VT_R8;
    case qarvFieldTypeString:
    case qarvFieldTypeGUID:
    case qarvFieldTypeGlobalID:
      return VT_BSTR;
    case qarvFieldTypeDate:
      return VT_DATE;
    case qarvFieldTypeGeometry:
    case qarvFieldTypeBlob:
    case qarvFieldTypeRaster:
      return VT_UNKNOWN;
    case qarvFieldTypeXML:
      return kByteArrayType;
    default:
      return VT_NULL;
  }
}

inline HRESULT FieldTypeToVarType(qarvFieldType type, VARTYPE* varType) {
  return StoreResult(varType, FieldTypeToVarType(type));
}

}  // namespace tabrinx
