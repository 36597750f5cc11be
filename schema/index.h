#pragma once

#include "schema/field_set.h"

namespace tabrinx {

// Describes one index: its name and its fields in key order. A new one is ascending and not unique.
// A copy has a field set of its own and is named explicitly, also where the source's name is
// derived; it keeps its own name and fields where the source has none.
class Index final : public SchemaObject<Index, IIndexEdit> {
 public:
  TABRINX_CLASS(Index);
  explicit Index(IUnknown* outer = nullptr);

  // Engine code reads through these. Until it is named, an index on the fields A and B is called
  // VYM_A_B, and one without a field set has the empty name.
  String Name() const;
  bool IsUnique() const { return m_isUnique; }
  bool IsAscending() const { return m_isAscending; }
  // May be null; no reference is added.
  FieldSet* Fields() const { return m_fields.Get(); }

  HRESULT get_Name(BSTR* name) override;
  HRESULT get_IsUnique(VARIANT_BOOL* unique) override;
  HRESULT get_IsAscending(VARIANT_BOOL* ascending) override;
  HRESULT get_Fields(IFields** fields) override;

  HRESULT put_Name(const char16_t* name) override;
  HRESULT put_IsUnique(VARIANT_BOOL unique) override;
  HRESULT put_IsAscending(VARIANT_BOOL ascending) override;
  HRESULT putref_Fields(IFields* fields) override;

  // Whether the index was named or has a field set to derive a name from.
  bool HasAnyName() const { return m_hasName || m_fields != nullptr; }

 private:
  ~Index() override;
  HRESULT CopyFrom(Index& source) override;
  HRESULT CompareWith(Index& other) override;

  String m_name;
  bool m_hasName = false;
  InterfacePtr<FieldSet> m_fields;
  bool m_isUnique = false;
  bool m_isAscending = true;
};

}  // namespace tabrinx
