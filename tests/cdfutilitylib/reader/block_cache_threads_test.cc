/*
 * Runs tables, record sets and batches against a block cache so small that columns must be dropped
 * all the time. A table is written to a scratch file and opened with the shared cache, which then
 * hands out decoded columns as shared pointers; a column that someone holds outlives both its
 * place in the cache and its table. Expected values follow from the record number alone, so any
 * mix-up of blocks or tables shows.
 */
#include <gtest/gtest.h>

#include <ctime>
#include <numeric>
#include <random>

#include "cdfutilitylib/reader/block_cache.h"
#include "cdfutilitylib/reader/record_batch.h"
#include "cdfutilitylib/reader/value_convertor.h"
#include "tests/support/compressed_table_writer.h"
#include "tests/support/file_bytes.h"
#include "tests/support/scratch_folder.h"
#include "tests/support/test_shape.h"

namespace tabrinx::cdf {
namespace {

constexpr int32_t kRecords = 20000;
constexpr size_t kBudget = 40000;  // about a tenth of a table

// The first blocks have no texts, and those of the last are much longer than the others.
std::optional<std::u16string> TextOf(int32_t record) {
  if (record < 1000 || record % 7 == 0) return std::nullopt;
  return std::u16string(record < kRecords - 200 ? 2 : 400, u'a' + record % 26);
}

class BlockCacheTest : public testing::Test {
 protected:
  // Record r has the number r + offset. All have one GUID.
  Path WriteTable(int32_t offset) {
    Nullable<int32_t> numbers;
    Nullable<std::u16string> texts;
    for (int32_t record = 0; record < kRecords; ++record) {
      numbers.push_back(record + offset);
      texts.push_back(TextOf(record));
    }
    TestTable table;
    // 20000 records make 100 blocks. The texts are null throughout the first five, as 1000 / 200 =
    // 5.
    table.recordsPerBlock = 200;
    table.AddField(u"N", CdfFieldType::kInt32, ColumnOf(numbers));
    table.AddField(u"T", CdfFieldType::kString, TextColumn(texts));
    const std::string name = std::to_string(offset);
    SaveFile(m_folder.Narrow(name), WriteTableFile(table).bytes);
    return Path(m_folder.Wide(name));
  }

  ScratchFolder m_folder;
  const std::shared_ptr<BlockCache> m_cache = std::make_shared<BlockCache>(kBudget);
};

// Both files carry the same GUID, so a cache that told tables apart by it would give b the numbers
// of a, without the 5.
TEST_F(BlockCacheTest, TwoTablesShareTheBudgetButNoColumns) {
  const CDFTable first(WriteTable(0), m_cache);
  const CDFTable second(WriteTable(5), m_cache);
  const std::shared_ptr<const Column> held = first.GetColumn(0, 0);
  CDFRecordSet a(first, {0});
  CDFRecordSet b(second, {0});
  for (int32_t record = 0; record < kRecords; ++record) {
    a.WalkTo(first, record);
    b.WalkTo(second, record);
    ASSERT_EQ(IntegerOf(a.CellOf(first, 0)), record);
    ASSERT_EQ(IntegerOf(b.CellOf(second, 0)), record + 5);
    ASSERT_LE(m_cache->UsedBytes(), kBudget);
  }
  EXPECT_EQ(first.GetColumn(0, 0), held) << "a column that is held is not decoded again";
}

TEST_F(BlockCacheTest, TheThreadDecodesAheadAndClosingCancelsIt) {
  const Path path = WriteTable(0);
  for (int32_t round = 0; round < 50; ++round) {
    std::optional<CDFTable> table(std::in_place, path, m_cache);
    // Closing the table in the round before must have taken its columns out of the cache, even
    // with decoding under way.
    EXPECT_EQ(m_cache->UsedBytes(), 0u);
    for (int32_t block = 0; block < 100; ++block) table->Prefetch(block, std::array{0, 1});
    while (round % 2 == 0 && m_cache->UsedBytes() == 0) std::this_thread::yield();
    // The pointer keeps the column alive after the table is gone. Its first value is the first
    // record of the block: block 49 starts at 9800.
    const std::shared_ptr<const Column> column = table->GetColumn(round, 0);
    table.reset();
    EXPECT_EQ(IntegerOf({*column, 0}), round * 200);
  }
}

TEST_F(BlockCacheTest, BatchesGiveRecordsInAnyOrderWithinTheirRoom) {
  const CDFTable table(WriteTable(0), m_cache);
  std::vector<int32_t> order(kRecords);
  std::iota(order.begin(), order.end(), 0);
  // The last block stays together at the end, so its long texts meet in the final records and
  // strain the room of a batch.
  std::shuffle(order.begin(), order.end() - 200, std::mt19937(1));

  RecordBatch batch({0, 1});
  int32_t batches = 0;
  int32_t leftOut = 0;
  // The loop relies on Capacity being at least 1; with 0 the rest would not shrink.
  for (std::span<const int32_t> rest = order; !rest.empty(); ++batches) {
    const std::span<const int32_t> records =
        rest.first(std::min(rest.size(), batch.Capacity(table)));
    rest = rest.subspan(records.size());
    batch.Gather(table, records);
    for (size_t place = 0; place < records.size(); ++place) {
      // A record that found no room has no cells to read, so it is counted and skipped.
      if (!batch.Has(place)) {
        ++leftOut;
        continue;
      }
      ASSERT_EQ(IntegerOf(batch.CellOf(place, 0)), records[place]);
      Variant text;
      ConvertValue(table.Fields()[1], batch.CellOf(place, 1), text);
      ASSERT_EQ(text.IsNull() ? std::nullopt : std::optional(std::u16string(text.Text())),
                TextOf(records[place]));
    }
  }
  EXPECT_LT(batches, 30);
  // The last block has 171 texts of 400 characters where others have 2, so some are left out, but
  // not the whole block.
  EXPECT_GT(leftOut, 0);
  EXPECT_LT(leftOut, 200);
}

// Each try decodes most of the column, until the table's memory is used up.
TEST_F(BlockCacheTest, ABatchTriesABlockOnceThatTakesTooMuchMemory) {
  constexpr int32_t kPoints = 20000;
  const TestShape point{.type = kShapePoint, .points = {{1, 2}}};
  TestTable source;
  source.info.xyResolution = 1;
  source.recordsPerBlock = kPoints;
  source
      .AddField(u"P", CdfFieldType::kGeometry,
                ShapeColumn(Nullable<std::vector<uint8_t>>(kPoints, point.Bytes())))
      .shapeType = kShapePoint;
  SaveFile(m_folder.Narrow("points"), WriteTableFile(source).bytes);
  const CDFTable table(Path(m_folder.Wide("points")), m_cache);
  // Leaves the table 1'500'000 bytes, too little to decode the single block that holds all the
  // points.
  const uint64_t others = kMaxTableMemory - 1'500'000;
  ASSERT_TRUE(table.Memory()->Claim(others));

  std::vector<int32_t> records(kPoints);
  std::iota(records.begin(), records.end(), 0);
  RecordBatch batch({0});
  const std::clock_t start = std::clock();
  batch.Gather(table, records);
  // Measures processor time. Trying the block again for each of its 20000 records would take far
  // longer.
  EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);
  EXPECT_FALSE(batch.Has(0) || batch.Has(kPoints - 1));

  // With the memory returned, the same batch succeeds, so a failure must not be remembered from
  // one Gather to the next.
  table.Memory()->Return(others);
  batch.Gather(table, records);
  EXPECT_TRUE(batch.Has(0));
}

}  // namespace
}  // namespace tabrinx::cdf
