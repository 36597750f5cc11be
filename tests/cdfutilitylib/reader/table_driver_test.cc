// Table files that are put together here, byte by byte, with the forms that the test writer lacks.

#include "cdfutilitylib/reader/table_driver.h"

#include <gmock/gmock.h>

#include <cmath>
#include <functional>

#include "cdfutilitylib/format/error.h"
#include "platform/little_endian.h"
#include "tests/support/file_bytes.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx::cdf {
namespace {

using Bytes = std::vector<uint8_t>;
using Sections = std::vector<std::pair<uint8_t, Bytes>>;
using testing::HasSubstr;
using testing::ThrowsMessage;

Bytes Join(std::initializer_list<Bytes> parts) {
  Bytes all;
  for (const Bytes& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}
// The element type sets the width on disk: `Fixed({1.0})` gives eight bytes, `Fixed({0u})` four
// and `Fixed<uint16_t>({7})` two, so changing a literal's type shifts all that follows.
template <class T>
Bytes Fixed(std::initializer_list<T> values) {
  Bytes bytes;
  for (const T value : values) ByteWriter(&bytes).Write<T>(value);
  return bytes;
}
Bytes Guid(TextView text) {
  Bytes bytes(kGuidBytes);
  StoreGuid(bytes.data(), *GuidFromText(text));
  return bytes;
}
Bytes Id(uint8_t number) { return Join({{number}, Bytes(kGuidBytes - 1)}); }

// For files below 32 KiB, in which a position is one unit.
Bytes FileOf(const Bytes& header, const Sections& sections) {
  Bytes body;
  Bytes directory = {static_cast<uint8_t>(sections.size())};
  // The 2 stands for the position field between header and body. After the 24 bytes of
  // `CurrentHeader`, the first section lies at 26.
  const auto position = [&] {
    return Fixed({static_cast<uint16_t>(header.size() + 2 + body.size())});
  };
  for (const auto& [number, bytes] : sections) {
    // The position must be taken before the body grows, or it would point behind its section.
    directory = Join({directory, Id(number), position()});
    body = Join({body, bytes});
  }
  return Join({header, position(), body, directory});
}

class TableDriverTest : public testing::Test {
 protected:
  // Each call writes the same file name. For the older format the companion `t.tqi` must already
  // lie beside it, so call `SaveCompanion` first.
  TableDriver Open(const Bytes& bytes) {
    SaveFile(m_folder.Narrow("t.tqc"), bytes);
    return TableDriver(Path(m_folder.Wide("t.tqc")));
  }

  static Bytes CurrentHeader(uint32_t version = 0x1003) {
    return Join({{'2', 'F', 'D', 'C'}, Fixed({version}), Id(9)});
  }
  // The count comes as raw bytes so that a test can spell long ones. 0x8001 and 2 form one
  // position in 15-bit groups, 1 + 2 * 32768 = 65537, and 7 is the size.
  static Bytes CurrentBlock(const Bytes& recordCount) {
    return Join({Id(1), recordCount, Fixed({1.0, 2.0, 3.0, 4.0}), Fixed<uint16_t>({0x8001, 2, 7})});
  }
  const Bytes m_oneField = Join({{1}, Id(1), {2, 0xC3, 0xA9, 6, 1, 12, 3, 0}});

  // A text field and a polyline field with Z and M, in big-endian 32-bit units.
  Bytes OlderTable(const Bytes& textFlagsAndColumn, uint8_t secondColumn = 0xA) {
    const Bytes text = Join({Id(1),
                             {5, 0, 0, 0, 'T', 0},
                             Guid(u"{FAAA9501-DFF5-411C-9985-2BA6E17D42F1}"),
                             {0},
                             textFlagsAndColumn,
                             {0xFF, 0x09, 77, 30}});
    // The extent is stored as steps from an origin: with step 0.5 and origin 100, xmin is 100 - 2
    // * 0.5 = 99. Of the 64-bit z bounds only the low half counts: 0x1FFFFFFFF reads as -1, so
    // zmin is 10 - 1 * 2 = 8.
    const Bytes shape = Join({Id(2),
                              {4, 0, 0, 0, 'S'},
                              Guid(u"{846CDCA3-4144-4160-A6D3-E1C8D3C343CF}"),
                              {0, 0x10},
                              Id(0xB),
                              {13, 0x81, 1, 0},
                              Fixed({0.0, 0.5, 100.0, 200.0}),
                              Fixed<int32_t>({-2, 2, 10, 4}),
                              Fixed({2.0, 10.0}),
                              Fixed<int64_t>({0x1FFFFFFFF, 3}),
                              Fixed({7.0, 8.0})});
    // The columns come in another order than the fields, so they must be matched by id. The text
    // field's column 0xA is the second one, hence its chunk is the second too, at position 200.
    return FileOf(Join({{'#', 'F', 'D', 'C'}, Fixed({0x0905}), Id(9), Fixed({0x104FF})}),
                  {{0x16, Join({{2}, text, shape})},
                   {0x15, Join({{2}, Id(0xB), Id(0xD), {0}, Id(secondColumn), Id(0xC), {0}})},
                   {0x14, Join({{1}, Id(1), {5}, Fixed<uint16_t>({100, 1, 200, 2})})}});
  }
  // The table has one block, and its shape field has id 2; other arguments make a companion that
  // does not fit it. The steps are unsigned here, so 0xFFFFFFFF is a large xmax and not -1.
  void SaveCompanion(uint8_t blockCount, uint8_t fieldGuid) {
    SaveFile(
        m_folder.Narrow("t.tqi"),
        FileOf(Join({{'9', 'I', 'Q', 'T'}, Fixed({0x900}), Bytes(20)}),
               {{0x31, Join({Bytes(16, 0xFF), Bytes(16), {blockCount, 1}})},
                {0x35, Id(fieldGuid)},
                {0x32, Join({Fixed({1.0, 2.0, 0.5}), {0}, Fixed({0u, 2u, 0xFFFFFFFFu, 4u})})}}));
  }

  ScratchFolder m_folder;
};

// Section 2 may hold the fields, but here its byte is no field list, so section 0x16 must be
// preferred. The counts are 3, 0 and 128 (0x80 0x01 in groups of seven bits), and record 3 has to
// pass over the empty block 1.
TEST_F(TableDriverTest, TheCurrentFormat) {
  const TableDriver table = Open(
      FileOf(CurrentHeader(),
             {{2, {9}},
              {7, {9}},
              {0x16, m_oneField},
              {1, Join({{3}, CurrentBlock({3}), CurrentBlock({0}), CurrentBlock({0x80, 0x01})})}}));
  EXPECT_EQ(table.Header().name, m_folder.Wide("t.tqc"));
  EXPECT_EQ(table.Header().recordCount, 131);
  const field_info_t& field = table.Fields()[0];
  EXPECT_EQ(field.name, u"é");
  EXPECT_EQ(std::tuple(field.type, field.nullable, field.parameter1, field.parameter2),
            std::tuple(CdfFieldType::kDouble, true, 12, 3));
  EXPECT_EQ(table.Blocks()[2].extent.ymin, 2);
  EXPECT_EQ(table.BlockOfRecord(2), 0);
  EXPECT_EQ(table.BlockOfRecord(3), 2);
  EXPECT_EQ(table.ChunkOf(2, 0).position, 65537u);
  EXPECT_EQ(table.ChunkOf(2, 0).size, 7u);
}

TEST_F(TableDriverTest, Refusals) {
  const auto withBlocks = [&](const Bytes& blocks) {
    return FileOf(CurrentHeader(), {{2, m_oneField}, {1, blocks}});
  };
  // The count reads as 128 blocks. Each has 8 << 21 = 2^24 records, which a single block may have,
  // but together they reach 2^31, one more than an `int32_t` holds.
  Bytes manyFullBlocks = {0x80, 0x01};
  for (int i = 0; i < 128; ++i) {
    manyFullBlocks = Join({manyFullBlocks, CurrentBlock({0x80, 0x80, 0x80, 0x08})});
  }
  const std::pair<Bytes, const char*> cases[] = {
      {{'#', 'F', 'D'}, "readDword: end of file"},
      {Bytes(40), "no compressed table"},
      {FileOf(CurrentHeader(0x1100), {}), "version"},
      {FileOf(CurrentHeader(), {{2, m_oneField}}), "section 1 is missing"},
      {FileOf(CurrentHeader(), {{2, Join({{1}, Id(1), {0, 8, 0, 1, 0}})}, {1, {0}}}), "section 3"},
      {withBlocks({0xFF, 0xFF, 0xFF, 0x7F}), "a count passes"},
      {withBlocks(Bytes(10, 0xFF)), "readVluint7: corrupted value"},
      {withBlocks(Join({{1}, CurrentBlock({0x81, 0x80, 0x80, 0x08})})), "too many records"},
      {withBlocks(manyFullBlocks), "too many records"},
      {OlderTable(Join({{0x29}, Id(0xA)})), "unknown kind"},
      {OlderTable(Join({{0xA8, 0x20}, Id(0xA)})), "unknown kind"},
      {OlderTable(Join({{0x28}, Id(0xA)}), 0xB), "a column has no field"},
      {OlderTable(Join({{0x28}, Id(0xA)})), "t.tqi"},
  };
  // The message is checked along with the type, so a file refused for another reason fails its
  // case.
  for (const auto& [bytes, message] : cases) {
    EXPECT_THAT([&] { Open(bytes); }, ThrowsMessage<Error>(HasSubstr(message)));
  }
}

TEST_F(TableDriverTest, NoCountOfBytesLeavesTheFile) {
  SaveFile(m_folder.Narrow("t"), Bytes(20));
  FileReader file(m_folder.Wide("t"));
  file.SeekTo(10);
  // From position 10 of 20, a count of 11 is one too many. Adding 10 to `UINT64_MAX - 5` wraps
  // round to 4, so a check on the plain sum would let it pass.
  for (const uint64_t count : {uint64_t{11}, uint64_t{1} << 62, UINT64_MAX - 5}) {
    EXPECT_THROW(file.ReadBytes(count), Error) << count;
  }
  // The refused reads must have left the position at 10.
  EXPECT_EQ(file.ReadBytes(10).size(), 10u);
}

// The first companion counts two blocks for a table of one, and the second names the text field
// instead of the shape field.
TEST_F(TableDriverTest, TheOlderFormat) {
  const Bytes bytes = OlderTable(Join({{0x2C}, Id(0xA)}));
  SaveCompanion(2, 2);
  EXPECT_THROW(Open(bytes), Error);
  SaveCompanion(1, 1);
  EXPECT_THROW(Open(bytes), Error);
  SaveCompanion(1, 2);
  const TableDriver table = Open(bytes);

  const field_info_t& text = table.Fields()[0];
  EXPECT_EQ(std::tuple(text.name, text.type, text.nullable, text.valueSize, text.method.Data1),
            std::tuple(u"T", CdfFieldType::kString, true, 30, 0xC));
  EXPECT_EQ(table.ChunkOf(0, 0).position, 200u);
  EXPECT_FALSE(table.Fields()[1].hasWideCoordinates);
  EXPECT_FALSE(table.Header().spatialReferenceText);

  const extent_t& all = table.Header().extent;
  EXPECT_THAT((std::array{all.xmin, all.xmax, all.ymin, all.ymax, all.zmin, all.zmax, all.mmax}),
              testing::ElementsAre(99, 105, 201, 202, 8, 16, 8));
  const extent_t& block = table.Blocks()[0].extent;
  EXPECT_THAT((std::array{block.xmin, block.xmax, block.ymin, block.ymax}),
              testing::ElementsAre(1, 4294967295 * 0.5 + 1, 3, 4));
}

}  // namespace
}  // namespace tabrinx::cdf
