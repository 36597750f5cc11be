#pragma once

#include "schema/schema_object.h"
#include "system/containers/block_bit_set.h"

namespace tabrinx {

// A set of object ids, one bit each: the answer of an index search, or a list of rows. Clone and
// Assign leave the source's cursor at the end, and IsEqual moves this set's; IsEqual answers S_OK
// also for sets that differ.
class FIDSet final : public SchemaObject<FIDSet, IFIDSet2, IFIDSetOperator> {
 public:
  TABRINX_CLASS(FIDSet);
  explicit FIDSet(IUnknown* outer = nullptr);

  // Engine code reads through these, which leave the cursor alone.
  int32_t Count() const { return static_cast<int32_t>(m_ids.Count()); }
  bool Contains(int32_t id) const { return m_ids.IsSet(id); }
  // The smallest id above `id`, or a negative number; NextAfter(-1) gives the first.
  int32_t NextAfter(int32_t id) const { return static_cast<int32_t>(m_ids.NextSetBit(id)); }

  HRESULT Add(int32_t id) override;
  HRESULT Delete(int32_t id) override;
  HRESULT Find(int32_t id, VARIANT_BOOL* found) override;
  HRESULT Next(int32_t* id) override;
  HRESULT Reset() override;
  HRESULT get_Count(int32_t* count) override;
  HRESULT RemoveAll() override;
  HRESULT get_IdEnumerator(IEnumIDs** ids) override;

  HRESULT Union(IFIDSet* other, IFIDSet** result) override;
  HRESULT Intersect(IFIDSet* other, IFIDSet** result) override;
  HRESULT Difference(IFIDSet* other, IFIDSet** result) override;
  HRESULT SymmetricDifference(IFIDSet* other, IFIDSet** result) override;

  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override;
  HRESULT GetSizeMax(uint64_t* size) override;

 private:
  ~FIDSet() override;
  HRESULT CopyFrom(FIDSet& source) override;
  HRESULT CompareWith(FIDSet& other) override;
  HRESULT Combine(BlockBitSet::Operation operation, IFIDSet* other, IFIDSet** result) const;

  BlockBitSet m_ids;
  int32_t m_cursor = BlockBitSet::kStart;  // The id last handed out.
};

}  // namespace tabrinx
