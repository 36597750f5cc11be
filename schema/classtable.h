#pragma once

namespace tabrinx {

// Enters the classes that can be made by identifier in the registry of system/classregistry.h.
// Called once, when the library is loaded.
void InitClassRegistryTable();

}  // namespace tabrinx
