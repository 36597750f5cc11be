// Changes of a whole table while memory runs out.

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <new>

#include "platform/guarded.h"
#include "tests/durability/table_user.h"
#include "tests/support/scratch_folder.h"

namespace {

// The allocation that takes this to 0 fails.
int64_t g_allocationsLeft = 0;

}  // namespace

// Not inlined, or the compiler would see memory from `new` go to `free`.
[[gnu::noinline]] void* operator new(size_t size) {
  if (g_allocationsLeft > 0 && --g_allocationsLeft == 0) throw std::bad_alloc();
  return std::malloc(size);
}
void* operator new(size_t size, const std::nothrow_t&) noexcept { return std::malloc(size); }
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace tabrinx {
namespace {

using enum Step::Kind;

// Every so many allocations are tried. Use 1 after a change to the order of the steps.
#ifdef __SANITIZE_ADDRESS__
constexpr int64_t kStride = 211;
#else
constexpr int64_t kStride = 19;
#endif

TEST(MemoryTest, AChangeSucceedsExactlyWhenItWasMade) {
  const ScratchFolder folder;
  Model initial;
  {
    TableUser user(Path(folder.Wide("initial")));
    ASSERT_EQ(user.Create(u"BLOB_OUTOFLINE", 16), S_OK);
    for (const Step& step :
         {Step{kAddField, 1}, {kInsert, 1, 0, 9}, {kInsert, 2, 0, 9}, {kInsert, 3}, {kDelete, 2}}) {
      ASSERT_TRUE(user.Perform(step, &initial));
    }
  }
  for (const Step& step : {Step{kAddField, 0}, {kDeleteField, 1}, {kRenameField, 1}, {kCompact}}) {
    for (int64_t failing = 1, left = 0; left == 0; failing += kStride) {
      SCOPED_TRACE(testing::Message() << "step " << step.kind << ", allocation " << failing);
      std::filesystem::remove_all(folder.Narrow("trial"));
      std::filesystem::copy(folder.Narrow("initial"), folder.Narrow("trial"));
      TableUser user(Path(folder.Wide("trial")));
      Model model = initial;
      ASSERT_EQ(user.Open(), S_OK);

      g_allocationsLeft = failing;
      const HRESULT result = Guarded([&] { return user.Run(step, model); });
      left = std::exchange(g_allocationsLeft, 0);
      if (SUCCEEDED(result)) model.Apply(step);
      ASSERT_EQ(user.FindDifference(model, /*needsIndexes=*/false), "");
      ASSERT_TRUE(user.Perform({kInsert, 4, 0, 9}, &model));
      TableUser newcomer(Path(folder.Wide("trial")));
      ASSERT_EQ(newcomer.Open(), S_OK);
      ASSERT_EQ(newcomer.FindDifference(model, /*needsIndexes=*/true), "");
    }
  }
}

}  // namespace
}  // namespace tabrinx
