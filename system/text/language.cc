/*
 * Works out the user's language and the interface language from the environment and a fixed table,
 * then derives locale names, help file paths and text direction from them. Both languages are
 * function-local statics, fixed at their first use. SetUILanguage therefore has to come before
 * anything that asks for the interface language; the atomic g_uiChoice decides which of the two
 * came first. The locale setters at the end apply the results to the C library, for the process or
 * for one thread.
 */
#include "system/text/language.h"

#include <locale.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>
#include <utility>
#include <vector>

#include "platform/file_sharing.h"
#include "platform/number_text.h"

namespace tabrinx {
namespace {

namespace fs = std::filesystem;

constexpr char16_t kInstallerName[] = u"tabrinx-setup";

// The views point at string literals, so a copy of a row stays valid for the whole run.
struct Language {
  uint16_t id;
  TextView name;
  TextView country;
};

// Used in place of the table's own "en", "US" row. Its empty names keep help lookup in the plain
// folder.
constexpr Language kEnglishUS{kLangIdEnglishUS, u"", u""};

// The first row of a language stands for the countries that have none.
constexpr Language kLanguages[] = {
    {0x0401, u"ar", u"SA"}, {0x0405, u"cs", u"CZ"}, {0x0406, u"da", u"DK"}, {0x0407, u"de", u"DE"},
    {0x0807, u"de", u"CH"}, {0x0C07, u"de", u"AT"}, {0x0408, u"el", u"GR"}, {0x0409, u"en", u"US"},
    {0x0809, u"en", u"GB"}, {0x0C09, u"en", u"AU"}, {0x1009, u"en", u"CA"}, {0x0C0A, u"es", u"ES"},
    {0x080A, u"es", u"MX"}, {0x0429, u"fa", u"IR"}, {0x040B, u"fi", u"FI"}, {0x040C, u"fr", u"FR"},
    {0x0C0C, u"fr", u"CA"}, {0x040D, u"he", u"IL"}, {0x0439, u"hi", u"IN"}, {0x040E, u"hu", u"HU"},
    {0x0410, u"it", u"IT"}, {0x0411, u"ja", u"JP"}, {0x0412, u"ko", u"KR"}, {0x0414, u"nb", u"NO"},
    {0x0413, u"nl", u"NL"}, {0x0415, u"pl", u"PL"}, {0x0416, u"pt", u"BR"}, {0x0816, u"pt", u"PT"},
    {0x0418, u"ro", u"RO"}, {0x0419, u"ru", u"RU"}, {0x041D, u"sv", u"SE"}, {0x041E, u"th", u"TH"},
    {0x041F, u"tr", u"TR"}, {0x0422, u"uk", u"UA"}, {0x0420, u"ur", u"PK"}, {0x042A, u"vi", u"VN"},
    {0x0804, u"zh", u"CN"}, {0x0404, u"zh", u"TW"}, {0x0C04, u"zh", u"HK"},
};

// The low 10 bits: 0x0807 has primary language 7 and sub-language 2.
constexpr uint16_t Primary(uint16_t id) { return id & 0x3FF; }
constexpr uint16_t Sub(uint16_t id) { return id >> 10; }

std::optional<std::u16string> ReadVariable(TextView name) {
  const char* value = std::getenv(ToUtf8(name).c_str());
  // A variable set to nothing counts as unset, so the search goes on to the next one.
  if (value == nullptr || *value == '\0') return std::nullopt;
  return FromUtf8(value);
}

// Of the rows that `fits` accepts: the one that `isExact` accepts too, else the first.
const Language* FindLanguage(auto fits, auto isExact) {
  const Language* found = nullptr;
  for (const Language& row : kLanguages) {
    // The first fitting row is kept until an exact one replaces it. 0x0C07 first finds 0x0407,
    // then its own row; 0x1407, which has no row, stays with 0x0407.
    if (fits(row) && (found == nullptr || isExact(row))) found = &row;
  }
  return found;
}

const Language* FindById(uint16_t id) {
  return FindLanguage([&](const Language& row) { return Primary(row.id) == Primary(id); },
                      [&](const Language& row) { return row.id == id; });
}

const Language* FindByName(TextView name, TextView country) {
  return FindLanguage([&](const Language& row) { return EqualsNoCase(row.name, name); },
                      [&](const Language& row) { return EqualsNoCase(row.country, country); });
}

// Splits "de-DE" or "de_DE".
std::pair<TextView, TextView> SplitName(TextView name, char16_t separator) {
  const size_t at = name.find(separator);
  // Without a separator the whole name is the language and the country is empty. Both views point
  // into the caller's text.
  return {name.substr(0, at), at == TextView::npos ? TextView() : TextView(name.substr(at + 1))};
}

Language OrEnglish(const Language* language) {
  return language != nullptr && language->id != kLangIdEnglishUS ? *language : kEnglishUS;
}

// From a setting such as "de_DE.UTF-8@euro".
Language LanguageOfLocale(TextView category) {
  for (TextView variable : {TextView(u"LC_ALL"), category, TextView(u"LANG")}) {
    if (const auto locale = ReadVariable(variable)) {
      const auto [name, country] =
          SplitName(TextView(*locale).substr(0, locale->find_first_of(u".@")), u'_');
      // The first variable that is set decides, even if its language is unknown: LC_ALL=C gives US
      // English, whatever LANG says.
      return OrEnglish(FindByName(name, country));
    }
  }
  return kEnglishUS;
}

const Language& UserLanguage() {
  static const Language language = LanguageOfLocale(u"LC_CTYPE");
  return language;
}

// The folder that holds the program's folder.
fs::path InstallFolder() {
  std::error_code error;
  // Goes up two levels: /opt/app/bin/tool gives /opt/app. If the link cannot be read the result is
  // empty, and paths built on it are relative.
  return fs::read_symlink("/proc/self/exe", error).parent_path().parent_path();
}

bool HasResources(const Language& language) {
  std::error_code error;
  const fs::path bin = InstallFolder() / "bin";
  const auto holdsFiles = [&](const std::string& name) {
    return fs::is_directory(bin / name, error) && !fs::is_empty(bin / name, error);
  };
  const std::string name = ToUtf8(language.name);
  return holdsFiles(name) || holdsFiles(name + '-' + ToUtf8(language.country));
}

// 0 while the interface language is open, then the chosen id, or kSettled if it came into use
// before one was chosen.
constexpr int kSettled = -1;
std::atomic<int> g_uiChoice{0};

const Language& UILanguage() {
  static const Language language = [] {
    // This is run again if memory runs out in it, and must find the choice then.
    int choice = 0;
    // If no choice was made, this stores kSettled and `choice` stays 0; from then on SetUILanguage
    // fails. Otherwise the exchange fails and loads the chosen id, or kSettled from an earlier
    // run, into `choice`.
    g_uiChoice.compare_exchange_strong(choice, kSettled);
    // A chosen id goes before QARV_UILANGID. An unset variable gives 0, which matches no row, so
    // the locale variables decide.
    const Language* chosen = FindById(choice > 0 ? static_cast<uint16_t>(choice) : ReadUILangId());
    Language wanted = chosen != nullptr ? OrEnglish(chosen) : LanguageOfLocale(u"LC_MESSAGES");
    // Only the id falls back. The names stay, so LocalizeHelpPath can still find translated help.
    if (wanted.id != kLangIdEnglishUS && !HasResources(wanted)) wanted.id = kLangIdEnglishUS;
    return wanted;
  }();
  return language;
}

uint16_t ReadLangId(TextView variable) {
  // The cast keeps the low 16 bits of a larger number.
  return static_cast<uint16_t>(ParseInt32Prefix(ReadVariable(variable).value_or(u"")));
}

std::string LocaleNameOf(uint16_t id) {
  // The id must be known, because the result is used without a null test. Looking it up again also
  // gives US English its "en_US", which kEnglishUS lacks.
  const Language& language = *FindById(id);
  return ToUtf8(language.name) + '_' + ToUtf8(language.country) + ".UTF-8";
}

// Owns the locale that this file has given to a thread.
class ThreadLocale {
 public:
  ~ThreadLocale() {
    if (m_locale == nullptr) return;
    // A locale must not be freed while the thread uses it. One that the host has set since then is
    // left in place.
    if (uselocale(nullptr) == m_locale) uselocale(LC_GLOBAL_LOCALE);
    freelocale(m_locale);
  }

  // The other categories stay as the thread has them.
  bool Change(int categories, uint16_t id) {
    const std::string name = LocaleNameOf(id);
    const locale_t base = duplocale(uselocale(nullptr));
    if (base == nullptr) return false;
    // On success newlocale takes over `base`; on failure `base` is still ours to free.
    const locale_t changed = newlocale(categories, name.c_str(), base);
    if (changed == nullptr) {
      freelocale(base);
      return false;
    }
    // The thread switches first, since the old locale may be the one in use until then.
    uselocale(changed);
    if (const locale_t old = std::exchange(m_locale, changed)) freelocale(old);
    return true;
  }

 private:
  locale_t m_locale = nullptr;
};

thread_local ThreadLocale t_locale;

}  // namespace

uint16_t GetUserLanguage() { return Primary(GetUserLangId()); }
uint16_t GetUserSubLanguage() { return Sub(GetUserLangId()); }
uint16_t GetUserLangId() { return UserLanguage().id; }
TextView GetUserLanguageName() { return UserLanguage().name; }
TextView GetUserCountryName() { return UserLanguage().country; }

uint16_t GetUIPrimaryLanguage() { return Primary(GetUILanguageId()); }
uint16_t GetUISubLanguage() { return Sub(GetUILanguageId()); }
uint16_t GetUILanguageId() { return UILanguage().id; }
TextView GetUILanguageName() { return UILanguage().name; }
TextView GetUICountryName() { return UILanguage().country; }

bool SetUILanguage(uint16_t id) {
  int open = 0;
  // A known id is never 0, as no row has primary language 0, so a stored choice cannot look open.
  // Only the first choice succeeds.
  return IsLanguageInstalled(id) && g_uiChoice.compare_exchange_strong(open, id);
}

bool IsLanguageInstalled(uint16_t id) { return FindById(id) != nullptr; }

bool FindLanguageByName(TextView name, uint16_t* id) {
  const auto [language, country] = SplitName(name, u'-');
  const Language* row = FindByName(language, country);
  *id = 0;
  // "de" gives 7 and "de-CH" gives 0x0807. "de-XX" finds the first German row, but its country
  // differs, so the id stays 0.
  if (row != nullptr && country.empty()) *id = Primary(row->id);
  if (row != nullptr && EqualsNoCase(row->country, country)) *id = row->id;
  return *id != 0;
}

uint16_t ReadUILangId() { return ReadLangId(u"QARV_UILANGID"); }

uint16_t ReadProductUILangId(TextView product) {
  return ReadLangId(u"QARV_" + ToUpper(product) + u"_UILANGID");
}

int GetLanguageFromCommandLine(TextView programName) {
  if (!EqualsNoCase(programName, kInstallerName)) return 0;
  // Each argument ends in a NUL.
  std::ifstream commandLine("/proc/self/cmdline");
  std::string argument;
  std::string value;
  while (std::getline(commandLine, argument, '\0')) {
    if (argument != "-lang" && argument != "/lang") continue;
    // The first flag found decides; one without a value after it gives 0.
    return std::getline(commandLine, value, '\0') ? ParseInt32Prefix(FromUtf8(value)) : 0;
  }
  return 0;
}

std::u16string LocalizeHelpPath(TextView helpFile, TextView defaultExtension) {
  std::error_code error;
  if (helpFile.empty() || fs::is_directory(NativeFileName(helpFile), error)) return {};
  size_t topic = helpFile.find(u"::");
  if (topic == TextView::npos) topic = helpFile.find(u'>');
  // Without a topic this is the end of the text, so the topic is empty. "x.chm::/a.htm" splits at
  // 5 into "x.chm" and "::/a.htm".
  topic = std::min(topic, helpFile.size());

  const fs::path file = NativeFileName(helpFile.substr(0, topic));
  fs::path name = file.filename();
  // Added as it stands, so the extension must bring its own dot.
  if (!name.has_extension()) name += NativeFileName(defaultExtension);
  const fs::path folder = file.has_parent_path() ? file.parent_path() : InstallFolder() / "help";
  const std::string language = ToUtf8(GetUILanguageName());
  const std::string country = ToUtf8(GetUICountryName());
  std::vector<fs::path> places = {folder};
  // From the most specific place to the plain folder; the first regular file wins.
  if (!language.empty()) places = {folder / (language + '-' + country), folder / language, folder};
  for (const fs::path& place : places) {
    const fs::path candidate = place / name;
    if (fs::is_regular_file(candidate, error)) {
      return FromNativeFileName(candidate.native()).append(helpFile.substr(topic));
    }
  }
  return std::u16string(helpFile.substr(topic));
}

const char* SetRuntimeLocale(int category) {
  return setlocale(category, LocaleNameOf(GetUserLangId()).c_str());
}

bool SetThreadLocaleFromUser() {
  // Leaves out the messages, which SetThreadUILanguageFromUI sets. Change starts from the thread's
  // current locale, so the two may be called in either order.
  return t_locale.Change(LC_ALL_MASK & ~LC_MESSAGES_MASK, GetUserLangId());
}

bool SetThreadUILanguageFromUI() { return t_locale.Change(LC_MESSAGES_MASK, GetUILanguageId()); }

bool IsRTLLanguage() {
  const TextView name = GetUILanguageName();
  // The name alone is not enough: without resources for Arabic the id is US English while the name
  // is still "ar".
  return GetUILanguageId() != kLangIdEnglishUS &&
         (name == u"ar" || name == u"fa" || name == u"he" || name == u"ur");
}

bool ReadRegistryFlag(TextView name, bool whenAbsent) {
  if (!IsRTLLanguage()) return false;
  const auto value = ReadVariable(u"QARV_" + std::u16string(name));
  return value ? !EqualsNoCase(*value, u"false") : whenAbsent;
}

bool IsRTL() {
  // QARV_RTL is read once, while the variables of IsRTLUI and IsTableRTL are read at each call
  // that gets past IsRTL.
  static const bool allowed = ReadRegistryFlag(u"RTL", true);
  return allowed;
}

bool IsRTLUI() { return IsRTL() && ReadRegistryFlag(u"RTLUI", true); }

bool IsTableRTL() { return IsRTL() && ReadRegistryFlag(u"TABLERTL", false); }

}  // namespace tabrinx
