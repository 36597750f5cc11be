#pragma once

#include "schema/geometry_def.h"
#include "schema/raster_def.h"
#include "schema/schema_object.h"
#include "system/objects/variant.h"

namespace tabrinx {

// Describes one column. A new field is a nullable, editable Integer without a name. A copy has
// geometry and raster definitions of its own and shares the domain.
class Field final : public SchemaObject<Field, IFieldEdit2, IModelInfo, IFieldImpl> {
 public:
  TABRINX_CLASS(Field);
  explicit Field(IUnknown* outer = nullptr);

  // Engine code reads through these. The alias, model and internal names fall back on the name.
  const String& Name() const { return m_name; }
  const String& AliasName() const { return OrName(m_aliasName); }
  const String& ModelName() const { return OrName(m_modelName); }
  const String& InternalName() const { return OrName(m_internalName); }
  bool HasAliasName() const { return !m_aliasName.IsEmpty(); }
  qarvFieldType Type() const { return m_type; }
  VARTYPE VarType() const { return FieldTypeToVarType(m_type); }
  int32_t Length() const { return m_length; }
  int32_t Precision() const { return m_precision; }
  int32_t Scale() const { return m_scale; }
  bool IsNullable() const { return m_isNullable; }
  bool IsRequired() const { return m_required; }
  bool IsEditable() const { return m_editable; }
  bool IsDomainFixed() const { return m_domainFixed; }
  bool HasDefaultValue() const { return m_hasDefaultValue; }
  // As it was put, not converted to the field's type; VT_NULL when there is none.
  const Variant& DefaultValue() const { return m_defaultValue; }
  // Makes it a field that never had a default, which putting VT_NULL does not.
  void ClearDefaultValue() {
    m_defaultValue.SetNull();
    Write(m_hasDefaultValue, false);
  }
  // Null unless the type is Geometry, and may be null then too. No reference is added.
  GeometryDef* GetGeometryDef() const {
    return m_type == qarvFieldTypeGeometry ? m_geometryDef.Get() : nullptr;
  }
  // May be null. No reference is added.
  RasterDef* GetRasterDef() const { return m_rasterDef.Get(); }

  HRESULT get_Name(BSTR* name) override;
  HRESULT get_AliasName(BSTR* name) override;
  HRESULT get_Type(qarvFieldType* type) override;
  HRESULT get_Domain(IDomain** domain) override;
  HRESULT get_DefaultValue(VARIANT* value) override;
  HRESULT get_Length(int32_t* length) override;
  HRESULT get_Precision(int32_t* precision) override;
  HRESULT get_Scale(int32_t* scale) override;
  HRESULT get_IsNullable(VARIANT_BOOL* nullable) override;
  HRESULT get_GeometryDef(IGeometryDef** definition) override;
  HRESULT get_VarType(int32_t* varType) override;
  HRESULT get_DomainFixed(VARIANT_BOOL* fixed) override;
  HRESULT get_Required(VARIANT_BOOL* required) override;
  HRESULT get_Editable(VARIANT_BOOL* editable) override;
  HRESULT CheckValue(const VARIANT& value, VARIANT_BOOL* valid) override;
  HRESULT get_RasterDef(IRasterDef** definition) override;

  HRESULT put_Name(const char16_t* name) override;
  HRESULT put_AliasName(const char16_t* name) override;
  HRESULT putref_Domain(IDomain* domain) override;
  HRESULT put_DefaultValue(const VARIANT& value) override;
  HRESULT put_Type(qarvFieldType type) override;
  HRESULT put_Length(int32_t length) override;
  HRESULT put_Precision(int32_t precision) override;
  HRESULT put_Scale(int32_t scale) override;
  HRESULT put_IsNullable(VARIANT_BOOL nullable) override;
  HRESULT putref_GeometryDef(IGeometryDef* definition) override;
  HRESULT put_DomainFixed(VARIANT_BOOL fixed) override;
  HRESULT put_Required(VARIANT_BOOL required) override;
  HRESULT put_Editable(VARIANT_BOOL editable) override;
  HRESULT putref_RasterDef(IRasterDef* definition) override;

  HRESULT get_ModelName(BSTR* name) override;
  HRESULT put_ModelName(const char16_t* name) override;

  HRESULT CopyTo(IField* target) override;
  HRESULT IsEqualTo(IField* other, VARIANT_BOOL* equal) override;
  HRESULT get_AliasNameSet(VARIANT_BOOL* set) override;
  HRESULT get_ModelNameSet(VARIANT_BOOL* set) override;
  HRESULT get_HasDefaultValue(VARIANT_BOOL* has) override;
  HRESULT put_IsNullableSet(VARIANT_BOOL set) override;
  HRESULT put_EditableUnchecked(VARIANT_BOOL editable) override;
  HRESULT put_InternalName(const char16_t* name) override;
  HRESULT get_InternalName(BSTR* name) override;

 private:
  ~Field() override;
  HRESULT CopyFrom(Field& source) override;
  HRESULT CompareWith(Field& other) override;
  bool NamesAreEqual(const Field& other) const;
  const String& OrName(const String& name) const { return name.IsEmpty() ? m_name : name; }

  String m_name;
  String m_aliasName;
  String m_modelName;
  String m_internalName;
  Variant m_defaultValue = Variant::Null();
  InterfacePtr<IDomain> m_domain;
  InterfacePtr<GeometryDef> m_geometryDef;
  InterfacePtr<RasterDef> m_rasterDef;
  qarvFieldType m_type = qarvFieldTypeInteger;
  int32_t m_length = 0;
  int32_t m_precision = 0;
  int32_t m_scale = 0;
  bool m_hasDefaultValue = false;
  bool m_modelNameSet = false;
  bool m_isNullable = true;
  bool m_isNullableSet = false;  // Nullable was declared, not just left as it starts.
  bool m_domainFixed = false;
  bool m_required = false;
  bool m_editable = true;
};

// A new field. A `length` of 0 leaves the length that the type brings.
InterfacePtr<Field> MakeField(TextView name, qarvFieldType type, int32_t length = 0);

}  // namespace tabrinx
