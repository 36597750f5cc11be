// Projected systems for the tests of the projections, made from well-known text.
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <string>

#include "coordsys/horizons/horizon.h"
#include "coordsys/objects/systems/projection_driver.h"

namespace tabrinx {

struct Figure {
  double axis;
  double inverseFlattening;  // 0 for a sphere
};

inline constexpr Figure kWgs84 = {6378137, 298.257223563};
inline constexpr Figure kClarke1866 = {6378206.4, 294.9786982};
inline constexpr Figure kSphere = {6378137, 0};
inline constexpr Figure kUnitSphere = {1, 0};

// By name. The false easting and northing are 0 unless they are given.
using ParameterValues = std::map<std::string, double>;

// Longitude and latitude, or x and y.
struct Pair {
  double x;
  double y;
};
std::ostream& operator<<(std::ostream& out, Pair pair);

// For EXPECT_TRUE: whether both coordinates are within the tolerance.
testing::AssertionResult IsNear(Pair actual, Pair expected, double tolerance);
bool IsNowhere(Pair pair);

// The text of a system in degrees and metres. Its numbers must be finite.
std::string ProjcsText(const std::string& projection, const ParameterValues& parameters,
                       Figure figure = kWgs84);

// A system in degrees and metres. Its parameters may be any doubles.
class TestMap {
 public:
  // Throws when the projection refuses the set of parameters.
  TestMap(const std::string& projection, const ParameterValues& parameters, Figure figure = kWgs84);

  // NaN twice for a point that is not counted as converted.
  Pair Forward(Pair place) const;
  Pair Inverse(Pair point) const;

  // Null where there is none.
  OwnedHorizon Region() const { return OwnedHorizon(kx_projcs_horizon_gcs(get())); }
  OwnedHorizon Outline() const { return OwnedHorizon(kx_projcs_horizon_pcs(get())); }
  // With the exact extent.
  kx_properties Properties() const;

  kx_projcs* get() const { return m_projcs.get(); }

 private:
  OwnedObject<kx_projcs> m_projcs;
};

}  // namespace tabrinx
