#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <string>
#include <vector>

#include "ann/rows.h"

namespace vorlane {

inline std::vector<float> random_vector(size_t dim, std::mt19937& random) {
  std::vector<float> vector(dim);
  for (float& value : vector) value = std::normal_distribution<float>()(random);
  return vector;
}

// Rows with the ids 0 to count - 1 in random order, and an attribute with random codes below each limit.
inline AnnRows random_rows(size_t count, uint16_t dim, std::vector<uint32_t> code_limits = {}) {
  std::mt19937 random(count);
  std::vector<int64_t> ids(count);
  std::iota(ids.begin(), ids.end(), 0);
  std::ranges::shuffle(ids, random);
  AnnRows rows(dim, code_limits.size());
  for (const int64_t id : ids) {
    std::vector<uint32_t> codes;
    for (const uint32_t limit : code_limits) codes.push_back(random() % limit);
    rows.add(id, random_vector(dim, random), codes);
  }
  return rows;
}

// The same rows with no other vectors than those of the first ones.
inline AnnRows repeat_first(size_t vectors, AnnRows rows) {
  for (size_t i = vectors * rows.dim; i < rows.vectors.size(); ++i)
    rows.vectors[i] = rows.vectors[i - vectors * rows.dim];
  return rows;
}

template <class E, class F>
std::string message_of(F f) {
  try {
    f();
  } catch (const E& error) {
    return error.what();
  }
  return "no error";
}

}  // namespace vorlane
