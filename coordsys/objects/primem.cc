/*
 * Makes prime meridians from a name and a longitude, and compares, reads and writes them as text.
 * Text and direct callers share the range test IsLongitude, and both end in kx_primem_new_errext.
 */
#include "coordsys/objects/primem.h"

#include <cmath>

#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

// Both ends are allowed. NaN fails the comparison and is refused like 181.
bool IsLongitude(double degrees) { return std::fabs(degrees) <= 180; }

struct PrimemKind : KindOf<kx_primem> {
  static constexpr const char* kKeyword = "primem";
  static constexpr int kMinimumTokens = 3;

  static bool Equal(const kx_primem& a, const kx_primem& b) {
    return kx_double_eq(a.longitude, b.longitude) && SameName(a.name, b.name);
  }

  static void WriteValues(const kx_primem& primem, WktWriter& out) { out.Number(primem.longitude); }

  static kx_object* Read(WktClause& clause) {
    const std::optional<double> longitude = clause.Number(KX_ERR_WKT_MISSING_LONGITUDE);
    if (!longitude) return nullptr;
    // Tested here although the constructor tests again, so that bad text is reported with the text
    // error and not the argument error.
    if (!IsLongitude(*longitude)) return clause.Refuse(KX_ERR_WKT_LONGITUDE, *longitude);
    // Nothing has been allocated yet if this fails.
    if (!clause.ReadRest()) return nullptr;
    return kx_primem_new_errext(clause.name(), *longitude, clause.err());
  }
};

}  // namespace

constexpr kx_class_entry kPrimemClass = ClassOf<PrimemKind>();

kx_primem* kx_primem_new_errext(const char* name, double longitude, kx_err* err) {
  const Constructor<kx_primem> constructor(name, err);
  if (!IsLongitude(longitude)) return constructor.Refuse(KX_ERR_ARG_LONGITUDE, longitude);
  kx_primem* primem = constructor.Allocate();
  if (primem) primem->longitude = longitude;
  return primem;
}

double kx_primem_longitude(const kx_object* object) {
  const auto* primem = ObjectAs<kx_primem>(object);
  return primem ? primem->longitude : 0.0;
}

}  // namespace tabrinx
