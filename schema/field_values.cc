#include "schema/field_values.h"

#include <algorithm>
#include <numeric>

#include "schema/field_set.h"
#include "system/geometry/geometry.h"
#include "system/objects/memory_blob_stream.h"

namespace tabrinx {
namespace {

HRESULT SetEmptyGeometry(const Field& field, Variant& value) {
  const GeometryDef* definition = field.GetGeometryDef();
  if (definition == nullptr) return E_FAIL;
  const InterfacePtr<IGeometry> geometry = CreateGeometry(definition->Type());
  if (geometry == nullptr) return E_FAIL;
  value = static_cast<IUnknown*>(geometry.Get());
  return S_OK;
}

HRESULT SetBlob(std::span<const uint8_t> bytes, Variant& value) {
  const InterfacePtr<MemoryBlobStream> stream = MakeObject<MemoryBlobStream>();
  if (!bytes.empty()) {
    RETURN_IF_FAILED(stream->CopyFromBuffer(bytes.data(), static_cast<uint32_t>(bytes.size())));
  }
  value = static_cast<IMemoryBlobStream*>(stream.Get());
  return S_OK;
}

HRESULT SetDeclaredDefault(const Field& field, Variant& value) {
  const Variant& declared = field.DefaultValue();
  if (field.Type() == qarvFieldTypeBlob) {
    // A row's stream is written to, so it must not be the one that the field holds.
    if (declared.vt == kByteArrayType) return SetBlob(declared.Bytes(), value);
    const InterfacePtr<MemoryBlobStream> stream =
        declared.vt == VT_UNKNOWN ? declared.punkVal : nullptr;
    if (stream != nullptr) return SetBlob(stream->Bytes(), value);
  }
  // A default that does not convert stays as it is, for the row's writer to refuse.
  if (SUCCEEDED(VariantChangeType(&value, &declared, 0, field.VarType()))) return S_OK;
  return VariantCopy(&value, &declared);
}

HRESULT SetZero(const Field& field, Variant& value) {
  value.Clear();
  switch (field.Type()) {
    case qarvFieldTypeBlob:
      return SetBlob({}, value);
    case qarvFieldTypeGUID:
    case qarvFieldTypeGlobalID:
      value.SetText(GuidToText(GUID_NULL));
      return S_OK;
    case qarvFieldTypeSmallInteger:
    case qarvFieldTypeInteger:
    case qarvFieldTypeSingle:
    case qarvFieldTypeDouble:
    case qarvFieldTypeString:
    case qarvFieldTypeDate:
    case qarvFieldTypeOID:
      return VariantChangeType(&value, &value, 0, field.VarType());  // Empty converts to zero.
    default:
      return S_OK;
  }
}

HRESULT SetDefault(const Field& field, Variant& value) {
  if (field.Type() == qarvFieldTypeGeometry) return SetEmptyGeometry(field, value);
  if (field.HasDefaultValue()) return SetDeclaredDefault(field, value);
  if (!field.IsNullable()) return SetZero(field, value);
  value.SetNull();
  return S_OK;
}

}  // namespace

FieldValues::FieldValues(int32_t count) : m_records(std::max(count, 0)), m_map(m_records.size()) {
  std::iota(m_map.begin(), m_map.end(), 0);
}

FieldValues::FieldValues(IFields* fields, bool fillDefaults)
    : FieldValues(fields != nullptr ? FieldSet::From(fields)->Count() : 0) {
  if (fillDefaults) SetDefaultValues(fields);
}

HRESULT FieldValues::SetDefaultValues(IFields* fields) {
  const FieldSet* set = FieldSet::From(fields);
  if (set == nullptr || set->Count() != Count()) return E_INVALIDARG;
  for (int32_t i = 0; i < Count(); ++i) {
    if (const Field* field = set->At(i)) RETURN_IF_FAILED(SetDefault(*field, m_records[i].value));
  }
  return S_OK;
}

void FieldValues::Clear() {
  for (ValueRecord& record : m_records) record.value.Clear();
}

}  // namespace tabrinx
