// Builds indexes and holds their searches against a plain look at every row.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <limits>
#include <numeric>
#include <random>

#include "cdfutilitylib/index/build_index.h"
#include "cdfutilitylib/index/cursor.h"
#include "tests/support/file_bytes.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx::cdf {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Type = CdfFieldType;
using Bytes = std::vector<uint8_t>;
using Rows = std::vector<Key>;

constexpr size_t kPage = 8192;
constexpr double kNaN = std::numeric_limits<double>::quiet_NaN();
constexpr double kInfinity = std::numeric_limits<double>::infinity();

// Of values of one kind.
int Order(const Key& row, const Key& key) {
  // Looks only at the fields the key has, so a shorter key equals every row that starts with it,
  // and an empty key equals all rows. The result is -1, 0 or 1, which the bound checks in
  // ExpectSearchesToMatch rely on.
  for (size_t i = 0; i < key.size(); ++i) {
    if (const auto* number = std::get_if<double>(&row[i])) {
      // A NaN sorts after all numbers and equals any other NaN. Plain < is false both ways for a
      // NaN, which would make it equal to everything and break the sort.
      const int nans = std::isnan(*number) - std::isnan(std::get<double>(key[i]));
      if (nans != 0) return nans;
    }
    if (row[i] < key[i]) return -1;
    if (key[i] < row[i]) return 1;
  }
  return 0;
}

template <class Values, class Convert>
Column Collect(std::span<const Key> rows, size_t field, Convert convert) {
  Values values;
  for (const Key& row : rows) values.push_back(convert(row[field]));
  return {static_cast<int32_t>(rows.size()), values, {}};
}

// As the decoder of the type would give it.
Column MakeColumn(Type type, std::span<const Key> rows, size_t field) {
  // The type decides for 64-bit integers and dates; otherwise the kind of value in the first row
  // does. So a test can pass values that do not suit their type, but there must be at least one
  // row and all rows must hold the same kind in this field.
  const auto integer = [](const KeyValue& value) { return std::get<int64_t>(value); };
  if (type == Type::kInt64) return Collect<std::vector<int64_t>>(rows, field, integer);
  if (type == Type::kDateTime) {
    return Collect<std::vector<datetime_t>>(
        rows, field, [&](const KeyValue& value) { return datetime_t(integer(value)); });
  }
  if (std::holds_alternative<int64_t>(rows[0][field])) {
    return Collect<std::vector<int32_t>>(rows, field, integer);
  }
  if (std::holds_alternative<double>(rows[0][field])) {
    return Collect<std::vector<double>>(
        rows, field, [](const KeyValue& value) { return std::get<double>(value); });
  }
  Texts texts;
  for (const Key& row : rows) texts.Append(std::get<std::u16string>(row[field]));
  return {static_cast<int32_t>(rows.size()), texts, {}};
}

KeySource SourceOf(std::vector<KeyBlock> blocks) {
  // The blocks are captured by value, so a copy of the source made before its first call starts
  // again from the first block.
  return [blocks, next = size_t{0}]() mutable -> std::optional<KeyBlock> {
    if (next == blocks.size()) return std::nullopt;
    return blocks[next++];
  };
}

KeySource SourceOf(std::initializer_list<Column> columns) {
  KeyBlock block;
  for (const Column& column : columns) block.columns.push_back(std::make_shared<Column>(column));
  return SourceOf(std::vector{block});
}

KeySource SourceOf(const IndexLayout& layout, const Rows& rows) {
  constexpr size_t kBlock = 4000;
  std::vector<KeyBlock> blocks;
  // 9000 rows become blocks of 4000, 4000 and 1000 with first records 0, 4000 and 8000, so record
  // numbers must be carried across blocks.
  for (size_t first = 0; first < rows.size(); first += kBlock) {
    const auto part = std::span(rows).subspan(first, std::min(kBlock, rows.size() - first));
    KeyBlock& block = blocks.emplace_back();
    block.firstRecord = static_cast<int32_t>(first);
    for (size_t field = 0; field < layout.keyTypes.size(); ++field) {
      block.columns.push_back(
          std::make_shared<Column>(MakeColumn(layout.keyTypes[field], part, field)));
    }
  }
  return SourceOf(blocks);
}

std::vector<int32_t> Search(IndexCursor& cursor, const KeyBound& low = {},
                            const KeyBound& high = {}) {
  std::vector<int32_t> records;
  // Default bounds have empty keys and leave that side open, so Search(cursor) reads the whole
  // index.
  cursor.SetRange(low, high);
  for (int32_t record; cursor.Next(&record);) records.push_back(record);
  return records;
}

class IndexTest : public testing::Test {
 protected:
  // Gives characters from '!' to 'z', one byte each in UTF-8, so length is also the number of
  // bytes.
  std::u16string RandomText(size_t length) {
    std::u16string text;
    while (text.size() < length) text.push_back(static_cast<char16_t>(u'!' + m_random() % 90));
    return text;
  }

  template <class Value>
  Value OneOf(std::initializer_list<Value> values) {
    return values.begin()[m_random() % values.size()];
  }

  // One value in four is of the few that are awkward, and so has many equals.
  KeyValue RandomValue(Type type, bool awkward = false) {
    awkward = awkward || m_random() % 4 == 0;
    const auto any = static_cast<int64_t>(m_random());
    switch (type) {
      case Type::kInt16:
        // Shifting the signed 64-bit number keeps its top 16 bits with their sign, so the result
        // stays within the range of the type. The next case does the same with 32 bits.
        return awkward ? OneOf<int64_t>({INT16_MIN, 0, INT16_MAX}) : any >> 48;
      case Type::kInt32:
      case Type::kObjectId:
        return awkward ? OneOf<int64_t>({INT32_MIN, -1, INT32_MAX}) : any >> 32;
      case Type::kInt64:
      case Type::kDateTime:
        return awkward ? OneOf<int64_t>({INT64_MIN, 0, INT64_MAX}) : any;
      case Type::kFloat:
      case Type::kDouble:
        if (awkward) return OneOf({0.0, -0.0, kNaN, -kNaN, kInfinity, -kInfinity});
        // Dividing a float by a power of two keeps it exact in a float, so the value read from a
        // kFloat index equals the one in the row. The divisor 1e9 is fine for doubles, which are
        // stored in full.
        return type == Type::kFloat ? static_cast<float>(any) / 1024.0 : any / 1e9;
      default:
        // By UTF-16 units the pair comes before U+FB01, by UTF-8 bytes after it.
        if (awkward) return OneOf<std::u16string>({u"", u"a", u"aé", u"\U0001F600", u"\uFB01"});
        return RandomText(m_random() % 9);
    }
  }

  Rows RandomRows(const IndexLayout& layout, size_t count) {
    Rows rows(count);
    for (Key& row : rows) {
      for (const Type type : layout.keyTypes) {
        // All fields but the last are forced to awkward values, so many rows agree in their
        // leading fields and the later ones decide the order. With one field the usual chance of
        // one in four applies.
        row.push_back(RandomValue(type, row.size() + 1 < layout.keyTypes.size()));
      }
    }
    return rows;
  }

  IndexCursor Build(const IndexLayout& layout, const Rows& rows) {
    BuildIndex(m_path, layout, u"field", SourceOf(layout, rows));
    // The row count is the number of records the cursor accepts; an index that names a record
    // beyond it is refused.
    return IndexCursor(m_path, layout, static_cast<int32_t>(rows.size()));
  }

  KeyBound RandomBound(const IndexLayout& layout, const Rows& rows) {
    // Two bounds in three come from a row and so hit a key that exists; the others mostly fall
    // between keys.
    Key key = m_random() % 3 == 0 ? RandomRows(layout, 1)[0] : rows[m_random() % rows.size()];
    // Cuts the key to a random number of leading fields, or to none in one case of eight, which
    // leaves that side open.
    key.resize(m_random() % 8 == 0 ? 0 : 1 + m_random() % key.size());
    // An empty key must be inclusive: Order calls it equal to all rows, so an exclusive one would
    // leave nothing in the expected list.
    return {key, key.empty() || m_random() % 2 == 0};
  }

  // Builds an index of the rows, reads it whole, then tries 24 ranges and compares each result
  // with a filter over the sorted rows. The rows must not be empty, since bounds and the first and
  // last key are taken from them.
  void ExpectSearchesToMatch(const IndexLayout& layout, const Rows& rows, int leastRootLevel) {
    IndexCursor cursor = Build(layout, rows);
    const Bytes file = LoadFile(m_narrowPath);
    // Reads the level of the root page, which is the second to last page in the older form and the
    // first in the other. Without this a test of a tall tree could pass on a flat one.
    EXPECT_GE(layout.format9x0 ? file[file.size() - 2 * kPage + 23] : file[5], leastRootLevel);

    std::vector<int32_t> sorted(rows.size());
    std::iota(sorted.begin(), sorted.end(), 0);
    // The sort is stable, so records with equal keys are expected in ascending order of their
    // numbers.
    std::ranges::stable_sort(sorted, [&](int a, int b) { return Order(rows[a], rows[b]) < 0; });
    ASSERT_EQ(Search(cursor), sorted);
    // Compared with Order and not ==, because a NaN key is not equal to itself and the first of
    // several equal rows may hold -0.0 or 0.0.
    EXPECT_EQ(Order(rows[sorted.front()], cursor.FirstKey().value()), 0);
    EXPECT_EQ(Order(rows[sorted.back()], cursor.LastKey().value()), 0);

    for (int round = 0; round < 24; ++round) {
      const KeyBound low = RandomBound(layout, rows);
      // Even rounds search from a key to itself: inclusive, this finds just the rows that start
      // with it, exclusive, none. In odd rounds low may lie above high, and then nothing is
      // expected.
      const KeyBound high = round % 2 == 0 ? low : RandomBound(layout, rows);
      std::vector<int32_t> expected;
      std::ranges::copy_if(sorted, std::back_inserter(expected), [&](int32_t record) {
        // For an exclusive low bound {7}, a row with 7 gives 0, which is not >= 1, and is left
        // out; a row with 8 gives 1 and stays.
        return Order(rows[record], low.key) >= (low.inclusive ? 0 : 1) &&
               Order(rows[record], high.key) <= (high.inclusive ? 0 : -1);
      });
      ASSERT_EQ(Search(cursor, low, high), expected) << "round " << round;
    }
  }

  // Opens the bytes as an index and reads all of it.
  std::vector<int32_t> ReadAll(const Bytes& file, const IndexLayout& layout, size_t recordCount) {
    SaveFile(m_narrowPath, file);
    IndexCursor cursor(m_path, layout, static_cast<int32_t>(recordCount));
    // Asking for the last key first lets an error on that path come out too, besides those met by
    // the search.
    cursor.LastKey();
    return Search(cursor);
  }

  bool FolderIsEmpty() const { return std::filesystem::is_empty(m_folder.Narrow()); }

  ScratchFolder m_folder;
  // Both paths are built from m_folder, so it has to be declared before them.
  const std::u16string m_path = m_folder.Wide("table.a.kvttabidx");
  const std::string m_narrowPath = m_folder.Narrow("table.a.kvttabidx");
  std::mt19937_64 m_random{14};
};

TEST_F(IndexTest, FindsWhatAScanFindsForEveryKeyTypeInBothForms) {
  for (const Type type : {Type::kInt16, Type::kInt32, Type::kObjectId, Type::kInt64, Type::kFloat,
                          Type::kDouble, Type::kDateTime, Type::kString, Type::kGlobalId}) {
    for (const bool older : {false, true}) {
      SCOPED_TRACE(testing::Message() << "type " << static_cast<int>(type) << " older " << older);
      const IndexLayout layout = {{type}, older};
      ExpectSearchesToMatch(layout, RandomRows(layout, 9000), 1);
      ExpectSearchesToMatch(layout, RandomRows(layout, 9), 0);
    }
  }
}

TEST_F(IndexTest, SearchesSixFieldsByAnyNumberOfLeadingOnes) {
  const IndexLayout layout = {
      {Type::kInt16, Type::kString, Type::kFloat, Type::kDateTime, Type::kString, Type::kDouble}};
  ExpectSearchesToMatch(layout, RandomRows(layout, 12000), 1);
}

TEST_F(IndexTest, WalksATreeOfManyLevels) {
  Rows rows(300);
  for (Key& row : rows) row = {RandomText(1022)};
  // Adds five more copies of each of the first four rows, so that six equal keys of this length
  // have to spread over neighbouring pages: eight texts of 1022 bytes already make 8176 of the
  // 8192 in a page.
  for (size_t i = 0; i < 20; ++i) rows.push_back(rows[i / 5]);
  ExpectSearchesToMatch({{Type::kString}, true}, rows, 2);
  rows.resize(200);
  for (Key& row : rows) row.push_back(RandomText(900));
  ExpectSearchesToMatch({{Type::kString, Type::kString}}, rows, 3);
}

TEST_F(IndexTest, KeepsMoreEqualKeysThanAPageCanCount) {
  for (const bool older : {false, true}) {
    // 70000 is more than the 65535 that two bytes can count. The single 8 behind them checks that
    // a search finds its way past all the equal keys.
    Rows rows(70000, {int64_t{7}});
    rows.push_back({int64_t{8}});
    ExpectSearchesToMatch({{Type::kInt32}, older}, rows, 1);
  }
}

TEST_F(IndexTest, OlderPagesHoldEqualTextsOfAnyAllowedLengthAndTheWidestGap) {
  // 1022 bytes is the longest text the older form takes; AFailedBuildLeavesNoFile has one of 1024
  // refused.
  for (const size_t length : {0, 1, 1021, 1022}) {
    ExpectSearchesToMatch({{Type::kString}, true}, Rows(3, {std::u16string(length, u'x')}), 0);
  }
  // From INT64_MIN to INT64_MAX the gap is 2^64 - 1, which needs all 64 bits and overflows a
  // signed difference.
  ExpectSearchesToMatch({{Type::kInt64}, true}, {{INT64_MAX}, {INT64_MIN}, {INT64_MIN + 1}}, 0);

  Rows manyBytes;
  for (char16_t c = 1; c < 0x100; ++c) manyBytes.push_back({std::u16string(2, c)});
  ExpectSearchesToMatch({{Type::kString}, true}, manyBytes, 0);
}

TEST_F(IndexTest, KeysThatFitOnePageTakeOne) {
  // An older page tells how many bits an entry takes.
  for (size_t count = 2000;; count += 50) {
    Rows rows;
    // 10007 is prime, so the keys are distinct for counts up to 10007, and they arrive unsorted:
    // 0, 7919, 5831 and so on.
    for (size_t i = 0; i < count; ++i) rows.push_back({static_cast<int64_t>(i * 7919 % 10007)});
    Build({{Type::kInt32}, true}, rows);
    const Bytes file = LoadFile(m_narrowPath);
    const size_t bitsEach = file[kPage + 28] + file[kPage + 29];
    if (file.size() > 3 * kPage) {
      // More than three pages means that the keys were split, which is right only if they would
      // have filled a page. At 20 bits each, for example, 3250 entries take 8125 bytes, not more
      // than 8142, and splitting them would fail here.
      EXPECT_GT(count * bitsEach / 8, kPage - 50);
      break;
    }
  }
}

TEST_F(IndexTest, ComparesBoundsOfTheOtherKindOfNumberExactly) {
  // No double holds 2^53 + 1; converted, it would round to 2^53 and wrongly match the upper bound
  // 0x1p53 in the first search.
  constexpr int64_t kBig = (int64_t{1} << 53) + 1;
  IndexCursor cursor = Build({{Type::kInt64}}, {{int64_t{2}}, {int64_t{3}}, {kBig}});
  EXPECT_THAT(Search(cursor, {{2.5}}, {{0x1p53}}), ElementsAre(1));
  // These bounds lie outside the range of int64_t, so they cannot be cast to the type of the key.
  EXPECT_THAT(Search(cursor, {{-1e30}}, {{1e30}}), ElementsAre(0, 1, 2));
  EXPECT_THROW(Search(cursor, {{u"2"}}), Error);
}

TEST_F(IndexTest, MakesKeysOfWhatTheDecodersGive) {
  const GUID guid = {0xABCDEF01, 2, 3, {4, 5, 6, 7, 8, 9, 10, 11}};
  Texts texts;
  for (const std::u16string_view text : {u"\xD800", u"\uE000"}) texts.Append(text);
  const IndexLayout layout = {{Type::kGlobalId, Type::kFloat, Type::kInt16, Type::kString}};
  BuildIndex(m_path, layout, u"",
             SourceOf({{2, std::vector{guid, guid}, {}},
                       {2, std::vector{0.1, double{0.1F}}, {}},
                       {2, std::vector<int64_t>{-5, -5}, {}},
                       {2, texts, {}}}));
  IndexCursor cursor(m_path, layout, 2);
  // The first three fields are equal in both records, as 0.1 is narrowed to 0.1F, so the text
  // decides. The lone surrogate 0xD800 becomes U+FFFD and sorts after U+E000; kept as it was, it
  // would sort before it.
  EXPECT_EQ(cursor.LastKey(),
            (Key{u"{ABCDEF01-0002-0003-0405-060708090A0B}", double{0.1F}, int64_t{-5}, u"\uFFFD"}));
}

TEST_F(IndexTest, LeavesOutRecordsWithANullAndMayBeEmpty) {
  const std::vector<int32_t> values = {3, 2, 1, 0};
  const IndexLayout pair = {{Type::kInt32, Type::kInt32}};
  // Record 1 has a null in the first field and record 2 in the second, so both are left out. What
  // remains is 0 with (3, 3) and 3 with (0, 0), in the order 3, 0.
  BuildIndex(m_path, pair, u"", SourceOf({{4, values, {0, 1, 0, 0}}, {4, values, {0, 0, 1, 0}}}));
  // Opened before the loop below builds other indexes at the same path, and searched after it.
  IndexCursor cursor(m_path, pair, 4);

  // An index without entries is a single page, zero after these five bytes, and the same in both
  // forms.
  Bytes emptyIndex = {'#', 'F', 'D', 'C', 0x10};
  emptyIndex.resize(kPage);
  for (const bool older : {false, true}) {
    const IndexLayout layout = {{Type::kString}, older};
    BuildIndex(m_path, layout, u"", SourceOf({{4, AllNull(), {}}}));
    EXPECT_EQ(LoadFile(m_narrowPath), emptyIndex);
    IndexCursor empty(m_path, layout, 4);
    EXPECT_THAT(Search(empty), IsEmpty());
    EXPECT_FALSE(empty.FirstKey() || empty.LastKey());
  }
  // Whoever had the replaced file open keeps it.
  EXPECT_THAT(Search(cursor), ElementsAre(3, 0));
}

TEST_F(IndexTest, AFailedBuildLeavesNoFile) {
  const Key one = {int64_t{1}};
  // Two such texts need about 9700 bytes even at log2(90) = 6.5 bits a character, so no page of
  // 8192 holds two of them.
  Rows shrinkingTooSlowly(3);
  for (Key& row : shrinkingTooSlowly) row = {RandomText(6000)};
  // The layouts refused here have no field, a type that cannot be a key, seven fields, or two in
  // the older form. After them come values of the wrong kind or range, such as 40000 above
  // INT16_MAX, and keys that are too long: 512 times 'é' is 1024 bytes in UTF-8.
  const std::pair<IndexLayout, Rows> cases[] = {
      {{{}}, {one}},
      {{{Type::kGuid}}, {one}},
      {{std::vector(7, Type::kInt32)}, {Key(7, one[0])}},
      {{{Type::kInt32, Type::kInt32}, true}, {Key(2, one[0])}},
      {{{Type::kString}}, {one}},
      {{{Type::kInt16}}, {{int64_t{40000}}}},
      {{{Type::kInt32}}, {{kNaN}}},
      {{{Type::kString}, true}, {{u"a"}, {std::u16string(512, u'é')}}},
      {{{Type::kString}}, {{u"!"}, {RandomText(20000)}}},
      {{{Type::kString}}, shrinkingTooSlowly},
      // Nothing compresses better, but whoever reads the page would need too much memory.
      {{{Type::kString}}, {{std::u16string(4'000'000, u'a')}}},
  };
  for (const auto& [layout, rows] : cases) {
    EXPECT_THROW(BuildIndex(m_path, layout, u"", SourceOf(layout, rows)), Error);
    // Checks the whole folder, so a temporary file left behind under another name would be noticed
    // as well.
    ASSERT_TRUE(FolderIsEmpty());
  }
}

TEST_F(IndexTest, TextsThatLeaveOnePerPageAreRefusedBeforeAllAreWritten) {
  Rows rows(400);
  for (Key& row : rows) row = {RandomText(8000)};
  const IndexLayout layout = {{Type::kString}};
  try {
    // The limit allows one page for each row. A build that wrote them all before giving up would
    // run into it and report a different error.
    const FileSizeLimit limit(rows.size() * kPage);
    BuildIndex(m_path, layout, u"", SourceOf(layout, rows));
    ADD_FAILURE() << "the build has succeeded";
  } catch (const Error& error) {
    EXPECT_STREQ(error.what(), "the keys are too long for an index");
  }
}

TEST_F(IndexTest, AFullDiskIsReportedAndLeavesTheFileThatWasThere) {
  const IndexLayout layout = {{Type::kInt64}};
  // Made before the limit is set. About three quarters of the 5000 keys are random 8-byte numbers,
  // some 30000 bytes, which cannot fit in the 24576 allowed.
  const KeySource source = SourceOf(layout, RandomRows(layout, 5000));
  SaveFile(m_narrowPath, {1, 2, 3});
  try {
    const FileSizeLimit limit(3 * kPage);
    BuildIndex(m_path, layout, u"", source);
    ADD_FAILURE() << "the build has succeeded";
  } catch (const WriteError& error) {
    EXPECT_EQ(error.Result(), ResultFromFileError(kFileDiskFull));
  }
  // The old file survives because the new one takes its place only once it is complete.
  EXPECT_THAT(LoadFile(m_narrowPath), ElementsAre(1, 2, 3));
  // With the old file out of the way, an empty folder shows that the failed build left nothing of
  // its own.
  std::filesystem::remove(m_narrowPath);
  EXPECT_TRUE(FolderIsEmpty());
}

TEST_F(IndexTest, RefusesAFileWithAPageZeroedMisplacedOrMissing) {
  for (const bool older : {false, true}) {
    const IndexLayout layout = {{Type::kInt64}, older};
    const Rows rows = RandomRows(layout, 3000);
    Build(layout, rows);
    const Bytes whole = LoadFile(m_narrowPath);
    const size_t pages = whole.size() / kPage;
    const size_t root = older ? pages - 2 : 0;
    for (size_t page = 0; page < pages; ++page) {
      SCOPED_TRACE(testing::Message() << "page " << page << " older " << older);
      Bytes file = whole;
      std::fill_n(&file[page * kPage], kPage, 0);
      EXPECT_THROW(ReadAll(file, layout, rows.size()), Error);
      for (size_t other = 0; other < pages; ++other) {
        if (other == page || page == root) continue;  // a leaf makes a well-formed root
        std::copy_n(&whole[other * kPage], kPage, &file[page * kPage]);
        EXPECT_THROW(ReadAll(file, layout, rows.size()), Error) << other;
      }
      file = whole;
      // Cuts the file 100 bytes into this page, so the page is incomplete and those after it are
      // gone.
      file.resize(page * kPage + 100);
      EXPECT_THROW(ReadAll(file, layout, rows.size()), Error);
    }
    // With one record less, the index names a record that the table does not have.
    EXPECT_THROW(ReadAll(whole, layout, rows.size() - 1), Error);
    EXPECT_THROW(ReadAll(whole, {layout.keyTypes, !older}, rows.size()), Error);
  }
}

TEST_F(IndexTest, ChangedBytesGiveAnErrorOrRecordsOfTheTable) {
  const IndexLayout layouts[] = {{{Type::kInt16, Type::kString, Type::kFloat, Type::kInt64}},
                                 {{Type::kString}, true},
                                 {{Type::kDouble}, true},
                                 {{Type::kInt32}, true}};
  for (const IndexLayout& layout : layouts) {
    const Rows rows = RandomRows(layout, layout.format9x0 ? 1600 : 900);
    Build(layout, rows);
    const Bytes whole = LoadFile(m_narrowPath);
    int refused = 0;
    for (int round = 0; round < 300; ++round) {
      Bytes file = whole;
      const size_t page = m_random() % (file.size() / kPage);
      // Small reaches favour the start of a page; spread evenly over 8192 bytes, few of the
      // changes would land there.
      const size_t reach = OneOf<size_t>({8, 48, 200, kPage});
      // The XOR value is from 1 to 255 and not 0, so the byte does change.
      file[page * kPage + m_random() % reach] ^= 1 + m_random() % 255;
      try {
        const std::vector<int32_t> records = ReadAll(file, layout, rows.size());
        ASSERT_LE(records.size(), rows.size());
        // The cast turns a negative record into a huge number, so this one comparison checks both
        // ends of the range.
        for (const int32_t record : records) ASSERT_LT(static_cast<size_t>(record), rows.size());
      } catch (const Error&) {
        ++refused;
      }
    }
    // A change to a key or record number may still read as a valid index, so not all rounds must
    // fail, but some have to, or the checks do nothing.
    EXPECT_GT(refused, 20);
  }
}

}  // namespace
}  // namespace tabrinx::cdf
