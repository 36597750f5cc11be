// The languages of the process, each worked out once. Any thread may ask.
//
// The user's language comes from LC_ALL, LC_CTYPE or LANG; that of the user interface from
// QARV_UILANGID, else LC_ALL, LC_MESSAGES or LANG. A language id is sub-language * 1024 + primary
// language. No stored data and no query result depends on any of this.
#pragma once

#include <cstdint>

#include "platform/unicode.h"

namespace tabrinx {

inline constexpr uint16_t kLanguageChinese = 4;
inline constexpr uint16_t kLanguageJapanese = 17;
inline constexpr uint16_t kLanguageKorean = 18;
inline constexpr uint16_t kLangIdEnglishUS = 0x0409;

// The names are those of ISO 639 and ISO 3166; both are empty for US English.
uint16_t GetUserLanguage();
uint16_t GetUserSubLanguage();
uint16_t GetUserLangId();
TextView GetUserLanguageName();
TextView GetUserCountryName();

// US English, unless the folder "bin" beside the program's folder has a subfolder with files for
// the wanted language ("de" or "de-DE"). The names stay those of the wanted language.
uint16_t GetUIPrimaryLanguage();
uint16_t GetUISubLanguage();
uint16_t GetUILanguageId();
TextView GetUILanguageName();
TextView GetUICountryName();

// False once the interface language has been asked for or chosen, and for an unknown language.
bool SetUILanguage(uint16_t id);

// Whether the primary language is known.
bool IsLanguageInstalled(uint16_t id);
// "de" gives sub-language 0, "de-DE" the whole id; 0 when the name is unknown.
bool FindLanguageByName(TextView name, uint16_t* id);

// The variables QARV_UILANGID and QARV_<PRODUCT>_UILANGID; 0 when not set.
uint16_t ReadUILangId();
uint16_t ReadProductUILangId(TextView product);

// What the process was told with "-lang" or "/lang", and 0 for any program but the installer.
int GetLanguageFromCommandLine(TextView programName);

// The file to show for a help file with a topic, such as "x.chm::/a.htm": the copy for the
// interface language ("de-DE/x.chm", then "de/x.chm"), else the file itself. One without a folder
// lies in the folder "help" beside the program's folder. When there is no such file, only the
// topic.
std::u16string LocalizeHelpPath(TextView helpFile, TextView defaultExtension);

// For a host that wants the C library to follow these languages; nothing here calls them. They ask
// for a locale such as "de_DE.UTF-8". If that is not installed they change nothing, and give null
// or false.
//
// For the process, as setlocale does, and no safer among threads than that.
const char* SetRuntimeLocale(int category);
// For the calling thread: all but the messages, and the messages alone.
bool SetThreadLocaleFromUser();
bool SetThreadUILanguageFromUI();

// The left-to-right mark.
constexpr int GetLocaleConstant() { return 0x200E; }

// Whether the interface language is written from right to left.
bool IsRTLLanguage();
// False for a left-to-right language; else whether QARV_<name> is anything but "false".
bool ReadRegistryFlag(TextView name, bool whenAbsent);
bool IsRTL();
bool IsRTLUI();
bool IsTableRTL();

}  // namespace tabrinx
