/*
 * Keeps a table of class identifiers and factories, and makes objects through it.
 * CreateRegisteredObject finds the factory through GetRegisteredClassObject and
 * LookUpClassRegistry, then leaves the making to it.
 */
#include "system/objects/class_registry.h"

#include <algorithm>
#include <vector>

namespace tabrinx {
namespace {

std::vector<ClassRegistryEntry>& ClassRegistryTable() {
  // Built on first use, so a registration during static initialization finds the table ready.
  static std::vector<ClassRegistryEntry> table;
  return table;
}

}  // namespace

void RegisterClass(ClassRegistryEntry entry) { ClassRegistryTable().push_back(std::move(entry)); }

HRESULT LookUpClassRegistry(const CLSID& classId, const IID& iid, void** factory) {
  const auto& table = ClassRegistryTable();
  // The search is linear and the first match wins, so a second entry for the same class is never
  // reached.
  const auto row = std::ranges::find(table, classId, &ClassRegistryEntry::classId);
  if (row == table.end()) return CLASS_E_CLASSNOTAVAILABLE;
  return row->factory->QueryInterface(iid, factory);
}

HRESULT GetRegisteredClassObject(const CLSID& classId, uint32_t /*context*/,
                                 IClassFactory** factory) {
  // Kept local so that a failed lookup leaves `factory` untouched.
  void* part = nullptr;
  RETURN_IF_FAILED(LookUpClassRegistry(classId, IClassFactory::kIID, &part));
  *factory = static_cast<IClassFactory*>(part);
  return S_OK;
}

HRESULT CreateRegisteredObject(const CLSID& classId, IUnknown* outer, uint32_t context,
                               const IID& iid, void** part) {
  InterfacePtr<IClassFactory> factory;
  RETURN_IF_FAILED(GetRegisteredClassObject(classId, context, &factory));
  return factory->CreateInstance(outer, iid, part);
}

}  // namespace tabrinx
