#include "vector/vector_set.h"

#include "support/ann_rows.h"

namespace vorlane {
namespace {

TEST(VectorSet, ManySearchesBuildTheGraph) {
  const VectorSet set(AnnIndex::make(repeat_first(500, random_rows(51'201, 82)), Metric::L2, nullptr), {});
  std::mt19937 random(1);
  const std::vector<float> query = random_vector(82, random);
  const ColumnSearch search{.query = query, .k = 5};
  const std::vector<Neighbour> exact = set.search(search, {});
  for (int i = 0; i < 200; ++i) set.search({.query = query, .k = 40}, {});  // these would gain little

  uint64_t searches = 1;
  for (; set.index()->graph() == nullptr && searches < 100'000; ++searches)
    ASSERT_EQ(set.search(search, {}), exact);
  EXPECT_GT(searches, GraphOnDemand::kSearchesBeforeGraph);
  ASSERT_NE(set.index()->graph(), nullptr);
  EXPECT_EQ(set.search(search, {}), exact);
}

}  // namespace
}  // namespace vorlane
