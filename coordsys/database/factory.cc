/*
 * Turns a numeric code into a new object in three steps: settle the kind, look up the record in
 * the open databases, build the object from it. Only the entry that tests the code's range does
 * the first step; the other starts at the lookup. The two unit functions at the end go from an
 * object back to a code and then take the same path.
 */
#include "coordsys/database/factory.h"

#include <bit>

#include "coordsys/database/builders.h"
#include "coordsys/database/lookups.h"
#include "coordsys/database/object_codes.h"
#include "coordsys/runtime/code_ranges.h"

namespace tabrinx {
namespace {

// Settles the kind that a code stands for; returns the error when there is no such kind.
int ResolveKind(uint32_t& kind, int code) {
  // A given kind may be a union and stays as it is. Only a kind of 0 is worked out from the code,
  // and then it has to come to exactly one bit.
  if (kind != KX_TYPE_NONE) {
    return kx_code_in_range(kind, code) ? KX_ERR_NONE : KX_ERR_CODE_OUT_OF_RANGE;
  }
  kind = kx_code_kinds(KX_TYPES_WITH_CODES, code);
  if (kind == KX_TYPE_NONE) return KX_ERR_CODE_NO_RANGE;
  return std::has_single_bit(kind) ? KX_ERR_NONE : KX_ERR_CODE_MULTIPLE_RANGES;
}

template <typename T>
int RelatedUnitCode(kx_object* unit) {
  return kx_unit_code(unit) > 0 ? UnitFamily<T>::Refcode(unit) : 0;
}

}  // namespace

kx_object* kx_factory_by_type_errext(uint32_t kind, const char* context, int code, kx_err* err) {
  kx_err_clear(err);
  if (const int problem = ResolveKind(kind, code)) {
    kx_err_set_arg(err, KX_SEVERITY_ERROR, KX_CATEGORY_FACTORY, problem, __func__, 'd', code);
    return nullptr;
  }
  return kx_factory_create_by_type(KX_ALL_DATABASES, kind, context, code, err);
}

kx_object* kx_factory_create_by_type(int id, uint32_t kind, const char* context, int code,
                                     kx_err* err) {
  kx_err_clear(err);
  kx_dbrec record;
  const uint32_t found = kx_factory_lookup_code(id, kind, code, &record);
  if (found == KX_TYPE_NONE) return nullptr;
  if (record.status & KX_STATUS_DONOTUSE) {
    kx_err_set_arg(err, KX_SEVERITY_ERROR, KX_CATEGORY_DATABASE, KX_ERR_DB_DO_NOT_USE, __func__,
                   'd', code);
    return nullptr;
  }
  // Takes the kind that the lookup found, as the requested one may be a union.
  kx_object* object = kx_factory_build_from_record(id, found, context, &record, err);
  if (*record.display_name != 0) kx_object_set_display_name(object, record.display_name);
  return object;
}

kx_areaunit* kx_factory_areaunit_of_linunit(kx_object* linunit) {
  const int code = RelatedUnitCode<kx_linunit>(linunit);
  return code > 0 ? kx_factory_areaunit(code) : nullptr;
}

kx_linunit* kx_factory_linunit_of_areaunit(kx_object* areaunit) {
  const int code = RelatedUnitCode<kx_areaunit>(areaunit);
  return code > 0 ? kx_factory_linunit(code) : nullptr;
}

}  // namespace tabrinx
