#pragma once

#include <optional>
#include <string>

#include "schema/field.h"
#include "storage/indexes/index_info.h"

namespace tabrinx {

// A descriptor that keeps at most one key for each row.
class AttributeIndexInfo : public TreeIndexInfo {
 public:
  // S_FALSE for a row without a key.
  HRESULT InsertRowKeys(int32_t objectId, const RowKeys& keys) override;
  HRESULT DeleteRowKeys(int32_t objectId, const RowKeys& keys) override;
  HRESULT UpdateRowKeys(int32_t objectId, const RowKeys& oldKeys, const RowKeys& newKeys) override;

 protected:
  using TreeIndexInfo::TreeIndexInfo;

  // S_FALSE when the row has no key.
  virtual HRESULT MakeKey(int32_t objectId, const RowKeys& keys, MTKey* key) const = 0;
};

// The index over one field, whose values other than NULL are the keys. The keys of an index over
// LOWER(field) are the lower-cased texts.
class MTreeNG final : public AttributeIndexInfo {
 public:
  // Nothing for a field that cannot be indexed.
  static std::optional<MTKeyFormat> KeyFormatOf(const Field& field);

  // `field` must have a key format.
  MTreeNG(std::u16string_view path, int32_t position, Field* field, bool lowerCase);

  HRESULT Search(SqlNodeWhere& where, IndexAnswer* answer) override;
  HRESULT GetMinValue(Variant* value) override;
  HRESULT GetMaxValue(Variant* value) override;
  HRESULT CountEachKey(int32_t rowCount, std::vector<MTKeyCount>* counts) override;

 private:
  HRESULT MakeKey(int32_t objectId, const RowKeys& keys, MTKey* key) const override;
  HRESULT GetEndValue(HRESULT (MTIndexNG::*get)(Variant*), Variant* value);

  const InterfacePtr<Field> m_field;
  const bool m_lowerCase;
};

}  // namespace tabrinx
