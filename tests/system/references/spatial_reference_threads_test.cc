#include <gtest/gtest.h>

#include <thread>

#include "system/references/geographic_coordinate_system.h"
#include "system/references/spatial_reference_environment.h"
#include "system/text/bstr.h"

namespace tabrinx {
namespace {

constexpr char16_t kWgs84[] =
    uR"(GEOGCS["GCS_WGS_1984",DATUM["D_WGS_1984",SPHEROID["WGS_1984",6378137.0,298.257223563]],)"
    uR"(PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]])";

TEST(SpatialReferenceThreads, ObjectsThatShareABlockWorkSideBySide) {
  for (int round = 0; round < 100; ++round) {
    const auto factory = MakeObject<SpatialReferenceEnvironment>();
    std::vector<std::jthread> threads;
    for (int i = 0; i < 3; ++i) {
      InterfacePtr<ISpatialReference> reference;
      ASSERT_EQ(factory->CreateSpatialReference(kWgs84, &reference), S_OK);
      threads.emplace_back([system = InterfacePtr<GeographicCoordinateSystem>(reference)] {
        int32_t code = 0;
        Bstr text;
        InterfacePtr<IAngularUnit> unit;
        system->GetFactoryCode(&code);
        system->ExportToText(&text, nullptr);
        system->GetAngularUnit(&unit);
        EXPECT_EQ(code, 4326);
        EXPECT_EQ(text.View(), kWgs84);
      });
    }
  }
}

// The sanitizers report it if the factory looks at the block after the other thread has freed it.
TEST(SpatialReferenceThreads, AnUncachedBlockMayGoWhileTheFactoryReleasesIt) {
  const auto factory = MakeObject<SpatialReferenceEnvironment>();
  for (int round = 0; round < 500; ++round) {
    auto* block = new SpatialReferenceBlock;
    const std::jthread other([held = ShareBlock(block)]() mutable { held.reset(); });
    EXPECT_EQ(factory->ReleaseBlock(block), S_OK);
  }
}

}  // namespace
}  // namespace tabrinx
