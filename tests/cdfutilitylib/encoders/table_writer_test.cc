// The tests of higher layers trust this writer, so its bytes are checked without any reader.

#include <gtest/gtest.h>

#include "tests/cdfutilitylib/encoders/written_bits.h"
#include "tests/support/compressed_table_writer.h"

namespace tabrinx::cdf {
namespace {

Bytes Join(std::initializer_list<Bytes> pieces) {
  Bytes bytes;
  for (const Bytes& piece : pieces) bytes.insert(bytes.end(), piece.begin(), piece.end());
  return bytes;
}

Bytes Guid(uint8_t firstByte) { return Join({{firstByte}, Bytes(15)}); }

TEST(TableWriter, WritesSectionsAndPutsBlobsBehindTheirChunk) {
  TestTable table;
  table.info.guid.Data1 = 0x77;
  table.info.name = u"é";
  table.info.objectIdParameter = 300;
  table.recordsPerBlock = 2;
  table.AddField(u"Id", CdfFieldType::kObjectId, ColumnOf<int32_t>({9, 9, 9}));
  table.AddField(u"B", CdfFieldType::kBlob,
                 BlobColumn({Bytes{0xA1, 0xA2}, Bytes{0xB1, 0xB2}, std::nullopt}));

  const Bytes nines = {0, 0, 0, 0, 0x98, 0x08, 0x02};
  const Bytes lengthsOfTwo = {0xEF, 0xCD, 0xAB, 0, 0x50, 0x10, 0x04, 0};
  const Bytes allNull = {0xEF, 0xCD, 0xAB, 0, 0x03};
  const Bytes nan = {0, 0, 0, 0, 0, 0, 0xF8, 0x7F};
  const Bytes noExtent = Join({nan, nan, nan, nan});
  const Bytes header = Join({{'#', 'F', 'D', 'C', 0, 0x10, 0, 0}, Guid(0x77), {229, 0}, Bytes(8)});
  const Bytes chunks = Join({nines, lengthsOfTwo, {0xA1, 0xA2, 0xB1, 0xB2}, nines, allNull});
  const Bytes blocks = Join({{2},
                             Join({Guid(1), {2}, noExtent, {34, 0, 7, 0, 41, 0, 8, 0}}),
                             Join({Guid(2), {1}, noExtent, {53, 0, 7, 0, 60, 0, 5, 0}})});
  const Bytes fields =
      Join({{2}, Guid(1), {2, 'I', 'd', 4, 0, 0xAC, 2, 0}, Guid(2), {1, 'B', 11, 1, 0}});
  const Bytes name = {2, 0xC3, 0xA9};
  const Bytes directory = Join({{3}, Guid(1), {65, 0}, Guid(2), {180, 0}, Guid(4), {226, 0}});
  const TestTableFile file = WriteTableFile(table);
  EXPECT_EQ(file.bytes, Join({header, chunks, blocks, fields, name, directory}));
  EXPECT_EQ(file.chunks[1][0].position, 53u);
}

}  // namespace
}  // namespace tabrinx::cdf
