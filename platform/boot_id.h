#pragma once

#include <string_view>

namespace tabrinx {

inline constexpr size_t kBootIdSize = 36;

// 36 letters that the system chooses anew each time it starts; all NUL where it does not tell.
// Empty while descriptors or memory are short: ask again later.
std::string_view BootId();

}  // namespace tabrinx
