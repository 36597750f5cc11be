/*
 * Makes ellipsoids from an axis and a flattening, compares them, converts them to and from text,
 * and derives the minor axis and squared eccentricity. Objects hold the flattening while text
 * holds its inverse, so Read and WriteValues convert between the two. Read passes its numbers
 * through kx_spheroid_snap before the constructor checks them.
 */
#include "coordsys/objects/spheroid.h"

#include <cmath>

#include "coordsys/geodesy/radii.h"
#include "coordsys/objects/builtin_units.h"
#include "coordsys/objects/object_kind.h"

namespace tabrinx {
namespace {

// Some writers, unable to write an infinite inverse flattening, mark a sphere with this one.
constexpr double kSphereInverseFlattening = 1e12;
constexpr double kQuarterMeridianTolerance = 1e-6;  // metres

// NaN fails the first test and infinity the second.
bool IsAxis(double axis) { return axis > 0 && std::isfinite(axis); }

double QuarterMeridian(const kx_spheroid& spheroid) {
  return kx_quarter_meridian(spheroid.axis, kx_spheroid_e2(&spheroid));
}

struct SpheroidKind : KindOf<kx_spheroid> {
  static constexpr const char* kKeyword = "spheroid";
  static constexpr const char* kOtherKeyword = "ELLIPSOID";
  static constexpr int kMinimumTokens = 4;

  // The quarter meridians are computed only when the flattenings differ; name and axis have to
  // match in either case.
  static bool Equal(const kx_spheroid& a, const kx_spheroid& b) {
    return SameName(a.name, b.name) && kx_double_eq(a.axis, b.axis) &&
           (kx_double_eq(a.flattening, b.flattening) ||
            std::fabs(QuarterMeridian(a) - QuarterMeridian(b)) < kQuarterMeridianTolerance);
  }

  static void WriteValues(const kx_spheroid& spheroid, WktWriter& out) {
    out.Number(spheroid.axis);
    // A flattening this small counts as a sphere and is written as 0, which also avoids a division
    // by zero.
    out.Number(spheroid.flattening > KX_TOLERANCE ? 1 / spheroid.flattening : 0.0);
  }

  static kx_object* Read(WktClause& clause) {
    std::optional<double> axis = clause.Number(KX_ERR_WKT_MISSING_AXIS);
    if (!axis) return nullptr;
    if (!IsAxis(*axis)) return clause.Refuse(KX_ERR_WKT_AXIS, *axis);
    const std::optional<double> inverse = clause.Number(KX_ERR_WKT_MISSING_FLATTENING);
    if (!inverse) return nullptr;
    // An inverse of 0.5 would give a flattening of 2, beyond the limit of 1. Negative numbers are
    // refused here as well.
    if (*inverse != 0 && *inverse < 1) return clause.Refuse(KX_ERR_WKT_FLATTENING, *inverse);
    if (!clause.ReadRest()) return nullptr;

    const bool sphere = *inverse == 0 || *inverse == kSphereInverseFlattening;
    double flattening = sphere ? 0.0 : 1 / *inverse;
    // May change both numbers through the pointers, so it has to come before the constructor,
    // which then checks the final values.
    kx_spheroid_snap(clause.name(), &*axis, &flattening);
    return kx_spheroid_new_errext(clause.name(), *axis, flattening, clause.err());
  }
};

}  // namespace

constexpr kx_class_entry kSpheroidClass = ClassOf<SpheroidKind>();

kx_spheroid* kx_spheroid_new_errext(const char* name, double axis, double flattening, kx_err* err) {
  const Constructor<kx_spheroid> constructor(name, err);
  if (!IsAxis(axis)) return constructor.Refuse(KX_ERR_ARG_AXIS, axis);
  // Written as a negation so that NaN, for which both comparisons are false, is refused.
  if (!(flattening >= 0 && flattening <= 1)) {
    return constructor.Refuse(KX_ERR_ARG_FLATTENING, flattening);
  }
  kx_spheroid* spheroid = constructor.Allocate();
  if (!spheroid) return nullptr;
  spheroid->axis = axis;
  spheroid->flattening = flattening;
  return spheroid;
}

double kx_spheroid_axis(const kx_object* object) {
  const auto* spheroid = ObjectAs<kx_spheroid>(object);
  return spheroid ? spheroid->axis : 1.0;
}

double kx_spheroid_flattening(const kx_object* object) {
  const auto* spheroid = ObjectAs<kx_spheroid>(object);
  return spheroid ? spheroid->flattening : 0.0;
}

// Equals 1 - (1 - f)^2. For a flattening of 1/298.257223563 it gives about 0.00669438.
double kx_spheroid_e2(const kx_object* spheroid) {
  const double flattening = kx_spheroid_flattening(spheroid);
  return (2 - flattening) * flattening;
}

double kx_spheroid_minor_axis(const kx_object* spheroid) {
  return (1 - kx_spheroid_flattening(spheroid)) * kx_spheroid_axis(spheroid);
}

}  // namespace tabrinx
