/*
 * Runs spatial references on several threads at once to bring out races on the data they share.
 * Every round builds fresh objects and hands them to jthreads, whose destructors join at the end
 * of the round. The rounds are repeated because a race shows only under some timings.
 */
#include <gtest/gtest.h>

#include <thread>

#include "system/references/geographic_coordinate_system.h"
#include "system/references/projected_coordinate_system.h"
#include "system/references/spatial_reference_environment.h"
#include "tests/system/references/reference_helpers.h"

namespace tabrinx {
namespace {

constexpr char16_t kWgs84[] =
    uR"(GEOGCS["GCS_WGS_1984",DATUM["D_WGS_1984",SPHEROID["WGS_1984",6378137.0,298.257223563]],)"
    uR"(PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]])";

TEST(SpatialReferenceThreads, ObjectsThatShareABlockWorkSideBySide) {
  for (int round = 0; round < 100; ++round) {
    const auto factory = MakeObject<SpatialReferenceEnvironment>();
    // Declared after the factory, so the threads are joined before the factory is released.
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

// Clones share the constants, which the first conversion computes, and the vertical system.
TEST(SpatialReferenceThreads, ClonesOfACompoundSystemWorkSideBySide) {
  const std::string text = TextOf(32633) + "," + kVerticalInFeet;
  for (int round = 0; round < 50; ++round) {
    const InterfacePtr<ISpatialReference> original = ReferenceOf(text);
    std::vector<std::jthread> threads;
    for (int i = 0; i < 3; ++i) {
      const InterfacePtr<ProjectedCoordinateSystem> clone = CloneObject(original.Get());
      // The text can be captured by reference because it outlives the threads of every round.
      threads.emplace_back([clone, &text] {
        // Longitude 15 is the central meridian, so x must equal the false easting of 500000.
        WKSPoint point(15, 0);
        EXPECT_EQ(clone->Forward(1, &point), S_OK);
        EXPECT_NEAR(point.x, 500000, 1e-6);
        EXPECT_EQ(clone->SetDefaultXYDomain(), S_OK);
        EXPECT_EQ(clone->GetNorthPole(&point), S_OK);
        EXPECT_EQ(Get<int32_t>(clone, &ProjectedCoordinateSystem::GetFactoryCode), 32633);
        EXPECT_EQ(Exported(clone), text);
        // This changes only the thread's own clone. If it leaked into shared data, the other
        // threads would miss their 500000 or their code.
        EXPECT_EQ(clone->put_FalseEasting(0), S_OK);
      });
    }
  }
}

// The sanitizers report it if the factory looks at the block after the other thread has freed it.
TEST(SpatialReferenceThreads, AnUncachedBlockMayGoWhileTheFactoryReleasesIt) {
  const auto factory = MakeObject<SpatialReferenceEnvironment>();
  for (int round = 0; round < 500; ++round) {
    auto* block = new SpatialReferenceBlock;
    // The second reference is taken on this thread before the new one starts, so only the two
    // releases race.
    const std::jthread other([held = ShareBlock(block)]() mutable { held.reset(); });
    EXPECT_EQ(factory->ReleaseBlock(block), S_OK);
  }
}

}  // namespace
}  // namespace tabrinx
