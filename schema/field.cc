#include "schema/field.h"

#include <limits>

#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

constexpr int32_t kOidLength = 4;

// The system fills these columns, so they are never null.
bool IsIdentifier(qarvFieldType type) {
  return type == qarvFieldTypeOID || type == qarvFieldTypeGlobalID;
}

HRESULT RefuseNullable() { return ReportInterfaceError(kErrFieldNotNullable, IFieldEdit::kIID); }

// S_OK when equal, S_FALSE when not, E_INVALIDARG for values that cannot be compared.
HRESULT CompareDefaults(const Variant& a, const Variant& b) {
  if (a.vt != b.vt) return S_FALSE;
  if (a.vt & (VT_ARRAY | VT_BYREF)) return E_INVALIDARG;
  if (a.vt != VT_UNKNOWN) return a == b ? S_OK : S_FALSE;

  const InterfacePtr<IClone> first = a.punkVal;
  const InterfacePtr<IClone> second = b.punkVal;
  const bool comparable = first != nullptr || second != nullptr;
  const bool equal =
      comparable ? ObjectsAreEqual(first, second) : IsSameObject(a.punkVal, b.punkVal);
  return equal ? S_OK : S_FALSE;
}

}  // namespace

InterfacePtr<Field> MakeField(TextView name, qarvFieldType type, int32_t length) {
  InterfacePtr<Field> field = MakeObject<Field>();
  field->put_Name(String(name).c_str());
  field->put_Type(type);
  if (length != 0) field->put_Length(length);
  return field;
}

Field::Field(IUnknown* outer) : SchemaObject(outer) {}
Field::~Field() = default;

HRESULT Field::get_Name(BSTR* name) { return StoreText(name, m_name); }
HRESULT Field::get_AliasName(BSTR* name) { return StoreText(name, AliasName()); }
HRESULT Field::get_ModelName(BSTR* name) { return StoreText(name, ModelName()); }
HRESULT Field::get_InternalName(BSTR* name) { return StoreText(name, InternalName()); }
HRESULT Field::get_Type(qarvFieldType* type) { return StoreResult(type, m_type); }
HRESULT Field::get_VarType(int32_t* varType) { return StoreResult(varType, VarType()); }
HRESULT Field::get_Length(int32_t* length) { return StoreResult(length, m_length); }
HRESULT Field::get_Precision(int32_t* precision) { return StoreResult(precision, m_precision); }
HRESULT Field::get_Scale(int32_t* scale) { return StoreResult(scale, m_scale); }
HRESULT Field::get_IsNullable(VARIANT_BOOL* nullable) { return StoreFlag(nullable, m_isNullable); }
HRESULT Field::get_DomainFixed(VARIANT_BOOL* fixed) { return StoreFlag(fixed, m_domainFixed); }
HRESULT Field::get_Required(VARIANT_BOOL* required) { return StoreFlag(required, m_required); }
HRESULT Field::get_Editable(VARIANT_BOOL* editable) { return StoreFlag(editable, m_editable); }
HRESULT Field::get_AliasNameSet(VARIANT_BOOL* set) { return StoreFlag(set, HasAliasName()); }
HRESULT Field::get_ModelNameSet(VARIANT_BOOL* set) { return StoreFlag(set, m_modelNameSet); }
HRESULT Field::get_HasDefaultValue(VARIANT_BOOL* has) { return StoreFlag(has, m_hasDefaultValue); }
HRESULT Field::get_RasterDef(IRasterDef** definition) { return m_rasterDef.CopyTo(definition); }

HRESULT Field::get_GeometryDef(IGeometryDef** definition) {
  return InterfacePtr<IGeometryDef>(GetGeometryDef()).CopyTo(definition);
}

HRESULT Field::get_Domain(IDomain** domain) {
  RETURN_IF_FAILED(m_domain.CopyTo(domain));
  return Verdict(m_domain != nullptr);
}

HRESULT Field::get_DefaultValue(VARIANT* value) {
  if (value == nullptr) return E_POINTER;
  RETURN_IF_FAILED(VariantCopy(value, &m_defaultValue));
  return Verdict(m_hasDefaultValue);
}

HRESULT Field::CheckValue(const VARIANT& value, VARIANT_BOOL* valid) {
  using Small = std::numeric_limits<int16_t>;
  bool fits = true;
  if (value.vt == VT_I4 && m_type == qarvFieldTypeSmallInteger) {
    fits = value.lVal >= Small::min() && value.lVal <= Small::max();
  } else if (value.vt == VT_BSTR) {
    fits = int64_t{SysStringLen(value.bstrVal)} <= m_length;
  }
  RETURN_IF_FAILED(StoreFlag(valid, fits));
  return Verdict(fits);
}

HRESULT Field::put_Name(const char16_t* name) {
  if (name == nullptr) return E_INVALIDARG;
  Write(m_name, name);
  m_internalName.Empty();
  return S_OK;
}

HRESULT Field::put_AliasName(const char16_t* name) {
  if (name == nullptr) return E_INVALIDARG;
  m_aliasName = name;
  if (HasAliasName()) m_isDirty = true;
  return S_OK;
}

HRESULT Field::put_ModelName(const char16_t* name) {
  if (name == nullptr) return E_INVALIDARG;
  m_modelName = name;
  m_modelNameSet = true;
  return S_OK;
}

HRESULT Field::put_InternalName(const char16_t* name) {
  return name != nullptr ? Write(m_internalName, name) : E_INVALIDARG;
}

HRESULT Field::put_DefaultValue(const VARIANT& value) {
  RETURN_IF_FAILED(VariantCopy(&m_defaultValue, &value));
  return Write(m_hasDefaultValue, true);
}

HRESULT Field::put_Type(qarvFieldType type) {
  m_type = type;
  if (IsIdentifier(type)) {
    if (m_isNullableSet && m_isNullable) return RefuseNullable();
    m_required = true;
    m_isNullable = false;
    m_editable = false;
  }
  switch (type) {
    case qarvFieldTypeOID:
      m_length = kOidLength;
      m_scale = 0;
      break;
    case qarvFieldTypeGUID:
    case qarvFieldTypeGlobalID:
      m_length = kGuidTextLength;
      m_scale = 0;
      break;
    case qarvFieldTypeSmallInteger:
    case qarvFieldTypeInteger:
    case qarvFieldTypeString:
      m_scale = 0;
      break;
    default:
      break;
  }
  m_isDirty = true;
  return S_OK;
}

HRESULT Field::putref_Domain(IDomain* domain) { return Write(m_domain, domain); }
HRESULT Field::put_Length(int32_t length) { return Write(m_length, length); }
HRESULT Field::put_Precision(int32_t precision) { return Write(m_precision, precision); }
HRESULT Field::put_Scale(int32_t scale) { return Write(m_scale, scale); }
HRESULT Field::put_Required(VARIANT_BOOL required) { return WriteFlag(m_required, required); }
HRESULT Field::put_IsNullableSet(VARIANT_BOOL set) { return WriteFlag(m_isNullableSet, set); }

HRESULT Field::put_IsNullable(VARIANT_BOOL nullable) {
  if (IsIdentifier(m_type) && nullable != VARIANT_FALSE) return RefuseNullable();
  m_isNullableSet = true;
  return WriteFlag(m_isNullable, nullable);
}

HRESULT Field::put_DomainFixed(VARIANT_BOOL fixed) {
  if (m_type == qarvFieldTypeGeometry && fixed == VARIANT_FALSE) return E_FAIL;
  return WriteFlag(m_domainFixed, fixed);
}

HRESULT Field::put_Editable(VARIANT_BOOL editable) {
  return m_editable ? put_EditableUnchecked(editable) : S_FALSE;
}

HRESULT Field::put_EditableUnchecked(VARIANT_BOOL editable) {
  return WriteFlag(m_editable, editable);
}

HRESULT Field::putref_GeometryDef(IGeometryDef* definition) {
  if (m_type != qarvFieldTypeGeometry) return E_FAIL;
  return Write(m_geometryDef, GeometryDef::From(definition));
}

HRESULT Field::putref_RasterDef(IRasterDef* definition) {
  if (m_type != qarvFieldTypeRaster) return E_FAIL;
  m_rasterDef = RasterDef::From(definition);
  return S_OK;
}

HRESULT Field::CopyTo(IField* target) {
  return target != nullptr ? From(target)->Assign(this) : E_FAIL;
}

// Goes through the put operations so that their rules hold for the result; what they refuse is
// left out.
HRESULT Field::CopyFrom(Field& source) {
  if (!source.m_name.IsEmpty()) put_Name(source.m_name.c_str());
  if (source.HasAliasName()) put_AliasName(source.m_aliasName.c_str());
  if (source.m_modelNameSet) put_ModelName(source.m_modelName.c_str());
  put_InternalName(source.InternalName().c_str());
  if (source.m_hasDefaultValue) RETURN_IF_FAILED(put_DefaultValue(source.m_defaultValue));
  if (source.m_domain != nullptr) putref_Domain(source.m_domain);

  put_Type(source.m_type);
  put_Length(source.m_length);
  put_Precision(source.m_precision);
  put_Scale(source.m_scale);
  put_Required(ToVariantBool(source.m_required));
  put_EditableUnchecked(ToVariantBool(source.m_editable));
  put_DomainFixed(ToVariantBool(source.m_domainFixed));
  put_IsNullable(ToVariantBool(source.m_isNullable));
  put_IsNullableSet(ToVariantBool(source.m_isNullableSet));

  if (const auto copy = CloneObject(source.m_geometryDef.Get())) putref_GeometryDef(copy);
  if (const auto copy = CloneObject(source.m_rasterDef.Get())) putref_RasterDef(copy);
  return S_OK;
}

HRESULT Field::IsEqualTo(IField* other, VARIANT_BOOL* equal) { return IsEqual(From(other), equal); }

HRESULT Field::CompareWith(Field& other) {
  if (!NamesAreEqual(other)) return S_FALSE;
  const HRESULT defaults = CompareDefaults(m_defaultValue, other.m_defaultValue);
  if (defaults != S_OK) return defaults;
  return Verdict(m_type == other.m_type && m_length == other.m_length &&
                 m_precision == other.m_precision && m_scale == other.m_scale &&
                 m_isNullable == other.m_isNullable &&
                 ObjectsAreEqual(m_geometryDef, other.GetGeometryDef()) &&
                 ObjectsAreEqual(m_rasterDef, other.m_rasterDef));
}

bool Field::NamesAreEqual(const Field& other) const {
  return EqualsNoCase(m_name, other.m_name) && EqualsNoCase(InternalName(), other.InternalName()) &&
         EqualsNoCase(m_aliasName, other.m_aliasName) && m_modelNameSet == other.m_modelNameSet &&
         EqualsNoCase(ModelName(), other.ModelName());
}

}  // namespace tabrinx
