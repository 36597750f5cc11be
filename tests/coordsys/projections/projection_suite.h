// What must hold for every projection. The test of a family runs it over its own rows:
//
//   const ProjectionCase kCases[] = {{.projection = "Example", .parameters = {...}}, ...};
//   INSTANTIATE_PROJECTION_SUITE(Family, kCases);
//
// Each row is tried on a sphere and on an ellipsoid: round trips, the rim, a far central meridian,
// grads and feet, points and parameters without sense, and whether horizons, poles and extent agree
// with the forward function.
#pragma once

#include <span>
#include <vector>

#include "tests/coordsys/projections/test_map.h"

namespace tabrinx {

// A box of longitudes and latitudes in degrees, its edges included.
struct Area {
  double west = -180;
  double south = -90;
  double east = 180;
  double north = 90;
};

struct ProjectionCase {
  std::string projection;
  // All that the projection takes beside the false origin, in degrees and metres.
  ParameterValues parameters;
  // Where every point must come back from the map. One from -180 to 180 is for a map cut open along
  // that meridian, and each side of the cut must come back as itself unless `keepsRim` is false.
  Area area = {};
  // How near it must come back, in metres on the ground; and within a degree of a pole.
  double tolerance = 1e-6;
  double poleTolerance = tolerance;
  bool keepsRim = true;
  // How far in metres a valid point of the area may lie outside the outline and the extent, whose
  // edges are chords. Negative where the outline leaves out valid points by design.
  double outlineSlack = 1000;
  double extentSlack = 1;
  // False where the formulas are tied to one place on the Earth.
  bool movable = true;
  // False where a pole counts as a point but is drawn as the parallel just short of it.
  bool exactPoles = true;
};

void PrintTo(const ProjectionCase& row, std::ostream* out);
std::string CaseName(const testing::TestParamInfo<ProjectionCase>& info);

class ProjectionSuite : public testing::TestWithParam<ProjectionCase> {};

// The codes in the methods.def of each folder of coordsys/projections.
std::vector<std::vector<int>> ProjectionFamilies();
// Fails when a projection from the folder of the first row has no row.
void ExpectWholeFamily(std::span<const ProjectionCase> rows);

#define INSTANTIATE_PROJECTION_SUITE(family, rows)                             \
  TEST(family##Family, HasRowsForEveryProjection) { ExpectWholeFamily(rows); } \
  INSTANTIATE_TEST_SUITE_P(family, ProjectionSuite, testing::ValuesIn(rows), CaseName)

}  // namespace tabrinx
