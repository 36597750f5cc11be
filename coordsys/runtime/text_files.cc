#include "coordsys/runtime/text_files.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "coordsys/runtime/names.h"

namespace tabrinx {
namespace {

bool IsSeparator(int c) { return c == '/' || c == '\\'; }

template <typename Char>
std::basic_string_view<Char> View(const Char* text) {
  return text != nullptr ? text : std::basic_string_view<Char>();
}

// Keeps the first `kept` characters of the buffer and puts `joint` (unless 0) and `tail` behind.
template <typename Char>
bool ReplaceTail(std::span<Char> buffer, size_t kept, char joint,
                 std::basic_string_view<Char> tail) {
  if (kept + (joint != 0) + tail.size() >= buffer.size()) return false;
  if (joint != 0) buffer[kept++] = joint;
  std::char_traits<Char>::move(&buffer[kept], tail.data(), tail.size());
  buffer[kept + tail.size()] = 0;
  return true;
}

template <typename Char>
const Char* BaseName(const Char* path) {
  const Char* name = path;
  for (const Char& c : View(path)) {
    if (IsSeparator(c)) name = &c + 1;
  }
  return name;
}

template <typename Char>
const Char* Extension(const Char* path) {
  const auto name = View(BaseName(path));
  const size_t dot = name.rfind('.');
  return dot != name.npos ? name.data() + dot + 1 : nullptr;
}

template <typename Char>
bool FolderName(std::span<Char> destination, const Char* path) {
  const size_t nameStart = BaseName(path) - path;
  if (nameStart > 0) return ReplaceTail(destination, 0, 0, View(path).substr(0, nameStart - 1));
  return ReplaceTail<Char>(destination, 0, View(path).empty() ? 0 : '.', {});
}

template <typename Char>
bool AddExtension(std::span<Char> path, const Char* extension,
                  int (*compare)(const Char*, const Char*)) {
  if (View(extension).starts_with('.')) ++extension;
  if (View(extension).empty() || compare(Extension(path.data()), extension) == 0) return true;
  return ReplaceTail(path, View(path.data()).size(), '.', View(extension));
}

template <typename Char>
bool Append(std::span<Char> path, const Char* name) {
  const auto folder = View(path.data());
  const bool needsSeparator = !folder.empty() && !IsSeparator(folder.back());
  return ReplaceTail(path, folder.size(), needsSeparator ? '/' : 0, View(name));
}

template <typename Char>
void SetSeparators(Char* path, int mode) {
  std::replace_if(path, path + View(path).size(), IsSeparator, kx_path_separator(mode));
}

int EnsureFolder(const char* path) {
  return kx_make_dir_one(path) == 0 || kx_path_is_dir(path) ? 0 : -1;
}

enum class LineEnd { kComplete, kContinued, kEndOfFile };

// Joins the lines of a file in a caller's buffer, which always holds a trimmed text.
class LogicalLine {
 public:
  explicit LogicalLine(std::span<char> buffer) : m_buffer(buffer) { m_buffer[0] = '\0'; }

  bool IsCut() const { return m_length >= m_buffer.size() || m_holdsNul; }

  LineEnd AppendFrom(FILE* file) {
    int c = std::getc(file);
    if (c == EOF) return LineEnd::kEndOfFile;
    while (c != '\n' && kx_isspace(c)) c = std::getc(file);

    size_t position = m_length;
    if (position > 0) Store(position++, ' ');
    size_t lengthBeforeLast = m_length;
    int last = 0;
    for (; c != '\n' && c != EOF; c = std::getc(file)) {
      Store(position++, static_cast<char>(c));
      m_holdsNul |= c == '\0';
      if (kx_isspace(c)) continue;
      last = c;
      lengthBeforeLast = std::exchange(m_length, position);
    }
    if (last == '\\') m_length = lengthBeforeLast;
    m_buffer[std::min(m_length, m_buffer.size() - 1)] = '\0';
    return last == '\\' ? LineEnd::kContinued : LineEnd::kComplete;
  }

 private:
  void Store(size_t position, char c) {
    if (position < m_buffer.size()) m_buffer[position] = c;
  }

  std::span<char> m_buffer;
  size_t m_length = 0;  // goes on counting beyond the buffer
  bool m_holdsNul = false;
};

}  // namespace

const char* kx_path_basename(const char* path) { return BaseName(path); }
const char16_t* kx_wpath_basename(const char16_t* path) { return BaseName(path); }

const char* kx_path_extension(const char* path) { return Extension(path); }
const char16_t* kx_wpath_extension(const char16_t* path) { return Extension(path); }

bool kx_path_assign(std::span<char> destination, const char* path) {
  return ReplaceTail(destination, 0, 0, View(path));
}

bool kx_path_dirname(std::span<char> destination, const char* path) {
  return FolderName(destination, path);
}
bool kx_wpath_dirname(std::span<char16_t> destination, const char16_t* path) {
  return FolderName(destination, path);
}

bool kx_path_add_extension(std::span<char> path, const char* extension) {
  return AddExtension(path, extension, kx_keyword_compare);
}
bool kx_wpath_add_extension(std::span<char16_t> path, const char16_t* extension) {
  return AddExtension(path, extension, kx_wcs_keyword_compare);
}

bool kx_path_append(std::span<char> path, const char* name) { return Append(path, name); }
bool kx_wpath_append(std::span<char16_t> path, const char16_t* name) { return Append(path, name); }

void kx_path_set_separators(char* path, int mode) { SetSeparators(path, mode); }
void kx_wpath_set_separators(char16_t* path, int mode) { SetSeparators(path, mode); }

int kx_path_make_dir(const char* path, bool recursive) {
  if (!recursive || kx_path_is_dir(path)) return EnsureFolder(path);
  char prefix[PATH_MAX];
  if (kx_str_is_empty(path) || !kx_path_assign(prefix, path)) return -1;
  kx_path_set_separators(prefix, KX_SEPARATOR_PLATFORM);
  for (char* end = std::strchr(prefix + 1, '/'); end != nullptr; end = std::strchr(end + 1, '/')) {
    *end = '\0';
    if (EnsureFolder(prefix) != 0) return -1;
    *end = '/';
  }
  return EnsureFolder(prefix);
}

bool kx_path_find_file(const char* folder, const char* pattern, std::span<char> name,
                       bool recursive) {
  return kx_dir_walk(folder, pattern, &name, recursive, [](void* context, const char* path) -> int {
    return kx_path_assign(*static_cast<std::span<char>*>(context), kx_path_basename(path));
  });
}

int kx_file_read_logical_line(FILE* file, char* buffer, int size, bool* cut) {
  if (file == nullptr || buffer == nullptr || size < 2) return -1;
  LogicalLine line(std::span(buffer, size));
  int lines = 0;
  LineEnd end = LineEnd::kContinued;
  for (; end == LineEnd::kContinued; ++lines) end = line.AppendFrom(file);
  if (cut != nullptr) *cut = line.IsCut();
  return end == LineEnd::kEndOfFile ? -1 : lines;
}

int kx_file_write_text(const char* path, const char* text, bool makeFolders) {
  if (kx_str_is_empty(path) || text == nullptr) return -1;
  if (makeFolders) {
    char folder[PATH_MAX];
    if (!kx_path_dirname(folder, path)) return -1;
    if (*folder != '\0' && kx_path_make_dir(folder, /*recursive=*/true) != 0) return -1;
  }
  FILE* file = kx_fopen_utf8(path, "w");
  if (file == nullptr) return -1;
  const bool written = std::fprintf(file, "%s\n", text) >= 0;
  return std::fclose(file) == 0 && written ? 0 : -1;
}

int kx_file_read_text(const char* path, char* buffer, int size) {
  FILE* file = buffer != nullptr && size > 0 ? kx_fopen_utf8(path, "r") : nullptr;
  if (file == nullptr) return -1;
  char* end = buffer + std::fread(buffer, 1, size - 1, file);
  const bool failed = std::ferror(file) != 0;
  std::fclose(file);
  std::replace(buffer, end, '\t', ' ');
  *std::remove_if(buffer, end, [](char c) { return c == '\n' || c == '\r'; }) = '\0';
  kx_str_trim(buffer);
  return failed ? -1 : 0;
}

}  // namespace tabrinx
