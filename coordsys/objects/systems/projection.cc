/*
 * Holds the list of known projections and decides which function a projection object uses. Two
 * tables share one row order, one for converting points and one for describing the map, and a code
 * leads to its row in both through kIndexOfCode. Objects made from a row store no functions and
 * are looked up at each call, while Resolve prefers the functions that kx_projection_new_extended
 * stored. The tables are built at first use; the names and the code index are fixed at compile
 * time.
 */
#include "coordsys/objects/systems/projection.h"

#include <algorithm>

#include "coordsys/objects/object_kind.h"
#include "coordsys/projections/methods.h"
#include "coordsys/runtime/code_ranges.h"
#include "coordsys/runtime/list_search.h"

namespace tabrinx {
namespace {

// Each KX_PROJECTION line of the included list becomes one row, its function columns still null.
// The array is constexpr so that the code range and the index below can be computed from it at
// compile time.
constexpr kx_projlist_entry kNames[] = {
#define KX_PROJECTION(code, name, version) {code, KX_AUTHORITY_OWN, version, name},
#include "coordsys/projections/projections.def"
#undef KX_PROJECTION
};
constexpr int kCount = std::ssize(kNames);

// Both lists: the rows of kNames with the functions of their methods.
struct Lists {
  // Row i of both tables belongs to the same projection, so one index serves both. The fields are
  // filled by position, and forward and inverse share a type, so the order must follow the
  // structs' declarations: a swap would still compile.
  Lists() {
    for (int i = 0; i < kCount; ++i) {
      const kx_projlist_entry& row = kNames[i];
      const ProjectionMethod m = MethodOfProjection(row.code);
      projections[i] = {row.code,  row.authority, row.version, row.name, m.forward,
                        m.inverse, m.constants,   m.check,     m.equal,  m.fixup};
      descriptions[i] = {row.code,   m.horizon_gcs, m.horizon_pcs,    m.face_gcs,
                         m.face_pcs, m.properties,  m.parameter_list, m.extent};
    }
  }

  kx_projlist_entry projections[kCount];
  kx_projdesc_entry descriptions[kCount];
};

// Built on the first call, once even when threads meet here, and kept until the program ends, so
// row pointers handed out stay valid.
const Lists& TheLists() {
  static const Lists lists;
  return lists;
}

// Every conversion of points looks a row up by its code, so the codes index the rows directly.
constexpr int kFirstCode = std::ranges::min(kNames, {}, &kx_projlist_entry::code).code;
constexpr int kLastCode = std::ranges::max(kNames, {}, &kx_projlist_entry::code).code;
// Codes without a row keep -1. Rows with the codes 10, 11 and 14 would give {0, 1, -1, -1, 2}. An
// int8_t reaches 127, so more than 128 rows would need a wider type.
constexpr auto kIndexOfCode = [] {
  std::array<int8_t, kLastCode - kFirstCode + 1> indexes{};
  indexes.fill(-1);
  for (int i = 0; i < kCount; ++i) {
    indexes[kNames[i].code - kFirstCode] = static_cast<int8_t>(i);
  }
  return indexes;
}();

// The range is tested before the lookup, so a code outside it gives -1 instead of a read beyond
// the array; callers turn the -1 into a null row.
int IndexOfCode(int code) {
  return code >= kFirstCode && code <= kLastCode ? kIndexOfCode[code - kFirstCode] : -1;
}

// The projection's own function in `slot`, else the one of its row.
template <class Function>
Function Resolve(const kx_object* object, Function kx_projection::*slot,
                 Function (*ofRow)(const kx_object*)) {
  const auto* projection = ObjectAs<kx_projection>(object);
  return projection && projection->*slot ? projection->*slot : ofRow(projection);
}

bool IsTransverseMercator(const char* name) {
  return SameName(name, "Transverse_Mercator") || SameName(name, "Gauss_Kruger");
}

// Equality compares the stored functions, not the resolved ones: a projection of the list, with
// null in these fields, differs from one made around functions even under the same name. Of
// differing names only the two that IsTransverseMercator accepts count as one.
struct ProjectionKind : KindOf<kx_projection> {
  static constexpr const char* kKeyword = "projection";

  static kx_object* Assemble(const char* name, const ObjectParts&, kx_err* err) {
    return kx_projlist_projection_from_name(name, err);
  }

  static bool Equal(const kx_projection& a, const kx_projection& b) {
    return a.forward == b.forward && a.inverse == b.inverse && a.horizon_gcs == b.horizon_gcs &&
           a.horizon_pcs == b.horizon_pcs && a.face_gcs == b.face_gcs && a.face_pcs == b.face_pcs &&
           (SameName(a.name, b.name) ||
            (IsTransverseMercator(a.name) && IsTransverseMercator(b.name)));
  }
};

}  // namespace

constexpr kx_class_entry kProjectionClass = ClassOf<ProjectionKind>();

kx_projection* kx_projection_new_extended(const char* name, kx_convert_fn forward,
                                          kx_convert_fn inverse, kx_horizon_fn horizonGcs,
                                          kx_horizon_fn horizonPcs, kx_horizon_fn faceGcs,
                                          kx_horizon_fn facePcs, kx_constants_fn constants,
                                          kx_err* err) {
  const Constructor<kx_projection> constructor(name, err, "new_extended");
  if (!forward || !inverse) {
    // With either function missing the other function arguments are dropped too, and a name
    // outside the list is refused.
    const kx_projlist_entry* row = kx_projlist_entry_from_name(name);
    return row ? kx_projection_new_projlist(row, err) : constructor.Refuse(KX_ERR_ARG_FUNCTION);
  }
  kx_projection* projection = constructor.Allocate();
  if (!projection) return nullptr;
  // A name of the list brings its row's code, so a function passed as null is still found there by
  // Resolve.
  kx_projlist_projection_set_code(projection);
  projection->forward = forward;
  projection->inverse = inverse;
  projection->horizon_gcs = horizonGcs;
  projection->horizon_pcs = horizonPcs;
  projection->face_gcs = faceGcs;
  projection->face_pcs = facePcs;
  projection->constants = constants;
  return projection;
}

kx_convert_fn kx_projection_forward(const kx_object* projection) {
  return Resolve(projection, &kx_projection::forward, kx_projlist_forward);
}

kx_convert_fn kx_projection_inverse(const kx_object* projection) {
  return Resolve(projection, &kx_projection::inverse, kx_projlist_inverse);
}

// The horizon and face functions come from the description list; forward, inverse and constants
// come from the projection list.
kx_horizon_fn kx_projection_horizon_gcs_fn(const kx_object* projection) {
  return Resolve(projection, &kx_projection::horizon_gcs, kx_projdesc_horizon_gcs);
}

kx_horizon_fn kx_projection_horizon_pcs_fn(const kx_object* projection) {
  return Resolve(projection, &kx_projection::horizon_pcs, kx_projdesc_horizon_pcs);
}

kx_horizon_fn kx_projection_face_gcs_fn(const kx_object* projection) {
  return Resolve(projection, &kx_projection::face_gcs, kx_projdesc_face_gcs);
}

kx_horizon_fn kx_projection_face_pcs_fn(const kx_object* projection) {
  return Resolve(projection, &kx_projection::face_pcs, kx_projdesc_face_pcs);
}

// A null result makes ComputeConstants report that no constants are needed, and conversions then
// go ahead without them.
kx_constants_fn kx_projection_constants_fn(const kx_object* projection) {
  return Resolve(projection, &kx_projection::constants, kx_projlist_constants);
}

int kx_projection_parameter_defaults(const kx_object* projection, kx_parameter** parameters) {
  if (!projection || !parameters) return 0;
  // Old pointers are overwritten, not freed, so the array must not own parameters. Slots that the
  // list function leaves alone stay null.
  std::fill_n(parameters, KX_PARAMETER_SLOTS, nullptr);
  const kx_parameter_list_fn list = kx_projdesc_parameter_list(projection);
  return list ? list(parameters) : 0;
}

bool kx_projection_valid(kx_parameter** parameters, const char* context, int code, kx_err* err) {
  const Reporter reporter(err, KX_CATEGORY_ARGUMENT, KX_TYPE_PROJECTION, "valid");
  const kx_projlist_entry* row = kx_projlist_entry_from_code(code);
  // From 1 upward a code without a row is an error; a lower one without a row passes unchecked.
  if (!parameters || (!row && code >= 1)) {
    reporter.Error(parameters ? KX_ERR_ARG_PROJECTION_CODE : KX_ERR_ARG_PARAMETERS, context);
    return false;
  }
  return !row || !row->check || row->check(parameters, context, err);
}

int kx_projlist_count() { return kCount; }

const kx_projlist_entry* kx_projlist_entry_from_index(int index) {
  return RowAtIndex(TheLists().projections, index);
}

const kx_projlist_entry* kx_projlist_entry_from_code(int code) {
  return RowAtIndex(TheLists().projections, IndexOfCode(code));
}

const kx_projlist_entry* kx_projlist_entry_from_name(const char* name) {
  return RowWithName(TheLists().projections, name);
}

const kx_projdesc_entry* kx_projdesc_entry_from_code(int code) {
  return RowAtIndex(TheLists().descriptions, IndexOfCode(code));
}

// A null row returns null without setting `err`; the two functions below report the unknown code
// or name themselves.
kx_projection* kx_projection_new_projlist(const kx_projlist_entry* row, kx_err* err) {
  if (!row) return nullptr;
  kx_projection* projection = Constructor<kx_projection>(row->name, err, "new_projlist").Allocate();
  SetCodesFromRow(projection, row);
  return projection;
}

kx_projection* kx_projlist_projection_from_code(int code, kx_err* err) {
  const kx_projlist_entry* row = kx_projlist_entry_from_code(code);
  if (!row) {
    // Cleared first, so that the caller reads this failure and not an earlier one.
    kx_err_clear(err);
    kx_err_set_arg(err, KX_SEVERITY_ERROR, KX_CATEGORY_FACTORY, KX_ERR_CODE_PROJECTION, __func__,
                   'd', code);
    return nullptr;
  }
  kx_projection* projection = kx_projection_new_projlist(row, err);
  kx_projection_set_status(projection, KX_STATUS_CODE);
  return projection;
}

kx_projection* kx_projlist_projection_from_name(const char* name, kx_err* err) {
  const kx_projlist_entry* row = kx_projlist_entry_from_name(name);
  if (!row) {
    kx_err_clear(err);
    kx_err_set_text(err, KX_SEVERITY_ERROR, KX_CATEGORY_ARGUMENT, KX_ERR_ARG_PROJECTION_NAME,
                    __func__, name);
    return nullptr;
  }
  kx_projection* projection = kx_projection_new_projlist(row, err);
  kx_projection_set_status(projection, KX_STATUS_STRING);
  return projection;
}

void kx_projlist_projection_set_code(kx_object* projection) {
  if (!kx_projection_is_valid(projection)) return;
  SetCodesFromRow(projection, kx_projlist_entry_from_name(projection->name));
}

}  // namespace tabrinx
