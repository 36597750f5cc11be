// The XML namespaces of definitions. They stand in stored definitions and in callers' XML, so they
// never change; docs/definitions.md names them for users.
#pragma once

#include <cstdint>

namespace tabrinx {

inline constexpr char kSchemaNamespace90[] = "http://schemas.tabrinx.example/9.0";
inline constexpr char kSchemaNamespace92[] = "http://schemas.tabrinx.example/9.2";
inline constexpr char kSchemaNamespace93[] = "http://schemas.tabrinx.example/9.3";
inline constexpr char kSchemaNamespace100[] = "http://schemas.tabrinx.example/10.0";
inline constexpr char kSchemaNamespace101[] = "http://schemas.tabrinx.example/10.1";
// The only one that is written.
inline constexpr char kSchemaNamespace103[] = "http://schemas.tabrinx.example/10.3";

inline constexpr char kXsiNamespace[] = "http://www.w3.org/2001/XMLSchema-instance";
inline constexpr char kXsNamespace[] = "http://www.w3.org/2001/XMLSchema";

// The schema namespace's prefix in what callers give and take, and in what the catalogue stores.
inline constexpr char kDataElementPrefix[] = "qarv";
inline constexpr char kStoredPrefix[] = "typens";

// The generations of definitions that readers tell apart.
enum class NamespaceVersion : int32_t { k90 = 1, k92 = 2, k93 = 3, k10 = 4 };

}  // namespace tabrinx
