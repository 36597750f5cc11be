/*
 * Tests the text helpers: conversion between UTF-8, UTF-16 and wide strings, case mapping, number
 * prefixes, GUID text and a bounds-checked byte reader. It uses round trips and tables of input
 * with the expected result. Broken or oversized input gets a defined answer, such as U+FFFD, a
 * limit value, or a zero with a failed state.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "platform/guid.h"
#include "platform/little_endian.h"
#include "platform/number_text.h"
#include "platform/unicode.h"

namespace tabrinx {
namespace {

TEST(Unicode, ConvertsEveryLengthOfCharacter) {
  // One character each of 1, 2, 3 and 4 bytes in UTF-8; the last is a surrogate pair in UTF-16.
  const std::u16string text = u"aé€\U0001F600";
  EXPECT_EQ(ToUtf8(text), "aé€\U0001F600");
  EXPECT_EQ(FromUtf8("aé€\U0001F600"), text);
  EXPECT_EQ(ToWide(text), L"aé€\U0001F600");
  EXPECT_EQ(FromWide(L"aé€\U0001F600"), text);
}

// Plain runs are taken in blocks, whose borders must not show.
TEST(Unicode, ConvertsACharacterAtAnyPlaceOfALongText) {
  const std::tuple<std::string, std::u16string, std::wstring> cases[] = {
      {"\xC2\x80", u"\u0080", L"\u0080"},
      {"Ā", u"Ā", L"Ā"},
      {"\U0001F600", u"\U0001F600", L"\U0001F600"}};
  for (const auto& [narrowOne, one, wideOne] : cases) {
    // Fifty plain characters surround it, so it starts a run, ends one or splits one at each
    // offset.
    for (size_t place = 0; place <= 50; ++place) {
      const std::string narrow = std::string(place, 'a') + narrowOne + std::string(50 - place, 'z');
      const auto text = std::u16string(place, u'a') + one + std::u16string(50 - place, u'z');
      const auto wide = std::wstring(place, L'a') + wideOne + std::wstring(50 - place, L'z');
      EXPECT_EQ(ToUtf8(text), narrow);
      EXPECT_EQ(FromUtf8(narrow), text);
      EXPECT_EQ(ToWide(text), wide);
      EXPECT_EQ(FromWide(wide), text);
    }
  }
}

TEST(Unicode, BrokenUtf8CostsOnlyTheBrokenBytes) {
  // A cut-off sequence such as E2 82 costs one U+FFFD and the quote after it survives; bytes that
  // can't form a valid sequence, such as C0 AF, cost one each.
  const std::pair<const char*, const char16_t*> cases[] = {
      {"\xE2\x82\"", u"\uFFFD\""},     {"\xC0\xAF", u"\uFFFD\uFFFD"},
      {"a\xF0\x9F\x98", u"a\uFFFD"},   {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD"},
      {"\xF4\x90x", u"\uFFFD\uFFFDx"},
  };
  for (const auto& [bytes, text] : cases) EXPECT_EQ(FromUtf8(bytes), text);
}

TEST(Unicode, LoneSurrogatesPassThroughWideButNotThroughUtf8) {
  const std::u16string lone = {u'a', 0xD800, u'b', 0xDC00, 0xD800};
  EXPECT_EQ(FromWide(ToWide(lone)), lone);
  EXPECT_EQ(ToUtf8(lone), "a\uFFFDb\uFFFD\uFFFD");
}

TEST(Unicode, MapsCaseBeyondLatin1) {
  EXPECT_EQ(ToUpper(u"straße ÿ ěščř москва οδός"), u"STRAßE Ÿ ĚŠČŘ МОСКВА ΟΔΌΣ");
  EXPECT_EQ(ToLower(u"ÄŸĚМ×"), u"äÿěм×");
  // '_' lies between 'A' and 'a', so it sorts first only if letters fold to lower case.
  EXPECT_LT(CompareNoCase(u"_", u"A"), 0);
  EXPECT_LT(CompareNoCase(u"ab", u"ABC"), 0);
}

// Names are stored upper-cased in one table and looked up lower-cased in another.
TEST(Unicode, BothCasesOfEveryCharacterCompareEqual) {
  // An int, because a char16_t would wrap to 0 and never end the loop.
  for (int code = 0; code <= 0xFFFF; ++code) {
    const auto c = static_cast<char16_t>(code);
    ASSERT_EQ(FoldCase(ToUpper(c)), FoldCase(c)) << code;
    ASSERT_EQ(FoldCase(ToLower(c)), FoldCase(c)) << code;
  }
}

TEST(NumberText, ReadsDecimalPrefixesOnly) {
  const struct {
    const char16_t* text;
    double value;
    size_t consumed;
  } cases[] = {
      {u" -0.5x", -0.5, 5},
      {u"+1.5e2", 150, 6},
      {u".5", 0.5, 2},
      {u"7.", 7, 2},
      {u"1e", 1, 1},
      {u"1e+", 1, 1},
      {u"3000000000", 3e9, 10},
      {u".", 0, 0},
      {u"nan", 0, 0},
      {u"0x10", 0, 1},
      {u"", 0, 0},
      {u"1e999", HUGE_VAL, 5},
      {u"1e-999", 0, 6},
      {u"12,5", 12, 2},
  };
  for (const auto& expected : cases) {
    // Not 0, so that a parse that takes nothing must still write the count.
    size_t consumed = 99;
    EXPECT_EQ(ParseDoublePrefix(expected.text, &consumed), expected.value) << ToUtf8(expected.text);
    EXPECT_EQ(consumed, expected.consumed) << ToUtf8(expected.text);
  }
  // Values out of range stop at the limits instead of wrapping.
  EXPECT_EQ(ParseInt32Prefix(u" -99999999999999999999"), INT32_MIN);
  EXPECT_EQ(ParseInt32Prefix(u"2147483648"), INT32_MAX);
}

TEST(Guid, TextAndFileForms) {
  const GUID guid = GuidFromText(u"{b286c06b-0879-11D2-AACA-00C04FA33C20}").value();
  EXPECT_EQ(GuidToText(guid), u"{B286C06B-0879-11D2-AACA-00C04FA33C20}");
  std::vector<uint8_t> bytes(kGuidBytes);
  StoreGuid(bytes.data(), guid);
  // The first three groups are stored little-endian, the last eight bytes in the order of the
  // text.
  EXPECT_EQ(bytes, (std::vector<uint8_t>{0x6B, 0xC0, 0x86, 0xB2, 0x79, 0x08, 0xD2, 0x11, 0xAA, 0xCA,
                                         0x00, 0xC0, 0x4F, 0xA3, 0x3C, 0x20}));
  EXPECT_EQ(LoadGuid(bytes.data()), guid);
  EXPECT_FALSE(GuidFromText(u"B286C06B-0879-11D2-AACA-00C04FA33C20"));
  EXPECT_FALSE(GuidFromText(u"{G286C06B-0879-11D2-AACA-00C04FA33C20}"));
  EXPECT_NE(CreateGuid(), CreateGuid());
  // Index 15 is the first digit of the third group, the version; 4 means random.
  EXPECT_EQ(GuidToText(CreateGuid())[15], u'4');
}

TEST(ByteReader, StaysFailedAfterReadingPastTheEnd) {
  const uint8_t bytes[] = {1, 2, 3};
  ByteReader reader(bytes);
  EXPECT_EQ(reader.Read<uint16_t>(), 0x0201);
  // One byte is left, too few for this read; the next would fit but fails as well.
  EXPECT_EQ(reader.Read<uint16_t>(), 0);
  EXPECT_EQ(reader.Read<uint8_t>(), 0);
  EXPECT_FALSE(reader.Ok());
}

}  // namespace
}  // namespace tabrinx
