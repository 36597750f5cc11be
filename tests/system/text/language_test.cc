#include "system/text/language.h"

#include <gtest/gtest.h>

#include "system/text/wide_string.h"

namespace tabrinx {
namespace {

// One test, because the languages are worked out once in a process.
TEST(Language, FollowsTheEnvironmentOnce) {
  setenv("LC_ALL", "ja_JP.UTF-8", 1);
  setenv("QARV_UILANGID", "1037", 1);
  EXPECT_EQ(GetUserLangId(), 0x0411);
  EXPECT_TRUE(String(u"日本語").LeftMultiByte(5) == u"日");

  // Hebrew is wanted, but nothing is installed for it.
  EXPECT_EQ(GetUILanguageId(), kLangIdEnglishUS);
  EXPECT_TRUE(GetUILanguageName() == u"he");
  EXPECT_FALSE(IsRTL());
  EXPECT_FALSE(SetUILanguage(0x0407));

  uint16_t id = 0;
  EXPECT_TRUE(FindLanguageByName(u"DE-at", &id) && id == 0x0C07);
  EXPECT_TRUE(FindLanguageByName(u"de", &id) && id == 7);
  EXPECT_FALSE(FindLanguageByName(u"de-XX", &id));
}

}  // namespace
}  // namespace tabrinx
