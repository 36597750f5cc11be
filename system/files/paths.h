#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace tabrinx {

// The name of a file or folder: directory, base name and extension.
//
// Both slashes separate components when a path is taken apart; '/' is written when one is put
// together. A value type that converts to std::u16string_view wherever a name is asked for.
class Path {
 public:
  Path() = default;
  // Takes the text and makes it absolute (MakeFull).
  explicit Path(std::u16string_view text);
  // Joins the parts, adding the separator and the dot where they are missing.
  Path(std::u16string_view directory, std::u16string_view baseName, std::u16string_view extension);
  // The program or shared library that holds `address`; empty when there is none.
  static Path OfModule(const void* address);

  const std::u16string& Text() const { return m_text; }
  operator std::u16string_view() const { return m_text; }
  bool IsEmpty() const { return m_text.empty(); }
  char16_t GetAt(size_t index) const { return m_text[index]; }
  bool operator==(const Path&) const = default;

  // Puts the current directory before a relative path and resolves "." and ".." by the text alone.
  // An empty path stays empty.
  void MakeFull();
  // Adds a component, after a '/' unless the path ends with one.
  void Append(std::u16string_view component);
  Path operator/(std::u16string_view component) const;

  // Of "/dir/name.tar.gz": "/dir/", "name.tar", ".gz" and "name.tar.gz".
  std::u16string GetDirectory() const;
  std::u16string GetBaseName() const;
  std::u16string GetExtension() const;
  std::u16string GetFileName() const;
  // The directory with or without its last separator. The root keeps it in either case.
  std::u16string GetDriveAndDirectory(bool withSeparator) const;

  // Each replaces one component and keeps the others.
  void SetDirectory(std::u16string_view directory);
  void SetBaseName(std::u16string_view baseName);
  void SetExtension(std::u16string_view extension);

  // All false for a path that does not exist. Hidden names begin with a dot; system files are
  // devices, pipes and sockets.
  bool Exists() const;
  bool IsDirectory() const;
  bool IsFile() const;
  bool IsHidden() const;
  bool IsSystem() const;

  void UseBackslashes();
  // The path for display in at most `maximumLength` characters: "/start.../name".
  std::u16string Abbreviate(size_t maximumLength) const;
  // Replaces each "$NAME" (letters and digits) that is an environment variable by its value.
  static std::u16string ExpandVariables(std::u16string_view text);

 private:
  std::u16string m_text;
};

// A catalogue path such as "\Transport\Roads", whose last component may be a dataset inside a
// workspace and then has no extension, whatever dots it holds.
//
// These texts are stored in tables, so they are put together with backslashes and never made
// absolute. A separator between double quotes does not split.
class WorkspacePath {
 public:
  WorkspacePath() = default;
  explicit WorkspacePath(std::u16string_view text) : m_text(text) {}

  const std::u16string& Text() const { return m_text; }
  operator std::u16string_view() const { return m_text; }
  bool operator==(const WorkspacePath&) const = default;

  // Adds a component, after a backslash unless the path ends with a separator.
  void Append(std::u16string_view component);

  std::u16string GetFileName() const;
  // The root keeps its separator in either case.
  std::u16string GetDirectory(bool withSeparator) const;
  std::u16string GetBaseName() const;
  std::u16string GetExtension(bool withDot) const;

  void SetFileName(std::u16string_view name);
  void SetBaseName(std::u16string_view name);
  // An empty extension removes the present one.
  void SetExtension(std::u16string_view extension);
  void SetDirectory(std::u16string_view directory);

 private:
  size_t FileNameStart() const;
  size_t ExtensionStart() const;

  std::u16string m_text;
};

}  // namespace tabrinx
