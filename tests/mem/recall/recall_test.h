#pragma once

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "mem/memory_test.h"
#include "mem/recall/recall.h"
#include "mem/write/remember.h"

namespace vorlane {

// A vector of the tests' eight dimensions that is turned by so many degrees from the first axis.
inline Embedding turned(double degrees) {
  Embedding vector(8);
  vector[0] = static_cast<float>(std::cos(degrees * M_PI / 180));
  vector[1] = static_cast<float>(std::sin(degrees * M_PI / 180));
  return vector;
}

inline Embedding random_vector(std::mt19937& random) {
  Embedding vector(8);
  for (float& value : vector) value = std::uniform_real_distribution<float>(-1, 1)(random);
  return vector;
}

inline RecallQuery nearest_to(Embedding vector, uint64_t k = 10) {
  return {.embedding = std::move(vector), .k = k, .weights = kSemanticWeights};
}

// "a b c+1": the first word of each text, and the depth of the expansion.
inline std::string names_of(const std::vector<AtomHit>& hits) {
  std::vector<std::string> names;
  for (const AtomHit& hit : hits)
    names.push_back(hit.text.str().substr(0, hit.text.view().find(' ')) +
                    (hit.graph_depth ? fmt::format("+{}", *hit.graph_depth) : ""));
  return fmt::format("{}", fmt::join(names, " "));
}

// Of the same atoms in two regions.
inline void expect_same_hits(const std::vector<AtomHit>& some, const std::vector<AtomHit>& others) {
  ASSERT_EQ(names_of(some), names_of(others));
  const auto stored = [](const AtomHit& hit) {
    return std::tie(hit.kind, hit.text, hit.payload, hit.importance, hit.confidence, hit.created_at,
                    hit.expires_at, hit.immutable);
  };
  for (size_t i = 0; i < some.size(); ++i) {
    EXPECT_TRUE(stored(some[i]) == stored(others[i])) << some[i].text.view();
    EXPECT_NEAR(some[i].relevance.value_or(-9), others[i].relevance.value_or(-9), 1e-6);
    EXPECT_NEAR(some[i].distance.value_or(-9), others[i].distance.value_or(-9), 1e-6);
  }
}

}  // namespace vorlane
