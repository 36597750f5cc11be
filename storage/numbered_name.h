#pragma once

#include <string>

#include "platform/hresult.h"
#include "platform/unicode.h"

namespace tabrinx {

// The name after `name` in the series IDX, IDX_1, IDX_2... E_UNEXPECTED for the empty name.
HRESULT NextNumberedName(TextView name, std::u16string* next);

}  // namespace tabrinx
