#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace tabrinx {

// Writes "<path>.new", waits for the disk and puts it in the place of `path`, so that a kill leaves
// either the old contents or the new. Those who have the old file open keep it. The caller's lock
// must keep other writers out. The new file gets the rights of `model`, the descriptor of the file
// that it goes with. Returns a FileError; after a failure nothing has changed.
int32_t ReplaceFileContents(std::u16string_view path, std::span<const uint8_t> bytes, int model);

}  // namespace tabrinx
