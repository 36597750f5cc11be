/*
 * Checks that the list of projections, the families and the table of methods agree, and that
 * projection names from other systems lead to the same maps as the library's own. The first test
 * draws its codes from the definition list through a macro, so a projection added there fails here
 * until it has a family and its functions. The second builds two maps for each row, one under each
 * name, and compares one projected point.
 */
#include "coordsys/projections/methods.h"

#include <set>

#include "tests/coordsys/objects/sample_definitions.h"
#include "tests/coordsys/projections/projection_suite.h"

namespace tabrinx {
namespace {

// The test of each family sees to it that all of the family go through the suite.
TEST(ProjectionMethods, EveryProjectionIsInAFamilyAndHasItsFunctions) {
  // A multiset keeps repeats: a code placed in two families would count twice and fail the
  // comparison, which a set would hide.
  const std::multiset<int> known = {
#define KX_PROJECTION(code, name, version) code,
#include "coordsys/projections/projections.def"
#undef KX_PROJECTION
  };
  std::multiset<int> inFamilies;
  for (const std::vector<int>& family : ProjectionFamilies()) {
    inFamilies.insert(family.begin(), family.end());
  }
  // Pinned separately, since a code lost from both sides would leave them equal.
  EXPECT_EQ(known.size(), 78u);
  EXPECT_EQ(inFamilies, known);

  for (const int code : known) {
    const ProjectionMethod method = MethodOfProjection(code);
    EXPECT_TRUE(method.forward && method.inverse && method.check && method.horizon_gcs &&
                method.horizon_pcs && method.properties && method.parameter_list)
        << code;
  }
}

// The names of the open standard for well-known text.
TEST(ProjectionNames, OfOtherSystemsMeanTheSameMaps) {
  const ParameterValues origin = {{"latitude_of_origin", 46.5}, {"central_meridian", 3}};
  const auto with = [&](ParameterValues more) {
    more.insert(origin.begin(), origin.end());
    return more;
  };
  // The second row gives the parallels as 49 and 44 and its counterpart as 44 and 49, so their
  // order must not matter.
  const struct {
    const char* name;
    ParameterValues parameters;
    const char* own;
    ParameterValues ownParameters;
  } cases[] = {
      {"Lambert_Conformal_Conic_1SP", with({{"scale_factor", 0.9}}), "Lambert_Conformal_Conic",
       with({{"Scale_Factor", 0.9}, {"Standard_Parallel_1", 46.5}})},
      {"Lambert_Conformal_Conic_2SP",
       with({{"standard_parallel_1", 49}, {"standard_parallel_2", 44}}), "Lambert_Conformal_Conic",
       with({{"Standard_Parallel_1", 44}, {"Standard_Parallel_2", 49}})},
      {"Oblique_Stereographic", with({{"scale_factor", 0.9}}), "Double_Stereographic",
       with({{"Scale_Factor", 0.9}})},
      {"Cassini_Soldner", origin, "Cassini", with({{"Scale_Factor", 1}})},
      {"VanDerGrinten", {{"central_meridian", 3}}, "Van_der_Grinten_I", {{"Central_Meridian", 3}}},
  };
  for (const auto& c : cases) {
    const TestMap map(c.name, c.parameters);
    const Pair point = TestMap(c.own, c.ownParameters).Forward({5, 48});
    // The tolerance is zero because both names must run the same calculation on the same numbers.
    EXPECT_TRUE(IsNear(map.Forward({5, 48}), point, 0)) << c.name;
    EXPECT_NE(Written(map.get()).find(c.name), std::string::npos);
  }
  // Each has a parameter that the map of the similar name does not heed.
  for (const char* name : {"Mercator_1SP", "Mercator_2SP", "Lambert_Conformal_Conic_2SP_Belgium"}) {
    EXPECT_ANY_THROW(TestMap(name, with({{"standard_parallel_1", 46.5}}))) << name;
  }
}

}  // namespace
}  // namespace tabrinx
