// Tracked changes in a real catalogue, and their merge under failures.

#include <gtest/gtest.h>

#include <filesystem>

#include "system/result_codes.h"
#include "tests/durability/system_faults.h"
#include "tests/durability/table_user.h"
#include "tests/storage/table_fixture.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using enum Step::Kind;

// A table with a few rows that tracks changes of every kind.
struct Tracked {
  // Rows 1 to 4 are stored before tracking starts, and `before` keeps them as others see them. The
  // tracked steps then delete 1 and 4, change 2 and 3 and add 5 and 6, so `model` ends with 2, 3,
  // 5 and 6.
  Tracked() {
    EXPECT_EQ(user.Create(u"GEOMETRY_AND_BLOB_OUTOFLINE", 16), S_OK);
    for (int32_t key = 1; key <= 4; ++key) EXPECT_TRUE(user.Perform({kInsert, key, 0, 9}, &model));
    before = model;
    EXPECT_EQ(user.GetCatalog().OpenDatafile(TableUser::kTable, OpenMode::kReadWrite, &table),
              S_OK);
    EXPECT_EQ(table->EnableDeltaTracking(), S_OK);
    for (const Step& step : {Step{kDeleteBySql, 1},
                             {kDelete, 4},
                             {kUpdate, 2, 1, 300},
                             {kUpdate, 3, 2, 0},
                             {kInsert, 5, 3, 20},
                             {kInsert, 6}}) {
      EXPECT_TRUE(user.Perform(step, &model));
    }
  }

  // Declared first, so that it exists before the user is given its path and is destroyed only
  // after the user.
  const ScratchFolder folder;
  TableUser user{Path(folder.Wide())};
  Datafile* table = nullptr;
  Model before;
  Model model;
};

// Companions get a temporary folder of their own, since a broken disk keeps them from being
// deleted.
class DeltaMergeTest : public testing::Test {
 protected:
  // The members are made before this body runs, so m_outerFolder has the old place by the time
  // TMPDIR changes. The destructor puts it back before m_folder is destroyed.
  DeltaMergeTest() { setenv("TMPDIR", m_folder.Narrow().c_str(), 1); }
  ~DeltaMergeTest() override { setenv("TMPDIR", m_outerFolder.c_str(), 1); }

 private:
  const std::string m_outerFolder = std::filesystem::temp_directory_path();
  const ScratchFolder m_folder;
};

TEST_F(DeltaMergeTest, OthersReadTheOldRowsAndCannotWrite) {
  Tracked tracked;
  TableUser other{Path(tracked.folder.Wide())};
  EXPECT_EQ(other.Run({kQuery}, tracked.before), S_OK);
  EXPECT_EQ(other.Run({kInsert, 7}, {}), kErrLockConflict);
  // Closing drops the changes and the lock.
  EXPECT_EQ(tracked.user.Run({kClose}, {}), S_OK);
  // `before` takes row 7 as well, so the comparison below shows that none of the tracked steps
  // reached the table.
  EXPECT_TRUE(other.Perform({kInsert, 7}, &tracked.before));
  EXPECT_EQ(other.FindDifference(tracked.before, /*needsIndexes=*/true), "");
}

TEST_F(DeltaMergeTest, AFailedMergeChangesNoAnswerAndCanBeRepeated) {
  int failures = 0;
  for (int64_t call = 1, calls = 1; call <= calls; call += 2) {
    Tracked tracked;
    InjectFault(Fault::kBrokenDisk, call);
    const HRESULT result = tracked.table->DisableDeltaTracking(/*apply=*/true);
    // A failed merge may stop early and count too few calls, so the limit moves one stride past
    // its count. A failure at call 7 with 7 calls counted gives 9, and the loop goes on to try 9.
    // Once merges succeed, the limit stops growing and the loop runs out.
    calls = std::max(calls, CountedCalls() + (FAILED(result) ? 2 : 0));
    InjectFault(Fault::kNone);
    // Whether or not the merge failed, its user must see the changed rows. Indexes are demanded
    // only of the newcomer, after a merge that worked.
    ASSERT_EQ(tracked.user.FindDifference(tracked.model, /*needsIndexes=*/false), "") << call;
    if (FAILED(result)) {
      ++failures;
      ASSERT_EQ(tracked.table->DisableDeltaTracking(/*apply=*/true), S_OK) << call;
    }
    // Has a catalogue of its own, and its insertion would meet a lock conflict if the merge had
    // kept the lock.
    TableUser newcomer{Path(tracked.folder.Wide())};
    ASSERT_TRUE(newcomer.Perform({kInsert, 7}, &tracked.model)) << call;
    ASSERT_EQ(newcomer.FindDifference(tracked.model, /*needsIndexes=*/true), "") << call;
  }
  // Keeps the test from passing when the fault hardly ever strikes.
  EXPECT_GT(failures, 10);
}

TEST_F(DeltaMergeTest, AnUndoOrRollbackThatFailsLeavesTheRowsAndCanBeRepeated) {
  for (const bool isCommitted : {true, false}) {
    int failures = 0;
    for (int64_t call = 1, calls = 1; call <= calls; call += 3) {
      Tracked tracked;
      // A copy, because the steps of the session go on to change tracked.model. It includes the
      // changes tracked before the session, which must survive.
      const Model undone = tracked.model;
      ASSERT_EQ(tracked.table->BeginDeltaSession(/*record=*/true), S_OK);
      for (const Step& step : {Step{kUpdate, 2, 4, 50}, {kDelete, 5}, {kInsert, 8, 1, 9}}) {
        ASSERT_TRUE(tracked.user.Perform(step, &tracked.model));
      }
      if (isCommitted) {
        ASSERT_EQ(tracked.table->CommitDeltaSession(), S_OK);
      }
      std::vector<int32_t> ids;
      const auto takeBack = [&] {
        return isCommitted ? tracked.table->UndoDeltaSession(&ids, &ids)
                           : tracked.table->RollBackDeltaSession();
      };

      InjectFault(Fault::kOneError, call);
      const HRESULT result = takeBack();
      calls = std::max(calls, CountedCalls() + (FAILED(result) ? 3 : 0));
      InjectFault(Fault::kNone);
      if (FAILED(result)) {
        ++failures;
        // After a failure all of the session's steps must still show. The second attempt, with no
        // fault set, takes them back.
        ASSERT_EQ(tracked.user.FindDifference(tracked.model, /*needsIndexes=*/false), "") << call;
        ASSERT_EQ(takeBack(), S_OK) << call;
      }
      ASSERT_EQ(tracked.user.FindDifference(undone, /*needsIndexes=*/false), "") << call;
    }
    // Counted afresh for undo and for rollback, so each of them must have failed often enough.
    EXPECT_GT(failures, 3);
  }
}

TEST_F(DeltaMergeTest, ADeletionThatFailsLeavesTheRow) {
  int failures = 0;
  for (int64_t call = 1, calls = 1; call <= calls; ++call) {
    Tracked tracked;
    InjectFault(Fault::kOneError, call);
    // Both the table and its companion have this row.
    const bool isDeleted = tracked.user.Perform({kDelete, 3}, &tracked.model);
    calls = std::max(calls, CountedCalls() + (isDeleted ? 0 : 1));
    InjectFault(Fault::kNone);
    failures += !isDeleted;
    // Relies on Perform to leave the model alone when a step fails: row 3 must then still be
    // there, and otherwise be gone.
    ASSERT_EQ(tracked.user.FindDifference(tracked.model, /*needsIndexes=*/false), "") << call;
  }
  EXPECT_GT(failures, 0);
}

TEST_F(DeltaMergeTest, TheCompanionOfManagedRastersLiesInTheWorkspace) {
  const ScratchFolder folder;
  Catalog catalog{Path(folder.Wide())};
  const InterfacePtr<RasterDef> definition = MakeObject<RasterDef>();
  definition->put_IsManaged(VARIANT_TRUE);
  definition->putref_SpatialReference(MakeTestSpatialReference());
  const InterfacePtr<Field> raster = MakeField(u"Picture", qarvFieldTypeRaster);
  raster->putref_RasterDef(definition);
  Datafile* table = nullptr;
  ASSERT_EQ(catalog.Create(), S_OK);
  ASSERT_EQ(
      catalog.CreateTable(u"t", MakeTableFields({MakeField(u"S", qarvFieldTypeString, 9), raster}),
                          u"TEXT_UTF16", &table),
      S_OK);
  TableEntry entry;
  ASSERT_EQ(catalog.LookUpTable(u"t", &entry), S_OK);
  // Worked out before tracking begins, so that the checks below can watch the file come and go.
  const Path companion = catalog.TableFilePath(entry.id, /*isDelta=*/true);

  ASSERT_EQ(table->EnableDeltaTracking(), S_OK);
  ASSERT_EQ(InsertValues(*table, {Variant(u"text"), Variant::Null()}), S_OK);
  EXPECT_TRUE(companion.Exists());
  ASSERT_EQ(table->DisableDeltaTracking(/*apply=*/true), S_OK);
  EXPECT_FALSE(companion.Exists());
  // The row was inserted while changes were tracked, so finding it now shows that the merge kept
  // it.
  EXPECT_EQ(DumpRows(*table), std::vector<std::string>{"1|text|NULL"});
}

}  // namespace
}  // namespace tabrinx
