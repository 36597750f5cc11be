// Nanoseconds a point through the projections, on arrays of 100,000 and on WGS 84. Where
// GeographicLib has the projection it is timed on the same points, and ours is to take at most 0.3
// of its time. To add a projection, add a row to the table.

#include <benchmark/benchmark.h>

#include <GeographicLib/AlbersEqualArea.hpp>
#include <GeographicLib/LambertConformalConic.hpp>
#include <GeographicLib/PolarStereographic.hpp>
#include <GeographicLib/TransverseMercator.hpp>
#include <functional>
#include <string>
#include <vector>

#include "coordsys/objects/systems/projection_driver.h"
#include "tests/coordsys/geodesy/fixtures.h"

namespace tabrinx {
namespace {

constexpr int kPoints = 100'000;

// Converts an array of pairs in place, in the direction KX_GEOG_TO_PROJ or KX_PROJ_TO_GEOG.
using Converter = std::function<void(std::vector<double>& points, int direction)>;

struct Row {
  std::string projection;
  std::vector<std::pair<const char*, double>> parameters;
  // The points lie in this box of degrees.
  double west = -180, south = -85, east = 180, north = 85;
  Converter yardstick = nullptr;
};

// `origin` is what the class takes before the point: the central meridian, or the hemisphere.
template <class Projection, class Origin>
Converter Yardstick(Projection projection, Origin origin) {
  return [=](std::vector<double>& points, int direction) {
    for (size_t i = 0; i < points.size(); i += 2) {
      double& x = points[i];
      double& y = points[i + 1];
      if (direction == KX_GEOG_TO_PROJ) {
        projection.Forward(origin, y, x, x, y);
      } else {
        projection.Reverse(origin, x, y, y, x);
      }
    }
  };
}

std::vector<Row> Rows() {
  using namespace GeographicLib;
  constexpr double f = kWgs84Flattening;
  return {
      // Cylindrical
      {.projection = "Mercator",
       .parameters = {{"Central_Meridian", 0}, {"Standard_Parallel_1", 0}},
       .yardstick = Yardstick(LambertConformalConic(kAxis, f, 0, 1), 0.0)},
      {"Mercator_Auxiliary_Sphere", {{"Central_Meridian", 0}, {"Standard_Parallel_1", 0}}},
      {"Behrmann", {{"Central_Meridian", 0}}},

      // Transverse
      {"Transverse_Mercator",
       {{"Central_Meridian", 15}, {"Scale_Factor", 0.9996}},
       12,
       -80,
       18,
       84,
       Yardstick(TransverseMercator(kAxis, f, 0.9996), 15.0)},
      {"Transverse_Mercator_Complex", {{"Central_Meridian", 0}}, -60, -80, 60, 80},
      {"Cassini", {{"Central_Meridian", 15}}, 13, 40, 17, 60},

      // Oblique
      {"Hotine_Oblique_Mercator_Azimuth_Center",
       {{"Longitude_Of_Center", 7}, {"Latitude_Of_Center", 47}, {"Azimuth", 90}},
       5,
       45,
       11,
       48},
      {"Laborde_Oblique_Mercator",
       {{"Longitude_Of_Center", 46}, {"Latitude_Of_Center", -19}, {"Azimuth", 19}},
       43,
       -26,
       51,
       -12},

      // Conic and azimuthal
      {.projection = "Lambert_Conformal_Conic",
       .parameters = {{"Central_Meridian", -96},
                      {"Standard_Parallel_1", 33},
                      {"Standard_Parallel_2", 45}},
       .south = 20,
       .yardstick = Yardstick(LambertConformalConic(kAxis, f, 33, 45, 1), -96.0)},
      {.projection = "Albers",
       .parameters = {{"Central_Meridian", -96},
                      {"Standard_Parallel_1", 29.5},
                      {"Standard_Parallel_2", 45.5}},
       .south = 20,
       .yardstick = Yardstick(AlbersEqualArea(kAxis, f, 29.5, 45.5, 1), -96.0)},
      {.projection = "Stereographic_North_Pole",
       .parameters = {{"Central_Meridian", 0}, {"Standard_Parallel_1", 90}},
       .south = 50,
       .yardstick = Yardstick(PolarStereographic(kAxis, f, 1), true)},
      {"Double_Stereographic", {{"Central_Meridian", 5}, {"Latitude_Of_Origin", 52}}, 3, 50, 8, 54},
      {"Lambert_Azimuthal_Equal_Area", {{"Central_Meridian", 10}, {"Latitude_Of_Origin", 52}}},
      {"Azimuthal_Equidistant", {{"Central_Meridian", 10}, {"Latitude_Of_Origin", 52}}},
      {"Polyconic", {{"Central_Meridian", -54}}, -74, -34, -34, 6},

      // World maps. Robinson's inverse is to take at most three times as long as its forward, and
      // Mollweide's forward at most three times as long as its inverse.
      {"Robinson", {{"Central_Meridian", 0}}},
      {"Mollweide", {{"Central_Meridian", 0}}},
      {"Eckert_IV", {{"Central_Meridian", 0}}},
      {"Van_der_Grinten_I", {{"Central_Meridian", 0}}},
      {"Winkel_Tripel", {{"Central_Meridian", 0}, {"Standard_Parallel_1", 50}}},

      // Polyhedral
      {"Berghaus_Star",
       {{"Central_Meridian", 0}, {"Latitude_Of_Origin", 90}, {"XY_Plane_Rotation", 0}}},
      {"Cube", {{"Central_Meridian", 0}}},
      {"Fuller", {}},
  };
}

Converter Own(const Row& row) {
  std::string text =
      R"(PROJCS["Map",GEOGCS["GCS_WGS_1984",DATUM["D_WGS_1984",SPHEROID["WGS_1984",6378137.0,)"
      R"(298.257223563]],PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],PROJECTION[")" +
      row.projection + "\"],";
  for (const auto& [name, value] : row.parameters) {
    text += "PARAMETER[\"" + std::string(name) + "\"," + std::to_string(value) + "],";
  }
  const OwnedObject projcs(kx_projcs_from_string((text + R"(UNIT["Meter",1.0]])").c_str()));
  return [projcs](std::vector<double>& points, int direction) {
    if (kx_projcs_transform(projcs.get(), kPoints, points.data(), direction) != kPoints) {
      throw std::runtime_error("not all points were converted");
    }
  };
}

void Time(benchmark::State& state, const Row& row, bool own, int direction) {
  const Converter convert = own ? Own(row) : row.yardstick;
  RandomPlaces random;
  std::vector<double> input;
  for (int i = 0; i < kPoints; ++i) {
    input.push_back(random.Uniform(row.west, row.east));
    input.push_back(random.Uniform(row.south, row.north));
  }
  if (direction == KX_PROJ_TO_GEOG) convert(input, KX_GEOG_TO_PROJ);

  std::vector<double> points;
  while (state.KeepRunningBatch(kPoints)) {
    points = input;
    convert(points, direction);
    benchmark::DoNotOptimize(points.data());
  }
}

[[maybe_unused]] const bool kRegistered = [] {
  for (const Row& row : Rows()) {
    for (const int direction : {KX_GEOG_TO_PROJ, KX_PROJ_TO_GEOG}) {
      const std::string name =
          row.projection + (direction == KX_GEOG_TO_PROJ ? "/forward" : "/inverse");
      benchmark::RegisterBenchmark(name.c_str(), Time, row, true, direction);
      if (row.yardstick)
        benchmark::RegisterBenchmark((name + "/yardstick").c_str(), Time, row, false, direction);
    }
  }
  return true;
}();

}  // namespace
}  // namespace tabrinx
