#include "buffer/sieve_cache.h"

#include <gtest/gtest.h>

#include <initializer_list>

namespace vorlane {
namespace {

void insert(SieveCache& cache, std::initializer_list<PageId> ids) {
  for (const PageId id : ids) cache.insert(id, Page::make(id, PageType::Leaf, 1));
}

TEST(SieveCache, PutsOutWhatNobodyAskedForSinceTheHandPassed) {
  SieveCache cache(3);
  insert(cache, {1, 2, 3, 4});  // takes all marks away, then the place of 1
  EXPECT_FALSE(cache.get(1));
  EXPECT_TRUE(cache.get(2));
  insert(cache, {5});  // passes over 2
  EXPECT_FALSE(cache.get(3));
  const PagePtr two = cache.get(2);
  EXPECT_TRUE(two);
  EXPECT_TRUE(cache.get(4));

  insert(cache, {2});
  EXPECT_EQ(cache.get(2).get(), two.get());  // the page that was there first stays
  cache.remove(2);
  cache.remove(2);
  insert(cache, {6});  // has room without putting out another
  for (const PageId id : {4, 5, 6}) EXPECT_EQ(cache.get(id)->page_id(), id);
  EXPECT_EQ(two->page_id(), 2);
}

TEST(SieveCache, MayHaveNoRoomAtAll) {
  SieveCache cache(0);
  insert(cache, {1});
  EXPECT_FALSE(cache.get(1));
}

}  // namespace
}  // namespace vorlane
