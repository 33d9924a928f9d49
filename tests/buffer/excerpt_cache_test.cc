#include "buffer/excerpt_cache.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace vorlane {
namespace {

TEST(ExcerptCache, HasWhatWasPutOrNothing) {
  std::mt19937 random(7);
  ExcerptCache cache(10);
  std::map<PageId, std::string> model;
  size_t found = 0;
  for (int step = 0; step < 200'000; ++step) {
    const PageId id = random() % 1000;
    if (random() % 3 == 0) {
      model[id] = std::string(1 + random() % 200, static_cast<char>(random()));
      cache.put(id, model[id]);
    } else if (random() % 10 == 0) {
      model.erase(id);
      cache.remove(id);
    } else if (const std::string_view excerpt = cache.find(id); !excerpt.empty()) {
      ++found;
      ASSERT_EQ(excerpt, model.at(id));
    }
  }
  EXPECT_GT(found, 50'000);

  cache.put(1, std::string(ExcerptCache::kLongest + 1, 'x'));
  EXPECT_EQ(cache.find(1), "");
}

// A table that has hardly room is not put out by itself, nor by one that is read once.
TEST(ExcerptCache, KeepsAPartOfALargeTable) {
  ExcerptCache cache(20);
  const std::string excerpt(100, 'x');
  const auto scan = [&](PageId first, PageId end) {
    size_t found = 0;
    for (PageId id = first; id < end; ++id) {
      if (cache.find(id).empty())
        cache.put(id, excerpt);
      else
        ++found;
    }
    return found;
  };
  for (int round = 0; round < 5; ++round) scan(0, 2000);  // 25 blocks
  EXPECT_GT(scan(0, 2000), 500);
}

}  // namespace
}  // namespace vorlane
