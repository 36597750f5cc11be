#pragma once

#include <span>
#include <vector>

#include "schema/field.h"

namespace tabrinx {

// The columns of a table, a query result or an index, in order. Names may repeat. The set shares
// its fields with whoever put them; a copy has clones of them.
//
// Engine code reads through Count(), At() and `for (Field* field : *fields)` (see Positions) and
// the accessors below.
class FieldSet final : public SchemaObject<FieldSet, IFieldsEdit, IFieldsInfo>,
                       public Positions<Field> {
 public:
  TABRINX_CLASS(FieldSet);
  explicit FieldSet(IUnknown* outer = nullptr);

  // The first position with that name (without case) or type, or kNoPosition.
  int32_t Find(TextView name) const;
  int32_t FindType(qarvFieldType type) const;
  // For each position, where the set's builder keeps the field's value in a row.
  std::span<int32_t> FieldMap() { return m_fieldMap; }
  std::span<const int32_t> FieldMap() const { return m_fieldMap; }

  HRESULT get_FieldCount(int32_t* count) override;
  HRESULT get_Field(int32_t position, IField** field) override;
  HRESULT FindField(const char16_t* name, int32_t* position) override;
  HRESULT FindFieldByAliasName(const char16_t* name, int32_t* position) override;
  HRESULT FindQualifiedField(INameParser* parser, const char16_t* name, int32_t* position) override;

  HRESULT put_FieldCount(int32_t count) override;
  HRESULT putref_Field(int32_t position, IField* field) override;
  HRESULT AddField(IField* field) override;
  HRESULT DeleteField(IField* field) override;
  HRESULT DeleteAllFields() override;

  HRESULT get_FieldMap(int32_t** map) override;
  HRESULT get_FieldTypes(int32_t** varTypes) override;
  HRESULT ResetFieldMap() override;

 private:
  ~FieldSet() override;
  HRESULT CopyFrom(FieldSet& source) override;
  HRESULT CompareWith(FieldSet& other) override;
  HRESULT CheckSingleOid(const Field& field, int32_t position) const;
  void RebuildMapAndTypes();

  std::vector<int32_t> m_fieldMap;
  std::vector<int32_t> m_fieldTypes;
};

}  // namespace tabrinx
