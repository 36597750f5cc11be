#pragma once

#include <string>
#include <string_view>

namespace tabrinx {

// A folder, but no link to one, by a path that leads to it whatever becomes of its name. Somebody
// who may write in the folder around it could otherwise put a link in its place while it is in use.
// The path is for the names of files in it, and is good for as long as the object lives.
class HeldFolder {
 public:
  // Holds none.
  HeldFolder() = default;
  explicit HeldFolder(std::u16string_view name);
  HeldFolder(HeldFolder&& other) noexcept;
  HeldFolder& operator=(HeldFolder&& other) noexcept;
  ~HeldFolder();

  // Empty when there is no such folder; File::MapLastError() then tells why.
  const std::u16string& GetPath() const { return m_path; }

 private:
  int m_descriptor = -1;
  std::u16string m_path;
};

}  // namespace tabrinx
