#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <vector>

namespace vorlane {

// Sets of codes, cells, points or rows, as lists that ascend strictly.

template <class Number>
void make_ordered_set(std::vector<Number>& numbers) {
  std::ranges::sort(numbers);
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
}

inline std::vector<uint32_t> intersection(const std::vector<uint32_t>& a, const std::vector<uint32_t>& b) {
  std::vector<uint32_t> common;
  std::ranges::set_intersection(a, b, std::back_inserter(common));
  return common;
}

}  // namespace vorlane
