#include "ann/build_graph.h"
#include "ann/error.h"
#include "ann/graph/search_graph.h"
#include "ann/points.h"
#include "ann/random.h"
#include "base/storage_error.h"
#include "base/worker_pool.h"
#include "support/ann_rows.h"

namespace vorlane {
namespace {

// So that a few thousand points are walked through.
constexpr FennoxParams kSmall = {
    .m_local = 16, .beam_width = 32, .scan_only_max_points = 0, .filtered_scan_max_points = 0};

FennoxParams small_with(void (*change)(FennoxParams&)) {
  FennoxParams params = kSmall;
  change(params);
  return params;
}

// The share of the nearest rows that is found. What is found must be right in all other respects.
double recall(const AnnIndex& exact, const AnnIndex& index, const AnnSearch& how) {
  std::mt19937 random(2);
  AnnSearch everything = how;
  everything.k = exact.size();
  size_t hits = 0, wanted = 0;
  for (int i = 0; i < 40; ++i) {
    const auto query = random_vector(exact.dim(), random);
    const auto all = exact.search(query, everything), found = index.search(query, how);
    EXPECT_EQ(found.size(), how.k);
    EXPECT_TRUE(std::ranges::is_sorted(found, {}, &Neighbour::distance));
    for (const Neighbour& neighbour : found) {
      EXPECT_EQ(std::ranges::count(all, neighbour), 1);
      hits += neighbour.distance <= all[how.k - 1].distance;
    }
    wanted += how.k;
  }
  return static_cast<double>(hits) / static_cast<double>(wanted);
}

// Every tenth is zero, and the others have few dimensions, so that they too are far from most queries.
AnnRows some_empty(AnnRows rows) {
  for (size_t i = 0; i < rows.vectors.size(); ++i)
    if (i / rows.dim % 10 == 0 || i % rows.dim >= 3) rows.vectors[i] = 0;
  return rows;
}

// Codes that reach from one far half of them to the other are the same for all in between.
AnnRows mostly_far(AnnRows rows) {
  for (size_t i = 0; i < rows.vectors.size(); ++i)
    if (i / rows.dim % 4 != 0) rows.vectors[i] *= 1e4F;
  return rows;
}

// Those of the dimensions behind the second have either sign.
AnnRows with_zeros(AnnRows rows) {
  std::mt19937 random(3);
  for (size_t i = 0; i < rows.vectors.size(); ++i)
    if (i % rows.dim >= 2) rows.vectors[i] = random() % 2 == 0 ? 0.0F : -0.0F;
  return rows;
}

TEST(AnnGraph, FindsNearlyAllNeighbours) {
  std::vector<int64_t> hidden(1000);
  std::iota(hidden.begin(), hidden.end(), 0);
  const FennoxParams linked = small_with([](FennoxParams& p) { p.sigma_high = 0.5F; });
  const AttrFilter most = {{{0, {0, 1, 2}}}};
  const struct {
    const char* name;
    AnnRows rows;
    FennoxParams params;
    AnnSearch how;
  } cases[] = {
      {"plain", random_rows(4000, 9), kSmall},
      {"cosine", random_rows(4000, 9), small_with([](FennoxParams& p) { p.metric = Metric::Cosine; })},
      {"long edges", random_rows(4000, 9), small_with([](FennoxParams& p) { p.vamana_alpha = 1.2F; })},
      {"twins", repeat_first(2000, random_rows(4000, 9)), kSmall},
      {"vectors of zeros", some_empty(random_rows(4000, 12)),
       small_with([](FennoxParams& p) { p.metric = Metric::Cosine; })},
      {"one code for a thousand", mostly_far(random_rows(4000, 9)), kSmall},
      {"hidden", random_rows(4000, 9), kSmall, {.hidden = hidden}},
      {"cells", random_rows(4000, 9, {4}), kSmall, {.filter = most}},
      {"tiny cells", random_rows(4000, 9, {2, 120}), kSmall},
      {"linked", random_rows(4000, 9, {4, 3}), linked},
      {"linked and filtered", random_rows(4000, 9, {4, 3}), linked, {.filter = most}},
      {"linked by samples", random_rows(4000, 9, {4, 100}), small_with([](FennoxParams& p) {
         p.sigma_high = 0.5F;
         p.cross_cell_exact_ranking_limit = 0;
       })},
      {"binary", random_rows(1000, 72), {.metric = Metric::Cosine, .binary_oversample = 20}},
  };
  for (auto [name, rows, params, how] : cases) {
    SCOPED_TRACE(name);
    how.k = 10;
    how.ef = 20;
    const auto exact = AnnIndex::make(rows, params, nullptr), index = exact->with_graph(nullptr);
    ASSERT_NE(index->graph(), nullptr);
    EXPECT_EQ(index->would_use_graph(how), params.binary_oversample == 0);
    EXPECT_GE(recall(*exact, *index, how), 0.9);
  }
}

TEST(AnnGraph, FindsCopiesAsAnExactSearchDoes) {
  std::vector<int64_t> hidden(3900);
  std::iota(hidden.begin(), hidden.end(), 0);
  const FennoxParams cosine = small_with([](FennoxParams& p) { p.metric = Metric::Cosine; });
  const struct {
    const char* name;
    AnnRows rows;
    FennoxParams params = kSmall;
    AnnSearch how = {};
  } cases[] = {
      {"ten of each", repeat_first(400, random_rows(4000, 2))},
      {"a hundred of each", repeat_first(40, random_rows(4000, 9))},
      {"one vector", repeat_first(1, random_rows(4000, 9))},
      {"zeros of either sign", with_zeros(repeat_first(400, random_rows(4000, 9)))},
      {"vectors of zeros", some_empty(repeat_first(10, random_rows(4000, 9))), cosine},
      {"most of them hidden", repeat_first(40, random_rows(4000, 9)), kSmall, {.hidden = hidden}},
      {"cells", repeat_first(40, random_rows(4000, 9, {4})), kSmall, {.filter = {{{0, {1, 3}}}}}},
      {"linked", repeat_first(40, random_rows(4000, 9, {4})),
       small_with([](FennoxParams& p) { p.sigma_high = 0.5F; })},
  };
  for (auto [name, rows, params, how] : cases) {
    const auto exact = AnnIndex::make(rows, params, nullptr), index = exact->with_graph(nullptr);
    std::mt19937 random(2);
    for (how.k = 1; how.k < 40; ++how.k) {
      const auto query = random_vector(rows.dim, random);
      EXPECT_EQ(index->search(query, how), exact->search(query, how)) << name << ", " << how.k;
    }
  }
}

TEST(AnnGraph, IsTheSameWhoeverBuildsIt) {
  const auto index = AnnIndex::make(random_rows(1500, 5, {2}), kSmall, nullptr);
  CancelFlag tripped;
  tripped.trip();
  GraphBuild build(*index);
  while (!build.is_done()) {
    EXPECT_THROW(build.step(&tripped), StorageError);
    parallel_for(2, [&](size_t i) { i == 0 ? build.step(nullptr) : void(); });  // inside a job: on one thread
  }
  EXPECT_EQ(build.result()->graph()->graph.neighbors, index->with_graph(nullptr)->graph()->graph.neighbors);
}

TEST(AnnGraph, IsLeftOutWhereItWouldNotHelp) {
  const auto graph_of = [](size_t count, Metric metric) {
    return !GraphBuild(*AnnIndex::make(random_rows(count, 1), metric, nullptr)).is_done();
  };
  EXPECT_FALSE(graph_of(20'000, Metric::L2));
  EXPECT_TRUE(graph_of(20'001, Metric::L2));
  EXPECT_FALSE(graph_of(20'001, Metric::Inner));

  // A cell is walked for so many neighbours at most, and a small one never.
  const struct {
    uint16_t dim;
    std::vector<uint32_t> codes;
    uint64_t most_neighbours;
  } cases[] = {{1, {}, 74}, {1, {2}, 37}, {1, {3}, 0}, {600, {}, 149}};
  for (const auto& [dim, codes, most] : cases) {
    const auto index = AnnIndex::make(random_rows(30'000, dim, codes), Metric::L2, nullptr);
    const auto walks = [&](uint64_t k) { return index->would_use_graph({.k = k}); };
    EXPECT_TRUE(most == 0 || walks(most)) << dim << ", " << most;
    EXPECT_FALSE(walks(most + 1) || walks(1ULL << 62)) << dim << ", " << most;
  }
  const auto filtered = AnnIndex::make(random_rows(60'000, 1, {4}), Metric::L2, nullptr);
  EXPECT_TRUE(filtered->would_use_graph({.k = 1}));
  EXPECT_FALSE(filtered->would_use_graph({.k = 1, .filter = {{{0, {0, 1, 2}}}}}));
}

TEST(AnnGraph, GivesWayWhenItFindsTooLittle) {
  const auto index = AnnIndex::make(random_rows(1000, 3), kSmall, nullptr)->with_graph(nullptr);
  std::vector<int64_t> hidden(997);
  std::iota(hidden.begin(), hidden.end(), 0);
  const AnnSearch how{.k = 3, .ef = 3, .hidden = hidden};
  EXPECT_EQ(index->search({{0, 0, 0}}, how).size(), 3U);
  index->wipe({{999}});
  EXPECT_EQ(index->graph(), nullptr);
  EXPECT_EQ(index->search({{0, 0, 0}}, how).size(), 2U);
}

TEST(AnnGraph, RefusesTooManyCombinationsOfAttributes) {
  const auto index =
      AnnIndex::make(random_rows(9, 1, std::vector<uint32_t>(20, 2)),
                     {.scan_only_max_points = 0, .sigma_high = 1, .covering_strength = 10}, nullptr);
  EXPECT_EQ(
      message_of<FennoxError>([&] { index->with_graph(nullptr); }),
      "invalid input: covering strength t=10 over 20 attributes requires more than 4096 subsets; lower t or "
      "reduce the attribute schema");
}

TEST(Sq8Codes, SpreadOverTheValues) {
  std::vector<float> thousand(1000), sparse(1000);
  std::iota(thousand.begin(), thousand.end(), 0.0F);
  sparse[1] = 0.5F;
  const struct {
    std::vector<float> values;
    float min, scale;
    std::vector<uint8_t> first_codes;
  } cases[] = {
      {{0, 17, 255}, 0, 1, {0, 17, 255}},   {{0, 16.5, 255}, 0, 1, {0, 17, 255}},
      {{-1, 509, 0}, -1, 2, {0, 255, 1}},   {{2.5, 2.5}, 2.5, 1, {0, 0}},
      {{0, 1e-45F}, 0, 1, {0, 0}},          {thousand, 5, 989.0F / 255, {0, 0, 0, 0, 0, 0, 0, 1}},
      {sparse, 0, 0.5F / 255, {0, 255, 0}},
  };
  for (const auto& [values, min, scale, first_codes] : cases) {
    const Sq8Codes sq8 = Sq8Codes::build(values, 1, nullptr);
    sq8.validate();
    EXPECT_EQ(sq8.mins[0], min);
    EXPECT_EQ(sq8.scales[0], scale);
    EXPECT_EQ(std::vector(sq8.codes.data(), sq8.codes.data() + first_codes.size()), first_codes);
  }
}

// The published key stream for a key of zeros begins with 9b f4 9a 6a 07 55 f9 53 81 1f ce 12.
TEST(SeededRandom, IsChaCha12) {
  SeededRandom random(std::string(32, '\0'));
  EXPECT_EQ(random.next32(), 0x6A9AF49BU);
  EXPECT_EQ(random.next64(), 0x12CE1F8153F95507U);
}

}  // namespace
}  // namespace vorlane
