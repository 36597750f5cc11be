#include "schema/fid_set.h"

#include "system/objects/error_manager.h"

namespace tabrinx {
namespace {

using Operation = BlockBitSet::Operation;

constexpr int32_t kNoId = -1;

HRESULT Advance(const FIDSet& set, int32_t& cursor, int32_t* id) {
  if (id == nullptr) return E_POINTER;
  cursor = set.NextAfter(cursor);
  const bool atEnd = cursor == BlockBitSet::kEnd;
  *id = atEnd ? kNoId : cursor;
  return atEnd ? S_FALSE : S_OK;
}

// A cursor over the live bits of a set.
class FIDSetEnum final : public Implements<IEnumIDs> {
 public:
  explicit FIDSetEnum(FIDSet* set) : m_set(set) {}

  const char16_t* GetClassName() const override { return u"FIDSetEnum"; }

  HRESULT Next(int32_t* id) override { return Advance(*m_set, m_position, id); }

  HRESULT Reset() override {
    m_position = BlockBitSet::kStart;
    return S_OK;
  }

 private:
  InterfacePtr<FIDSet> m_set;
  int32_t m_position = BlockBitSet::kStart;
};

}  // namespace

FIDSet::FIDSet(IUnknown* outer) : SchemaObject(outer) {}
FIDSet::~FIDSet() = default;

HRESULT FIDSet::Add(int32_t id) {
  if (id < 0) return ReportInterfaceError(kErrNegativeFid, IFIDSet::kIID);
  bool wasSet = false;
  if (!m_ids.Set(id, &wasSet)) return E_OUTOFMEMORY;
  return wasSet ? S_FALSE : Write(m_isDirty, true);
}

HRESULT FIDSet::Delete(int32_t id) { return Verdict(m_ids.Clear(id)); }
HRESULT FIDSet::Find(int32_t id, VARIANT_BOOL* found) { return StoreFlag(found, Contains(id)); }
HRESULT FIDSet::Next(int32_t* id) { return Advance(*this, m_cursor, id); }
HRESULT FIDSet::get_Count(int32_t* count) { return StoreResult(count, Count()); }

HRESULT FIDSet::Reset() {
  m_cursor = BlockBitSet::kStart;
  return S_OK;
}

HRESULT FIDSet::RemoveAll() {
  m_ids.RemoveAll();
  return S_OK;
}

HRESULT FIDSet::get_IdEnumerator(IEnumIDs** ids) {
  return MakeObject<FIDSetEnum>(this).CopyTo(ids);
}

HRESULT FIDSet::Union(IFIDSet* other, IFIDSet** result) {
  return Combine(Operation::kUnion, other, result);
}

HRESULT FIDSet::Intersect(IFIDSet* other, IFIDSet** result) {
  return Combine(Operation::kIntersection, other, result);
}

HRESULT FIDSet::Difference(IFIDSet* other, IFIDSet** result) {
  return Combine(Operation::kDifference, other, result);
}

HRESULT FIDSet::SymmetricDifference(IFIDSet* other, IFIDSet** result) {
  return Combine(Operation::kSymmetricDifference, other, result);
}

HRESULT FIDSet::Combine(Operation operation, IFIDSet* other, IFIDSet** result) const {
  if (other == nullptr || result == nullptr) return E_POINTER;
  const InterfacePtr<FIDSet> combined = MakeObject<FIDSet>();
  if (!combined->m_ids.Combine(m_ids, operation, From(other)->m_ids)) return E_OUTOFMEMORY;
  return combined.CopyTo(result);
}

HRESULT FIDSet::Assign(IClone* source) {
  if (source != nullptr && dynamic_cast<FIDSet*>(source) == nullptr) return E_INVALIDARG;
  return SchemaObject::Assign(source);
}

HRESULT FIDSet::CopyFrom(FIDSet& source) {
  if (!m_ids.Combine(source.m_ids, Operation::kUnion, BlockBitSet())) return E_OUTOFMEMORY;
  if (Count() != 0) m_isDirty = true;
  source.m_cursor = BlockBitSet::kEnd;
  return S_OK;
}

HRESULT FIDSet::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (other == nullptr) return E_POINTER;
  RETURN_IF_FAILED(SchemaObject::IsEqual(other, equal));
  return S_OK;
}

HRESULT FIDSet::CompareWith(FIDSet& other) {
  if (Count() != other.Count()) return S_FALSE;
  Reset();
  for (int32_t id = kNoId; Next(&id) == S_OK;) {
    if (!other.Contains(id)) return S_FALSE;
  }
  return S_OK;
}

HRESULT FIDSet::IsIdentical(IClone* other, VARIANT_BOOL* identical) {
  return other != nullptr ? SchemaObject::IsIdentical(other, identical) : E_POINTER;
}

HRESULT FIDSet::GetSizeMax(uint64_t* size) {
  RETURN_IF_FAILED(StoreResult(size, 0));
  return E_NOTIMPL;
}

}  // namespace tabrinx
