#include "catalog/tables/folder_survey.h"

#include <strings.h>

#include <algorithm>
#include <charconv>

#include "system/files/directory_cursor.h"

namespace tabrinx {
namespace {

bool EndsWithNoCase(std::string_view name, std::string_view ending) {
  return name.size() >= ending.size() &&
         strncasecmp(name.data() + name.size() - ending.size(), ending.data(), ending.size()) == 0;
}

// Of a name that begins with 'a', eight hexadecimal digits and a dot; else 0.
int32_t TableIdOf(std::string_view name) {
  constexpr size_t kDot = 9;
  constexpr int kHexadecimal = 16;
  if (name.size() <= kDot || name[kDot] != '.' || (name[0] != 'a' && name[0] != 'A')) return 0;
  int32_t id = 0;
  const char* end = std::from_chars(&name[1], &name[kDot], id, kHexadecimal).ptr;
  return end == &name[kDot] ? id : 0;
}

}  // namespace

FolderSurvey FolderSurvey::Take(const Path& folder) {
  FolderSurvey survey{.mayHaveNotes = false, .mayHaveDeletedTables = false, .highestTableId = 0};
  const bool isListed = VisitNativeFileNames(folder, [&](std::string_view name) {
    survey.mayHaveNotes |= name.ends_with(".pending");
    survey.mayHaveDeletedTables |= EndsWithNoCase(name, ".deleted");
    survey.highestTableId = std::max(survey.highestTableId, TableIdOf(name));
  });
  return isListed ? survey : FolderSurvey();
}

}  // namespace tabrinx
