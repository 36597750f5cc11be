/*
 * Builds one constant table for each kind of transformation method and generates the count and
 * lookup functions over it. A table comes from including methods.def with that kind's row macro
 * defined, and is returned by reference as an array, so that its length stays in the type for
 * std::ssize.
 */
#include "coordsys/transformations/method_lists.h"

#include <iterator>

#include "coordsys/geodesy/angles.h"
#include "coordsys/runtime/code_ranges.h"
#include "coordsys/runtime/list_search.h"

namespace tabrinx {
namespace {

// The rows copy constants of other files, so they are made at their first use.

const auto& Methods() {
  // The braces follow aggregate initialisation: the MethodIdentity base, the base with the
  // functions, then the entry's own member.
  static const kx_methlist_entry rows[] = {
#define KX_METHOD(code, name, version, factor, slots) \
  {{code, KX_AUTHORITY_OWN, version, name}, slots, factor},
#include "coordsys/transformations/methods.def"
#undef KX_METHOD
  };
  return rows;
}

const auto& VerticalMethods() {
  static const kx_vtmethlist_entry rows[] = {
#define KX_VTMETHOD(code, name, version, kinds, slots) \
  {{code, KX_AUTHORITY_OWN, version, name}, slots, kinds},
#include "coordsys/transformations/methods.def"
#undef KX_VTMETHOD
  };
  return rows;
}

const auto& AdjustmentMethods() {
  static const kx_htmethlist_entry rows[] = {
#define KX_HTMETHOD(code, name, version, slots) {{code, KX_AUTHORITY_OWN, version, name}, slots},
#include "coordsys/transformations/methods.def"
#undef KX_HTMETHOD
  };
  return rows;
}

}  // namespace

// `rows` is an accessor call pasted into each function, so whichever runs first builds the table.
// The suffix is a parameter because one list says by_index where the others say from_index.
#define KX_DEFINE_LIST(list, byIndex, rows)                                \
  int kx_##list##_count() { return std::ssize(rows); }                     \
  const kx_##list##_entry* kx_##list##_entry_##byIndex(int index) {        \
    return RowAtIndex(rows, index);                                        \
  }                                                                        \
  const kx_##list##_entry* kx_##list##_entry_from_code(int code) {         \
    return RowWithCode(rows, code);                                        \
  }                                                                        \
  const kx_##list##_entry* kx_##list##_entry_from_name(const char* name) { \
    return RowWithName(rows, name);                                        \
  }

KX_DEFINE_LIST(methlist, from_index, Methods())
KX_DEFINE_LIST(vtmethlist, from_index, VerticalMethods())
KX_DEFINE_LIST(htmethlist, by_index, AdjustmentMethods())

}  // namespace tabrinx
