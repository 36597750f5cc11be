#pragma once

namespace tabrinx {

// Enters the classes that can be made by identifier in the registry of
// system/objects/class_registry.h. Called once, when the library is loaded.
void InitClassRegistryTable();

}  // namespace tabrinx
