// Changes of tables while memory runs out.

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "platform/guarded.h"
#include "storage/records/free_list.h"
#include "tests/catalog/dataset_fixture.h"
#include "tests/durability/system_faults.h"
#include "tests/durability/table_user.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using enum Step::Kind;

// Every so many allocations are tried. Use 1 after a change to the order of the steps.
#ifdef __SANITIZE_ADDRESS__
constexpr int64_t kStride = 211;
constexpr int64_t kRowStride = 41;
#else
constexpr int64_t kStride = 19;
constexpr int64_t kRowStride = 5;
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
  const std::pair<Step, int64_t> kChanges[] = {
      {{kAddField, 0}, kStride},        {{kDeleteField, 1}, kStride},
      {{kRenameField, 1}, kStride},     {{kCompact}, kStride},
      {{kInsert, 5, 1, 9}, kRowStride}, {{kUpdate, 1, 1, 300}, kRowStride}};
  for (const auto& [step, stride] : kChanges) {
    for (int64_t failing = 1, made = 1; failing <= made + stride; failing += stride) {
      SCOPED_TRACE(testing::Message() << "step " << step.kind << ", allocation " << failing);
      std::filesystem::remove_all(folder.Narrow("trial"));
      std::filesystem::copy(folder.Narrow("initial"), folder.Narrow("trial"));
      TableUser user(Path(folder.Wide("trial")));
      Model model = initial;
      ASSERT_EQ(user.Open(), S_OK);

      InjectFault(Fault::kNoMemory, failing);
      const HRESULT result = Guarded([&] { return user.Run(step, model); });
      made = CountedCalls();
      InjectFault(Fault::kNone);
      if (SUCCEEDED(result)) model.Apply(step);
      ASSERT_EQ(user.FindDifference(model, /*needsIndexes=*/false), "");
      ASSERT_TRUE(user.Perform({kInsert, 4, 0, 9}, &model));
      TableUser newcomer(Path(folder.Wide("trial")));
      ASSERT_EQ(newcomer.Open(), S_OK);
      ASSERT_EQ(newcomer.FindDifference(model, /*needsIndexes=*/true), "");
    }
  }
}

TEST(MemoryTest, AFreeListKeepsItsBlocksAndHasNoneTwice) {
  for (int64_t failing = 1; failing <= 3; ++failing) {
    const ScratchFolder folder;
    const Path dataFile(folder.Wide("a1.kvttable"));
    std::ofstream(folder.Narrow("a1.kvttable")) << "rows";
    FreeList list(dataFile, 5);
    list.AddFreeBlock({40, 20});
    InjectFault(Fault::kNoMemory, failing);
    Guarded([&] {
      list.AddFreeBlock({100, 200});
      return S_OK;
    });
    InjectFault(Fault::kNone);
    ASSERT_TRUE(list.Close());
    std::vector<int64_t> positions;
    for (const FreeBlock block : FreeList(dataFile, 5).TakeAll()) {
      positions.push_back(block.position);
    }
    EXPECT_EQ(std::ranges::count(positions, 40), 1) << failing;
  }
}

// Lets each of the last allocations of `make` fail in turn: those from its deciding step on, and
// some before it. `remove` takes away what it has made, and fails when there is nothing.
void ExpectMadeExactlyOnSuccess(const std::function<HRESULT()>& make,
                                const std::function<HRESULT()>& remove) {
  constexpr int64_t kLastAllocations = 80;
  constexpr int64_t kStep = 3;
  // Returns how many allocations it asked for.
  const auto attempt = [&](int64_t failing) {
    InjectFault(Fault::kNoMemory, failing);
    const HRESULT result = Guarded(make);
    const int64_t made = CountedCalls();
    InjectFault(Fault::kNone);
    EXPECT_EQ(SUCCEEDED(remove()), SUCCEEDED(result)) << "allocation " << failing;
    return made;
  };
  attempt(INT64_MAX);  // The first one also fills what is made once.
  for (int64_t back = 0; back < kLastAllocations; back += kStep) attempt(attempt(INT64_MAX) - back);
}

TEST(MemoryTest, ATableOrADomainExistsExactlyWhenItsCreationSucceeded) {
  const ScratchFolder folder;
  ExtendedCatalog workspace{Path(folder.Wide())};
  ASSERT_EQ(workspace.Create(), S_OK);

  Catalog& tables = workspace;
  const InterfacePtr<FieldSet> fields = NumberFields();
  Datafile* table = nullptr;
  const auto removeTable = [&] {
    tables.ReleaseDatafile(table);
    return tables.DeleteTable(u"LongNamedTable");
  };
  ExpectMadeExactlyOnSuccess(
      [&] { return tables.CreateTable(u"LongNamedTable", fields, {}, &table); }, removeTable);

  const std::string domain = DomainXml("LongNamedDomain");
  ExpectMadeExactlyOnSuccess([&] { return workspace.CreateDomain(domain); },
                             [&] { return workspace.DeleteDomain(u"LongNamedDomain"); });
}

TEST(MemoryTest, ATableThatHasGoneAndIsStillHeldIsNotInTheWayOfTheNextOfItsName) {
  const ScratchFolder folder;
  Catalog catalog{Path(folder.Wide())};
  ASSERT_EQ(catalog.Create(), S_OK);
  const InterfacePtr<FieldSet> fields = NumberFields();
  for (const bool renames : {false, true}) {
    for (int64_t failing = 1, made = 1; failing <= made; ++failing) {
      SCOPED_TRACE(testing::Message() << renames << ", allocation " << failing);
      DatafilePtr held;
      catalog.CreateTable(u"Roads", fields);
      catalog.DeleteTable(u"Lanes");
      ASSERT_EQ(OpenDatafile(&catalog, u"Roads", OpenMode::kReadOnly, &held), S_OK);
      InjectFault(Fault::kNoMemory, failing);
      const HRESULT result = Guarded([&] {
        return renames ? catalog.RenameTable(u"Roads", u"Lanes") : catalog.DeleteTable(u"Roads");
      });
      made = CountedCalls() + (FAILED(result) ? 1 : 0);
      InjectFault(Fault::kNone);
      catalog.CreateTable(u"Roads", fields);
      DatafilePtr next;
      ASSERT_EQ(OpenDatafile(&catalog, u"Roads", OpenMode::kReadOnly, &next), S_OK);
    }
  }
}

}  // namespace
}  // namespace tabrinx
