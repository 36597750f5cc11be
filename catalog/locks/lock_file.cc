#include "catalog/locks/lock_file.h"

#include <limits.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "catalog/locks/name_hash.h"
#include "platform/number_text.h"
#include "platform/unicode.h"
#include "system/files/directory_cursor.h"
#include "system/text/text_format.h"

namespace tabrinx {
namespace {

constexpr size_t kMaxComputerNameLength = 15;
// Of the 255 bytes of a file name, what the longest ending leaves: a computer, two numbers of ten
// digits, their dots and ".sr.lock".
constexpr size_t kMaxLockNameBytes = 255 - (kMaxComputerNameLength + 2 * 10 + 3 + 8);

// Such names cannot be file names on every system that may get to see the folder.
bool IsDeviceName(std::u16string_view name) {
  const std::u16string lower = ToLower(name);
  const bool isPort = lower.size() == 4 && lower[3] >= u'1' && lower[3] <= u'9' &&
                      (lower.starts_with(u"com") || lower.starts_with(u"lpt"));
  return isPort || lower == u"aux" || lower == u"con" || lower == u"nul" || lower == u"prn";
}

// The table's share of a lock file's name.
std::u16string LockName(std::u16string_view table) {
  std::u16string name(IsDeviceName(table) ? u"$" : u"");
  name += table;
  std::ranges::replace_if(
      name, [](char16_t c) { return c < u' ' || c == u'/' || c == u'\\'; }, u'_');
  if (Utf8Length(name) <= kMaxLockNameBytes) return name;

  const std::u16string ending = FormatText(u"~%016x", HashTableName(table));
  name.resize(std::min(name.size(), kMaxLockNameBytes));
  while (Utf8Length(name) + ending.size() > kMaxLockNameBytes || IsHighSurrogate(name.back())) {
    name.pop_back();
  }
  return name + ending;
}

std::u16string ComputerName() {
  char host[HOST_NAME_MAX + 2] = {};
  gethostname(host, sizeof host - 1);
  std::u16string name;
  for (const char* c = host; *c != '\0' && *c != '.' && name.size() < kMaxComputerNameLength; ++c) {
    const bool plain = *c > 0 && (IsAlnum(*c) || *c == '-');
    name += plain ? static_cast<char16_t>(*c) : u'_';
  }
  return name;
}

// Cuts the text after the last dot off `name`.
std::u16string_view TakeLastToken(std::u16string_view* name) {
  const size_t start = name->rfind(u'.') + 1;
  const std::u16string_view token = name->substr(start);
  *name = name->substr(0, start == 0 ? 0 : start - 1);
  return token;
}

// Deletes a label whose holder is dead. Where that is not allowed, every label counts as live.
bool IsLiveLabel(std::u16string_view path) { return !File::Delete(path) && File::Exists(path); }

}  // namespace

LockOwner LockOwner::OfCallingThread() { return {ComputerName(), gettid(), getpid()}; }

std::u16string LockFileName(std::u16string_view table, LockKind kind, const LockOwner& owner) {
  const std::u16string name = LockName(table);
  switch (kind) {
    case LockKind::kRead:
      return FormatText(u"%s.%s.%d.rd.lock", name, owner.computer, owner.threadId);
    case LockKind::kWrite:
      return name + u".wr.lock";
    case LockKind::kEdit:
      return name + u".ed.lock";
    case LockKind::kSharedSchema:
      return FormatText(u"%s.%s.%d.%d.sr.lock", name, owner.computer, owner.threadId,
                        owner.processId);
    default:
      return name + u".sw.lock";
  }
}

void LockFile::SetPath(const Path& path) {
  Hide();
  m_nativeName = NativeFileName(path);
  m_lockFile = File(path);
  if (IsHeld()) Show();
}

void LockFile::SetCount(int32_t count) {
  if (count == 0) {
    Hide();
  } else if (m_nLocks == 0) {
    Show();
  }
  m_nLocks = count;
}

// The link fails where a dead holder has left the name, and on file systems without links.
void LockFile::Show() {
  m_isLink = m_anchor != nullptr && m_anchor->m_lockFile.IsOpen() &&
             link(m_anchor->m_nativeName.c_str(), m_nativeName.c_str()) == 0;
  if (m_isLink) return;
  m_lockFile.Open(FileAccess::kRead, FileShare::kRead, FileDisposition::kOpenAlways,
                  /*deleteOnClose=*/true);
}

void LockFile::Hide() {
  if (std::exchange(m_isLink, false)) unlink(m_nativeName.c_str());
  m_lockFile.Close();
}

std::vector<LockOwner> ListSchemaLockOwners(const Path& folder, std::u16string_view table) {
  constexpr std::u16string_view kEnding = u".sr.lock";
  std::vector<LockOwner> owners;
  for (DirectoryCursor cursor(folder, LockName(table).append(u".*").append(kEnding));
       cursor.Next();) {
    if (!IsLiveLabel(cursor.GetFullPath())) continue;
    std::u16string_view name = cursor.GetFileName();
    name.remove_suffix(kEnding.size());
    LockOwner& owner = owners.emplace_back();
    owner.processId = ParseInt32Prefix(TakeLastToken(&name));
    owner.threadId = ParseInt32Prefix(TakeLastToken(&name));
    owner.computer = TakeLastToken(&name);
  }
  return owners;
}

bool HasExclusiveSchemaLabel(const Path& folder, std::u16string_view table) {
  return IsLiveLabel(folder / LockFileName(table, LockKind::kExclusiveSchema, {}));
}

void DeleteDeadLockFiles(const Path& folder) {
  constexpr std::u16string_view kKinds[] = {u".rd.lock", u".wr.lock", u".ed.lock", u".sr.lock",
                                            u".sw.lock"};
  for (DirectoryCursor cursor(folder, u"*.??.lock"); cursor.Next();) {
    // Others have a packages.js.lock.
    const std::u16string name = ToLower(cursor.GetFileName());
    const bool isLabel =
        std::ranges::any_of(kKinds, [&](std::u16string_view kind) { return name.ends_with(kind); });
    if (isLabel) File::Delete(cursor.GetFullPath());
  }
}

}  // namespace tabrinx
