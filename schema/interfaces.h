// The interfaces of the objects that describe a table.
//
// Each is implemented by one class only, and engine code should hold that class: it reads through
// plain accessors (field->Name(), fields->At(i)) and writes through the put_ operations below. A
// class pointer converts to its interfaces by itself, and Field::From(), FieldSet::From() and so on
// lead back.
//
// A getter gives E_POINTER for a null out parameter, texts as new BSTRs and objects with a
// reference added. A putref_ operation shares the object that it is given and does not copy it.
#pragma once

#include <cstdint>

#include "platform/automation.h"
#include "platform/interfaces.h"
#include "schema/field_type.h"
#include "system/planar/shape_type.h"

namespace tabrinx {

struct ISpatialReference;

// The position that a search gives when it finds nothing.
inline constexpr int32_t kNoPosition = -1;

struct IGeometryDef : IUnknown {
  TABRINX_INTERFACE(IGeometryDef, IUnknown);
  virtual HRESULT get_AvgNumPoints(int32_t* count) = 0;
  virtual HRESULT get_GeometryType(GeometryType* type) = 0;
  virtual HRESULT get_GridSize(int32_t level, double* size) = 0;
  virtual HRESULT get_GridCount(int32_t* count) = 0;
  // Without one, records and returns kErrNoSpatialReference and leaves the out parameter alone.
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
  virtual HRESULT get_HasZ(VARIANT_BOOL* hasZ) = 0;
  virtual HRESULT get_HasM(VARIANT_BOOL* hasM) = 0;
};

struct IGeometryDefEdit : IGeometryDef {
  TABRINX_INTERFACE(IGeometryDefEdit, IGeometryDef);
  virtual HRESULT put_AvgNumPoints(int32_t count) = 0;
  virtual HRESULT put_GeometryType(GeometryType type) = 0;
  virtual HRESULT put_GridSize(int32_t level, double size) = 0;
  // Every size is 0 afterwards, also of the levels that remain.
  virtual HRESULT put_GridCount(int32_t count) = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
  virtual HRESULT put_HasZ(VARIANT_BOOL hasZ) = 0;
  virtual HRESULT put_HasM(VARIANT_BOOL hasM) = 0;
};

// A flag for the holder of a definition. Clones inherit it; comparisons ignore it.
struct IGeometryDefImpl : IUnknown {
  TABRINX_INTERFACE(IGeometryDefImpl, IUnknown);
  virtual HRESULT get_ImplFlag(VARIANT_BOOL* flag) = 0;
  virtual HRESULT put_ImplFlag(VARIANT_BOOL flag) = 0;
};

struct IRasterDef : IUnknown {
  TABRINX_INTERFACE(IRasterDef, IUnknown);
  virtual HRESULT put_Description(const char16_t* description) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
  // Managed is neither by reference nor by function; the put operation decides only the first.
  virtual HRESULT get_IsManaged(VARIANT_BOOL* managed) = 0;
  virtual HRESULT put_IsManaged(VARIANT_BOOL managed) = 0;
  virtual HRESULT get_AuxiliaryFlag(VARIANT_BOOL* flag) = 0;
  virtual HRESULT put_AuxiliaryFlag(VARIANT_BOOL flag) = 0;
};

struct IRasterDef2 : IRasterDef {
  TABRINX_INTERFACE(IRasterDef2, IRasterDef);
  virtual HRESULT get_IsByFunction(VARIANT_BOOL* byFunction) = 0;
  virtual HRESULT put_IsByFunction(VARIANT_BOOL byFunction) = 0;
};

// An attribute domain. A field only holds it.
struct IDomain : IUnknown {
  TABRINX_INTERFACE(IDomain, IUnknown);
};

struct IField : IUnknown {
  TABRINX_INTERFACE(IField, IUnknown);
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_AliasName(BSTR* name) = 0;
  virtual HRESULT get_Type(qarvFieldType* type) = 0;
  // S_FALSE, with null, when there is none.
  virtual HRESULT get_Domain(IDomain** domain) = 0;
  // S_FALSE, with VT_NULL, when there is none.
  virtual HRESULT get_DefaultValue(VARIANT* value) = 0;
  virtual HRESULT get_Length(int32_t* length) = 0;
  virtual HRESULT get_Precision(int32_t* precision) = 0;
  virtual HRESULT get_Scale(int32_t* scale) = 0;
  virtual HRESULT get_IsNullable(VARIANT_BOOL* nullable) = 0;
  virtual HRESULT get_GeometryDef(IGeometryDef** definition) = 0;
  virtual HRESULT get_VarType(int32_t* varType) = 0;
  virtual HRESULT get_DomainFixed(VARIANT_BOOL* fixed) = 0;
  virtual HRESULT get_Required(VARIANT_BOOL* required) = 0;
  virtual HRESULT get_Editable(VARIANT_BOOL* editable) = 0;
  // S_FALSE for a text above the field's length and for a VT_I4 that is no small integer in a
  // SmallInteger field.
  virtual HRESULT CheckValue(const VARIANT& value, VARIANT_BOOL* valid) = 0;
};

struct IField2 : IField {
  TABRINX_INTERFACE(IField2, IField);
  virtual HRESULT get_RasterDef(IRasterDef** definition) = 0;
};

// Of a flag only VARIANT_TRUE counts as true, not `true` or 1. A null text gives E_INVALIDARG.
struct IFieldEdit : IField2 {
  TABRINX_INTERFACE(IFieldEdit, IField2);
  virtual HRESULT put_Name(const char16_t* name) = 0;
  // The empty text removes the alias.
  virtual HRESULT put_AliasName(const char16_t* name) = 0;
  virtual HRESULT putref_Domain(IDomain* domain) = 0;
  virtual HRESULT put_DefaultValue(const VARIANT& value) = 0;
  // OID and GlobalID make the field required, not editable and not nullable; when it was declared
  // nullable the result is kErrFieldNotNullable, and only the type changes.
  virtual HRESULT put_Type(qarvFieldType type) = 0;
  virtual HRESULT put_Length(int32_t length) = 0;
  virtual HRESULT put_Precision(int32_t precision) = 0;
  virtual HRESULT put_Scale(int32_t scale) = 0;
  virtual HRESULT put_IsNullable(VARIANT_BOOL nullable) = 0;
  // E_FAIL unless the type is Geometry.
  virtual HRESULT putref_GeometryDef(IGeometryDef* definition) = 0;
  // E_FAIL for false on a geometry field.
  virtual HRESULT put_DomainFixed(VARIANT_BOOL fixed) = 0;
  virtual HRESULT put_Required(VARIANT_BOOL required) = 0;
  // S_FALSE, and no change, once the field is not editable.
  virtual HRESULT put_Editable(VARIANT_BOOL editable) = 0;
};

struct IFieldEdit2 : IFieldEdit {
  TABRINX_INTERFACE(IFieldEdit2, IFieldEdit);
  // E_FAIL unless the type is Raster.
  virtual HRESULT putref_RasterDef(IRasterDef* definition) = 0;
};

struct IModelInfo : IUnknown {
  TABRINX_INTERFACE(IModelInfo, IUnknown);
  virtual HRESULT get_ModelName(BSTR* name) = 0;
  virtual HRESULT put_ModelName(const char16_t* name) = 0;
};

struct IFieldImpl : IUnknown {
  TABRINX_INTERFACE(IFieldImpl, IUnknown);
  // Writes under the target's own rules. What this field lacks (a name, a default value, a domain)
  // the target keeps.
  virtual HRESULT CopyTo(IField* target) = 0;
  // Names count without case; Required, Editable, DomainFixed and the domain do not count.
  virtual HRESULT IsEqualTo(IField* other, VARIANT_BOOL* equal) = 0;
  virtual HRESULT get_AliasNameSet(VARIANT_BOOL* set) = 0;
  virtual HRESULT get_ModelNameSet(VARIANT_BOOL* set) = 0;
  virtual HRESULT get_HasDefaultValue(VARIANT_BOOL* has) = 0;
  virtual HRESULT put_IsNullableSet(VARIANT_BOOL set) = 0;
  virtual HRESULT put_EditableUnchecked(VARIANT_BOOL editable) = 0;
  // Lasts until the next put_Name.
  virtual HRESULT put_InternalName(const char16_t* name) = 0;
  virtual HRESULT get_InternalName(BSTR* name) = 0;
};

// Divides a qualified column name; a part that is missing is null.
struct INameParser : IUnknown {
  TABRINX_INTERFACE(INameParser, IUnknown);
  virtual HRESULT SplitName(const char16_t* name, BSTR* database, BSTR* owner, BSTR* table,
                            BSTR* column) = 0;
};

// Searches ignore case and give the first match, or kNoPosition with S_OK.
struct IFields : IUnknown {
  TABRINX_INTERFACE(IFields, IUnknown);
  virtual HRESULT get_FieldCount(int32_t* count) = 0;
  // E_INVALIDARG outside the set, E_FAIL for an empty position.
  virtual HRESULT get_Field(int32_t position, IField** field) = 0;
  virtual HRESULT FindField(const char16_t* name, int32_t* position) = 0;
  virtual HRESULT FindFieldByAliasName(const char16_t* name, int32_t* position) = 0;
};

struct IFields2 : IFields {
  TABRINX_INTERFACE(IFields2, IFields);
  // Compares column names without their qualifiers; without a parser it is FindField.
  virtual HRESULT FindQualifiedField(INameParser* parser, const char16_t* name,
                                     int32_t* position) = 0;
};

// A second OID field is refused with kErrMultipleOidFields.
struct IFieldsEdit : IFields2 {
  TABRINX_INTERFACE(IFieldsEdit, IFields2);
  // Replaces the fields by empty positions, whose field-map entries are -1.
  virtual HRESULT put_FieldCount(int32_t count) = 0;
  virtual HRESULT putref_Field(int32_t position, IField* field) = 0;
  // Makes the field map the identity.
  virtual HRESULT AddField(IField* field) = 0;
  // Makes the field map the identity. Goes by the object, not by its name.
  virtual HRESULT DeleteField(IField* field) = 0;
  virtual HRESULT DeleteAllFields() = 0;
};

// The set's own arrays, one entry a position, valid until the count changes; null for an empty set.
struct IFieldsInfo : IUnknown {
  TABRINX_INTERFACE(IFieldsInfo, IUnknown);
  virtual HRESULT get_FieldMap(int32_t** map) = 0;
  // The VARTYPE of each field as of when it was put.
  virtual HRESULT get_FieldTypes(int32_t** varTypes) = 0;
  virtual HRESULT ResetFieldMap() = 0;
};

struct IIndex : IUnknown {
  TABRINX_INTERFACE(IIndex, IUnknown);
  // E_FAIL for an index with neither a name nor a field set.
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_IsUnique(VARIANT_BOOL* unique) = 0;
  virtual HRESULT get_IsAscending(VARIANT_BOOL* ascending) = 0;
  virtual HRESULT get_Fields(IFields** fields) = 0;
};

// Of a flag only VARIANT_TRUE counts as true.
struct IIndexEdit : IIndex {
  TABRINX_INTERFACE(IIndexEdit, IIndex);
  virtual HRESULT put_Name(const char16_t* name) = 0;
  virtual HRESULT put_IsUnique(VARIANT_BOOL unique) = 0;
  virtual HRESULT put_IsAscending(VARIANT_BOOL ascending) = 0;
  virtual HRESULT putref_Fields(IFields* fields) = 0;
};

struct IEnumIndex : IUnknown {
  TABRINX_INTERFACE(IEnumIndex, IUnknown);
  // Null and S_FALSE at the end.
  virtual HRESULT Next(IIndex** index) = 0;
  virtual HRESULT Reset() = 0;
};

struct IIndexes : IUnknown {
  TABRINX_INTERFACE(IIndexes, IUnknown);
  virtual HRESULT get_IndexCount(int32_t* count) = 0;
  // E_INVALIDARG outside the set, E_FAIL for an empty position.
  virtual HRESULT get_Index(int32_t position, IIndex** index) = 0;
  // Ignores case; kNoPosition with S_OK when there is none.
  virtual HRESULT FindIndex(const char16_t* name, int32_t* position) = 0;
  // The indexes that cover the field, the last first. E_FAIL when an index has no field set.
  virtual HRESULT FindIndexesByFieldName(const char16_t* name, IEnumIndex** indexes) = 0;
};

struct IIndexesEdit : IIndexes {
  TABRINX_INTERFACE(IIndexesEdit, IIndexes);
  // Replaces the indexes by empty positions.
  virtual HRESULT put_IndexCount(int32_t count) = 0;
  virtual HRESULT putref_Index(int32_t position, IIndex* index) = 0;
  virtual HRESULT AddIndex(IIndex* index) = 0;
  // Removes the first entry that is `index` or equal to it; E_FAIL when there is none.
  virtual HRESULT DeleteIndex(IIndex* index) = 0;
  virtual HRESULT DeleteAllIndexes() = 0;
};

// A walk through object ids in ascending order. It remembers only the last id, and so sees changes
// ahead of it.
struct IEnumIDs : IUnknown {
  TABRINX_INTERFACE(IEnumIDs, IUnknown);
  // -1 and S_FALSE at the end, and from then on until Reset.
  virtual HRESULT Next(int32_t* id) = 0;
  virtual HRESULT Reset() = 0;
};

struct IFIDSet : IUnknown {
  TABRINX_INTERFACE(IFIDSet, IUnknown);
  // S_FALSE when the set has the id already, kErrNegativeFid for a negative one.
  virtual HRESULT Add(int32_t id) = 0;
  // S_FALSE when the set does not have the id.
  virtual HRESULT Delete(int32_t id) = 0;
  virtual HRESULT Find(int32_t id, VARIANT_BOOL* found) = 0;
  // The set's own cursor; as IEnumIDs.
  virtual HRESULT Next(int32_t* id) = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT get_Count(int32_t* count) = 0;
  // Leaves the cursor where it is.
  virtual HRESULT RemoveAll() = 0;
};

struct IFIDSet2 : IFIDSet {
  TABRINX_INTERFACE(IFIDSet2, IFIDSet);
  // A cursor of its own, which keeps the set alive.
  virtual HRESULT get_IdEnumerator(IEnumIDs** ids) = 0;
};

// Each makes a new set and moves no cursor. Do not pass `&set` for the result of `set` itself: that
// releases the set first.
struct IFIDSetOperator : IUnknown {
  TABRINX_INTERFACE(IFIDSetOperator, IUnknown);
  virtual HRESULT Union(IFIDSet* other, IFIDSet** result) = 0;
  virtual HRESULT Intersect(IFIDSet* other, IFIDSet** result) = 0;
  virtual HRESULT Difference(IFIDSet* other, IFIDSet** result) = 0;
  virtual HRESULT SymmetricDifference(IFIDSet* other, IFIDSet** result) = 0;
};

}  // namespace tabrinx
