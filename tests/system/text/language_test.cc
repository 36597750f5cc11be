/*
 * Checks how the user's language, the UI language, help files and C locales follow from
 * environment variables and the command line. The tests set these variables for the whole process,
 * so their values must agree wherever an answer is kept. Where that is impossible, a child process
 * or a separate thread isolates the effect.
 */
#include "system/text/language.h"

#include <gtest/gtest.h>
#include <langinfo.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "system/text/wide_string.h"
#include "tests/support/child_process.h"
#include "tests/support/scratch_folder.h"

// The C library's newlocale never frees its copy of LOCPATH.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
  return "leak:argz_add_sep";
}

namespace tabrinx {
namespace {

// The languages are worked out once in a process, so both tests ask for the same.
TEST(Language, FollowsTheEnvironmentOnce) {
  setenv("LC_ALL", "ja_JP.UTF-8", 1);
  setenv("QARV_UILANGID", "1037", 1);
  EXPECT_EQ(GetUserLangId(), 0x0411);
  // Each of these characters takes three bytes in UTF-8, so five bytes hold only the first one
  // whole.
  EXPECT_TRUE(String(u"日本語").LeftMultiByte(5) == u"日");

  // Hebrew is wanted, but nothing is installed for it.
  EXPECT_EQ(GetUILanguageId(), kLangIdEnglishUS);
  EXPECT_TRUE(GetUILanguageName() == u"he");
  EXPECT_FALSE(IsRTL());
  EXPECT_FALSE(SetUILanguage(0x0407));

  uint16_t id = 0;
  // Names match regardless of case, and a language without a region has its own number. An unknown
  // region does not fall back to the language.
  EXPECT_TRUE(FindLanguageByName(u"DE-at", &id) && id == 0x0C07);
  EXPECT_TRUE(FindLanguageByName(u"de", &id) && id == 7);
  EXPECT_FALSE(FindLanguageByName(u"de-XX", &id));
}

TEST(Language, HelpIsShownInItIfThereIsACopy) {
  setenv("QARV_UILANGID", "1037", 1);
  const ScratchFolder folder;
  const auto save = [&](const std::string& name) {
    std::filesystem::create_directories(std::filesystem::path(folder.Narrow(name)).parent_path());
    std::ofstream(folder.Narrow(name)) << "help";
  };
  const std::u16string help = folder.Wide("guide");
  EXPECT_TRUE(LocalizeHelpPath(help + u"::/a.htm", u".chm") == u"::/a.htm");
  // The copies are added from the least to the most specific, and each new one must win over those
  // before it.
  for (const char* name : {"guide.chm", "he/guide.chm", "he-IL/guide.chm"}) {
    save(name);
    EXPECT_TRUE(LocalizeHelpPath(help + u"::/a.htm", u".chm") == folder.Wide(name) + u"::/a.htm");
    // An extension already in the path takes precedence over the default one.
    EXPECT_TRUE(LocalizeHelpPath(help + u".chm>a", u".hlp") == folder.Wide(name) + u">a");
  }
  EXPECT_TRUE(LocalizeHelpPath(folder.Wide(), u".chm").empty());
}

TEST(Language, TheInstallerIsToldIt) {
  constexpr char kIsChild[] = "LANGUAGE_TEST_CHILD";
  if (getenv(kIsChild) == nullptr) {
    EXPECT_EQ(GetLanguageFromCommandLine(u"tabrinx-setup"), 0);
    setenv(kIsChild, "1", 1);
    // A process cannot change its own command line, so the test runs itself again with the
    // language option. The variable set above makes the child take the other branch and not start
    // another child.
    ChildProcess child([] {
      return execl("/proc/self/exe", "setup", "--gtest_filter=*TheInstallerIsToldIt", "/lang",
                   "1031", nullptr);
    });
    EXPECT_EQ(child.Wait(), 0);
    return;
  }
  EXPECT_EQ(GetLanguageFromCommandLine(u"Tabrinx-Setup"), 1031);
  EXPECT_EQ(GetLanguageFromCommandLine(u"setup"), 0);
}

TEST(Language, SetsOnlyLocalesThatAreInstalled) {
  setenv("LC_ALL", "ja_JP.UTF-8", 1);
  setenv("QARV_UILANGID", "1037", 1);
  const auto nameOf = [](int category) {
    return std::string(nl_langinfo(_NL_LOCALE_NAME(category)));
  };
  // The one locale that every system has stands in for Japanese.
  const ScratchFolder locales;
  std::filesystem::copy("/usr/lib/locale/C.utf8", locales.Narrow("ja_JP.UTF-8"),
                        std::filesystem::copy_options::recursive);
  setenv("LOCPATH", locales.Narrow().c_str(), 1);

  // The locale is set for this thread only, so the main thread must still report "C" afterwards.
  std::thread([&] {
    EXPECT_TRUE(SetThreadLocaleFromUser());
    EXPECT_EQ(nameOf(LC_TIME), "ja_JP.UTF-8");
    // US English is installed on some machines only.
    const bool isInstalled = SetThreadUILanguageFromUI();
    EXPECT_EQ(nameOf(LC_MESSAGES), isInstalled ? "en_US.UTF-8" : "C");
    // Setting the UI language touches the messages and leaves the time format alone.
    EXPECT_EQ(nameOf(LC_TIME), "ja_JP.UTF-8");
  }).join();
  EXPECT_EQ(nameOf(LC_TIME), "C");
  EXPECT_STREQ(SetRuntimeLocale(LC_TIME), "ja_JP.UTF-8");
  EXPECT_EQ(nameOf(LC_NUMERIC), "C");
  // The locale must not stay in force for later tests, since its files go away with the scratch
  // folder.
  setlocale(LC_ALL, "C");
}

}  // namespace
}  // namespace tabrinx
