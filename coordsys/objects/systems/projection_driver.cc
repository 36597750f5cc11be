/*
 * Converts arrays of points in place between geographic and projected coordinates, and describes a
 * system's map and its extent. Both directions find the projection's function, load the constants,
 * bring the points to radians or metres, call the function and change the result to the system's
 * units. When the function converts no point, the first change of unit is reversed instead. The
 * constants must be loaded before a Conversion is built, since its constructor only picks up the
 * cached pointer.
 */
#include "coordsys/objects/systems/projection_driver.h"

#include <algorithm>
#include <cmath>

#include "coordsys/geodesy/angles.h"
#include "coordsys/horizons/horizon.h"
#include "coordsys/horizons/point_extent.h"
#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/number_text.h"

namespace tabrinx {
namespace {

constexpr int kExtentModeMask = 0x3;
constexpr double kExtentMarginMetres = 100;

// One call of a forward or inverse function, with the changes of unit on either side of it.
class Conversion {
 public:
  Conversion(const kx_projcs& projcs, int count, double* points)
      : m_inputs(projcs),
        m_constants(kx_projcs_constants(&projcs)),
        m_falseEasting(m_inputs.values[KX_SLOT_FALSE_EASTING]),
        m_falseNorthing(m_inputs.values[KX_SLOT_FALSE_NORTHING]),
        m_count(count),
        m_points(points) {}

  int Run(kx_convert_fn convert) {
    return convert(m_inputs.spheroid, m_inputs.values, m_count, m_points,
                   kx_constants_info(m_constants), kx_constants_values(m_constants));
  }

  void AnglesToRadians() {
    ForEachPoint([factor = m_inputs.angularFactor](double& lon, double& lat) {
      lon *= factor;
      // The product for 90 degrees may come out a hair beyond pi/2, so the clamp holds it at the
      // pole. A latitude of 95 degrees becomes 90 as well.
      lat = std::clamp(lat * factor, -kHalfPi, kHalfPi);
    });
  }

  void AnglesFromRadians() {
    ForEachPoint([factor = m_inputs.angularFactor](double& lon, double& lat) {
      lon /= factor;
      lat /= factor;
    });
  }

  void LengthsToMetres() {
    ForEachPoint([factor = m_inputs.linearFactor, this](double& x, double& y) {
      // The false easting is already in metres. In kilometres with a false easting of 500, x = 600
      // gives 600 * 1000 - 500000 = 100000, and LengthsFromMetres takes that back to 600.
      x = x * factor - m_falseEasting;
      y = y * factor - m_falseNorthing;
    });
  }

  void LengthsFromMetres() {
    ForEachPoint([factor = m_inputs.linearFactor, this](double& x, double& y) {
      x = (x + m_falseEasting) / factor;
      y = (y + m_falseNorthing) / factor;
    });
  }

  // While the points are in radians; `longitude` is in the caller's unit.
  void BringLongitudesNear(double longitude) {
    const double reference = longitude * m_inputs.angularFactor;
    // Written as a negation so that a NaN reference, like one near 0, returns here and leaves the
    // longitudes as they are.
    if (!(std::fabs(reference) > KX_TOLERANCE)) return;
    ForEachPoint([=](double& lon, double&) { lon = kx_angle_normalize_near(lon, reference); });
  }

 private:
  template <class Change>
  void ForEachPoint(Change change) {
    double* point = m_points;
    for (int i = 0; i < m_count; ++i, point += 2) change(point[0], point[1]);
  }

  // Must be declared before the false origin, which is initialised from its values.
  ProjectionInputs m_inputs;
  const kx_constants* m_constants;
  // Kept apart from the values, which the projection may overwrite.
  double m_falseEasting;
  double m_falseNorthing;
  int m_count;
  double* m_points;
};

// Drops the binary noise that a multiple of 0.1 has beyond 16 digits.
double AsWritten(double value) {
  char text[KX_NUMBER_MAX];
  // 3 * 0.1 gives 0.30000000000000004 and comes back as 0.3. Infinity and NaN skip the text and
  // are left to the IsFiniteBox test.
  return std::isfinite(value) ? kx_string_to_double(kx_double_to_string(value, text, KX_DIGITS_MAX))
                              : value;
}

// Widens the extent by the margin, then outward to a step of about 100 m, at most 100 units.
void RoundOutward(double metresPerUnit, double* minimum, double* maximum) {
  // Metres give magnitude 0 and step 100, kilometres 3 and 0.1. For feet, log10(0.3048) + 0.5
  // rounds down to -1 and is raised to 0, so the step is 100 feet. In metres a minimum of 1234
  // goes to 1134 and then 1100, a maximum of 1234 to 1334 and then 1400.
  const double magnitude = std::max(0.0, std::floor(std::log10(metresPerUnit) + 0.5));
  const double step = std::pow(10.0, 2 - magnitude);
  for (int axis = 0; axis < 2; ++axis) {
    const double low = (minimum[axis] * metresPerUnit - kExtentMarginMetres) / metresPerUnit;
    const double high = (maximum[axis] * metresPerUnit + kExtentMarginMetres) / metresPerUnit;
    minimum[axis] = AsWritten(std::floor(low / step) * step);
    maximum[axis] = AsWritten(std::ceil(high / step) * step);
  }
}

}  // namespace

// Returns -1 for bad arguments, 0 with the points untouched when there is no function or the
// constants failed, else what the function returned.
int kx_projcs_geog_to_proj(const kx_object* object, int count, double* points) {
  const auto* projcs = ObjectAs<kx_projcs>(object);
  if (!projcs || !points || count < 0) return -1;
  const kx_convert_fn forward = kx_projection_forward(projcs->projection.get());
  if (!forward || !kx_projcs_constants_load(projcs)) return 0;

  Conversion conversion(*projcs, count, points);
  conversion.AnglesToRadians();
  const int converted = conversion.Run(forward);
  if (converted >= 1) {
    conversion.LengthsFromMetres();
  } else {
    // The points are taken to be still in radians, so a forward function that returns less than 1
    // must not have changed them.
    conversion.AnglesFromRadians();
  }
  return converted;
}

int kx_projcs_proj_to_geog_near(const kx_object* object, int count, double* points,
                                double longitude) {
  const auto* projcs = ObjectAs<kx_projcs>(object);
  if (!projcs || !points || count < 0) return -1;
  const kx_convert_fn inverse = kx_projection_inverse(projcs->projection.get());
  if (!inverse || !kx_projcs_constants_load(projcs)) return 0;

  Conversion conversion(*projcs, count, points);
  conversion.LengthsToMetres();
  const int converted = conversion.Run(inverse);
  if (converted >= 1) {
    // Has to come before AnglesFromRadians, because it works in radians.
    conversion.BringLongitudesNear(longitude);
    conversion.AnglesFromRadians();
  } else {
    conversion.LengthsFromMetres();
  }
  return converted;
}

int kx_projcs_transform(const kx_object* projcs, int count, double* points, int direction) {
  if (direction == KX_GEOG_TO_PROJ) return kx_projcs_geog_to_proj(projcs, count, points);
  return direction == KX_PROJ_TO_GEOG ? kx_projcs_proj_to_geog(projcs, count, points) : 0;
}

kx_properties* kx_projcs_properties(const kx_object* projcs, int extentMode) {
  const kx_projdesc_entry* row =
      kx_projdesc_entry_from_code(kx_projection_code(kx_projcs_projection(projcs)));
  return row ? DescribeMap(*ObjectAs<kx_projcs>(projcs), *row, extentMode) : nullptr;
}

kx_properties* DescribeMap(const kx_projcs& projcs, const kx_projdesc_entry& row, int extentMode) {
  if (!row.properties) return nullptr;
  ProjectionInputs inputs(projcs);
  HeapBlock<kx_properties> properties(NewHeapRecord<kx_properties>());
  if (!properties || row.properties(properties.get(), &projcs, inputs.spheroid,
                                    inputs.angularFactor, inputs.values) != 0) {
    return nullptr;
  }

  extentMode &= kExtentModeMask;
  double minimum[2];
  double maximum[2];
  // The projection's own extent function goes first, and kx_extent_generic follows when there is
  // none or it fails. The corners start uninitialised, so they are read only when `found` is true.
  const bool found =
      extentMode != KX_EXTENT_NONE && ((row.extent && row.extent(&projcs, minimum, maximum)) ||
                                       kx_extent_generic(&projcs, minimum, maximum));
  if (found && extentMode != KX_EXTENT_EXACT) RoundOutward(inputs.linearFactor, minimum, maximum);
  if (found && IsFiniteBox(minimum, maximum)) {
    properties->xmin = minimum[0];
    properties->ymin = minimum[1];
    properties->xmax = maximum[0];
    properties->ymax = maximum[1];
    // Without an extent the record is still returned, so callers test this flag before they use
    // the four bounds.
    properties->flags |= KX_PROPERTY_HAS_EXTENT;
  }
  return properties.release();
}

void kx_properties_del(kx_properties* properties) {
  if (properties) kx_mem_free(properties);
}

}  // namespace tabrinx
