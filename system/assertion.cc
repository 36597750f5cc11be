#include "system/assertion.h"

namespace tabrinx {

void AssertionDialog(const char16_t* /*expression*/) {}

}  // namespace tabrinx
