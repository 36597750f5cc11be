#pragma once

#include <vector>

#include "system/objects/unknown.h"

namespace tabrinx {

// The base of an enumerator that hands out the objects of a list, one for each Next, and then
// S_FALSE. `IEnum` has Next and Reset. It holds a reference to each object. One thread at a time.
template <class IEnum, class Item, class... OtherInterfaces>
class ListEnumerator : public Implements<IEnum, OtherInterfaces...> {
 public:
  void Append(InterfacePtr<Item> item) { m_items.push_back(std::move(item)); }

  HRESULT Next(Item** item) override {
    RETURN_IF_FAILED(StoreResult(item, nullptr));
    return m_position < m_items.size() ? m_items[m_position++].CopyTo(item) : S_FALSE;
  }

  HRESULT Reset() override {
    m_position = 0;
    return S_OK;
  }

 private:
  std::vector<InterfacePtr<Item>> m_items;
  size_t m_position = 0;
};

}  // namespace tabrinx
