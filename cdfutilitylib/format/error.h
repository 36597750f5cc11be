#pragma once

#include <stdexcept>
#include <string>

namespace tabrinx::cdf {

// How all of cdfutilitylib/ fails, beside std::bad_alloc: a file or chunk is damaged, a read or
// write has failed, or a value cannot be encoded. The operations of the table catch it.
class Error : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// Out of line, so that the checks in the loops of the decoders stay small.
[[noreturn]] void ThrowError(const char* message);
[[noreturn]] void ThrowError(const std::string& message);

}  // namespace tabrinx::cdf
