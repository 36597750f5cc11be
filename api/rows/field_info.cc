#include "api/internal.h"

namespace TabrinxAPI {

using namespace tabrinx;

namespace {

template <class Read>
int ReadField(const FieldList* list, int position, Read read) {
  if (list == nullptr) return E_UNEXPECTED;
  if (position < 0 || position >= list->fields->Count()) return E_INVALIDARG;
  const Field* field = list->fields->At(position);
  if (field == nullptr) return E_FAIL;
  return Guarded([&] {
    read(*field);
    return S_OK;
  });
}

}  // namespace

FieldInfo::FieldInfo() = default;
FieldInfo::~FieldInfo() = default;

int FieldInfo::GetFieldCount(int& count) const {
  return m_fields != nullptr ? StoreResult(&count, m_fields->fields->Count()) : E_UNEXPECTED;
}

int FieldInfo::GetFieldName(int position, std::wstring& name) const {
  return ReadField(m_fields.get(), position,
                   [&](const Field& field) { AssignWide(field.Name(), &name); });
}

int FieldInfo::GetFieldType(int position, FieldType& type) const {
  return ReadField(m_fields.get(), position,
                   [&](const Field& field) { type = static_cast<FieldType>(field.Type()); });
}

int FieldInfo::GetFieldLength(int position, int& length) const {
  return ReadField(m_fields.get(), position, [&](const Field& field) { length = field.Length(); });
}

int FieldInfo::GetFieldIsNullable(int position, bool& isNullable) const {
  return ReadField(m_fields.get(), position,
                   [&](const Field& field) { isNullable = field.IsNullable(); });
}

}  // namespace TabrinxAPI
