// Threads that only read an object still make its authority and its constants on first request.

#include <gtest/gtest.h>

#include <barrier>
#include <thread>

#include "tests/coordsys/objects/test_projection.h"

namespace tabrinx {
namespace {

// Runs four threads against one freshly read system, over 200 rounds. A barrier releases them
// together; each then requests the authority, projects a point, requests the constants and writes
// both a clone and the object. The defaulted equality compares the two pointers by address, so a
// second authority or set of constants made in a race shows as a difference.
struct Observation {
  bool operator==(const Observation&) const = default;

  const kx_authority* authority = nullptr;
  const kx_constants* constants = nullptr;
  std::string text;
  std::string copyText;
  std::array<double, 2> point = {16, 45};
};

TEST(SharedObject, LooksTheSameToEveryThread) {
  constexpr int kThreads = 4;
  for (int round = 0; round < 200; ++round) {
    const auto projcs = testprojection::System(kProjcsWkt);
    kx_projcs_set_codes(projcs.get(), 32633, 0, 0, "EPSG", "");
    Observation seen[kThreads];
    std::barrier start(kThreads);
    std::vector<std::jthread> threads;
    for (Observation& mine : seen) {
      threads.emplace_back([&] {
        start.arrive_and_wait();
        mine.authority = kx_projcs_authority(projcs.get());
        kx_projcs_geog_to_proj(projcs.get(), 1, mine.point.data());
        mine.constants = kx_projcs_constants(projcs.get());
        mine.copyText = Written(OwnedObject(kx_projcs_clone(projcs.get())).get(), kEverything);
        mine.text = Written(projcs.get(), kEverything | KX_OPT_XML);
      });
    }
    // Destroying the jthreads joins them, so the observations are complete and no longer being
    // written when they are compared.
    threads.clear();

    ASSERT_EQ(kx_authority_code(seen[0].authority), 32633);
    ASSERT_GT(seen[0].point[0], 500000);
    for (const Observation& other : seen) ASSERT_TRUE(other == seen[0]) << "round " << round;
  }
}

}  // namespace
}  // namespace tabrinx
