// Adding and dropping the index of a compressed table, with a fault at one call after the other.

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/guarded.h"
#include "schema/index_set.h"
#include "tests/durability/system_faults.h"
#include "tests/storage/table_fixture.h"
#include "tests/support/child_process.h"
#include "tests/support/compressed_table_files.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

namespace fs = std::filesystem;

// Every so many allocations are tried. Use 1 after a change to the order of the steps.
#ifdef __SANITIZE_ADDRESS__
constexpr int64_t kMemoryStride = 23;
#else
constexpr int64_t kMemoryStride = 3;
#endif

// The exit status of the child that Change starts, which is why success is 0. A fault that kills
// the child ends it with kDeathStatus instead, and the test relies on that being none of these.
enum Outcome { kSucceeded, kFailed, kFaultCameTooLate };

class CompressedIndexesTest : public testing::TestWithParam<Fault> {
 protected:
  // One block, so that no thread decodes ahead.
  void SetUp() override {
    cdf::TestTable table;
    table.AddField(u"Code", cdf::CdfFieldType::kInt32, cdf::ColumnOf<int32_t>({7, 5, 6}));
    Catalog catalog(m_path);
    ASSERT_EQ(catalog.Create(), S_OK);
    m_document = InstallCompressedTable(catalog, u"Packed", table).document;
  }

  // Opens everything before the fault is set, so call 1 is the first counted call of the change
  // itself. A failure to open aborts the child, which the test sees as a negative outcome and not
  // as a failed change.
  int Change(bool adds, Fault fault, int64_t call) const {
    const auto change = [&] {
      Catalog catalog(m_path);
      DatafilePtr table;
      if (FAILED(catalog.Open())) std::abort();
      if (FAILED(OpenDatafile(&catalog, u"Packed", OpenMode::kReadOnly, &table))) std::abort();
      const auto index = MakeObject<Index>();
      index->put_Name(u"ByCode");
      index->putref_Fields(table->GetSchema().fields);

      InjectFault(fault, call);
      const HRESULT result =
          Guarded([&] { return adds ? table->CreateIndex(index) : table->DeleteIndex(index); });
      // If the change makes 12 calls, call 12 is still struck, but call 13 is not and yields
      // kFaultCameTooLate, which ends the test's loop. A change may be struck and still succeed,
      // so success alone does not end it.
      const bool wasStruck = CountedCalls() >= call;
      InjectFault(Fault::kNone);
      if (FAILED(result)) return kFailed;
      return wasStruck ? kSucceeded : kFaultCameTooLate;
    };
    return ChildProcess(change).Wait();
  }

  // Looks for the name in the raw bytes, so the answer does not depend on opening the table.
  bool IsListed() const {
    const std::vector<uint8_t> bytes = LoadFile(m_document);
    return std::string(bytes.begin(), bytes.end()).find("ByCode") != std::string::npos;
  }

  bool IndexAnswers() const {
    Catalog catalog(m_path);
    EXPECT_EQ(catalog.Open(), S_OK);
    DatafilePtr table;
    EXPECT_EQ(OpenDatafile(&catalog, u"Packed", OpenMode::kReadOnly, &table), S_OK);
    Variant lowest;
    return table.get() != nullptr && table->GetMinimumValue(u"Code", &lowest) == S_OK &&
           lowest.lVal == 5;
  }

  // Must stay above m_path, whose initializer uses it.
  const ScratchFolder m_folder;
  const Path m_path{m_folder.Wide("test.kvt")};
  std::string m_document;
};
INSTANTIATE_TEST_SUITE_P(, CompressedIndexesTest,
                         testing::Values(Fault::kDeath, Fault::kOneError, Fault::kFullDisk,
                                         Fault::kNoDescriptors, Fault::kMemoryGone));

TEST_P(CompressedIndexesTest, AnIndexIsWholeOrAbsentAsTheResultSays) {
  const int64_t stride = GetParam() == Fault::kMemoryGone ? kMemoryStride : 1;
  const std::string indexFile = m_document + ".ByCode.kvttabidx";
  for (const bool adds : {true, false}) {
    // The second round finds the index in place, since the first ends with an addition that went
    // through. Each trial starts from these bytes, whatever the one before it has left.
    const std::vector<uint8_t> document = LoadFile(m_document);
    const std::vector<uint8_t> index = adds ? std::vector<uint8_t>() : LoadFile(indexFile);
    int outcome = kFailed;
    for (int64_t call = 1; outcome != kFaultCameTooLate; call += stride) {
      SCOPED_TRACE(testing::Message() << (adds ? "adding" : "dropping") << ", call " << call);
      SaveFile(m_document, document);
      if (adds) {
        fs::remove(indexFile);
      } else {
        SaveFile(indexFile, index);
      }

      outcome = Change(adds, GetParam(), call);
      ASSERT_GE(outcome, 0) << "the process was ended by a signal";
      // Holds after a death too: a listed index must give the minimum 5, and an unlisted one must
      // not.
      ASSERT_EQ(IndexAnswers(), IsListed());
      // A dead child has reported no result, so either state will do. After a failed drop the name
      // is still listed, and both sides of the comparison are false.
      if (outcome != kDeathStatus) {
        ASSERT_EQ(IsListed() == adds, outcome != kFailed);
      }
    }
  }
}

TEST(CompressedRowsTest, CanBeReadAgainAfterAFailedRead) {
  const ScratchFolder folder;
  cdf::TestTable contents;
  contents.AddField(u"Code", cdf::CdfFieldType::kInt32, cdf::ColumnOf<int32_t>({7, 5, 6}));
  Catalog catalog{Path(folder.Wide("test.kvt"))};
  ASSERT_EQ(catalog.Create(), S_OK);
  InstallCompressedTable(catalog, u"Packed", contents);
  DatafilePtr table;
  ASSERT_EQ(OpenDatafile(&catalog, u"Packed", OpenMode::kReadOnly, &table), S_OK);
  // The error strikes the first counted call of the dump. The same table object must then give all
  // three rows.
  InjectFault(Fault::kOneError, 1);
  EXPECT_EQ(DumpRows(*table).back(), "failed");
  InjectFault(Fault::kNone);
  EXPECT_EQ(DumpRows(*table).size(), 3u);
}

}  // namespace
}  // namespace tabrinx
