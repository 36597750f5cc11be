#pragma once

#include <cstdint>

namespace tabrinx {

// An order given as an object, for BlockArray and ExternalSort.
template <class T>
class SortFunction {
 public:
  // Negative when `a` goes first, positive when `b` does, zero when they are equal.
  virtual int32_t Compare(const T& a, const T& b) = 0;

 protected:
  ~SortFunction() = default;
};

}  // namespace tabrinx
