#include "ann/distance.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <numeric>
#include <random>
#include <vector>

#include "ann/kernels.h"

namespace vorlane {
namespace {

TEST(Distance, EdgesOfEachMetric) {
  const struct {
    Metric metric;
    std::vector<float> a, b;
    float expected;
  } cases[] = {
      {Metric::L2, {0, 0}, {3, 4}, 25},
      {Metric::L2, {}, {}, 0},
      {Metric::Inner, {1, 2}, {3, 4}, -11},
      {Metric::Inner, {1, 0}, {0, 1}, -0.0F},
      {Metric::Cosine, {0, 0}, {3, 4}, 1},
      {Metric::Cosine, {1, 1, 1}, {1, 1, 1}, 0},
      {Metric::Cosine, {1, 1, 1}, {-1, -1, -1}, 2},
  };
  for (const auto& [metric, a, b, expected] : cases)
    EXPECT_EQ(distance_key(metric_distance(metric, a, b)), distance_key(expected)) << expected;
}

TEST(Distance, KeysKeepTheOrder) {
  uint32_t last = 0;
  for (const float distance : {-INFINITY, -1.0F, -1e-45F, -0.0F, 1e-45F, 1.0F, INFINITY}) {
    EXPECT_GT(distance_key(distance), last);
    last = distance_key(distance);
    EXPECT_EQ(key_value(last), distance);
  }
  EXPECT_EQ(distance_key(-0.0F), distance_key(0.0F));
}

TEST(Distance, ProcessorsAgree) {
  if (avx2_kernels() == nullptr) GTEST_SKIP();
  std::mt19937 random(1);
  const auto values = [&](size_t count) {
    std::vector<float> result(count);
    for (float& value : result) value = std::normal_distribution<float>()(random);
    return result;
  };
  const std::vector<uint32_t> numbers = {10, 3, 3, 0, 7, 1, 9, 2, 8, 5, 4};
  for (const size_t dim : {1, 3, 4, 7, 8, 9, 31, 32, 33, 200}) {
    const auto query = values(dim), matrix = values(11 * dim), mins = values(dim), scales = values(dim);
    std::vector<uint8_t> codes(11 * dim);
    std::iota(codes.begin(), codes.end(), 100);
    struct Results {
      std::array<double, 11> dots;
      std::array<float, 11> inner, squares, code_squares;
    };
    const auto compute = [&](const Kernels& kernels) {
      Results results;
      kernels.dot_products(query, {matrix.data(), numbers}, results.dots.data());
      kernels.inner_product_distances(query, {matrix.data(), numbers}, results.inner.data());
      kernels.l2_squared(query, {matrix.data(), numbers}, results.squares.data());
      kernels.l2_squared_to_codes(query, {mins.data(), scales.data()}, {codes.data(), numbers},
                                  results.code_squares.data());
      return results;
    };
    const Results slow = compute(portable_kernels()), fast = compute(*avx2_kernels());
    EXPECT_EQ(fast.dots, slow.dots) << dim;
    EXPECT_EQ(fast.inner, slow.inner) << dim;
    for (size_t i = 0; i < numbers.size(); ++i) {
      EXPECT_NEAR(fast.squares[i] / slow.squares[i], 1, 1e-5) << dim;
      EXPECT_NEAR(fast.code_squares[i] / slow.code_squares[i], 1, 1e-5) << dim;
    }
  }
}

}  // namespace
}  // namespace vorlane
