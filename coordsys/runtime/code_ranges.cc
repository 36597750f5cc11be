/*
 * Answers which kinds a numeric code may belong to, from constant tables that code_ranges.def
 * expands into one switch case per kind. A search picks the table of one exact kind and scans it
 * from the front, so where ranges overlap the first row wins. The tests for unions and masks split
 * their argument into single kinds and repeat that search.
 */
#include "coordsys/runtime/code_ranges.h"

#include "coordsys/runtime/kinds.h"

namespace tabrinx {
namespace {

constexpr kx_code_range Epsg(int minimum, int maximum) {
  return {minimum, maximum, KX_AUTHORITY_EPSG, KX_AUTHORITY_EPSG_VERSION};
}
constexpr kx_code_range Own(int minimum, int maximum) {
  return {minimum, maximum, KX_AUTHORITY_OWN, KX_AUTHORITY_OWN_VERSION};
}
constexpr kx_code_range Custom(int minimum, int maximum) {
  return {minimum, maximum, KX_AUTHORITY_CUSTOM, ""};
}

}  // namespace

std::span<const kx_code_range> kx_code_ranges(uint32_t kind) {
  switch (kind) {
// The tables are static because the returned span still points into them after the call.
#define KX_CODE_RANGES(kind, ...)                             \
  case kind: {                                                \
    static constexpr kx_code_range kRanges[] = {__VA_ARGS__}; \
    return kRanges;                                           \
  }
#include "coordsys/runtime/code_ranges.def"
#undef KX_CODE_RANGES
    default:
      return {};
  }
}

const kx_code_range* kx_code_range_list_find(std::span<const kx_code_range> list, int code) {
  for (const kx_code_range& range : list) {
    if (range.minimum <= code && code <= range.maximum) return &range;
  }
  return nullptr;
}

const kx_code_range* kx_code_range_find(uint32_t kind, int code) {
  return kx_code_range_list_find(kx_code_ranges(kind), code);
}

bool kx_code_in_range(uint32_t kind, int code) {
  for (const uint32_t member : KindMembers(kind)) {
    if (kx_code_range_find(member, code) != nullptr) return true;
  }
  return false;
}

uint32_t kx_code_kinds(uint32_t kindMask, int code) {
  uint32_t kinds = KX_TYPE_NONE;
  // Each turn takes the lowest set bit and then clears it: a mask of 0x6 tries 0x2, then 0x4, and
  // ends at 0.
  for (uint32_t rest = kindMask; rest != 0; rest &= rest - 1) {
    const uint32_t lowest = rest & -rest;
    if (kx_code_range_find(lowest, code) != nullptr) kinds |= lowest;
  }
  return kinds;
}

}  // namespace tabrinx
