// Names, texts, numbers, error records, tokens, record arrays and the allocator.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/auxv.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <climits>
#include <cmath>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

#include "coordsys/database/factory.h"
#include "coordsys/runtime/code_ranges.h"
#include "coordsys/runtime/data_home.h"
#include "coordsys/runtime/errors.h"
#include "coordsys/runtime/memory.h"
#include "coordsys/runtime/names.h"
#include "coordsys/runtime/number_text.h"
#include "coordsys/runtime/record_array.h"
#include "coordsys/runtime/utf_text.h"
#include "coordsys/text/wkt_tokens.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

namespace tabrinx {
namespace {

using testing::ElementsAre;

// Case, blanks, underscores, hyphens, slashes and brackets do not count here, so null equals a
// text made of such characters alone. Bytes compare as unsigned, which puts "z" before the lead
// byte 0xc3. The length variants stop at the length of the second or the first argument: "en"
// matches "EN", "en_US" does not.
TEST(Names, CompareLoosely) {
  EXPECT_EQ(kx_name_compare("GCS_WGS_1984", "gcs-wgs (1984)/"), 0);
  EXPECT_GT(kx_name_compare("GCS_WGS_1984", "GCS_WGS_1972"), 0);
  EXPECT_LT(kx_name_compare("z", "\xc3\xa9"), 0);
  EXPECT_EQ(kx_name_compare(nullptr, " _"), 0);
  EXPECT_EQ(kx_name_compare_len2("en_US", "EN"), 0);
  EXPECT_NE(kx_name_compare_len1("en_US", "EN"), 0);
  EXPECT_EQ(kx_wcs_name_compare(u"WGS 84", u"wgs-84"), 0);
  // The wide variant does not skip brackets, unlike the narrow one. Keywords are stricter still: a
  // hyphen equals an underscore but is not skipped.
  EXPECT_NE(kx_wcs_name_compare(u"WGS 84", u"WGS (84)"), 0);
  EXPECT_EQ(kx_keyword_compare("do-not-use", "DO_NOT_USE"), 0);
  EXPECT_NE(kx_keyword_compare("geog-cs", "geogcs"), 0);
  EXPECT_EQ(kx_str_hash("abc"), 807794786u);
}

// The result points into the searched text and includes everything behind the match. A text that
// ends before the pattern does is no match.
TEST(Names, FindTriesEveryPosition) {
  EXPECT_STREQ(kx_name_find("a_b_c_d", "D"), "d");
  EXPECT_STREQ(kx_name_find("x VERT_CS[", "vertcs"), "VERT_CS[");
  EXPECT_EQ(kx_name_find("vertc", "vertcs"), nullptr);
}

TEST(Names, ComposeFitsItsBuffer) {
  char16_t text[KX_COMPOSED_MAX];
  const auto compose = [&](const char* name, const char16_t* display, int mode) {
    return std::u16string(kx_display_name_compose(text, name, display, mode));
  };
  EXPECT_EQ(compose("n", u"d", KX_COMPOSE_DISPLAY_NAME), u"d (n)");
  EXPECT_EQ(compose("n", u"d", KX_COMPOSE_NAME_DISPLAY), u"n (d)");
  EXPECT_EQ(compose("Küste", u"", KX_COMPOSE_NAME), u"Küste");
  // The byte 0xfc followed by "s" is not valid UTF-8 and is then taken as a Latin-1 character, so
  // old names keep their umlauts.
  EXPECT_EQ(compose("K\xfcste", u"", KX_COMPOSE_NAME), u"Küste");
  // When the requested part is empty or null, the other one takes its place.
  EXPECT_EQ(compose("n", u"", KX_COMPOSE_DISPLAY), u"n");
  EXPECT_EQ(compose(nullptr, u"d", KX_COMPOSE_NAME), u"d");
  EXPECT_EQ(compose(std::string(200, 'n').c_str(), std::u16string(200, u'd').c_str(), 2).size(),
            KX_COMPOSED_MAX - 1u);
}

TEST(Kinds, WordsAndStatusesReadBack) {
  // The kinds are single bits without a gap from bit 0 upwards; the loop ends at the first bit
  // outside KX_TYPE_ALL. A value with two bits, such as 0x5, has no name.
  for (uint32_t kind = 1; kind & KX_TYPE_ALL; kind <<= 1) {
    EXPECT_EQ(kx_type_from_name(kx_type_to_name(kind)), kind);
    EXPECT_EQ(kx_type_from_name_or_abbr(kx_type_to_abbr(kind)), kind);
  }
  EXPECT_STREQ(kx_type_to_name(0x5), "");
  for (uint32_t status = 1; status <= KX_STATUS_DONOTUSE; status <<= 1) {
    EXPECT_EQ(kx_status_from_string(kx_status_to_keyword(status)), status);
    EXPECT_EQ(kx_status_from_string(kx_status_to_macro(status)), status);
  }
  EXPECT_STREQ(kx_status_to_keyword(129), "new");
  // A number is kept to 8 bits: 300 - 256 = 44.
  EXPECT_EQ(kx_status_from_string("300"), 44u);
}

// One number can lie in the ranges of several kinds, as 4326 does for three. The pair 210099 and
// 210100 marks the upper end of a range.
TEST(CodeRanges, TellKindAndAuthority) {
  EXPECT_EQ(kx_code_kinds(KX_TYPES_WITH_CODES, 4326),
            KX_TYPE_COORDSYS | KX_TYPE_VERTCS | KX_TYPE_GEOGTRAN);
  EXPECT_EQ(kx_code_kinds(KX_TYPES_WITH_CODES, 210099), KX_TYPE_VERTTRAN);
  EXPECT_EQ(kx_code_kinds(KX_TYPES_WITH_CODES, 210100) | kx_code_kinds(KX_TYPE_ALL, 1023), 0u);
  EXPECT_TRUE(kx_code_in_range(KX_TYPE_COORDSYS, 32633));
  EXPECT_FALSE(kx_code_in_range(KX_TYPE_GEOXYZCS, 4978));
  EXPECT_STREQ(kx_code_range_find(KX_TYPE_GEOGCS, 37001)->authority_name, "Qarv");
}

TEST(Utf, DecodesPairsAndContainsDamage) {
  // Damage must not swallow what follows. A lead byte before a quote becomes "?" and the quote
  // survives; a second lead byte starts a character of its own; an overlong pair turns into one
  // "?" and never into a quote or terminator. A sequence broken off by the end of the text
  // vanishes without a mark.
  const std::pair<const char*, std::u16string> cases[] = {
      {"A\xc3\xa9\xe2\x82\xac", u"Aé€"},
      {"\xf0\x9f\x98\x80", u"\U0001F600"},
      {"\xed\xa0\xbd\xed\xb8\x80", u"\U0001F600"},  // surrogates encoded one by one
      {"\xc3\"x", u"?\"x"},
      {"\xc3\xc3\xa9", u"?é"},
      {"\xc0\xa2\xc0\x80x", u"??x"},  // an overlong quote and terminator
      {"\xa9x\xff", u"x?"},
      {"x\xe2\x82", u"x"},
  };
  for (const auto& [bytes, expected] : cases) {
    char16_t text[16];
    EXPECT_EQ(kx_utf8_to_wcs_n(text, bytes, 16), static_cast<int>(expected.size()));
    EXPECT_EQ(text, expected);
    // The length must agree with the decoder, since callers may size a buffer by it. Both count
    // UTF-16 units, so the emoji counts as 2.
    EXPECT_EQ(kx_utf8_length(bytes), static_cast<int>(expected.size()));
  }
}

TEST(Utf, NeverCutsInsideACharacter) {
  char bytes[16];
  char16_t units[16];
  // The text needs 2 + 4 bytes and a terminator, so 7 bytes hold it whole and with 6 the emoji
  // goes entirely. In UTF-16 "a" and a pair need 3 units and a terminator, so a buffer of 3 keeps
  // only the "a".
  EXPECT_EQ(kx_wcs_to_utf8_n(bytes, u"é\U0001F600", 7), 6);
  EXPECT_STREQ(bytes, "é\U0001F600");
  EXPECT_EQ(kx_wcs_to_utf8_n(bytes, u"é\U0001F600", 6), 2);
  EXPECT_EQ(kx_utf8_to_wcs_n(units, "a\U0001F600", 3), 1);
  EXPECT_EQ(kx_wcs_copy_n(units, u"a\U0001F600", 3), 1);
  EXPECT_EQ(kx_str_copy_n(bytes, "a€", 4), 1);
  EXPECT_EQ(kx_snprintf(bytes, 4, "a%s", "€"), 1);
  const char16_t half[] = {0xd83d, 'x', 0};
  kx_wcs_to_utf8_n(bytes, half, 16);
  EXPECT_STREQ(bytes, "?x");
  // Curly quotes and the minus sign become their plain counterparts, while a character without one
  // is dropped.
  kx_wcs_to_str_n(bytes, u"\u201cA\u201d\u4e2d\u2212", 16);
  EXPECT_STREQ(bytes, "\"A\"-");
}

// Copies the fields out, because the list that holds them ends with this function.
std::vector<std::string> Split(const char* text, const char* separators, int maxFields = 0) {
  kx_strlist list;
  kx_str_split_list(&list, text, separators, maxFields);
  return {list.field, list.field + list.count};
}

TEST(Texts, SplitLists) {
  // Quotes of either kind protect blanks and separators and are removed, but a lone quote at the
  // end stays as text. With a limit the last field takes the whole rest, separators included.
  EXPECT_THAT(Split("a, ' b c' ,\"d,e\",,\"", ","), ElementsAre("a", "b c", "d,e", "", "\""));
  EXPECT_THAT(Split("a,b,c", ",", 2), ElementsAre("a", "b,c"));
  EXPECT_THAT(Split("  one   two ", nullptr), ElementsAre("one", "two"));
  // A thousand commas make 1001 fields, and the fixed size of the list wins over the requested
  // 999.
  EXPECT_EQ(Split(std::string(1000, ',').c_str(), ",", 999).size(), size_t{KX_LIST_FIELDS_MAX});
  kx_strlist list;
  EXPECT_EQ(kx_str_split_list(&list, std::string(KX_BUFFER_MAX, 'x').c_str(), ",", 0), -1);
}

TEST(Texts, Wildcards) {
  EXPECT_TRUE(kx_wildcard_match("Grid.DAT", "G*D*T"));
  EXPECT_TRUE(kx_wcs_wildcard_match(u"Grid.DAT", "*.da?*"));
  EXPECT_FALSE(kx_wildcard_match("Grid.DAT", "?.dat"));
  EXPECT_FALSE(kx_wildcard_match("", "*"));
  // The many stars give a matcher that tries every split an astronomical number of ways to fail,
  // so this line would hang rather than report an error. Only the last star needs to be retried.
  EXPECT_FALSE(kx_wildcard_match(std::string(200, 'a').c_str(), "*a*a*a*a*a*a*a*a*a*a*a*a*b"));
}

TEST(Numbers, Text) {
  // Plain numbers get a decimal point even when whole, and exponents have at least three digits.
  // Digits that are only noise go away: 1 / 0.0033528106647474805 reads 298.257223563. Asking for
  // 0 digits still gives one, rounding may carry into a new digit as in 999.7 to 1000.0, and
  // infinity loses its sign.
  const struct {
    double value;
    int digits;
    const char* text;
  } cases[] = {
      {0, 16, "0.0"},
      {-12.5, 16, "-12.5"},
      {6378137, 16, "6378137.0"},
      {0.1, 40, "0.1"},
      {1.0 / 3, 16, "0.3333333333333333"},
      {0.017453292519943295, 16, "0.0174532925199433"},
      {0.015707963267948967, 16, "0.01570796326794897"},
      {1 / 0.0033528106647474805, 16, "298.257223563"},
      {1e15, 16, "1000000000000000.0"},
      {1e20, 16, "1e+020"},
      {-1.7976931348623157e308, 16, "-1.797693134862316e+308"},
      {1e-9, 16, "0.000000001"},
      {-1.234567890123456e-6, 16, "-0.000001234567890123456"},
      {1.234567890123456e-7, 16, "1.234567890123456e-007"},
      {1.5e-12, 16, "1.5e-012"},
      {4.848136811095364e-09, 16, "4.848136811095364e-009"},
      {1234.5, 0, "1e+003"},
      {999.7, 3, "1000.0"},
      {kx_infinity(-1), 16, "Inf"},
      {kx_nan(), 16, "NaN"},
  };
  char text[KX_NUMBER_MAX];
  for (const auto& c : cases) EXPECT_STREQ(kx_double_to_string(c.value, text, c.digits), c.text);
}

// Reading stops at the first character that does not belong to a decimal number, so "0x10" is 0.
// The words for NaN and infinity are not numbers here, although a value that is too large does
// become infinite.
TEST(Numbers, ReadOnlyDecimals) {
  EXPECT_EQ(kx_string_to_double(" +.5e+001x"), 5.0);
  EXPECT_EQ(kx_string_to_double("-1e999"), kx_infinity(-1));
  for (const char* text : {"nan", "-inf", "0x10", "--1", ".", "", "1e-999"}) {
    EXPECT_EQ(kx_string_to_double(text), 0.0) << text;
  }
  EXPECT_EQ(kx_atoi(" -42x"), -42);
  // An integer that is too large stops at INT_MAX instead of wrapping round.
  EXPECT_EQ(kx_atoi("99999999999999999999999"), INT_MAX);
}

TEST(Numbers, AnyDoubleReadsBackToFifteenDigits) {
  std::mt19937_64 random(1);
  // Drawing the exponent rather than the value spreads the samples evenly over 60 powers of ten.
  std::uniform_real_distribution<double> exponent(-30, 30);
  for (int i = 0; i < 50000; ++i) {
    const double value = (i % 2 ? 1 : -1) * std::pow(10, exponent(random));
    char text[KX_NUMBER_MAX];
    // Some values are written with only 15 digits. Half a unit in the 15th digit is at most 5e-15
    // of a value, and the bound adds a little for the arithmetic.
    ASSERT_NEAR(kx_string_to_double(kx_double_to_string(value, text, 16)) / value, 1, 6e-15)
        << text;
  }
}

TEST(Numbers, EqualityAndByteOrder) {
  // At 1 the limit of equality lies between 2^-48 and 2^-46. Swapping reverses all eight bytes of
  // a double, not those of each half, and the count of 1 leaves the second value alone.
  EXPECT_TRUE(kx_double_eq(1, 1 + 0x1p-48));
  EXPECT_FALSE(kx_double_eq(1, 1 + 0x1p-46));
  EXPECT_FALSE(kx_double_eq(1, kx_infinity(1)));
  double values[] = {kx_make_double(0x01020304, 0x05060708), 1};
  kx_byteswap_double(values, 1);
  EXPECT_THAT(values, ElementsAre(kx_make_double(0x08070605, 0x04030201), 1));
}

TEST(Errors, RecordKeepsTheFirstOfTheMostSevere) {
  kx_err err;
  kx_err_clear(&err);
  kx_err_set(&err, KX_SEVERITY_WARNING, KX_CATEGORY_WKT, 457, "a");
  EXPECT_STREQ(err.message, "Empty WKT string");
  // An error replaces the warning, but the next error does not replace this one, since only a
  // higher severity may overwrite a record. The message joins the text of the code with the
  // formatted detail.
  kx_err_printf(&err, KX_SEVERITY_ERROR, KX_CATEGORY_ARGUMENT, 304, "b", "%s: %d", "u", 0);
  kx_err_set(&err, KX_SEVERITY_ERROR, KX_CATEGORY_WKT, 456, "c");
  EXPECT_EQ(err.code, 304);
  EXPECT_STREQ(err.function, "b");
  EXPECT_STREQ(err.message, "Unit factor argument is <= 0: u: 0");
}

TEST(Errors, MessagesAreBounded) {
  const std::string huge(3071, 'x');
  kx_err err = {};
  kx_err_set_arg(&err, KX_SEVERITY_INFO, KX_CATEGORY_WKT, 461, huge.c_str(), 's', huge.c_str());
  // Function and message each keep 255 characters of the 3071, so neither can run into its
  // neighbour in the record. A code without a text of its own is shown as its number.
  EXPECT_EQ(err.message, huge.substr(0, 255));
  EXPECT_EQ(err.function, huge.substr(0, 255));
  char text[KX_MESSAGE_MAX];
  EXPECT_STREQ(kx_msg_format_value(text, 0, 'x', 0x200000u), "200000");
  EXPECT_STREQ(kx_msg_format_value(text, 0, 'f', 2.0), "2.0");
  EXPECT_STREQ(kx_msg_text(text, 999), "999");
  EXPECT_STREQ(kx_msg_text(text, 604), "Invalid parameter");
}

TEST(Errors, CallbackSeesWhatItsMasksSelect) {
  std::vector<int> codes;
  // The severity is a mask and not a threshold: with only warnings selected, the more severe 456
  // is left out. Reports reach the callback even though they pass no record. It is removed before
  // the test ends, as codes lives on the stack.
  kx_err_set_callback(&codes, KX_SEVERITY_WARNING, KX_CATEGORY_WKT, [](void* to, const kx_err* e) {
    static_cast<std::vector<int>*>(to)->push_back(e->code);
  });
  kx_err_set(nullptr, KX_SEVERITY_WARNING, KX_CATEGORY_WKT, 464, "");
  kx_err_set(nullptr, KX_SEVERITY_ERROR, KX_CATEGORY_WKT, 456, "");
  kx_err_set(nullptr, KX_SEVERITY_WARNING, KX_CATEGORY_ARGUMENT, 354, "");
  kx_err_set_callback(nullptr, 0, 0, nullptr);
  kx_err_set(nullptr, KX_SEVERITY_WARNING, KX_CATEGORY_WKT, 457, "");
  EXPECT_THAT(codes, ElementsAre(464));
}

// The log and the allocator settle on first use, so their tests need a process of their own.
class FreshProcessDeathTest : public testing::Test {
  // In this style the child starts the test program afresh, where a plain fork would inherit what
  // earlier tests had already settled.
  void SetUp() override { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

TEST_F(FreshProcessDeathTest, LogFollowsTheEnvironment) {
  // The variables are set before the first report, which is the moment they are read. The log goes
  // to stderr, where the death test looks, and holds the error but not the warning.
  const auto report = [] {
    setenv("KXLOGFILE", "-", 1);
    setenv("KXLOGLEVEL", "4", 1);
    kx_err_set(nullptr, KX_SEVERITY_WARNING, KX_CATEGORY_WKT, 457, "quiet");
    kx_err_set_arg(nullptr, KX_SEVERITY_ERROR, KX_CATEGORY_WKT, 462, "loud", 'd', 7);
    std::exit(0);
  };
  EXPECT_EXIT(report(), testing::ExitedWithCode(0),
              testing::Eq("loud: [error] Token start in WKT string is out of range: 7\n"));
}

// The test runs itself once more, as a program that belongs to another user.
TEST(Environment, DoesNotSteerASetUidProgram) {
  // True only in the copy that this test starts below. The copy must find no data home, still have
  // its built-in systems and report an error that would create the log if KXLOGFILE were heeded.
  if (getauxval(AT_SECURE) != 0) {
    EXPECT_STREQ(kx_datahome(), "");
    kx_object* system = kx_factory_projcs(32633);
    EXPECT_NE(system, nullptr) << "KXDATABASE has taken the built-in systems away";
    kx_object_del(system);
    kx_err_set(nullptr, KX_SEVERITY_ERROR, KX_CATEGORY_WKT, 457, "for the log");
    // At once, since the leak checker cannot look into such a program and would fail.
    std::_Exit(HasFailure() ? EXIT_FAILURE : EXIT_SUCCESS);
  }
  namespace fs = std::filesystem;
  const ScratchFolder folder;
  struct statvfs system;
  ASSERT_EQ(statvfs(folder.Narrow().c_str(), &system), 0);
  if (geteuid() != 0) GTEST_SKIP() << "only root can make a set-uid program of another user";
  if ((system.f_flag & ST_NOSUID) != 0)
    GTEST_SKIP() << "no set-uid programs in " << folder.Narrow();

  constexpr uid_t kSomebody = 4321;
  const std::string program = folder.Narrow("program");
  const std::string log = folder.Narrow("log");
  // The other user needs access to this folder; otherwise the missing log at the end would prove
  // nothing.
  fs::permissions(folder.Narrow(), fs::perms::all);
  fs::copy_file("/proc/self/exe", program);
  // The owner has to change first, because Linux clears the set-uid bit when a file changes hands.
  ASSERT_EQ(chown(program.c_str(), kSomebody, -1), 0);
  fs::permissions(program, fs::perms(04755));
  // The variables are set in the child alone, and the filter makes the copy run this same test,
  // which then takes the branch at the top.
  ChildProcess run([&] {
    setenv("KXDATABASE", "-", 1);
    setenv("KXDATAHOME", folder.Narrow().c_str(), 1);
    setenv("KXLOGFILE", log.c_str(), 1);
    return execl(program.c_str(), program.c_str(), "--gtest_filter=Environment.*", nullptr);
  });
  EXPECT_EQ(run.Wait(), 0);
  EXPECT_FALSE(fs::exists(log));
}

// Counts the blocks handed out less those freed, and refuses every allocation once allowance is
// used up. With an allowance of 3 the fourth request fails and so do all later ones. Resizing a
// block changes neither number.
struct CountingHeap {
  int live = 0;
  int allowance = INT_MAX;

  void Install() {
    kx_mem_set_hooks(
        this,
        [](void* self, size_t size) -> void* {
          auto* heap = static_cast<CountingHeap*>(self);
          if (heap->allowance-- <= 0) return nullptr;
          ++heap->live;
          return std::malloc(size);
        },
        [](void*, void* block, size_t size) { return std::realloc(block, size); },
        [](void* self, void* block) {
          --static_cast<CountingHeap*>(self)->live;
          std::free(block);
        });
  }
};

// Lets each allocation of a projected system fail in turn; the result is the number of faults.
int BuildWithFailingHeap() {
  // Static, since the hooks keep pointing to these objects while the process exits. The second
  // heap is installed after the first allocation and must stay unused; any block it sees counts as
  // a fault.
  static CountingHeap heap, tooLate;
  heap.Install();
  kx_object_del(kx_factory_projcs(32633));
  tooLate.Install();
  // The first build leaves blocks behind that are kept for later use. They are the level to which
  // each round has to return.
  const int registryBlocks = heap.live;
  for (int allowed = 0, faults = 0;; ++allowed) {
    heap.allowance = allowed;
    kx_err err;
    kx_projcs* system = kx_factory_projcs_err(32633, &err);
    kx_object_del(system);
    // A round is at fault if a block is left over or if a failed build reports anything but a lack
    // of memory. The loop ends at the first build that succeeds; success with fewer than 10
    // allocations is a fault too, as the hooks would then have missed some.
    faults += heap.live != registryBlocks || (system == nullptr && err.code != KX_ERR_NO_MEMORY);
    if (system != nullptr) return faults + (allowed < 10) + tooLate.live;
  }
}

TEST_F(FreshProcessDeathTest, HooksSeeEveryBlockAndFailuresLeakNone) {
  EXPECT_EXIT(std::exit(BuildWithFailingHeap()), testing::ExitedWithCode(0), "");
}

// "keyword0 value1 ...", or the code of the failure.
std::string Tokens(const std::string& text, const char* keyword) {
  kx_tokens table;
  if (kx_wkt_tokenize(&table, text.c_str(), keyword) != 0) return std::to_string(table.code);
  std::string result;
  for (const kx_token& token : std::span(table.tokens, table.count)) {
    result += token.text + std::to_string(token.depth) + ' ';
  }
  // The message is empty for complete text. For brackets left open the tokenizer still succeeds
  // and leaves their number there, so A["n",B[1 ends in "2".
  return result + table.message;
}

TEST(Tokens, TextsAndDepths) {
  const struct {
    // In the first row "1.52" is the text 1.5 at depth 2 and the lone "1" an empty field at depth
    // 1, while the second top-level element D[3] is ignored. Outside quotes blanks and backslashes
    // vanish, so "1 2\" reads as 12. A keyword inside a quoted name does not start the search
    // result: "geogcs (old)" is passed over.
    const char *text, *keyword, *tokens;
  } cases[] = {
      {R"(A["n",B["m",1.5],,C[2]] D[3])", "", "A0 n1 B1 m2 1.52 1 C1 22 "},
      {"a ( \"  x,\t(y] \" , 1 2\\ )", "a", "a0 x, (y]1 121 "},
      {R"(H["a - b - c - d - e",VERTCS["v"]])", "vertcs", "VERTCS0 v1 "},
      {R"w(P["geogcs (old)",GEOGCS["g"]])w", "geogcs", "GEOGCS0 g1 "},
      {R"("UNIT["u",1]")", "unit", "UNIT0 u1 11 "},
      {R"(A["n",B[1)", "a", "A0 n1 B1 12 2"},
      {R"(A["n"])", "b", "466"},
      {"  ", "", "457"},
      {"1[2]", "", "463"},
      {R"(A["n"x])", "", "458"},
      {"A[B[1]C[2]]", "", "458"},
      {R"(A["n)", "", "469"},
  };
  for (const auto& c : cases) EXPECT_EQ(Tokens(c.text, c.keyword), c.tokens) << c.text;
}

TEST(Tokens, Limits) {
  // "A[" and "]" make up three characters, hence length - 3. Text of 3071 characters passes and
  // 3072 does not. In the same way 254 commas give 256 tokens with the A and the x, and one more
  // is refused.
  const auto ofLength = [](size_t length) { return "A[" + std::string(length - 3, 'x') + "]"; };
  EXPECT_NE(Tokens(ofLength(3071), ""), "467");
  EXPECT_EQ(Tokens(ofLength(3072), ""), "467");
  EXPECT_NE(Tokens("A[" + std::string(254, ',') + "x]", ""), "468");
  EXPECT_EQ(Tokens("A[" + std::string(255, ',') + "x]", ""), "468");
}

TEST(Tokens, LayoutLeavesNamesAlone) {
  // The comma and bracket inside the quoted name must not break the line, and an element without
  // children such as C[1,2] stays on one line.
  char text[128] = R"(A["a,[b",B["m",C[1,2]],D[3]])";
  const std::string expected = ">A[\"a,[b\",\n>\tB[\"m\",\n>\t\tC[1, 2]],\n>\tD[3]]";
  EXPECT_EQ(kx_wkt_pretty_length(text, ">"), static_cast<int>(expected.size()));
  char cut[8];
  EXPECT_EQ(kx_wkt_pretty_print(text, ">", KX_WKT_INDENT_TABS, 8, cut), expected.substr(0, 7));
  // Input and output are the same buffer here, so the text must not be overwritten before it has
  // been read, even though the result is longer.
  EXPECT_EQ(kx_wkt_pretty_print(text, ">", KX_WKT_INDENT_TABS, sizeof text, text), expected);
}

int CompareInts(const void* a, const void* b) {
  return *static_cast<const int*>(a) - *static_cast<const int*>(b);
}

std::vector<int> Contents(const kx_recarray* array) {
  const int* first = reinterpret_cast<const int*>(array->data);
  return {first, first + array->count};
}

TEST(RecordArray, KeepsOrderWhileItGrowsAndShrinks) {
  kx_recarray* array = kx_recarray_new(sizeof(int), 0, 2);
  // The second 3 is accepted without an error but not stored again. The array starts without room
  // and has to grow on the way.
  for (const int key : {5, 1, 3, 3, 9, 7}) {
    EXPECT_EQ(kx_recarray_insert_sorted(array, &key, &key, CompareInts), 0);
  }
  EXPECT_THAT(Contents(array), ElementsAre(1, 3, 5, 7, 9));
  const int five = 5;
  EXPECT_EQ(kx_recarray_find_remove(array, &five, /*sorted=*/true, CompareInts), 0);
  EXPECT_EQ(kx_recarray_find_remove(array, &five, /*sorted=*/false, CompareInts), -1);
  EXPECT_EQ(kx_recarray_remove(array, 0), 0);
  // After two removals three records are left, so this address is one past the last and must be
  // refused, although it may still lie inside the allocated block.
  EXPECT_EQ(kx_recarray_remove_ptr(array, array->data + 3 * sizeof(int)), -1);
  EXPECT_EQ(kx_recarray_append(array, &five), 0);
  kx_recarray_sort(array, CompareInts);
  EXPECT_THAT(Contents(array), ElementsAre(3, 5, 7, 9));
  kx_recarray_del(array);
}

TEST(RecordArray, WithoutGrowthRefusesWhenFull) {
  // Room for one record and a growth of 0: the second append fails and leaves the first record
  // untouched.
  kx_recarray* array = kx_recarray_new(sizeof(int), 1, 0);
  const int values[] = {1, 2};
  EXPECT_EQ(kx_recarray_append(array, &values[0]), 0);
  EXPECT_EQ(kx_recarray_append(array, &values[1]), -1);
  EXPECT_THAT(Contents(array), ElementsAre(1));
  kx_recarray_del(array);
}

}  // namespace
}  // namespace tabrinx
