#include "buffer/digest_cache.h"

#include <gtest/gtest.h>

namespace vorlane {
namespace {

TEST(DigestCache, HasAPlaceForEveryPageOf64Gigabytes) {
  constexpr PageId kPlaces = 1 << 23;
  DigestCache cache;
  cache.put(3, {1});
  cache.grow(kPlaces);
  cache.put(kPlaces - 1, {2});
  cache.grow(10 * kPlaces);
  EXPECT_EQ(cache.find(3), MerkleHash{1});
  EXPECT_EQ(cache.find(kPlaces - 1), MerkleHash{2});
  cache.put(kPlaces + 3, {4});
  EXPECT_EQ(cache.find(3), std::nullopt);
  EXPECT_EQ(cache.find(kPlaces + 3), MerkleHash{4});
}

}  // namespace
}  // namespace vorlane
