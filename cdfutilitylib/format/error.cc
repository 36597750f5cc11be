/*
 * Builds an Error from either kind of message and throws it.
 */
#include "cdfutilitylib/format/error.h"

namespace tabrinx::cdf {

void ThrowError(const char* message) { throw Error(message); }
void ThrowError(const std::string& message) { throw Error(message); }

}  // namespace tabrinx::cdf
