/*
 * Checks projected, compound and vertical coordinate systems through their public interfaces,
 * mostly against built-in definitions. A typical test takes a definition text, swaps one fragment
 * with Replaced, has it parsed, and then reads the grid, horizon or factory code of the result.
 * Because Replaced works on exact fragments, the tests depend on how the built-in texts are
 * spelled. Later checks in a test often rely on the state left by earlier ones, including calls
 * that had to fail without changing anything.
 */
#include "coordsys/database/factory.h"
#include "coordsys/geodesy/angles.h"
#include "system/references/projected_coordinate_system.h"
#include "system/references/spatial_reference_environment.h"
#include "system/references/vertical_coordinate_system.h"
#include "system/result_codes.h"
#include "tests/system/references/reference_helpers.h"

namespace tabrinx {
namespace {

using Projected = InterfacePtr<ProjectedCoordinateSystem>;
using Vertical = InterfacePtr<VerticalCoordinateSystem>;

constexpr int32_t kUtm33 = 32633;
constexpr int32_t kWebMercator = 3857;
constexpr int32_t kFoot = 9002;
constexpr int32_t kGrad = 9105;

// Changes the first match only. If the fragment is missing, find returns npos and replace throws,
// so a test cannot go on quietly with an unaltered definition.
std::string Replaced(std::string text, const std::string& from, const std::string& to) {
  return text.replace(text.find(from), from.size(), to);
}

Projected FromCode(int32_t code) {
  InterfacePtr<IProjectedCoordinateSystem> system;
  EXPECT_EQ(
      MakeObject<SpatialReferenceEnvironment>()->CreateProjectedCoordinateSystem(code, &system),
      S_OK);
  return system;
}

// The factory hands out a plain IUnit, and the return statement converts it to the linear or
// angular interface that the caller names.
template <class UnitInterface>
InterfacePtr<UnitInterface> UnitOf(int32_t code) {
  return Get<InterfacePtr<IUnit>>(MakeObject<SpatialReferenceEnvironment>(),
                                  &ISpatialReferenceFactory::CreateUnit, code);
}

int32_t CodeOf(const InterfacePtr<ISpatialReferenceInfo>& system) {
  return Get<int32_t>(system, &ISpatialReferenceInfo::GetFactoryCode);
}

WKSEnvelope HorizonOf(const Projected& system) {
  WKSEnvelope box;
  VARIANT_BOOL inclusive;
  IUnknown* shape;
  EXPECT_EQ(system->GetHorizon(&box, &inclusive, &shape), S_OK);
  return box;
}

// The result code is not checked here, so a caller that must know whether there is a grid has to
// ask HasXYPrecision as well.
std::array<double, 3> GridOf(const Projected& system) {
  std::array<double, 3> grid;
  system->GetXYOriginAndScale(&grid[0], &grid[1], &grid[2]);
  return grid;
}

double ToleranceOf(const Projected& system) {
  return Get<double>(system, &ISpatialReferenceTolerance::GetXYTolerance);
}

TEST(Projected, IsTheSameByCodeAndByText) {
  const Projected byCode = FromCode(kUtm33);
  const Projected byText = ReferenceOf(TextOf(kUtm33));
  EXPECT_EQ(byCode->IsEqual(byText, nullptr), S_OK);
  EXPECT_EQ(byCode->IsPrecisionEqual(byText, nullptr), S_OK);
  EXPECT_EQ(CodeOf(byText), kUtm33);
  EXPECT_EQ(Exported(byCode), TextOf(kUtm33));
  // The next code is the neighbouring UTM zone, which differs in its central meridian: 21 degrees
  // instead of 15.
  EXPECT_EQ(byCode->IsEqual(FromCode(kUtm33 + 1), nullptr), S_FALSE);

  const auto geographic = Get<InterfacePtr<IGeographicCoordinateSystem>>(
      byCode, &IProjectedCoordinateSystem::get_GeographicCoordinateSystem);
  EXPECT_EQ(CodeOf(geographic), 4326);
  // A system cannot turn into another kind, neither by Assign nor by importing a valid geographic
  // text. Both refusals must leave byCode as it was, since the comparisons below still use it.
  EXPECT_EQ(byCode->Assign(InterfacePtr<IClone>(geographic)), E_INVALIDARG);
  EXPECT_EQ(byCode->ImportFromText(FromUtf8(TextOf(4326)), nullptr), E_INVALIDARG);

  // Only the name of the projected system changes, to "Own_Zone_33N", so the strict comparison
  // fails and the one that ignores names succeeds.
  const Projected renamed = ReferenceOf(Replaced(TextOf(kUtm33), "WGS_1984_UTM", "Own"));
  EXPECT_EQ(byCode->IsEqual(renamed, nullptr), S_FALSE);
  EXPECT_EQ(byCode->IsEqualIgnoringNames(renamed, nullptr), S_OK);
  EXPECT_EQ(byCode->IsEqualIgnoringNames(FromCode(kUtm33 + 1), nullptr), S_FALSE);
  // A null system counts as a different one and not as an error.
  EXPECT_EQ(byCode->IsEqualIgnoringNames(nullptr, nullptr), S_FALSE);
}

TEST(Projected, DefaultGridBeginsAtTheCornerOfTheMap) {
  // The origin lies a little outside the map. The south pole of UTM is at -0.9996 * 10001965.729 =
  // -9997964.9 and the grid begins at -9998100. The web map begins at -6378137 * pi = -20037508.3
  // and its grid at -20037700.
  EXPECT_EQ(GridOf(FromCode(kUtm33)), (std::array{-5120900.0, -9998100.0, 10000.0}));
  EXPECT_EQ(GridOf(FromCode(kWebMercator)), (std::array{-20037700.0, -30241100.0, 10000.0}));
  EXPECT_EQ(ToleranceOf(FromCode(kUtm33)), 0.001);

  // Only the unit is replaced. 10000 steps per metre become 10000 * 0.3048 = 3048 per foot, so the
  // resolution asked for in metres is still 0.0001.
  const Projected feet =
      ReferenceOf(Replaced(TextOf(kUtm33), R"("Meter",1.0)", R"("Foot",0.3048)"));
  EXPECT_NEAR(GridOf(feet)[2], 3048, 1e-9);
  EXPECT_DOUBLE_EQ(Get<double>(feet, &ISpatialReferenceResolution::GetXYResolution, VARIANT_TRUE),
                   0.0001);
  EXPECT_EQ(ToleranceOf(feet), 0.001 / 0.3048);
  // The scale is the reciprocal of the resolution: 1 / 0.5 = 2. A negative resolution is refused.
  ASSERT_EQ(feet->SetXYResolution(VARIANT_FALSE, 0.5), S_OK);
  EXPECT_EQ(GridOf(feet)[2], 2);
  EXPECT_EQ(feet->SetXYResolution(VARIANT_FALSE, -1), E_INVALIDARG);
  // A scale of 4 means a resolution of 0.25, and the tolerance then reads twice that.
  feet->SetXYOriginAndScale(0, 0, 4);
  EXPECT_EQ(ToleranceOf(feet), 0.5) << "raised to the new minimum";
}

TEST(Projected, SparesTheDefaultGridForACallerWhoHasOne) {
  const std::string text = TextOf(kUtm33) + "," + kVerticalInFeet;
  InterfacePtr<ISpatialReference> spared;
  // With kSetByCaller the system arrives without an XY grid. Once both systems are given the same
  // one, nothing may tell them apart, the tolerance included.
  ASSERT_EQ(CreateSpatialReference(FromUtf8(text), &spared, XYGrid::kSetByCaller), S_OK);
  EXPECT_EQ(spared->HasXYPrecision(nullptr), S_FALSE);

  const InterfacePtr<ISpatialReference> usual = ReferenceOf(text);
  for (const auto& reference : {spared, usual}) {
    ASSERT_EQ(reference->SetXYOriginAndScale(-1000, -2000, 1e5), S_OK);
  }
  EXPECT_EQ(spared->IsPrecisionEqual(usual, nullptr), S_OK);
  EXPECT_EQ(ToleranceOf(spared), ToleranceOf(usual));
}

TEST(Projected, LowPrecisionGridLiesAroundTheMiddleOfTheMap) {
  const Projected system = FromCode(kUtm33);
  system->SetIsHighPrecision(VARIANT_FALSE);
  ASSERT_EQ(system->SetDefaultXYDomain(), S_OK);
  // The grid spans 2 * 1073741.8225 = 2147483.645 metres, which at 1000 steps per metre is just
  // under 2^31 steps. Half of it lies on each side of the middle, which is the false easting of
  // 500000 and the equator.
  EXPECT_NEAR(GridOf(system)[0], 500000 - 1073741.8225, 0.00051);
  EXPECT_NEAR(GridOf(system)[1], -1073741.8225, 0.00051);
  EXPECT_EQ(GridOf(system)[2], 1000);

  // A map smaller than the grid: 0.01 of the usual 5,623 km to the west and 10,002 km to the south.
  system->put_ScaleFactor(0.01);
  ASSERT_EQ(system->SetXYDomain(NaNDouble, 0, 0, 0), S_OK);  // Falls back to the default.
  // The map's corner is now near 500000 - 56230 = 443770 and -100020. The grid begins slightly
  // outside that corner and no longer half its own width away from the middle.
  EXPECT_EQ(GridOf(system), (std::array{443500.0, -100300.0, 1000.0}));
}

TEST(Projected, MapWithoutAnExtentHasNoGridUntilItIsGivenOne) {
  // A standard parallel at the pole scales the Mercator map by cos 90° = 0, which leaves it no
  // extent to derive a grid from.
  const Projected system =
      ReferenceOf(Replaced(TextOf(kWebMercator), R"(Parallel_1",0.0)", R"(Parallel_1",90.0)"));
  EXPECT_EQ(system->HasXYPrecision(nullptr), S_FALSE);
  EXPECT_EQ(system->SetDefaultXYDomain(), kErrNotSupported);
  // A resolution alone is not enough, since the origin would have to come from the map.
  // SetXYOriginAndScale below brings all three numbers and therefore works.
  EXPECT_EQ(system->SetXYResolution(VARIANT_TRUE, 1), kErrNotSupported);
  EXPECT_TRUE(HorizonOf(system).IsEmpty());
  ASSERT_EQ(system->SetXYOriginAndScale(-5, -6, 100), S_OK);
  EXPECT_EQ(GridOf(system), (std::array{-5.0, -6.0, 100.0}));

  // Distances of about 1e7 metres times 1e305 exceed the largest double, about 1.8e308, so the map
  // has no finite extent although the text itself is accepted.
  const Projected overflowing = ReferenceOf(Replaced(TextOf(kUtm33), "0.9996", "1e305"));
  EXPECT_EQ(overflowing->HasXYPrecision(nullptr), S_FALSE);
  // The point starts with real coordinates to show that GetNorthPole empties it when there is no
  // pole to give.
  WKSPoint pole(1, 2);
  EXPECT_EQ(overflowing->GetNorthPole(&pole), S_FALSE);
  EXPECT_TRUE(pole.IsEmpty());
}

TEST(Projected, NumbersWithoutSenseGiveAFiniteGridOrNone) {
  // The false easting, the central meridian, the scale, the axis, the flattening and the unit.
  for (const char* number :
       {",500000.0]", ",15.0]", ",0.9996]", ",6378137.0,", ",298.257223563]", ",1.0]"}) {
    // The values cover zero, a wrong sign, results that underflow or overflow, and with 1e999 a
    // number that does not fit a double at all.
    for (const char* bad : {"0", "-1", "1e-300", "1e300", "-1.7e308", "1e999"}) {
      // The delimiters at both ends are kept, so ",15.0]" becomes ",-1]" and only the number
      // changes.
      const std::string from = number;
      const std::string text =
          Replaced(TextOf(kUtm33), from, from.front() + std::string(bad) + from.back());
      InterfacePtr<ISpatialReference> reference;
      // Refusing the text is a valid outcome. The checks below bind only the systems that were
      // accepted.
      if (FAILED(CreateSpatialReference(FromUtf8(text), &reference))) continue;
      const auto [x, y, scale] = GridOf(reference);
      // This holds in both directions: a system that reports a grid must have finite numbers and a
      // scale of at least 1, and one that reports none must not look as if it had them.
      EXPECT_EQ(std::isfinite(x) && std::isfinite(y) && scale >= 1,
                reference->HasXYPrecision(nullptr) == S_OK)
          << text;
      const WKSEnvelope box = HorizonOf(reference);
      // The width is tested and not just the edges, because two finite edges such as -1.5e308 and
      // 1.5e308 still have an infinite difference.
      EXPECT_TRUE(box.IsEmpty() || std::isfinite(box.xmax - box.xmin)) << text;
    }
  }
}

TEST(Projected, WorldMapsGetAGridAroundTheirHorizon) {
  for (const char* projection : {"Robinson", "Loximuthal", "Winkel_Tripel", "Goode_Homolosine",
                                 "Berghaus_Star", "Cube", "Fuller"}) {
    for (const std::string value : {"1", "90", "-1e300"}) {
      // The definition begins with the end of the PROJECTION element, since the fragment it
      // replaces includes the closing quote and bracket. The parameters then follow as siblings.
      std::string definition = projection + std::string("\"]");
      for (const char* name : {"Standard_Parallel_1", "Option", "XY_Plane_Rotation"}) {
        definition += ",PARAMETER[\"" + std::string(name) + "\"," + value + "]";
      }
      std::string text = Replaced(TextOf(kUtm33), "Transverse_Mercator\"]", definition);
      text = Replaced(text, "Latitude_Of_Origin\",0.0", "Latitude_Of_Origin\"," + value);
      SCOPED_TRACE(text);
      const InterfacePtr<ISpatialReference> reference = ReferenceOf(text);
      ASSERT_TRUE(reference);
      // For the huge negative value it is enough that the system can be created. Its horizon and
      // domain are not compared.
      if (value == "-1e300") continue;
      const WKSEnvelope box = HorizonOf(reference);
      double xmin, xmax, ymin, ymax;
      ASSERT_EQ(reference->GetXYDomain(&xmin, &xmax, &ymin, &ymax), S_OK);
      // The domain has to contain the whole horizon, or points on the map would fall outside the
      // grid.
      EXPECT_TRUE(xmin <= box.xmin && box.xmax <= xmax && ymin <= box.ymin && box.ymax <= ymax);
    }
  }
}

TEST(Projected, ChangedParameterMakesAnotherSystem) {
  const Projected original = FromCode(kUtm33);
  // The test alters a clone, so it can also show that changes do not reach the system it was
  // cloned from.
  const Projected system = CloneObject(original.Get());
  const double west = HorizonOf(system).xmin;
  // NaN is an invalid value, while a parameter that this projection does not have is unsupported.
  // After these failures the clone must still equal the original.
  EXPECT_EQ(system->put_FalseEasting(NaNDouble), E_INVALIDARG);
  EXPECT_EQ(system->put_LongitudeOfOrigin(3), kErrNotSupported);
  EXPECT_EQ(system->put_Azimuth(3), kErrNotSupported);
  EXPECT_EQ(system->IsEqual(original, nullptr), S_OK);

  ASSERT_EQ(system->put_FalseEasting(600000), S_OK);
  EXPECT_EQ(Get<double>(system, &IProjectedCoordinateSystem::get_FalseEasting), 600000);
  EXPECT_EQ(Get<double>(original, &IProjectedCoordinateSystem::get_FalseEasting), 500000);
  // With another false easting the system is no longer the one that 32633 stands for, so the code
  // drops to 0.
  EXPECT_EQ(CodeOf(system), 0);
  EXPECT_EQ(system->IsEqual(original, nullptr), S_FALSE);
  // The horizon was already read before the change, so a stale value would show here. Moving the
  // false easting from 500000 to 600000 shifts the west edge by the same 100000.
  EXPECT_NEAR(HorizonOf(system).xmin, west + 100000, 1e-6);
  EXPECT_NEAR(Get<WKSPoint>(system, &IProjectedCoordinateSystem4::GetSouthPole).x, 600000, 1e-6);

  ASSERT_EQ(system->Assign(original), S_OK);
  EXPECT_EQ(HorizonOf(system).xmin, west);
}

// Each definition holds one of the parameters in place of the latitude of origin, and every getter
// in the table is tried on it. Only the getter of the same row may find the 7, which exposes two
// accessors that are mixed up.
TEST(Projected, EveryAccessorReachesItsParameter) {
  using System = IProjectedCoordinateSystem3;
  const struct {
    const char* name;
    HRESULT (System::*get)(double*);
  } rows[] = {
      {"Latitude_Of_1st_Point", &System::get_LatitudeOf1stPoint},
      {"Latitude_Of_2nd_Point", &System::get_LatitudeOf2ndPoint},
      {"Longitude_Of_1st_Point", &System::get_LongitudeOf1stPoint},
      {"Longitude_Of_2nd_Point", &System::get_LongitudeOf2ndPoint},
      {"Standard_Parallel_1", &System::get_StandardParallel1},
      {"Standard_Parallel_2", &System::get_StandardParallel2},
      {"Pseudo_Standard_Parallel_1", &System::get_PseudoStandardParallel1},
      {"Central_Parallel", &System::get_CentralParallel},
      {"Latitude_Of_Origin", &System::get_LatitudeOfOrigin},
      {"Longitude_Of_Center", &System::get_LongitudeOfCenter},
      {"Latitude_Of_Center", &System::get_LatitudeOfCenter},
      {"Azimuth", &System::get_Azimuth},
      {"X_Scale", &System::get_XScale},
      {"Y_Scale", &System::get_YScale},
      {"XY_Plane_Rotation", &System::get_XYPlaneRotation},
      {"Height", &System::get_Height},
  };
  for (const auto& held : rows) {
    const InterfacePtr<System> system = ReferenceOf(
        Replaced(TextOf(kUtm33), R"(Latitude_Of_Origin",0.0)", held.name + std::string("\",7.0")));
    for (const auto& asked : rows) {
      // Starting from -1 shows that a getter which fails leaves its output untouched.
      double value = -1;
      EXPECT_EQ(std::invoke(asked.get, system.Get(), &value),
                &asked == &held ? S_OK : kErrNotSupported);
      EXPECT_EQ(value, &asked == &held ? 7 : -1) << asked.name << " of " << held.name;
    }
  }
}

TEST(Projected, KeepsItsMapInOtherUnits) {
  const Projected system = FromCode(kUtm33);
  WKSPoint inMeters(18, 45);
  ASSERT_EQ(system->Forward(1, &inMeters), S_OK);
  ASSERT_EQ(system->ChangeUnits(UnitOf<ILinearUnit>(kFoot), UnitOf<IAngularUnit>(kGrad)), S_OK);
  EXPECT_EQ(CodeOf(system), 0);
  // This is the same place as before in grads: 18 * 10 / 9 = 20 and 45 * 10 / 9 = 50.
  WKSPoint inFeet(20, 50);
  ASSERT_EQ(system->Forward(1, &inFeet), S_OK);
  EXPECT_LT((inFeet * 0.3048).Distance(inMeters), 1e-6);
  // The expected value is 0.9996 * 10001965.729, the scaled quarter meridian in metres.
  EXPECT_NEAR(Get<WKSPoint>(system, &IProjectedCoordinateSystem4::GetNorthPole).y * 0.3048,
              9997964.943, 0.001);

  const auto meridian = [&](VARIANT_BOOL inDegrees) {
    return Get<double>(system, &IProjectedCoordinateSystem::get_CentralMeridian, inDegrees);
  };
  // 270 degrees are 300 grads. The system's own unit gives the value back as it was set, while the
  // answer in degrees is wrapped to 270 - 360 = -90.
  system->put_CentralMeridian(VARIANT_TRUE, 270);
  EXPECT_NEAR(meridian(VARIANT_FALSE), 300, 1e-11);
  EXPECT_NEAR(meridian(VARIANT_TRUE), -90, 1e-11);
}

TEST(Projected, ConvertsPoints) {
  const Projected system = FromCode(kWebMercator);
  WKSPoint points[] = {{-90, 0}, {}};
  // An empty point stays empty and makes the call return S_FALSE, but the other point is still
  // converted.
  EXPECT_EQ(system->Forward(2, points), S_FALSE);
  EXPECT_NEAR(points[0].x, -6378137 * kHalfPi, 1e-6);
  EXPECT_TRUE(points[1].IsEmpty());
  WKSPoint again = points[0];
  EXPECT_EQ(system->Inverse(1, points), S_OK);
  EXPECT_NEAR(points[0].x, -90, 1e-12);
  // With the left edge at longitude 0, the same point comes back as -90 + 360 = 270.
  EXPECT_EQ(system->InverseWithLeftLongitude(0, 1, &again), S_OK);
  EXPECT_NEAR(again.x, 270, 1e-12);
}

TEST(Projected, TellsTheShapeOfItsMap) {
  const Projected utm = FromCode(kUtm33);
  const Projected web = FromCode(kWebMercator);
  WKSPoint pole;
  VARIANT_BOOL flag;
  // On a Mercator map the poles lie at infinity, so there is no point to return.
  EXPECT_EQ(web->GetNorthPole(&pole), S_FALSE);
  EXPECT_EQ(web->get_PropertyFlag200(&flag), S_OK);
  EXPECT_EQ(utm->get_PropertyFlag200(&flag), S_FALSE);
  EXPECT_EQ(utm->get_PropertyFlag1000(&flag), S_OK);
  EXPECT_EQ(Get<int32_t>(utm, &IProjectedCoordinateSystem4::get_SouthPoleKind), KX_POLE_ON_OUTLINE);
  EXPECT_NEAR(Get<double>(utm, &IProjectedCoordinateSystem4::get_CentralLongitude), 15, 1e-12);
  EXPECT_EQ(utm->get_PropertyFlag100(&flag), S_FALSE);
  EXPECT_EQ(web->GetSouthPole(&pole), S_FALSE);
  ASSERT_EQ(utm->GetSouthPole(&pole), S_OK);
  EXPECT_NEAR(pole.x, 500000, 1e-3);
  EXPECT_NEAR(pole.y, -0.9996 * 10001965.729, 1e-2);  // The quarter meridian, to scale.

  WKSPoint point(16, 30);
  utm->Forward(1, &point);
  const auto convergence = [&](WKSPoint at, VARIANT_BOOL west) {
    return Get<double>(utm, &IProjectedCoordinateSystem5::GetConvergenceAngle, at.x, at.y, west);
  };
  EXPECT_NEAR(convergence(point, VARIANT_TRUE), 0.5,
              1e-4);  // The longitude difference times sin 30°.
  EXPECT_NEAR(convergence(point, VARIANT_FALSE), -0.5, 1e-4);
  // The map's east edge is near 6.1 million metres, so this point lies off the map. The call
  // succeeds and the angle is NaN.
  EXPECT_TRUE(std::isnan(convergence({9e6, 0}, VARIANT_TRUE)));
}

// A system without a vertical part answers S_OK with a null pointer, so callers may test the
// result directly.
Vertical VerticalOf(const Projected& system) {
  return Get<InterfacePtr<IVerticalCoordinateSystem>>(
      system, &ISpatialReference3::GetVerticalCoordinateSystem);
}

TEST(Compound, KeepsItsVerticalPartThroughText) {
  const std::string text = TextOf(kUtm33) + "," + kVerticalInFeet;
  const Projected plain = FromCode(kUtm33);
  const Projected system = ReferenceOf(text);
  EXPECT_EQ(Exported(system), text);
  EXPECT_EQ(Get<double>(system, &ISpatialReferenceTolerance::GetZTolerance), 0.001 / 0.3048);
  IClone* other = plain;
  // The option decides whether the vertical part counts. The horizontal parts are the same here.
  EXPECT_EQ(system->IsEqualCoordinateSystemWithOption(other, VARIANT_TRUE, nullptr), S_FALSE);
  EXPECT_EQ(system->IsEqualCoordinateSystemWithOption(other, VARIANT_FALSE, nullptr), S_OK);

  ASSERT_EQ(plain->ImportFromText(FromUtf8(text), nullptr), S_OK);
  EXPECT_EQ(plain->IsEqual(system, nullptr), S_OK);
  // Importing a text without a vertical part removes the one that was there.
  ASSERT_EQ(plain->ImportFromText(FromUtf8(TextOf(kUtm33)), nullptr), S_OK);
  EXPECT_FALSE(VerticalOf(plain));

  // A clone shares the vertical object, whereas Assign gives the target a separate one with the
  // same content.
  EXPECT_EQ(VerticalOf(CloneObject(system.Get())).Get(), VerticalOf(system).Get());
  plain->Assign(system);
  EXPECT_NE(VerticalOf(plain).Get(), VerticalOf(system).Get());
  EXPECT_EQ(Exported(plain), text);
}

TEST(Compound, UnitOfZMakesAVerticalSystem) {
  const Projected system = FromCode(kUtm33);
  // A height unit needs a vertical system to belong to, so one with placeholder names is created.
  // Passing null later removes it again.
  ASSERT_EQ(system->SetZCoordinateUnit(UnitOf<ILinearUnit>(kFoot)), S_OK);
  EXPECT_EQ(
      Exported(system),
      TextOf(kUtm33) +
          R"(,VERTCS["Unknown VCS from Drumel Workstation",VDATUM["Unknown"],)"
          R"(PARAMETER["Vertical_Shift",0.0],PARAMETER["Direction",1.0],UNIT["Foot",0.3048]])");
  system->SetZCoordinateUnit(nullptr);
  EXPECT_EQ(Exported(system), TextOf(kUtm33));
}

Vertical VerticalFrom(const std::string& text) {
  InterfacePtr<ISpatialReferenceInfo> system;
  EXPECT_EQ(MakeObject<SpatialReferenceEnvironment>()->CreateFromWkt(FromUtf8(text), &system),
            S_OK);
  return system;
}

TEST(Vertical, LosesItsIdWhenItChanges) {
  constexpr int32_t kNavd88 = 5703;
  char text[KX_BUFFER_MAX];
  kx_vertcs_to_string_opts(OwnedObject(kx_factory_vertcs(kNavd88)).get(), 0, text);
  const Vertical original = VerticalFrom(text);
  ASSERT_EQ(CodeOf(original), kNavd88);

  const Vertical shifted = CloneObject(original.Get());
  EXPECT_EQ(shifted->put_VerticalShift(InfiniteDouble), E_INVALIDARG);
  EXPECT_EQ(shifted->IsEqual(original, nullptr), S_OK);
  ASSERT_EQ(shifted->put_VerticalShift(3.048), S_OK);
  EXPECT_EQ(CodeOf(shifted), 0);
  EXPECT_EQ(shifted->IsEqual(original, nullptr), S_FALSE);
  // Changing the unit converts the shift: 3.048 metres / 0.3048 = 10 feet.
  ASSERT_EQ(shifted->SetCoordinateUnit(UnitOf<ILinearUnit>(kFoot)), S_OK);
  EXPECT_DOUBLE_EQ(Get<double>(shifted, &IVerticalCoordinateSystem::get_VerticalShift), 10);

  ASSERT_EQ(shifted->Assign(original), S_OK);
  // Assigning a system to itself must not lose its contents.
  ASSERT_EQ(shifted->Assign(shifted), S_OK);
  EXPECT_EQ(CodeOf(shifted), kNavd88);
  ASSERT_EQ(shifted->SetAuthority(nullptr, 0, u"2"), S_OK);
  EXPECT_EQ(Get<int32_t>(shifted, &ISpatialReferenceAuthority::GetAuthorityCode), kNavd88);
  // Another unit alone is enough to lose the code, even with the shift unchanged.
  ASSERT_EQ(shifted->SetCoordinateUnit(UnitOf<ILinearUnit>(kFoot)), S_OK);
  EXPECT_EQ(CodeOf(shifted), 0);

  EXPECT_EQ(original->IsEqual(FromCode(kUtm33), nullptr), S_FALSE);
  EXPECT_EQ(original->Assign(FromCode(kUtm33)), E_INVALIDARG);
}

TEST(Vertical, HasOnlyTheParametersOfItsText) {
  // The direction 1.9 is cut to 1, where rounding would give 2. The text has no Vertical_Shift, so
  // that parameter can be neither read nor set below.
  const Vertical system =
      VerticalFrom(R"(VERTCS["Up",VDATUM["Sea"],PARAMETER["Direction",1.9],UNIT["Foot",0.3048]])");
  EXPECT_EQ(Get<int32_t>(system, &IVerticalCoordinateSystem::get_ValueDirection), 1);
  ASSERT_EQ(system->put_ValueDirection(-1), S_OK);
  EXPECT_EQ(Get<int32_t>(system, &IVerticalCoordinateSystem::get_ValueDirection), -1);
  double shift;
  EXPECT_EQ(system->get_VerticalShift(&shift), kErrNotSupported);
  EXPECT_EQ(system->put_VerticalShift(1), kErrNotSupported);
}

}  // namespace
}  // namespace tabrinx
