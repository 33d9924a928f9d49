#include "buffer/page_cache.h"

#include <gtest/gtest.h>

namespace vorlane {
namespace {

void read(PageCache& cache, PageId first, PageId end, PageType type) {
  for (PageId id = first; id < end; ++id)
    if (!cache.get(id)) cache.insert(id, Page::make(id, type, 1));
}

size_t count(PageCache& cache, PageId first, PageId end) {
  size_t found = 0;
  for (PageId id = first; id < end; ++id) found += cache.get(id) ? 1 : 0;
  return found;
}

TEST(PageCache, LetsLongValuesHaveWhatTheTreesLeaveFree) {
  PageCache cache(100);
  read(cache, 0, 40, PageType::Leaf);
  read(cache, 1000, 2000, PageType::Overflow);
  EXPECT_EQ(count(cache, 0, 40), 40);
  EXPECT_EQ(count(cache, 1000, 2000), 60);

  read(cache, 100, 1000, PageType::Leaf);
  EXPECT_EQ(count(cache, 0, 1000), 75);
  EXPECT_EQ(count(cache, 1000, 2000), 25);

  read(cache, 3000, 9000, PageType::Overflow);
  EXPECT_EQ(count(cache, 0, 1000), 75);

  cache.remove(8999);
  EXPECT_FALSE(cache.get(8999));
  PageCache none(0), one(1);
  for (PageCache* small : {&none, &one}) {
    read(*small, 0, 3, PageType::Overflow);
    read(*small, 3, 6, PageType::Leaf);
    read(*small, 6, 9, PageType::Overflow);
  }
  EXPECT_EQ(count(none, 0, 9), 0);
  EXPECT_EQ(count(one, 0, 9), 1);
}

}  // namespace
}  // namespace vorlane
