// The tests of higher layers trust this writer, so its bytes are checked without any reader.

#include <gtest/gtest.h>

#include <algorithm>

#include "tests/cdfutilitylib/encoders/written_bits.h"
#include "tests/support/compressed_table_writer.h"
#include "tests/support/test_shape.h"

namespace tabrinx::cdf {
namespace {

Bytes Join(std::initializer_list<Bytes> pieces) {
  Bytes bytes;
  for (const Bytes& piece : pieces) bytes.insert(bytes.end(), piece.begin(), piece.end());
  return bytes;
}

// Sections and fields are identified by such values, numbered in the first byte.
Bytes Guid(uint8_t firstByte) { return Join({{firstByte}, Bytes(15)}); }

TEST(TableWriter, WritesSectionsAndPutsBlobsBehindTheirChunk) {
  TestTable table;
  table.info.guid.Data1 = 0x77;
  table.info.name = u"é";
  table.info.objectIdParameter = 300;
  // Three records make two blocks, the second with a single record.
  table.recordsPerBlock = 2;
  table.AddField(u"Id", CdfFieldType::kObjectId, ColumnOf<int32_t>({9, 9, 9}));
  table.AddField(u"B", CdfFieldType::kBlob,
                 BlobColumn({Bytes{0xA1, 0xA2}, Bytes{0xB1, 0xB2}, std::nullopt}));

  const Bytes nines = {0, 0, 0, 0, 0x98, 0x08, 0x02};
  // The chunk has the two lengths, both 2; the bytes of the blobs are not part of it.
  const Bytes lengthsOfTwo = {0xEF, 0xCD, 0xAB, 0, 0x50, 0x10, 0x04, 0};
  const Bytes allNull = {0xEF, 0xCD, 0xAB, 0, 0x03};
  const Bytes nan = {0, 0, 0, 0, 0, 0, 0xF8, 0x7F};
  const Bytes noExtent = Join({nan, nan, nan, nan});
  const Bytes header = Join({{'#', 'F', 'D', 'C', 0, 0x10, 0, 0}, Guid(0x77), {229, 0}, Bytes(8)});
  const Bytes chunks = Join({nines, lengthsOfTwo, {0xA1, 0xA2, 0xB1, 0xB2}, nines, allNull});
  // A block has an identifier, its number of records, four NaNs where there is no extent, and
  // position and size of each chunk. The file header has 34 bytes, so the chunks start there. The
  // second is at 41 with size 8, and its four blob bytes at 49 move the next one to 53.
  const Bytes blocks = Join({{2},
                             Join({Guid(1), {2}, noExtent, {34, 0, 7, 0, 41, 0, 8, 0}}),
                             Join({Guid(2), {1}, noExtent, {53, 0, 7, 0, 60, 0, 5, 0}})});
  const Bytes fields =
      Join({{2}, Guid(1), {2, 'I', 'd', 4, 0, 0xAC, 2, 0}, Guid(2), {1, 'B', 11, 1, 0}});
  const Bytes name = {2, 0xC3, 0xA9};
  // The blocks start at 65 and take 1 + 2 * 57 bytes, the fields start at 180 and take 46, and the
  // name at 226 takes 3. The directory is therefore at 229, the position in the file header.
  const Bytes directory = Join({{3}, Guid(1), {65, 0}, Guid(2), {180, 0}, Guid(4), {226, 0}});
  const TestTableFile file = WriteTableFile(table);
  EXPECT_EQ(file.bytes, Join({header, chunks, blocks, fields, name, directory}));
  EXPECT_EQ(file.chunks[1][0].position, 53u);
}

Bytes Doubles(std::initializer_list<double> values) {
  Bytes bytes;
  for (const double value : values) ByteWriter(&bytes).Write<double>(value);
  return bytes;
}

TEST(TableWriter, WritesTheItemsOfEachTypeAndTheExtentsOfShapes) {
  TestTable table;
  table.info.xyResolution = 0.5;
  table.info.mResolution = 0.25;
  table.info.spatialReferenceText = u"SR";
  table.recordsPerBlock = 1;
  const Column points = ShapeColumn({TestShape{kShapePointM, {{1, 8}}, {}, {}, {6}}.Bytes(),
                                     TestShape{kShapePointM, {{3, 2}}, {}, {}, {5}}.Bytes()});
  table.AddField(u"G", CdfFieldType::kGeometry, points).shapeType = kShapePointM;
  table.AddField(u"S", CdfFieldType::kString, NullColumn(2)).valueSize = 40;
  table.AddField(u"D", CdfFieldType::kDouble, NullColumn(2)).parameter2 = 7;
  field_info_t& raster =
      table.AddField(u"R", CdfFieldType::kRaster, BlobColumn({Bytes(40000), Bytes{}}));
  raster.rasterStorageKind = 2;
  raster.rasterText = u"t";
  raster.rasterBytes = {0xEE};

  const TestTableFile file = WriteTableFile(table);
  const size_t position = file.chunks[1][0].position;
  // With a single 1 above the low 15 bits, bit 15 of the position equals the continuation bit. Its
  // two low bytes are thus the first group as written, and the second group is 1.
  ASSERT_EQ(position >> 15, 1u);
  const Bytes twoGroups = {static_cast<uint8_t>(position), static_cast<uint8_t>(position >> 8), 1,
                           0};
  // The extent is minimum x and y, then maximum x and y, so a block with one point repeats it.
  const Bytes secondBlock = Join({Guid(2), {1}, Doubles({3, 2, 3, 2}), twoGroups});
  const Bytes fields = Join({{4},
                             Join({Guid(1), {1, 'G', 8, 1, 21, 0}}),
                             Join({Guid(2), {1, 'S', 7, 1, 40, 0}}),
                             Join({Guid(3), {1, 'D', 6, 1, 0, 7, 0}}),
                             Join({Guid(4), {1, 'R', 16, 1, 0, 2, 1, 't', 1, 0xEE, 0}})});
  // The extent covers both points, followed by the resolution, the range 5 to 6 of M and its
  // resolution.
  const Bytes spatial = Join({Doubles({1, 2, 3, 8, 0.5, 5, 6, 0.25}), {2, 'S', 'R'}});
  // The chunks are not spelled out here, so the expected pieces are searched for in the file.
  EXPECT_FALSE(std::ranges::search(file.bytes, secondBlock).empty());
  EXPECT_FALSE(std::ranges::search(file.bytes, Join({fields, spatial, {3}, Guid(1)})).empty());
}

}  // namespace
}  // namespace tabrinx::cdf
