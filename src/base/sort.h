#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "base/cancel.h"
#include "base/eager.h"
#include "base/large_vector.h"

namespace vorlane {

// The one sort of the system: stable, cancellable, and safe for orders that are not strict weak ones, as
// SQL's is where a NaN is among the values. `less(a, b)` takes two elements.
namespace sort_detail {

inline constexpr size_t kRunLength = unless_eager(1024, 16);

// Merges neighbouring sorted runs of `width` elements from one list into the other.
template <class T, class Less>
void merge_runs(std::span<const T> from, std::span<T> to, size_t width, Less& less, CancelTicker& ticker) {
  for (size_t begin = 0; begin < from.size(); begin += 2 * width) {
    const size_t middle = std::min(begin + width, from.size());
    const size_t end = std::min(middle + width, from.size());
    size_t left = begin, right = middle, out = begin;
    while (left < middle && right < end) {
      ticker.tick();
      to[out++] = less(from[right], from[left]) ? from[right++] : from[left++];
    }
    std::copy(from.begin() + left, from.begin() + middle, to.begin() + out);
    std::copy(from.begin() + right, from.begin() + end, to.begin() + out + (middle - left));
  }
}

}  // namespace sort_detail

// Sorts small elements, such as row numbers or (key, row) pairs, by copying them.
template <class T, class Allocator, class Less>
void stable_sort(std::vector<T, Allocator>& items, Less less, const CancelFlag* cancel) {
  using sort_detail::kRunLength;
  CancelTicker ticker(cancel);
  ticker.poll();
  for (size_t begin = 0; begin < items.size(); begin += kRunLength) {
    const size_t end = std::min(begin + kRunLength, items.size());
    std::stable_sort(items.begin() + begin, items.begin() + end, less);
    ticker.poll();
  }
  if (items.size() <= kRunLength) return;

  std::vector<T, Allocator> scratch(items.size());
  for (size_t width = kRunLength; width < items.size(); width *= 2) {
    sort_detail::merge_runs<T>(items, scratch, width, less, ticker);
    items.swap(scratch);
    ticker.poll();
  }
}

// The order in which `count` elements, known by their numbers, are sorted; `less(i, j)` compares two of them.
template <class Less>
LargeVector<uint32_t> sorted_order(size_t count, Less less, const CancelFlag* cancel) {
  LargeVector<uint32_t> order(count);
  std::iota(order.begin(), order.end(), 0U);
  stable_sort(order, less, cancel);
  return order;
}

// Sorts elements that are costly to copy: each one moves once.
template <class T, class Allocator, class Less>
void stable_sort_by_moving(std::vector<T, Allocator>& items, Less less, const CancelFlag* cancel) {
  const auto order =
      sorted_order(items.size(), [&](uint32_t a, uint32_t b) { return less(items[a], items[b]); }, cancel);
  CancelTicker ticker(cancel);
  std::vector<T, Allocator> sorted;
  sorted.reserve(items.size());
  for (const uint32_t index : order) {
    ticker.tick();
    sorted.push_back(std::move(items[index]));
  }
  items = std::move(sorted);
}

}  // namespace vorlane
