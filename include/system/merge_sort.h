#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <type_traits>
#include <utility>

namespace tabrinx {
namespace mergesort_detail {

// `condition ? yes : no`, in a form that compilers do not turn into a branch.
template <class T>
T Pick(bool condition, const T& yes, const T& no) {
  const T both[] = {no, yes};
  return both[condition];
}

// Merges [left, leftEnd) and [right, rightEnd) into `out`, from both ends at once and without a
// branch on the comparisons' results: the processor can then work on two comparisons side by side
// and has none to mispredict. The bounds never depend on what `less` answers.
template <class T, class Less>
void Merge(const T* left, const T* leftEnd, const T* right, const T* rightEnd, T* out, Less& less) {
  T* outEnd = out + (leftEnd - left) + (rightEnd - right);
  while (leftEnd - left > 1 && rightEnd - right > 1) {
    const bool rightFirst = less(*right, *left);
    const bool leftLast = less(rightEnd[-1], leftEnd[-1]);
    *out++ = Pick(rightFirst, *right, *left);
    right += rightFirst;
    left += !rightFirst;
    *--outEnd = Pick(leftLast, leftEnd[-1], rightEnd[-1]);
    leftEnd -= leftLast;
    rightEnd -= !leftLast;
  }
  while (left != leftEnd && right != rightEnd) {
    const bool rightFirst = less(*right, *left);
    *out++ = Pick(rightFirst, *right, *left);
    right += rightFirst;
    left += !rightFirst;
  }
  while (left != leftEnd) *out++ = *left++;
  while (right != rightEnd) *out++ = *right++;
}

// Sorts the `count` elements at `target`; `source` holds the same elements and is used up.
template <class T, class Less>
void SortInto(T* source, T* target, size_t count, Less& less) {
  if (count <= 2) {
    if (count < 2) return;
    const bool swapped = less(source[1], source[0]);
    target[0] = source[swapped];
    target[1] = source[!swapped];
    return;
  }
  const size_t half = (count + 2) / 4 * 2;  // Even, so that the smallest pieces are pairs.
  SortInto(target, source, half, less);
  SortInto(target + half, source + half, count - half, less);

  // Long stretches that are in order already, as keys often are, cost one comparison.
  constexpr size_t kLongStretch = 32;
  if (count >= kLongStretch && !less(source[half], source[half - 1])) {
    std::copy_n(source, count, target);
  } else {
    Merge<T>(source, source + half, source + half, source + count, target, less);
  }
}

}  // namespace mergesort_detail

// A stable sort of plain values in O(n log n) comparisons. Unlike the standard sorts it is safe
// with a `less` that is no strict order (NaN keys): the result is then some permutation of the
// input. `scratch` must be at least as long as `elements`.
template <class T, class Less>
void MergeSort(std::span<T> elements, std::span<T> scratch, Less less) {
  static_assert(std::is_trivially_copyable_v<T>);
  std::copy(elements.begin(), elements.end(), scratch.begin());
  mergesort_detail::SortInto(scratch.data(), elements.data(), elements.size(), less);
}

}  // namespace tabrinx
