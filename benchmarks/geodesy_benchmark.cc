// Lines and auxiliary latitudes on WGS 84, each beside GeographicLib's fastest class for the job,
// over the same random points. The yardstick keeps its constants in an object; ours are computed in
// every call, but for the "ByRecord" case.

#include <benchmark/benchmark.h>

#include <GeographicLib/Ellipsoid.hpp>
#include <GeographicLib/Geodesic.hpp>
#include <GeographicLib/Rhumb.hpp>
#include <array>

#include "coordsys/geodesy.h"
#include "tests/coordsys/geodesy/fixtures.h"

namespace tabrinx {
namespace {

using GeographicLib::Ellipsoid;

// Each case draws 4096 random problems before its loop and then times one call per iteration, so
// that the drawing stays out of the figures. Time does this for every case and hands the solver a
// problem and room for three results. The kx functions work in radians and the GeographicLib
// classes in degrees, which is why the callers pass 1 or Degrees(1) as the unit. The registrations
// put our function next to its yardstick, so that the pairs stand together in the report.
struct Problem {
  PointPair pair;
  double dist;
  double az;
};

// Times solve(problem, out), with the angles in radians times `unit`.
template <class Solve>
void Time(benchmark::State& state, double unit, Solve solve) {
  RandomPlaces random;
  std::array<Problem, 4096> problems;
  for (Problem& problem : problems) {
    const PointPair p = random.AnyPair();
    // Only the angles are multiplied by the unit; the distance is a length and stays as drawn.
    problem = {{p.lon1 * unit, p.lat1 * unit, p.lon2 * unit, p.lat2 * unit},
               random.Uniform(0, 1e7),
               random.Longitude() * unit};
  }
  // The counter runs on and the remainder wraps it: call 4096, counted from 0, takes problem 0
  // again.
  size_t next = 0;
  double out[3];
  for (auto _ : state) {
    solve(problems[next++ % problems.size()], out);
    benchmark::DoNotOptimize(out);
  }
}

void Inverse(benchmark::State& state, int method) {
  Time(state, 1, [=](const Problem& problem, double* out) {
    const PointPair& p = problem.pair;
    kx_geodesic_inverse_method(kAxis, kWgs84E2, p.lon1, p.lat1, p.lon2, p.lat2, &out[0], &out[1],
                               &out[2], method);
  });
}

void Direct(benchmark::State& state, int method) {
  Time(state, 1, [=](const Problem& p, double* out) {
    kx_geodesic_direct_method(kAxis, kWgs84E2, p.pair.lon1, p.pair.lat1, p.dist, p.az, &out[0],
                              &out[1], method);
  });
}

void GeodesicInverseYardstick(benchmark::State& state) {
  const GeographicLib::Geodesic line(kAxis, kWgs84Flattening);
  Time(state, Degrees(1), [&](const Problem& problem, double* out) {
    const PointPair& p = problem.pair;
    // GeographicLib takes the latitude before the longitude, the reverse of the kx functions.
    line.Inverse(p.lat1, p.lon1, p.lat2, p.lon2, out[0], out[1], out[2]);
  });
}

// By series, which is the faster of its two ways.
const GeographicLib::Rhumb kRhumb(kAxis, kWgs84Flattening, false);

void RhumbInverseYardstick(benchmark::State& state) {
  Time(state, Degrees(1), [&](const Problem& problem, double* out) {
    const PointPair& p = problem.pair;
    kRhumb.Inverse(p.lat1, p.lon1, p.lat2, p.lon2, out[0], out[1]);
  });
}

// A template, because Geodesic and Rhumb share no base class but have a Direct with the same
// arguments. The azimuth comes before the distance here, and after it in our function.
template <class Line>
void DirectYardstick(benchmark::State& state, const Line& line) {
  Time(state, Degrees(1), [&](const Problem& p, double* out) {
    line.Direct(p.pair.lat1, p.pair.lon1, p.az, p.dist, out[0], out[1]);
  });
}

BENCHMARK_CAPTURE(Inverse, Geodesic, KX_LINE_GEODESIC);
BENCHMARK(GeodesicInverseYardstick);
BENCHMARK_CAPTURE(Direct, Geodesic, KX_LINE_GEODESIC);
BENCHMARK_CAPTURE(DirectYardstick, Geodesic, GeographicLib::Geodesic::WGS84());
BENCHMARK_CAPTURE(Inverse, Rhumb, KX_LINE_RHUMB);
BENCHMARK(RhumbInverseYardstick);
BENCHMARK_CAPTURE(Direct, Rhumb, KX_LINE_RHUMB);
BENCHMARK_CAPTURE(DirectYardstick, Rhumb, kRhumb);

// The same random latitude is geodetic for the "To" cases and auxiliary for the "From" cases.
void Latitude(benchmark::State& state, double (*convert)(double, double)) {
  Time(state, 1, [=](const Problem& p, double* out) { *out = convert(kWgs84E2, p.pair.lat1); });
}

void LatitudeYardstick(benchmark::State& state, double (Ellipsoid::*convert)(double) const) {
  const Ellipsoid earth(kAxis, kWgs84Flattening);
  Time(state, Degrees(1),
       [&](const Problem& p, double* out) { *out = (earth.*convert)(p.pair.lat1); });
}

// The first argument builds the names of our functions, the second those of the benchmarks and of
// Ellipsoid's methods. They differ for (reduced, Parametric), which sets
// kx_lat_geodetic_to_reduced beside ParametricLatitude.
#define BOTH_WAYS(name, Name)                                                 \
  BENCHMARK_CAPTURE(Latitude, To##Name, kx_lat_geodetic_to_##name);           \
  BENCHMARK_CAPTURE(LatitudeYardstick, To##Name, &Ellipsoid::Name##Latitude); \
  BENCHMARK_CAPTURE(Latitude, From##Name, kx_lat_##name##_to_geodetic);       \
  BENCHMARK_CAPTURE(LatitudeYardstick, From##Name, &Ellipsoid::Inverse##Name##Latitude)
BOTH_WAYS(conformal, Conformal);
BOTH_WAYS(authalic, Authalic);
BOTH_WAYS(rectifying, Rectifying);
BOTH_WAYS(reduced, Parametric);
BOTH_WAYS(geocentric, Geocentric);

// The coefficients are computed once, outside the loop, so the gap to the ToConformal case is the
// price of computing them in every call.
void ToConformalByRecord(benchmark::State& state) {
  kx_auxlat_coef coef;
  kx_lat_conformal_coef(kWgs84E2, coef, KX_AUXLAT_ALL);
  Time(state, 1, [&](const Problem& p, double* out) {
    *out = kx_lat_geodetic_to_conformal_coef(kWgs84E2, p.pair.lat1, coef);
  });
}
BENCHMARK(ToConformalByRecord);

}  // namespace
}  // namespace tabrinx
