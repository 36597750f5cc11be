/*
 * Manages a table's indexes as a list of positions, some of which may be empty. Lookups by name go
 * through Find, which compares effective names, derived ones included. Lookups by field gather
 * their matches in an enumerator that is handed to the caller. Changing the count discards the
 * whole list, and deleting all indexes is the same operation with a count of 0.
 */
#include "schema/index_set.h"

#include <new>

#include "system/objects/list_enumerator.h"

namespace tabrinx {
namespace {

class IndexEnumerator final : public ListEnumerator<IEnumIndex, IIndex> {
 public:
  const char16_t* GetClassName() const override { return u"ENUM_TYPE"; }
};

}  // namespace

IndexSet::IndexSet(IUnknown* outer) : SchemaObject(outer) {}
IndexSet::~IndexSet() = default;

int32_t IndexSet::Find(TextView name) const {
  // An index with neither name nor field set is passed over, so a search for the empty text does
  // not match it.
  return FindIf(
      [&](const Index& index) { return index.HasAnyName() && EqualsNoCase(index.Name(), name); });
}

HRESULT IndexSet::get_IndexCount(int32_t* count) { return StoreResult(count, Count()); }
HRESULT IndexSet::get_Index(int32_t position, IIndex** index) { return GetItem(position, index); }

HRESULT IndexSet::FindIndex(const char16_t* name, int32_t* position) {
  return name != nullptr ? StoreResult(position, Find(name)) : E_POINTER;
}

HRESULT IndexSet::FindIndexesByFieldName(const char16_t* name, IEnumIndex** indexes) {
  // Sets the result to null first, so the failure returns below leave no stale pointer with the
  // caller.
  RETURN_IF_FAILED(StoreResult(indexes, nullptr));
  if (name == nullptr) return E_POINTER;
  const auto found = MakeObject<IndexEnumerator>();
  for (int32_t position = Count() - 1; position >= 0; --position) {
    Index* index = At(position);
    if (index == nullptr) continue;
    // One index without a field set ends the search, and the matches gathered so far are dropped.
    if (index->Fields() == nullptr) return E_FAIL;
    if (index->Fields()->Find(name) != kNoPosition) found->Append(index);
  }
  return found.CopyTo(indexes);
}

HRESULT IndexSet::put_IndexCount(int32_t count) try {
  if (count < 0) return E_INVALIDARG;
  // Without this, resize would keep the leading indexes: a set of three given a count of 5 must
  // end as five empty positions.
  m_items.clear();
  m_items.resize(count);
  return S_OK;
} catch (const std::bad_alloc&) {
  return E_OUTOFMEMORY;
}

HRESULT IndexSet::putref_Index(int32_t position, IIndex* index) {
  if (index == nullptr) return E_POINTER;
  if (!Has(position)) return E_INVALIDARG;
  m_items[position] = Index::From(index);
  return S_OK;
}

HRESULT IndexSet::AddIndex(IIndex* index) {
  if (index == nullptr) return E_POINTER;
  m_items.emplace_back(Index::From(index));
  return S_OK;
}

HRESULT IndexSet::DeleteIndex(IIndex* index) {
  // Tested before the argument, so an empty set answers E_FAIL even for null.
  if (m_items.empty()) return E_FAIL;
  if (index == nullptr) return E_POINTER;
  // Equality counts as well as identity, so an equal index at an earlier position is removed in
  // place of the object itself.
  const int32_t position =
      FindIf([&](Index& held) { return &held == index || ObjectsAreEqual(index, &held); });
  if (position == kNoPosition) return E_FAIL;
  m_items.erase(m_items.begin() + position);
  return S_OK;
}

HRESULT IndexSet::DeleteAllIndexes() { return put_IndexCount(0); }
HRESULT IndexSet::CopyFrom(IndexSet& source) { return CloneItems(source); }
HRESULT IndexSet::CompareWith(IndexSet& other) { return Verdict(ItemsAreEqual(other)); }

}  // namespace tabrinx
