#include "vector/vector_set.h"

#include "support/ann_rows.h"

namespace vorlane {
namespace {

TEST(VectorSet, ManySearchesBuildTheGraph) {
  const VectorSet set(AnnIndex::make(repeat_first(5000, random_rows(128'001, 2)), Metric::L2, nullptr), {});
  const float query[] = {0.5F, -0.25F};
  const ColumnSearch search{.query = query, .k = 5};
  const std::vector<Neighbour> exact = set.search(search, {});
  for (int i = 0; i < 200; ++i) set.search({.query = query, .k = 40}, {});  // these would gain little

  uint64_t searches = 1;
  for (; set.index()->graph() == nullptr && searches < 10'000; ++searches)
    ASSERT_EQ(set.search(search, {}), exact);
  EXPECT_GT(searches, GraphOnDemand::kSearchesBeforeGraph);
  ASSERT_NE(set.index()->graph(), nullptr);
  EXPECT_EQ(set.search(search, {}), exact);
}

}  // namespace
}  // namespace vorlane
