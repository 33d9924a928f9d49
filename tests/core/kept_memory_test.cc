#include "core/kept_memory.h"

#include <gtest/gtest.h>

namespace vorlane {
namespace {

TEST(KeptMemoryTest, LetsGoOfWhatWasUsedLongestAgo) {
  const auto memory = std::make_shared<KeptMemory>(100);
  Kept<const int> a(memory), b(memory), c(memory);
  a.keep(std::make_shared<int>(1), 40);
  b.keep(std::make_shared<int>(2), 40);
  a.use();
  const auto still_needed = b.peek();
  c.keep(std::make_shared<int>(3), 40);
  EXPECT_EQ(b.use(), nullptr);
  EXPECT_EQ(*still_needed, 2);
  EXPECT_EQ(*a.peek(), 1);
  EXPECT_EQ(memory->bytes(), 80);

  EXPECT_EQ(*a.take(), 1);
  EXPECT_EQ(memory->bytes(), 40);
}

TEST(KeptMemoryTest, AThingBeyondTheBoundTakesNoRoomFromOthers) {
  const auto memory = std::make_shared<KeptMemory>(100);
  Kept<const int> huge(memory), small(memory), next(memory), larger(memory);
  huge.keep(std::make_shared<int>(1), 500);
  small.keep(std::make_shared<int>(2), 60);
  next.keep(std::make_shared<int>(3), 60);
  EXPECT_EQ(small.peek(), nullptr);
  EXPECT_EQ(*huge.use(), 1);
  larger.keep(std::make_shared<int>(4), 600);
  EXPECT_EQ(huge.peek(), nullptr);
  EXPECT_EQ(*next.peek(), 3);
  EXPECT_EQ(memory->bytes(), 660);
}

TEST(KeptMemoryTest, ThingsMayHavePlacesOfTheirOwn) {
  const auto memory = std::make_shared<KeptMemory>(100);
  auto inner = std::make_shared<Kept<int>>(memory);
  Kept<Kept<int>> outer(memory);
  outer.keep(inner, 60);
  inner->keep(std::make_shared<int>(1), 10);
  inner.reset();
  Kept<int>(memory).keep(std::make_shared<int>(2), 60);
  EXPECT_EQ(memory->bytes(), 0);
}

}  // namespace
}  // namespace vorlane
