#include "mem/region/drop.h"

#include "mem/memory_test.h"

namespace vorlane {
namespace {

using RegionTest = BothKindsTest;
INSTANTIATE_TEST_SUITE_P(, RegionTest, testing::Bool(), kind_of_region);

TEST_P(RegionTest, IsCreatedOnceAndDropped) {
  const int64_t id = create("Notes", encrypted())->id;
  EXPECT_EQ(create("NOTES", encrypted())->id, id);
  reopen();
  EXPECT_EQ(create("notes", encrypted())->id, id);
  drop_region(engine(), "Notes");
  drop_region(engine(), "Notes");
  EXPECT_EQ(create("notes", encrypted())->id, id + 1);
}

}  // namespace
}  // namespace vorlane
