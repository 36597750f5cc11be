#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "platform/hresult.h"

namespace tabrinx {

// Writes "<path>.new", waits for the disk and puts it in the place of `path`, so that a kill leaves
// either the old contents or the new. Those who have the old file open keep it. The caller's lock
// must keep other writers out. The new file gets the rights of `model`, the descriptor of the file
// that it goes with. Returns a FileError; after a failure nothing has changed. SyncName is due
// next.
int32_t ReplaceFileContents(std::u16string_view path, std::span<const uint8_t> bytes, int model);

// Waits until a power cut cannot bring back the file that has been replaced or deleted under this
// name. S_FALSE when that fails, since the change itself stands.
HRESULT SyncName(std::u16string_view path);

}  // namespace tabrinx
