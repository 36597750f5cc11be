// Spatial references and geometry blobs. A reference is to take under 30 microseconds from its text
// and under 10 from its code, each with a factory of its own as in the engine, and to leave no
// memory behind.

#include <benchmark/benchmark.h>
#include <malloc.h>

#include <cmath>

#include "storage/shapes/blob_codec.h"
#include "system/references/builtin_coordinate_systems.h"
#include "system/references/projected_interfaces.h"
#include "system/references/spatial_reference_environment.h"
#include "tests/support/test_shape.h"

namespace tabrinx {
namespace {

constexpr int32_t kWgs84 = 4326;
constexpr std::u16string_view kWgs84Text =
    uR"(GEOGCS["GCS_WGS_1984",DATUM["D_WGS_1984",SPHEROID["WGS_1984",6378137.0,298.257223563]],)"
    uR"(PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]])";

// Also reports by how much the heap grew after the first call.
template <class Create>
void Measure(benchmark::State& state, HRESULT expected, Create create) {
  if (create() != expected) return state.SkipWithError("unexpected result");
  const size_t before = mallinfo2().uordblks;
  for (auto _ : state) benchmark::DoNotOptimize(create());
  const size_t after = mallinfo2().uordblks;
  state.counters["heap_growth"] = static_cast<double>(after) - static_cast<double>(before);
}

HRESULT CreateFrom(TextView text) {
  InterfacePtr<ISpatialReference> reference;
  return CreateSpatialReference(text, &reference);
}

void FromText(benchmark::State& state) {
  Measure(state, S_OK, [] { return CreateFrom(kWgs84Text); });
}
BENCHMARK(FromText)->Iterations(1'000'000);

void FromDamagedText(benchmark::State& state) {
  Measure(state, E_FAIL, [] { return CreateFrom(kWgs84Text.substr(0, kWgs84Text.size() - 9)); });
}
BENCHMARK(FromDamagedText);

void FromCode(benchmark::State& state) {
  Measure(state, S_OK, [] {
    InterfacePtr<IGeographicCoordinateSystem> system;
    return MakeObject<SpatialReferenceEnvironment>()->CreateGeographicCoordinateSystem(kWgs84,
                                                                                       &system);
  });
}
BENCHMARK(FromCode)->Iterations(1'000'000);

// What a table with a projected system pays on opening: the reference, and the horizon that its
// spatial index asks for. The arguments are the system's code and whether the horizon is wanted.
void ProjectedFromText(benchmark::State& state) {
  const BuiltinCoordinateSystemRecord* row = nullptr;
  BuiltinSystemKind kind;
  FindBuiltinSpatialReferenceByWkid(state.range(0), &row, &kind);
  const std::u16string text = FromUtf8(std::string(row->wkt));
  Measure(state, S_OK, [&] {
    InterfacePtr<ISpatialReference> reference;
    RETURN_IF_FAILED(CreateSpatialReference(text, &reference, XYGrid::kSetByCaller));
    if (!state.range(1)) return S_OK;
    WKSEnvelope box;
    VARIANT_BOOL inclusive;
    IUnknown* shape;
    return InterfacePtr<IProjectedCoordinateSystem5>(reference)->GetHorizon(&box, &inclusive,
                                                                            &shape);
  });
}
BENCHMARK(ProjectedFromText)->ArgsProduct({{3857, 32633, 2056}, {0, 1}});

const GeometryBlobCodec kPolygonCodec(GeometryType::kPolygon, {-400, -400, 1e9});

std::vector<uint8_t> Circle(int64_t pointCount) {
  TestShape shape{.type = kShapePolygon, .partStarts = {0}};
  for (int64_t i = 0; i < pointCount; ++i) {
    shape.points.push_back(WKSPoint(0.1, 0).Rotate(-2 * M_PI * i / (pointCount - 1)));
  }
  return shape.Bytes();
}

void EncodePolygon(benchmark::State& state) {
  const std::vector<uint8_t> shape = Circle(state.range(0));
  std::vector<uint8_t> blob;
  for (auto _ : state) benchmark::DoNotOptimize(kPolygonCodec.Encode(shape, &blob));
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(EncodePolygon)->Arg(5)->Arg(1000);

void DecodePolygon(benchmark::State& state) {
  std::vector<uint8_t> shape = Circle(state.range(0));
  std::vector<uint8_t> blob;
  kPolygonCodec.Encode(shape, &blob);
  for (auto _ : state) benchmark::DoNotOptimize(kPolygonCodec.Decode(blob, &shape));
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(DecodePolygon)->Arg(5)->Arg(1000);

}  // namespace
}  // namespace tabrinx
