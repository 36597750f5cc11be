#include "schema/field_set.h"

#include <numeric>

#include "system/objects/error_manager.h"
#include "system/text/bstr.h"

namespace tabrinx {
namespace {

constexpr int32_t kUnmapped = -1;

HRESULT ColumnName(INameParser* parser, const char16_t* name, Bstr& column) {
  Bstr database, owner, table;
  return parser->SplitName(name, &database, &owner, &table, &column);
}

HRESULT StoreArray(int32_t** out, std::vector<int32_t>& entries) {
  return StoreResult(out, entries.empty() ? nullptr : entries.data());
}

}  // namespace

FieldSet::FieldSet(IUnknown* outer) : SchemaObject(outer) {}
FieldSet::~FieldSet() = default;

int32_t FieldSet::Find(TextView name) const {
  return FindIf([&](const Field& field) { return EqualsNoCase(field.Name(), name); });
}

int32_t FieldSet::FindType(qarvFieldType type) const {
  return FindIf([&](const Field& field) { return field.Type() == type; });
}

HRESULT FieldSet::get_FieldCount(int32_t* count) { return StoreResult(count, Count()); }
HRESULT FieldSet::get_Field(int32_t position, IField** field) { return GetItem(position, field); }
HRESULT FieldSet::get_FieldMap(int32_t** map) { return StoreArray(map, m_fieldMap); }
HRESULT FieldSet::get_FieldTypes(int32_t** varTypes) { return StoreArray(varTypes, m_fieldTypes); }

HRESULT FieldSet::FindField(const char16_t* name, int32_t* position) {
  return name != nullptr ? StoreResult(position, Find(name)) : E_POINTER;
}

HRESULT FieldSet::FindFieldByAliasName(const char16_t* name, int32_t* position) {
  if (name == nullptr) return E_POINTER;
  const auto hasAlias = [&](const Field& field) { return EqualsNoCase(field.AliasName(), name); };
  return StoreResult(position, FindIf(hasAlias));
}

HRESULT FieldSet::FindQualifiedField(INameParser* parser, const char16_t* name, int32_t* position) {
  if (parser == nullptr) return FindField(name, position);
  RETURN_IF_FAILED(StoreResult(position, kNoPosition));
  Bstr wanted;
  RETURN_IF_FAILED(ColumnName(parser, name, wanted));
  for (int32_t i = 0; i < Count(); ++i) {
    if (At(i) == nullptr) continue;
    Bstr column;
    RETURN_IF_FAILED(ColumnName(parser, At(i)->Name().c_str(), column));
    if (column.CompareNoCase(wanted) == 0) return StoreResult(position, i);
  }
  return S_OK;
}

HRESULT FieldSet::put_FieldCount(int32_t count) {
  if (count < 0) return E_INVALIDARG;
  m_items.assign(count, nullptr);
  m_fieldMap.assign(count, kUnmapped);
  m_fieldTypes.assign(count, VT_EMPTY);
  m_isDirty = true;
  return S_OK;
}

HRESULT FieldSet::putref_Field(int32_t position, IField* field) {
  if (field == nullptr) return E_POINTER;
  if (!Has(position)) return E_INVALIDARG;
  Field* object = Field::From(field);
  RETURN_IF_FAILED(CheckSingleOid(*object, position));
  m_fieldTypes[position] = object->VarType();
  return Write(m_items[position], object);
}

HRESULT FieldSet::AddField(IField* field) {
  if (field == nullptr) return E_POINTER;
  RETURN_IF_FAILED(CheckSingleOid(*Field::From(field), Count()));
  m_items.emplace_back(Field::From(field));
  RebuildMapAndTypes();
  return S_OK;
}

HRESULT FieldSet::DeleteField(IField* field) {
  if (field == nullptr) return E_POINTER;
  const int32_t position = FindIf([&](const IField& held) { return &held == field; });
  if (position == kNoPosition) return E_FAIL;
  m_items.erase(m_items.begin() + position);
  RebuildMapAndTypes();
  return S_OK;
}

HRESULT FieldSet::DeleteAllFields() {
  m_items.clear();
  RebuildMapAndTypes();
  return S_OK;
}

HRESULT FieldSet::ResetFieldMap() {
  std::iota(m_fieldMap.begin(), m_fieldMap.end(), 0);
  return S_OK;
}

HRESULT FieldSet::CopyFrom(FieldSet& source) {
  RETURN_IF_FAILED(CloneItems(source));
  RebuildMapAndTypes();
  for (int32_t i = 0; i < Count(); ++i) {
    m_fieldMap[i] = At(i) != nullptr ? source.m_fieldMap[i] : kUnmapped;
  }
  m_isDirty = true;
  return S_OK;
}

HRESULT FieldSet::CompareWith(FieldSet& other) {
  return Verdict(ItemsAreEqual(other) && m_fieldMap == other.m_fieldMap &&
                 m_fieldTypes == other.m_fieldTypes);
}

HRESULT FieldSet::CheckSingleOid(const Field& field, int32_t position) const {
  if (field.Type() != qarvFieldTypeOID) return S_OK;
  const int32_t present = FindType(qarvFieldTypeOID);
  if (present == kNoPosition || present == position) return S_OK;
  return ReportInterfaceError(kErrMultipleOidFields, IFieldsEdit::kIID);
}

void FieldSet::RebuildMapAndTypes() {
  m_fieldMap.resize(Count());
  ResetFieldMap();
  m_fieldTypes.clear();
  for (const Field* field : *this) m_fieldTypes.push_back(field ? field->VarType() : VT_EMPTY);
}

}  // namespace tabrinx
