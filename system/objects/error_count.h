#pragma once

#include <cstdint>

namespace tabrinx {

// How many error records this thread has left so far. By asking before and after an operation one
// learns whether it has explained its failure, whatever other threads record or clear meanwhile.
uint64_t CountErrorsOfThisThread();

}  // namespace tabrinx
