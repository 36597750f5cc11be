// What a table goes on with after memory has run out in one of its calls.

#include <gtest/gtest.h>

#include <filesystem>
#include <span>

#include "platform/guarded.h"
#include "tests/durability/system_faults.h"
#include "tests/durability/table_user.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using enum Step::Kind;

class TableMemoryTest : public testing::Test {
 protected:
  void Create(double gridSize) {
    TableUser user{Path(m_folder.Wide("initial"))};
    ASSERT_EQ(user.Create(u"", gridSize), S_OK);
    Perform(user, {{{kInsert, 1, 1, 9}, {kInsert, 2, 2, 9}, {kClose}}}, &m_initial);
  }

  static void Perform(TableUser& user, std::span<const Step> steps, Model* model) {
    for (const Step& step : steps) ASSERT_TRUE(user.Perform(step, model)) << step.kind;
  }

  // Lets every `stride`-th allocation of `step` fail, which follows those that another user and the
  // same one have taken.
  void Try(const Step& step, int64_t stride, std::span<const Step> othersSteps = {},
           std::span<const Step> ownSteps = {}) {
    bool isStruck = true;
    for (int64_t failing = 1; isStruck; failing += stride) {
      SCOPED_TRACE(testing::Message() << "step " << step.kind << ", allocation " << failing);
      std::filesystem::remove_all(m_folder.Narrow("trial"));
      std::filesystem::copy(m_folder.Narrow("initial"), m_folder.Narrow("trial"));
      const Path folder(m_folder.Wide("trial"));
      TableUser user(folder);
      Model model = m_initial;
      ASSERT_EQ(user.Open(), S_OK);
      Perform(*std::make_unique<TableUser>(folder), othersSteps, &model);
      Perform(user, ownSteps, &model);

      InjectFault(Fault::kNoMemory, failing);
      const HRESULT result = Guarded([&] { return user.Run(step, model); });
      isStruck = CountedCalls() >= failing;
      InjectFault(Fault::kNone);
      if (SUCCEEDED(result)) model.Apply(step);
      EXPECT_EQ(user.FindDifference(model, /*needsIndexes=*/false), "");
      Perform(user, {{{kLoadOnlyOff}, {kInsert, 8, 3, 9}, {kInsert, 9, 4, 9}}}, &model);
      TableUser newcomer(folder);
      ASSERT_EQ(newcomer.Open(), S_OK);
      EXPECT_EQ(newcomer.FindDifference(model, /*needsIndexes=*/true), "");
    }
  }

  const ScratchFolder m_folder;
  Model m_initial;
};

TEST_F(TableMemoryTest, AllRowsAreDeletedExactlyWhenThatSucceeds) {
  Create(16);
  Try({kTruncate}, 37);
}

TEST_F(TableMemoryTest, LoadOnlyModeThatCouldNotBeginKeepsNoIndexFromBeingBuilt) {
  Create(16);
  Try({kLoadOnlyOn}, 5);
}

// The keys of the next rows would lie in other cells than those where everybody looks for them.
TEST_F(TableMemoryTest, NobodyGoesOnWithGridSizesThatAnotherHasChanged) {
  Create(0);
  // Takes the write lock, and finds nothing else to do.
  Try({kLoadOnlyOff}, 1, {{{kLoadOnlyOn}, {kInsert, 7, 3, 9}, {kLoadOnlyOff}}});
}

// Nor would others find the keys of a build by sizes that only the builder knows.
TEST_F(TableMemoryTest, NoIndexIsBuiltByGridSizesThatCouldNotBeStored) {
  Create(16);
  Try({kLoadOnlyOff}, 5, {}, {{{kLoadOnlyOn}, {kInsert, 7, Step::kOversize, 9}}});
}

}  // namespace
}  // namespace tabrinx
