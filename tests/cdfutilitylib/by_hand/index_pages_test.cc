/*
 * Assembles index files page by page and checks that IndexCursor finds the expected keys and
 * records in them, for the current page form and for an older one. For the older form it also
 * compares the output of BuildIndex with assembled files byte for byte. Page and OlderPage start a
 * page, the tests add its columns or entries, and FileOf finishes the pages, so the streams of a
 * page must live until FileOf has run. Pages refer to each other by their place in the file, which
 * makes their order part of each test.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>
#include <utility>

#include "cdfutilitylib/index/build_index.h"
#include "cdfutilitylib/index/cursor.h"
#include "tests/cdfutilitylib/by_hand/assembler.h"
#include "tests/support/file_bytes.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx::cdf::by_hand {
namespace {

using testing::ElementsAre;
using Type = CdfFieldType;

Bytes FileOf(const std::vector<Assembler>& pages) {
  Bytes file;
  for (const Assembler& page : pages) {
    Bytes bytes = page.Finish();
    // Fills the page up with zeros. The contents must fit in 8192 bytes, since resize would cut
    // off the rest.
    bytes.resize(8192);
    file.insert(file.end(), bytes.begin(), bytes.end());
  }
  return file;
}

Assembler Page(uint64_t level, uint64_t count) {
  return Assembler().Raw("#FDC\x10").Bits(level, 8).Bits(count, 16);
}

// Bits writes the lowest byte first, so swapping beforehand puts the highest byte first in the
// file: Big32(1) becomes 00 00 00 01.
uint64_t Big32(uint32_t value) { return __builtin_bswap32(value); }
uint64_t Big64(uint64_t value) { return __builtin_bswap64(value); }

Assembler OlderPage(uint64_t typeCode, uint32_t level, uint32_t count) {
  Assembler page;
  return page.Each({0, typeCode, 1, 1, 0, 0, 0x1F, 0xF0}, 8)
      .Words({0, 0, Big32(count), Big32(level), 0});
}

// The last page of the tree is its root.
Bytes OlderFile(uint64_t typeCode, std::vector<Assembler> tree, bool afterAnUnusedEntry = false) {
  // The header will be page 0, which moves the tree to pages 1 to n. Its root is therefore page n
  // and the directory page n + 1: with three tree pages, 3 and 4.
  const auto root = static_cast<uint32_t>(tree.size());
  Assembler header, directory;
  header.Words({Big32(1), 0, 0, 0}).Raw("STRG").Words({Big32(1), Big32(root + 1)});
  directory.Words({Big32(2), Big32(27), 0, 0, Big32(afterAnUnusedEntry ? 2 : 1)});
  // The entry for x has a zero word where the one for key has its type. A reader must step over
  // it, name and all, to reach key.
  if (afterAnUnusedEntry) directory.Words({Big32(1)}).Raw("x").Words({0, Big32(1), 0, 0});
  directory.Words({Big32(3)}).Raw("key").Each({0, typeCode, 1, 1}, 8).Words({Big32(root)});
  tree.insert(tree.begin(), header);
  tree.push_back(directory);
  return FileOf(tree);
}

class IndexPagesByHand : public testing::Test {
 protected:
  IndexCursor Open(const Bytes& file, const IndexLayout& layout) {
    // Every call writes to the same path, so a test is done with one cursor before it opens the
    // next file.
    SaveFile(m_folder.Narrow("index"), file);
    return IndexCursor(m_folder.Wide("index"), layout, 100);
  }

  static std::vector<int32_t> Find(IndexCursor& cursor, const Key& key) {
    std::vector<int32_t> records;
    // Both ends of the range are included. A key with fewer columns than the index matches all
    // entries that begin with it, as {-3} does below.
    cursor.SetRange({key}, {key});
    for (int32_t record; cursor.Next(&record);) records.push_back(record);
    return records;
  }

  Bytes BuildOlder(Type type, int32_t firstRecord, const Column& column) {
    std::optional<KeyBlock> block = KeyBlock{firstRecord, {std::make_shared<Column>(column)}};
    // Hands over the single block on the first call and nothing on the next, which marks the end
    // of the input.
    BuildIndex(m_folder.Wide("built"), {{type}, true}, u"key",
               [&] { return std::exchange(block, std::nullopt); });
    return LoadFile(m_folder.Narrow("built"));
  }

  ScratchFolder m_folder;
};

TEST_F(IndexPagesByHand, ColumnsOfEveryKindFollowEachOtherWithoutPadding) {
  Stream shorts, fractions = {64}, exponents, dates = {64}, records;
  Stream alphabet, distances = {32, 0};
  Assembler page = Page(0, 2);
  // The header of the short integers takes 34 bits and their two values one bit each, so this word
  // starts in the middle of a byte.
  page.Header(shorts).Put(shorts, {-3, -3}).Words({0xABCDEF});
  // The texts "ab" and "b". Their symbols 97 98 0 98 0 are transformed to
  // 98 98 0 0 97 with the whole text in row 2. So 0 first occurs at 2, and 97 after 3 free places;
  // 98, at 0, is left out. The earliest last occurrence is 1. The run of 98 ends at 2, from where
  // the next last occurrence is 1 away; that of 0 ends at 4, from where it is 0 away.
  page.Each({3, 2, 5, 5}, 8).Header(alphabet).Flags("0").Header(distances).Align();
  page.Put(alphabet, {0, 97, 98}).Put(distances, {2, 3, 1, 1, 0});
  page.Words({0}).Var(127).Header(fractions).Header(exponents).Align();
  // Sign and exponent 0x400 with an empty fraction is 2.0, and 0xBFF is -1.0.
  page.Put(fractions, {0}).Put(exponents, {0x400}).Put(fractions, {0}).Put(exponents, {0xBFF});
  page.Header(dates).Put(dates, {5'000'000'000, 1}).Header(records).Put(records, {9, 4});

  IndexCursor cursor =
      Open(FileOf({page}), {{Type::kInt16, Type::kString, Type::kFloat, Type::kDateTime}});
  EXPECT_EQ(cursor.FirstKey(), (Key{-3, u"ab", 2.0, 5'000'000'000}));
  EXPECT_EQ(cursor.LastKey(), (Key{-3, u"b", -1.0, 1}));
  EXPECT_THAT(Find(cursor, {-3}), ElementsAre(9, 4));
}

// Every key is 7. Each level has one page, whose entries all lead to the next.
Bytes Tower(uint64_t rootLevel, uint64_t entriesEach) {
  std::vector<Assembler> pages;
  // The pages hold references to their streams until FileOf finishes them. A deque leaves its
  // elements in place as it grows, a vector would not.
  std::deque<Stream> streams;
  for (uint64_t level = rootLevel + 1; level-- > 0;) {
    Assembler& page = pages.emplace_back(Page(level, entriesEach));
    // Without a Put a stream has a single class, whose code takes no bits, and every value equals
    // the base. So a page can claim any number of entries without growing.
    page.Header(streams.emplace_back(Stream{32, 7})).Header(streams.emplace_back(Stream{32, 0}));
    // The size already counts this page, so it is the number of the page that comes next.
    if (level > 0) page.Header(streams.emplace_back(Stream{32, std::ssize(pages)}));
  }
  return FileOf(pages);
}

// The letter a, again and again. Its transformed text is a single run and the 0 that ends it.
TEST_F(IndexPagesByHand, ATextOfAFewBytesTakesLittleMemory) {
  const auto open = [&](uint64_t length) {
    Stream alphabet, distances = {32, 0}, records;
    Assembler page = Page(0, 1);
    // Number of symbols, row of the whole text, text length with its final 0, number of distances.
    // The whole text sorts behind all its suffixes, hence row `length`.
    page.Words({0}).Var(2, 8).Var(length, 8).Var(length + 1, 8).Var(3, 8);
    page.Header(alphabet).Flags("0").Header(distances).Align();
    const auto last = static_cast<int64_t>(length);
    // For three letters the transformed text is a a a 0. The 0 first occurs at 3, the earliest
    // last occurrence is 2, and the next one is 0 away from the end of the run. The letter itself
    // is at place 0 and left out.
    page.Put(alphabet, {0, 97}).Put(distances, {last, last - 1, 0});
    page.Header(records).Put(records, {5});
    return Open(FileOf({page}), {{Type::kString}});
  };
  EXPECT_EQ(open(3'000'000).FirstKey(), Key{std::u16string(3'000'000, u'a')});
  IndexCursor tooLong = open(100'000'000);
  EXPECT_THROW(tooLong.FirstKey(), Error);
}

TEST_F(IndexPagesByHand, RefusesATreeTooHighOrWithMoreEntriesThanRecords) {
  const IndexLayout layout = {{Type::kInt32}};
  // Levels 9 down to 0 make ten pages, the highest tree that is accepted; one level more is
  // refused.
  IndexCursor highest = Open(Tower(9, 1), layout);
  EXPECT_THAT(Find(highest, {7}), ElementsAre(0));
  EXPECT_THROW(Open(Tower(10, 1), layout).FirstKey(), Error);
  // Fifty entries on each of ten levels would lead to 50^10 records from just ten small pages.
  IndexCursor endless = Open(Tower(9, 50), layout);
  EXPECT_THROW(Find(endless, {7}), Error);
}

TEST_F(IndexPagesByHand, EqualKeysAcrossTwoLeaves) {
  std::deque<Stream> streams;
  const auto page = [&](uint64_t level, std::vector<std::vector<Value>> columns) {
    Assembler made = Page(level, columns[0].size());
    for (const auto& values : columns) {
      Stream& stream = streams.emplace_back();
      made.Header(stream).Put(stream, values);
    }
    return made;
  };
  // An entry of the upper page has the first key and record of its child, then the child's page.
  // Key 5 heads the second leaf but also ends the first, so the search has to start one entry
  // earlier than the equal one.
  IndexCursor cursor = Open(FileOf({page(1, {{1, 5}, {8, 3}, {1, 2}}), page(0, {{1, 5}, {8, 2}}),
                                    page(0, {{5, 5, 6}, {3, 4, 0}})}),
                            {{Type::kObjectId}});
  EXPECT_THAT(Find(cursor, {5}), ElementsAre(2, 3, 4));
  EXPECT_THAT(Find(cursor, {6}), ElementsAre(0));
}

TEST_F(IndexPagesByHand, OlderNumbersAreWrittenAsAssembled) {
  Assembler integers = OlderPage(2, 0, 3);
  // Three bits for a key and two for a record, then the lowest key, -5, and the lowest record, 3.
  integers.Each({3, 2}, 8).Each({Big64(-5), Big64(3)}, 64);
  // Record 3 + 2 = 5 belongs to -5 itself. Each further key is a difference from the one before:
  // -5 + 2 = -3 with record 3, and -3 + 5 = 2 with record 4.
  integers.Bits(2, 2).Bits(2, 3).Bits(0, 2).Bits(5, 3).Bits(1, 2);
  EXPECT_EQ(BuildOlder(Type::kInt32, 3, {3, std::vector{-3, 2, -5}, {}}), OlderFile(2, {integers}));

  // From -1.0 to 0.0, which stands for -0.0 too.
  Assembler doubles = OlderPage(5, 0, 3);
  // To sort as integers, negative doubles have all bits but the sign inverted: -1.0 is
  // 0xBFF0000000000000 and becomes 0xC00FFFFFFFFFFFFF. From there to 0 it is 0x3FF0000000000001,
  // which needs 62 bits.
  doubles.Each({62, 2}, 8).Each({Big64(0xC00FFFFFFFFFFFFF), 0}, 64);
  doubles.Bits(2, 2).Bits(0x3FF0000000000001, 62).Bits(0, 2).Bits(0, 62).Bits(1, 2);
  EXPECT_EQ(BuildOlder(Type::kDouble, 0, {3, std::vector{0.0, -0.0, -1.0}, {}}),
            OlderFile(5, {doubles}));
}

TEST_F(IndexPagesByHand, OlderTextsAreWrittenAsAssembled) {
  Texts texts;
  for (const std::u16string_view text : {u"abc", u"abd", u"abd"}) texts.Append(text);
  Assembler page = OlderPage(6, 0, 3);
  // Five symbols, listed in order, and at the end the length of the prefix that all texts share, 2
  // for "ab".
  page.Bits(2, 8).Bits(0, 64).Each({5, 0, 'a', 'b', 'c', 'd', 0, 2}, 8);
  // Symbols are places in that list, so 1 2 3 0 is "abc" and its end. Later texts first count in
  // ones how many symbols after the prefix they take from the text before. "abd" takes none, hence
  // 0; its double takes d and the end, hence 11, with no 0 to close the count.
  page.Each({1, 2, 3, 0}, 3)
      .Bits(0, 2)
      .Flags("0")
      .Each({4, 0}, 3)
      .Bits(1, 2)
      .Flags("11")
      .Bits(2, 2);
  EXPECT_EQ(BuildOlder(Type::kString, 0, {3, texts, {}}), OlderFile(6, {page}));
}

TEST_F(IndexPagesByHand, AnOlderTreeOfTextsInTheWesternCodePage) {
  const auto page = [](uint32_t level, uint64_t base, uint64_t prefixLength) {
    // With 255 no list of symbols follows, and each character is a whole byte.
    return OlderPage(6, level, 2).Bits(1, 8).Bits(Big64(base), 64).Each({255, 0, prefixLength}, 8);
  };
  // The prefix of the first leaf takes in the end of its equal texts.
  const Assembler equal = page(0, 10, 2).Each({'a', 0}, 8).Flags("0 1");
  Assembler western = page(0, 20, 0), root = page(1, 1, 0);
  // The first record is 20 + 1 = 21. The second text takes over é, adds 0x80, the euro sign of
  // this code page, and has record 20.
  western.Each({0xE9, 0}, 8).Flags("1  1 0").Each({0x80, 0}, 8).Flags("0");
  root.Each({'a', 0}, 8).Flags("0  0").Each({0xE9, 0}, 8).Flags("1");

  IndexCursor cursor = Open(OlderFile(6, {equal, western, root}, true), {{Type::kString}, true});
  EXPECT_THAT(Find(cursor, {u"a"}), ElementsAre(10, 11));
  EXPECT_THAT(Find(cursor, {u"é"}), ElementsAre(21));
  EXPECT_EQ(cursor.LastKey(), Key{u"é€"});
}

TEST_F(IndexPagesByHand, OlderShortIntegersKeepTheirLowBitsAndARootMayBeEmpty) {
  Assembler page = OlderPage(1, 0, 2);
  // The lowest key is -2 as the unsigned 0xFFFE. Adding 3 gives 0x10001, whose low 16 bits are 1.
  page.Each({2, 1}, 8).Each({Big64(0xFFFE), 0}, 64).Flags("1 11 0");
  const IndexLayout layout = {{Type::kInt16}, true};
  IndexCursor cursor = Open(OlderFile(1, {page}), layout);
  EXPECT_THAT(Find(cursor, {-2}), ElementsAre(1));
  EXPECT_THAT(Find(cursor, {1}), ElementsAre(0));
  EXPECT_EQ(Open(OlderFile(1, {OlderPage(1, 0, 0)}), layout).FirstKey(), std::nullopt);
}

}  // namespace
}  // namespace tabrinx::cdf::by_hand
