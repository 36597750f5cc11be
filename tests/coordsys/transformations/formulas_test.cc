// The methods without files, against the worked examples of EPSG's Guidance Note 7-2 and against
// GeographicLib's geocentric coordinates.

#include <gtest/gtest.h>

#include <GeographicLib/Geocentric.hpp>
#include <array>

#include "coordsys/database/factory.h"
#include "coordsys/geodesy/angles.h"
#include "coordsys/objects/objects.h"

namespace tabrinx {
namespace {

using Values = std::array<double, KX_PARAMETER_SLOTS>;
using Triple = std::array<double, 3>;  // radians and metres, or X, Y, Z

// One second of arc in radians, the unit in which the methods take rotations and inclinations. A
// rotation of 0.554 seconds becomes about 2.686e-6.
constexpr double kSecond = kRadiansPerDegree / 3600;

struct Spheroid {
  double a, f;

  // The methods expect the semi-major axis and the squared eccentricity, not the flattening: e² =
  // f(2 - f), about 0.00669438 for WGS 84.
  std::array<double, 2> Pair() const { return {a, f * (2 - f)}; }
  // GeographicLib returns degrees with the latitude first, whereas a Triple holds radians with the
  // longitude first.
  Triple Geographic(Triple xyz) const {
    double lat, lon, height;
    GeographicLib::Geocentric(a, f).Reverse(xyz[0], xyz[1], xyz[2], lat, lon, height);
    return {lon * kRadiansPerDegree, lat * kRadiansPerDegree, height};
  }
};
constexpr Spheroid kWgs84 = {6378137, 1 / 298.257223563};
constexpr Spheroid kInternational = {6378388, 1 / 297.0};

// From kWgs84 to kInternational, or back.
Triple Convert(const char* method, const Values& values, Triple point, bool forward = true) {
  // The name has to be in the method table, because the row is used without a check.
  const kx_methlist_entry* row = kx_methlist_entry_from_name(method);
  const kx_method_fn convert = forward ? row->forward : row->inverse;
  // The spheroids keep this order for the inverse too, which then goes from the second to the
  // first. The function converts in place and takes the height through its own pointer. As point
  // is a copy, the caller's coordinates stay as they were.
  EXPECT_EQ(convert(nullptr, kWgs84.Pair().data(), kInternational.Pair().data(), values.data(), 1,
                    point.data(), &point[2]),
            1);
  return point;
}

// Dividing by the semi-major axis turns metres into radians: 0.02 m is about 3.1e-9. For a
// longitude this is a bound on the angle, so on the ground it tightens towards the poles.
void ExpectWithin(double metres, Triple a, Triple b) {
  EXPECT_NEAR(a[0], b[0], metres / kWgs84.a);
  EXPECT_NEAR(a[1], b[1], metres / kWgs84.a);
  EXPECT_NEAR(a[2], b[2], metres);
}

TEST(Geocentric, PublishedExamplesThereAndBack) {
  const Triple wgs72 = {3657660.66, 255768.55, 5201382.11};
  const Triple wgs84 = {3657660.78, 255778.43, 5201387.75};
  const struct {
    const char* method;
    // Three translations in metres, three rotations in radians, the scale difference as a plain
    // fraction and, for Molodensky_Badekas, the pivot's X, Y and Z. Coordinate_Frame and
    // Bursa_Wolf take the opposite rotation sign to Position_Vector, hence -0.554 for the same
    // pair of points.
    Values values;
    Triple from, to;
  } cases[] = {
      {"Geocentric_Translation",
       {84.87, 96.49, 116.95},
       {3771793.97, 140253.34, 5124304.35},
       {3771878.84, 140349.83, 5124421.30}},
      {"Position_Vector", {0, 0, 4.5, 0, 0, 0.554 * kSecond, 0.219e-6}, wgs72, wgs84},
      {"Coordinate_Frame", {0, 0, 4.5, 0, 0, -0.554 * kSecond, 0.219e-6}, wgs72, wgs84},
      {"Bursa_Wolf", {0, 0, 4.5, 0, 0, -0.554 * kSecond, 0.219e-6}, wgs72, wgs84},
      {"Molodensky_Badekas",
       {-270.933, 115.599, -360.226, -5.266 * kSecond, -1.238 * kSecond, 2.381 * kSecond, -5.109e-6,
        2464351.59, -5783466.61, 974809.81},
       {2550408.96, -5749912.26, 1054891.11},
       {2550138.46, -5749799.87, 1054530.82}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.method);
    // The examples are geocentric, and X, Y, Z do not depend on a spheroid. Any two will do,
    // provided that the start is expressed on the first and the expected end on the second.
    const Triple start = kWgs84.Geographic(c.from);
    const Triple end = Convert(c.method, c.values, start);
    ExpectWithin(0.02, end, kInternational.Geographic(c.to));
    // The way back starts from the computed end, not the published one, so centimetre rounding in
    // the examples does not count and a micrometre can be asked for.
    ExpectWithin(1e-6, Convert(c.method, c.values, end, false), start);
  }
}

// Three quarter turns of the frame, about x, y and z in that order, take (X, Y, Z) to (Z, -Y, X).
TEST(Geocentric, RotationsAreNotTakenAsSmall) {
  // A matrix for small angles would put 1.571 for the sine and 1 for the cosine, where a quarter
  // turn has 1 and 0.
  const Values values = {0, 0, 0, kHalfPi, kHalfPi, kHalfPi};
  ExpectWithin(1e-6, Convert("Coordinate_Frame", values, kWgs84.Geographic({4e6, 2e6, 4.5e6})),
               kInternational.Geographic({4.5e6, -2e6, 4e6}));
}

TEST(Molodensky, ApproachesTheTranslationAndLeavesAPolesLongitude) {
  const Values values = {84.87, 96.49, 116.95};
  // The tolerances are in metres. The abridged formulas leave out more, so they may stray further
  // from the rigorous translation.
  for (const auto& [method, metres] :
       {std::pair{"Molodensky", 0.02}, {"Molodensky_Abridged", 0.4}}) {
    for (const Triple start : {Triple{0.037, 0.939, 73}, {-2.5, -0.4, 500}}) {
      const Triple end = Convert(method, values, start);
      ExpectWithin(metres, end, Convert("Geocentric_Translation", values, start));
      ExpectWithin(0.03, Convert(method, values, end, false), start);
    }
    // The longitude shift is divided by the cosine of the latitude, which is almost 0 here. The
    // longitude must come back exactly as given.
    EXPECT_EQ(Convert(method, values, {1, kHalfPi, 0})[0], 1);
  }
}

TEST(AngleOffsets, WrapLongitudesAndStopAtAPole) {
  Values values = {};
  values[KX_SLOT_LONGITUDE_OFFSET] = 0.25;
  values[KX_SLOT_LATITUDE_OFFSET] = 0.125;
  values[KX_SLOT_LONGITUDE_ROTATION] = 0.5;
  const Triple start = {3, 1.5, 7};
  // The longitude 3 + 0.25 passes pi and wraps to about -3.033. The latitude 1.5 + 0.125 = 1.625
  // passes the pole and is held at pi/2, so such a point cannot be recovered by the inverse.
  EXPECT_EQ(Convert("Geographic_2D_Offset", values, start), (Triple{3.25 - kTwoPi, kHalfPi, 7}));
  EXPECT_EQ(Convert("Geographic_2D_Offset", values, start, false), (Triple{2.75, 1.375, 7}));
  for (const bool forward : {true, false}) {
    EXPECT_EQ(Convert("Longitude_Rotation", values, start, forward),
              (Triple{3.5 - kTwoPi, 1.5, 7}));
    EXPECT_EQ(Convert("Unit_Change", values, start, forward), start);
  }
}

TEST(HeightOffsets, ApplyTheFactorsInTheirOwnOrder) {
  // The point is given in degrees, with the unit's size in radians passed beside it, while the
  // angles in values are already in radians.
  const auto convert = [](kx_vtmethod_fn function, const Values& values, double factor2,
                          double height, double lon = 9 + 38 / 60.0) {
    const double point[] = {lon, 47 + 20 / 60.0};
    EXPECT_EQ(function(nullptr, kWgs84.Pair().data(), kRadiansPerDegree, 0, 1, factor2,
                       values.data(), 1, point, &height),
              1);
    return height;
  };
  const auto* offset = kx_vtmethlist_entry_from_name("Vertical_Offset");
  const auto* slope = kx_vtmethlist_entry_from_name("Vertical_Offset_and_Slope");
  // Forward, the offset comes before the factor: (10 + 1) * 2 = 22. The inverse gets the same
  // factor, not its reciprocal, and applies it first: 22 * 2 - 1 = 43. The slope method scales
  // before it adds: 10 * 2 + 1 = 21.
  EXPECT_EQ(convert(offset->forward, {1}, 2, 10), 22);
  EXPECT_EQ(convert(offset->inverse, {1}, 2, 22), 43);
  EXPECT_EQ(convert(slope->forward, {1}, 2, 10), 21);

  // From LN02 to EVRF2000.
  const OwnedObject definition(kx_factory_verttran(5431));
  const auto value = [&](int slot) {
    return kx_parameter_value(kx_verttran_parameters(definition.get())[slot]);
  };
  // This fills the first slot, so the offset has to be the first parameter. The definition holds
  // its angles in degrees and its inclinations in seconds, which the loops below turn into
  // radians.
  Values swiss = {value(KX_SLOT_VERTICAL_OFFSET)};
  for (const int slot : {KX_SLOT_LONGITUDE_OF_EVALUATION, KX_SLOT_LATITUDE_OF_EVALUATION}) {
    swiss[slot] = value(slot) * kRadiansPerDegree;
  }
  for (const int slot : {KX_SLOT_INCLINATION_NORTH, KX_SLOT_INCLINATION_EAST}) {
    swiss[slot] = value(slot) * kSecond;
  }
  const double height = convert(slope->forward, swiss, 1, 473);
  EXPECT_NEAR(height, 472.69, 0.002);
  EXPECT_NEAR(convert(slope->inverse, swiss, 1, height), 473, 1e-12);

  // A plane that rises eastwards does so along the parallel of the point.
  Values eastwards = {};
  // The point of evaluation stays at 0, 0, so a quarter of the equator, shortened by the cosine of
  // the point's latitude, gives a rise of about 6.79 m.
  eastwards[KX_SLOT_INCLINATION_EAST] = 1e-6;
  EXPECT_NEAR(convert(slope->forward, eastwards, 1, 0, 90),
              1e-6 * kWgs84.a * kHalfPi * std::cos((47 + 20 / 60.0) * kRadiansPerDegree), 1e-12);

  Values pacific = swiss;
  // From 179 to -179 is a step of 2 degrees east, not 358 west, so the height must equal that of
  // going from 10 to 12.
  swiss[KX_SLOT_LONGITUDE_OF_EVALUATION] = 10 * kRadiansPerDegree;
  pacific[KX_SLOT_LONGITUDE_OF_EVALUATION] = 179 * kRadiansPerDegree;
  EXPECT_NEAR(convert(slope->forward, pacific, 1, 473, -179),
              convert(slope->forward, swiss, 1, 473, 12), 1e-9);
}

TEST(PlaneAdjustments, InvertUnlessSingular) {
  using Point = std::array<double, 2>;
  // For the point (2, 4) the first six give 2*2 + 4 + 10 = 18 and -2 + 3*4 - 5 = 5. The second
  // method also divides by 0.5*2 + 0.75*4 + 1 = 5, which gives 3.6 and 1.
  const double coefficients[] = {2, 1, 10, -1, 3, -5, 0.5, 0.75};
  // The determinant is 1*4 - 2*2 = 0, so there is no inverse.
  const double singular[] = {1, 2, 0, 2, 4, 0, 0, 0};
  for (const auto& [code, expected] : {std::pair{119624, Point{18, 5}}, {119625, Point{3.6, 1}}}) {
    const OwnedObject method(kx_htmethlist_htmethod_from_code(code, nullptr));
    const OwnedObject identity(kx_array_htmethod_defaults(method.get()));
    Point point = {2, 4};
    // The default coefficients must leave the point alone, or the expected values below would not
    // be met.
    kx_htmethod_forward(method.get())(nullptr, identity->values, 1, point.data());
    EXPECT_EQ(kx_htmethod_forward(method.get())(nullptr, coefficients, 1, point.data()), 1);
    // A refused inverse must not touch the point, which is why the comparison comes after it.
    EXPECT_EQ(kx_htmethod_inverse(method.get())(nullptr, singular, 1, point.data()), 0);
    EXPECT_EQ(point, expected);
    EXPECT_EQ(kx_htmethod_inverse(method.get())(nullptr, coefficients, 1, point.data()), 1);
    EXPECT_NEAR(point[0], 2, 1e-14);
    EXPECT_NEAR(point[1], 4, 1e-14);
  }
}

}  // namespace
}  // namespace tabrinx
