// Objects when memory runs out. A program of its own, because the allocator can be replaced only
// before the library's first allocation.

#include <gtest/gtest.h>

#include <cstdlib>

#include "coordsys/runtime/memory.h"
#include "tests/coordsys/objects/sample_definitions.h"

namespace tabrinx {
namespace {

struct Heap {
  int liveBlocks = 0;
  int allocationsBeforeFailure = -1;  // below 0: none fails

  bool Fails() { return allocationsBeforeFailure-- == 0; }
} heap;

void* Reallocate(void*, void* block, size_t size) {
  if (heap.Fails()) return nullptr;
  heap.liveBlocks += block == nullptr;
  return realloc(block, size);
}

void Free(void*, void* block) {
  heap.liveBlocks -= block != nullptr;
  free(block);
}

// Lets each allocation of `operation` fail in turn. It then gives no text, or the right one.
template <class Operation>
void FailEachAllocation(Operation operation) {
  const std::string expected = operation();
  ASSERT_NE(expected, "(-1)");
  const int liveBefore = heap.liveBlocks;
  int failing = 0;
  for (bool failed = true; failed; ++failing) {
    heap.allocationsBeforeFailure = failing;
    const std::string text = operation();
    failed = heap.allocationsBeforeFailure < 0;
    heap.allocationsBeforeFailure = -1;
    ASSERT_TRUE(text == expected || (failed && text == "(-1)")) << failing << ": " << text;
    ASSERT_EQ(heap.liveBlocks, liveBefore) << failing << ": " << expected;
  }
  EXPECT_GT(failing, 1) << "the library's heap was not used";
}

TEST(OutOfMemory, GivesAllOrNothingAndLeavesNoBlockBehind) {
  kx_mem_set_hooks(
      nullptr, [](void*, size_t size) { return Reallocate(nullptr, nullptr, size); }, Reallocate,
      Free);
  for (const auto& [kind, wkt] : AllSamples()) {
    // The method of an adjusted system makes its authority on request, and does without one.
    const uint32_t authority = kind == KX_TYPE_ADJHCS ? 0 : uint32_t{KX_OPT_AUTHORITY_TOP};
    const uint32_t options = KX_OPT_DISPNAME_ALL | authority;
    const auto object = Read(wkt);
    const std::string xml = Written(object.get(), options | KX_OPT_XML);
    for (const std::string& text : {wkt, xml}) {
      FailEachAllocation([&] { return Written(Read(text).get(), options); });
    }
    FailEachAllocation([&] { return Written(OwnedObject(kx_object_clone(object.get())).get()); });
    FailEachAllocation([&] { return Written(object.get(), options | KX_OPT_XML); });
    FailEachAllocation([&] { return Written(object.get(), KX_OPT_INDENT_TABS); });
  }

  const auto projcs = Read(kProjcsWkt);
  const OwnedObject unit(kx_unit_new("Odd", 0.5));
  FailEachAllocation([&] {
    return Written(OwnedObject(kx_projcs_change_units(projcs.get(), unit.get(), unit.get())).get());
  });
}

}  // namespace
}  // namespace tabrinx
