#pragma once

#include "schema/index.h"

namespace tabrinx {

// The indexes of a table, in order. Names may repeat. The set shares its indexes with whoever put
// them; a copy has clones of them.
//
// Engine code reads through Count(), At(), `for (Index* index : *indexes)` (see Positions) and
// Find().
class IndexSet final : public SchemaObject<IndexSet, IIndexesEdit>, public Positions<Index> {
 public:
  TABRINX_CLASS(IndexSet);
  explicit IndexSet(IUnknown* outer = nullptr);

  // The first position with that name (without case), or kNoPosition.
  int32_t Find(TextView name) const;

  HRESULT get_IndexCount(int32_t* count) override;
  HRESULT get_Index(int32_t position, IIndex** index) override;
  HRESULT FindIndex(const char16_t* name, int32_t* position) override;
  HRESULT FindIndexesByFieldName(const char16_t* name, IEnumIndex** indexes) override;

  HRESULT put_IndexCount(int32_t count) override;
  HRESULT putref_Index(int32_t position, IIndex* index) override;
  HRESULT AddIndex(IIndex* index) override;
  HRESULT DeleteIndex(IIndex* index) override;
  HRESULT DeleteAllIndexes() override;

 private:
  ~IndexSet() override;
  HRESULT CopyFrom(IndexSet& source) override;
  HRESULT CompareWith(IndexSet& other) override;
};

}  // namespace tabrinx
