#include "coordsys/projections/methods.h"

#include <set>

#include "tests/coordsys/projections/projection_suite.h"

namespace tabrinx {
namespace {

// The test of each family sees to it that all of the family go through the suite.
TEST(ProjectionMethods, EveryProjectionIsInAFamilyAndHasItsFunctions) {
  const std::multiset<int> known = {
#define KX_PROJECTION(code, name, version) code,
#include "coordsys/projections/projections.def"
#undef KX_PROJECTION
  };
  std::multiset<int> inFamilies;
  for (const std::vector<int>& family : ProjectionFamilies()) {
    inFamilies.insert(family.begin(), family.end());
  }
  EXPECT_EQ(known.size(), 78u);
  EXPECT_EQ(inFamilies, known);

  for (const int code : known) {
    const ProjectionMethod method = MethodOfProjection(code);
    EXPECT_TRUE(method.forward && method.inverse && method.check && method.horizon_gcs &&
                method.horizon_pcs && method.properties && method.parameter_list)
        << code;
  }
}

}  // namespace
}  // namespace tabrinx
