// The ranges of numeric codes: which kind a code may stand for, and which authority owns it.

#pragma once

#include <cstdint>
#include <span>

namespace tabrinx {

// The kinds whose objects can have a code.
inline constexpr uint32_t KX_TYPES_WITH_CODES = 0xc18ffff;

struct kx_code_range {
  int minimum;
  int maximum;  // inclusive
  const char* authority_name;
  const char* authority_version;
};

inline constexpr char KX_AUTHORITY_EPSG[] = "EPSG";
inline constexpr char KX_AUTHORITY_EPSG_VERSION[] = "8.4.0";
inline constexpr char KX_AUTHORITY_OWN[] = "Qarv";
inline constexpr char KX_AUTHORITY_OWN_VERSION[] = "10.3.0";
inline constexpr char KX_AUTHORITY_CUSTOM[] = "CUSTOM";

// The ranges of exactly that kind; empty for a union and for a kind without codes.
std::span<const kx_code_range> kx_code_ranges(uint32_t kind);
const kx_code_range* kx_code_range_find(uint32_t kind, int code);
const kx_code_range* kx_code_range_list_find(std::span<const kx_code_range> list, int code);
inline bool kx_code_range_list_has(std::span<const kx_code_range> list, int code) {
  return kx_code_range_list_find(list, code) != nullptr;
}

// A union kind holds the codes of both its members.
bool kx_code_in_range(uint32_t kind, int code);
// The kinds of the mask whose ranges hold the code.
uint32_t kx_code_kinds(uint32_t kindMask, int code);

}  // namespace tabrinx
