#include "coordsys/transformations/method_lists.h"

#include <iterator>

#include "coordsys/geodesy/angles.h"
#include "coordsys/runtime/code_ranges.h"
#include "coordsys/runtime/list_search.h"

namespace tabrinx {
namespace {

constexpr kx_methlist_entry kMethods[] = {
#define KX_METHOD(code, name, version, factor) {code, KX_AUTHORITY_OWN, version, name, factor},
#include "coordsys/transformations/methods.def"
#undef KX_METHOD
};

constexpr kx_vtmethlist_entry kVerticalMethods[] = {
#define KX_VTMETHOD(code, name, version, kinds) {code, kinds, KX_AUTHORITY_OWN, version, name},
#include "coordsys/transformations/methods.def"
#undef KX_VTMETHOD
};

constexpr kx_htmethlist_entry kAdjustmentMethods[] = {
#define KX_HTMETHOD(code, name, version) {code, KX_AUTHORITY_OWN, version, name},
#include "coordsys/transformations/methods.def"
#undef KX_HTMETHOD
};

}  // namespace

#define KX_DEFINE_LIST(list, rows)                                         \
  int kx_##list##_count() { return std::ssize(rows); }                     \
  const kx_##list##_entry* kx_##list##_entry_from_index(int index) {       \
    return RowAtIndex(rows, index);                                        \
  }                                                                        \
  const kx_##list##_entry* kx_##list##_entry_from_code(int code) {         \
    return RowWithCode(rows, code);                                        \
  }                                                                        \
  const kx_##list##_entry* kx_##list##_entry_from_name(const char* name) { \
    return RowWithName(rows, name);                                        \
  }

KX_DEFINE_LIST(methlist, kMethods)
KX_DEFINE_LIST(vtmethlist, kVerticalMethods)
KX_DEFINE_LIST(htmethlist, kAdjustmentMethods)

}  // namespace tabrinx
