/*
 * Parses a text such as "builtin(loaddata,objtypes=gcs+pcs)" into a kx_database. The parser cuts a
 * copy of the text into name, location and options, hands each option to ParseOption, and fills in
 * the kinds and record types that were not given. ParseMask reads both sorts of list, with a
 * function that turns one word into its bits.
 */
#include "coordsys/database/descriptor.h"

#include <cstring>
#include <span>
#include <string_view>

#include "coordsys/database/module.h"
#include "coordsys/runtime/names.h"

namespace tabrinx {
namespace {

// What a list of kinds starts from when it only takes kinds away: those that records can hold.
constexpr uint32_t kStoredKinds =
    KX_TYPE_ALL & ~(KX_TYPE_METHOD | KX_TYPE_HTMETHOD | KX_TYPE_VTMETHOD | KX_TYPE_PROJECTION |
                    KX_TYPE_PARAMETER | KX_TYPE_AUTHORITY | KX_TYPE_ADJHCS | KX_TYPE_ARRAY);

struct NamedBits {
  const char* word;
  uint32_t bits;
};

constexpr NamedBits kFlagOptions[] = {
    {"loaddata", KX_DB_LOAD_DATA}, {"loadlazy", KX_DB_LOAD_LAZY}, {"restrict", KX_DB_RESTRICT},
    {"useronly", KX_DB_USER_ONLY}, {"nounload", KX_DB_NO_UNLOAD},
};

constexpr NamedBits kRecordTypes[] = {
    {"all", KX_RECORD_ALL},    {"obj", KX_RECORD_OBJECT},  {"chg", KX_RECORD_CHANGE},
    {"dep", KX_RECORD_STATUS}, {"syn", KX_RECORD_SYNONYM},
};

uint32_t KindsOfWord(const char* word) {
  // This is wider than the set that a leading '-' starts from: "all-datum" keeps methods and
  // projections, "-datum" does not.
  return kx_keyword_compare(word, "all") == 0 ? KX_TYPE_ALL : kx_type_from_name_or_abbr(word);
}

uint32_t RecordTypesOfWord(const char* word) {
  for (const NamedBits& type : kRecordTypes) {
    if (kx_keyword_compare(word, type.word) == 0) return type.bits;
  }
  return 0;
}

// Words add their bits; a '-' right before a word takes them away.
uint32_t ParseMask(const char* list, uint32_t everything, uint32_t (*bitsOf)(const char* word)) {
  // "-syn" starts full and loses the synonyms, while "obj+chg" starts from nothing and gains two
  // types. An empty list means everything.
  uint32_t mask = *list == '\0' || *list == '-' ? everything : 0;
  for (const char* at = list; *at != '\0' && *at != ',';) {
    const bool removes = *at == '-';
    // Steps over one separator, so each round moves on even when no word follows.
    if (!kx_isalpha(*at)) ++at;
    char word[KX_NAME_MAX] = "";
    for (size_t length = 0; kx_isalpha(*at); ++at) {
      // A word too long for the buffer is cut, but still read to its end.
      if (length + 1 < sizeof word) word[length++] = *at;
    }
    mask = removes ? mask & ~bitsOf(word) : mask | bitsOf(word);
  }
  return mask;
}

void CopyTrimmed(std::span<char> field, const char* text) {
  kx_str_copy_n(field.data(), kx_str_skip_space(text), static_cast<int>(field.size()));
  kx_str_trim_right(field.data());
}

void ParseOption(kx_database& descriptor, const char* option) {
  // Has to match as a prefix, since the value follows the keyword in the same text.
  const auto is = [&](const char* keyword) { return kx_name_compare_len2(option, keyword) == 0; };
  for (const NamedBits& flag : kFlagOptions) {
    if (is(flag.word)) descriptor.flags |= flag.bits;
  }
  const char* equals = std::strchr(option, '=');
  if (equals == nullptr) return;
  const char* value = kx_str_skip_space(equals + 1);
  if (is("language=")) CopyTrimmed(descriptor.language, value);
  if (is("useropts=")) CopyTrimmed(descriptor.user_options, value);
  if (is("authname=")) CopyTrimmed(descriptor.authority_name, value);
  if (is("authver=")) CopyTrimmed(descriptor.authority_version, value);
  if (is("status=")) descriptor.status = kx_status_from_string(value);
  if (is("objtypes=")) descriptor.kinds = ParseMask(value, kStoredKinds, KindsOfWord);
  if (is("rectypes=")) descriptor.record_types = ParseMask(value, KX_RECORD_ALL, RecordTypesOfWord);
}

// Ends the text at the first `mark` and returns what follows; an empty text when there is none.
char* CutAt(char* text, char mark) {
  char* end = strchrnul(text, mark);
  if (*end != '\0') *end++ = '\0';
  return end;
}

}  // namespace

int kx_database_parse_spec(kx_database* descriptor, const char* text, uint32_t defaultKinds,
                           uint32_t flags) {
  if (descriptor == nullptr || kx_str_is_empty(text)) return -1;
  *descriptor = {};
  descriptor->flags = flags;
  // Set before the options are read, so that status= can replace it.
  descriptor->status = KX_STATUS_USER;

  char head[KX_BUFFER_MAX];
  kx_str_copy_n(head, text, sizeof head);
  // The options go first, so that an '@' inside them is not taken for the start of the location.
  char* options = CutAt(head, '(');
  CutAt(options, ')');
  const char* location = CutAt(head, '@');
  // Must precede the copy of the name, which is made without a size.
  if (std::strlen(head) >= KX_PATH_MAX || std::strlen(location) >= KX_PATH_MAX) return -1;

  std::string_view name = kx_str_trim(head);
  if (name.starts_with(kModulePrefix)) name.remove_prefix(std::strlen(kModulePrefix));
  // Dropping a prefix moves only the start, so the text still ends at its terminator.
  kx_str_copy(descriptor->name, name.data());
  CopyTrimmed(descriptor->location, location);

  kx_strlist list;
  kx_str_split_list(&list, options, ",", 0);
  for (int i = 0; i < list.count; ++i) ParseOption(*descriptor, list.field[i]);

  // A mask of 0 counts as not given, so "objtypes=gcs-gcs" also ends up with the default kinds.
  if (descriptor->kinds == 0) descriptor->kinds = defaultKinds != 0 ? defaultKinds : KX_TYPE_ALL;
  if (descriptor->record_types == 0) descriptor->record_types = KX_RECORD_ALL;
  return 0;
}

}  // namespace tabrinx
