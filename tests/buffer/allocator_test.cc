#include "buffer/allocator.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "base/storage_error.h"

namespace vorlane {
namespace {

std::vector<PageId> take_all(FreeList list) {
  std::vector<PageId> ids;
  for (std::optional<PageId> next = list.peek(); next; next = list.peek()) {
    ids.push_back(*next);
    EXPECT_EQ(list.pop(), next);
  }
  EXPECT_EQ(list.size(), 0);
  return ids;
}

TEST(FreeList, KeepsItsOrderAndItsCopies) {
  std::mt19937 random(1);
  std::vector<std::pair<FreeList, std::deque<PageId>>> versions(1);
  PageId next_id = 0;
  for (int step = 0; step < 5000; ++step) {
    auto [list, model] = versions[random() % versions.size()];
    if (random() % 3 == 0) {
      std::vector<PageId> ids(random() % 5);
      for (PageId& id : ids) id = next_id++;
      list.push_chunk(ids);
      model.insert(model.begin(), ids.begin(), ids.end());
    } else if (!model.empty()) {
      ASSERT_EQ(list.pop(), model.front());
      model.pop_front();
    }
    ASSERT_EQ(list.size(), model.size());
    versions.emplace_back(std::move(list), std::move(model));
  }
  for (const auto& [list, model] : versions)
    ASSERT_EQ(take_all(list), std::vector(model.begin(), model.end()));
}

TEST(FreeList, LetsGoOfManyChunksWithoutADeepStack) {
  FreeList list;
  for (PageId id = 0; id < 1000000; ++id) list.push_one(id);
  EXPECT_EQ(list.size(), 1000000);
}

TEST(PageAllocator, KeepsPageZeroFromChains) {
  for (const std::vector<PageId>& ids : {std::vector<PageId>{0, 6, 9}, {6, 0, 9}}) {
    PageAllocator allocator(FreeList(ids), 10);
    EXPECT_EQ(allocator.allocate_nonzero(), 6);
    EXPECT_EQ(allocator.allocate_nonzero(), 9);
    EXPECT_EQ(allocator.allocate_nonzero(), 10);
    allocator.recycled().push_chunk({3, 4});
    EXPECT_EQ(take_all(allocator.recycled()), (std::vector<PageId>{3, 4, 0}));
  }
  PageAllocator fresh(FreeList(), 0);
  EXPECT_EQ(fresh.allocate_nonzero(), 1);
  EXPECT_EQ(fresh.allocate(), 0);
  EXPECT_EQ(fresh.allocate(), 2);
  EXPECT_EQ(fresh.allocated(), (std::vector<PageId>{1, 0, 2}));
}

TEST(PageAllocator, EndsBeforeTheIdThatMeansNoPage) {
  PageAllocator allocator(FreeList(), kNoPage - 1);
  EXPECT_EQ(allocator.allocate(), kNoPage - 1);
  EXPECT_THROW(allocator.allocate(), StorageError);
  EXPECT_THROW(allocator.allocate_nonzero(), StorageError);
  EXPECT_EQ(allocator.allocated().size(), 1);
}

TEST(PageAllocator, RollsBack) {
  PageAllocator allocator(FreeList({5, 7}), 20);
  allocator.allocate();
  allocator.free(2);
  const auto mark = allocator.mark();
  allocator.allocate();
  allocator.allocate();
  allocator.free(3);
  EXPECT_EQ(allocator.roll_back(mark), (std::vector<PageId>{7, 20}));
  EXPECT_EQ(allocator.allocated(), std::vector<PageId>{5});
  EXPECT_EQ(allocator.freed(), std::vector<PageId>{2});
  EXPECT_EQ(allocator.allocate(), 7);
  EXPECT_EQ(allocator.allocate(), 20);
}

}  // namespace
}  // namespace vorlane
