#include "ann/index.h"

#include <cmath>

#include "ann/distance.h"
#include "ann/error.h"
#include "ann/parameters.h"
#include "support/ann_rows.h"

namespace vorlane {
namespace {

std::vector<Neighbour> brute_force(const AnnRows& rows, Metric metric, std::vector<float> query,
                                   const AnnSearch& how) {
  if (metric == Metric::Cosine) normalize(query);
  std::vector<Neighbour> all;
  for (size_t i = 0; i < rows.ids.size(); ++i) {
    const auto holds = [&](const FilterTerm& term) {
      return std::ranges::count(term.codes, rows.attributes[term.attribute][i]) != 0;
    };
    if (!std::ranges::all_of(how.filter.terms, holds) || std::ranges::count(how.hidden, rows.ids[i]) != 0)
      continue;
    std::vector<float> vector(rows.vectors.begin() + i * rows.dim, rows.vectors.begin() + (i + 1) * rows.dim);
    if (metric == Metric::Cosine) normalize(vector);
    const float distance = metric_distance(metric, query, vector);
    all.push_back({rows.ids[i], metric == Metric::L2 ? std::sqrt(distance) : distance});
  }
  std::ranges::sort(all, {}, &Neighbour::distance);
  all.resize(std::min<uint64_t>(all.size(), how.k));
  return all;
}

TEST(AnnIndex, AnswersExactly) {
  std::mt19937 random(1);
  const std::vector<int64_t> hidden = {1, 2, 3, 50, 51, 299};
  const AnnSearch searches[] = {
      {.k = 0},
      {.k = 10},
      {.k = 300, .hidden = hidden},
      {.k = 7, .filter = {{{1, {4, 0, 4}}, {0, {1, 2}}, {1, {0, 3, 4}}}}},
      {.k = UINT64_MAX, .filter = {{{0, {1}}, {1, {2}}}}},
      {.k = 5, .filter = {{{0, {9}}}}},
  };
  // The larger one is searched by several threads.
  for (const AnnRows& rows : {random_rows(300, 13, {3, 5}), random_rows(2200, 1000, {3, 5})}) {
    for (const Metric metric : {Metric::L2, Metric::Inner, Metric::Cosine}) {
      const auto index = AnnIndex::make(rows, metric, nullptr);
      for (const AnnSearch& how : searches) {
        const auto query = random_vector(rows.dim, random);
        auto found = index->search(query, how), expected = brute_force(rows, metric, query, how);
        EXPECT_TRUE(std::ranges::is_sorted(found, {}, &Neighbour::distance));
        for (auto* list : {&found, &expected}) std::ranges::sort(*list, {}, &Neighbour::row);
        EXPECT_EQ(found, expected) << how.k;
      }
    }
  }
}

TEST(AnnIndex, TiesGoByUnsignedId) {
  AnnRows rows(1, 0);
  for (const int64_t id : {-1, 7, 3}) rows.add(id, {{0.0F}});
  const auto index = AnnIndex::make(rows, Metric::Cosine, nullptr);
  EXPECT_EQ(index->search({{2.0F}}, {.k = 3}), (std::vector<Neighbour>{{3, 1}, {7, 1}, {-1, 1}}));
}

TEST(AnnIndex, WipedRowsAreGone) {
  const auto index = AnnIndex::make(random_rows(50, 4, {3}), Metric::L2, nullptr);
  const auto vector = index->vector_of(7);
  const std::vector<float> query(vector.begin(), vector.end());
  EXPECT_EQ(index->search(query, {.k = 1}), (std::vector<Neighbour>{{7, 0}}));

  index->wipe(std::vector<int64_t>{7, 99, 7});
  EXPECT_EQ(std::ranges::count(vector, 0), 4);
  EXPECT_TRUE(index->vector_of(7).empty());
  const std::vector<int64_t> hidden = {8};
  EXPECT_EQ(index->search(query, {.k = 99}).size(), 49U);

  AnnRows rest(4, 1);
  index->copy_rows_to(rest, hidden);
  const AnnSearch how{.k = 99, .filter = {{{0, {0, 2}}}}, .hidden = hidden};
  EXPECT_EQ(rest.ids.size(), 48U);
  EXPECT_EQ(AnnIndex::make(rest, Metric::L2, nullptr)->search(query, how), index->search(query, how));
}

TEST(AnnIndex, RefusesRows) {
  const struct {
    std::vector<std::pair<int64_t, std::vector<float>>> rows;
    const char* message;
    FennoxParams params;
  } cases[] = {
      {{}, "ANN build requires at least one row"},
      {{{-1, {1, 2}}}, "ANN build vector dim mismatch: expected 1, got 2 for row_id 18446744073709551615"},
      {{{9, {1}}, {2, {1}}, {9, {1}}, {2, {1}}}, "ANN build contains duplicate row_id 2"},
      {{{2, {1e19F}}, {1, {1}}},
       "FENNOX rejected the index: invalid input: vector value at flat index 1 must be finite with absolute "
       "magnitude at most 6521908718298356000 for dimension 1, got 10000000000000000000"},
      {{{1, {1}}},
       "FENNOX rejected the index: invalid input: m_random must be 0 or an even value of at least 4",
       {.m_random = 2}},
      {{{1, {1}}},
       "FENNOX rejected the index: overflow: beam_width=4294967296 exceeds the maximum representable graph "
       "parameter 4294967295",
       {.beam_width = 1ULL << 32}},
  };
  for (const auto& test : cases) {
    const auto make = [&] {
      AnnRows rows(1, 0);
      for (const auto& [id, vector] : test.rows) rows.add(id, vector);
      AnnIndex::make(rows, test.params, nullptr);
    };
    EXPECT_EQ(message_of<AnnBuildError>(make), test.message);
  }
}

TEST(AnnIndex, RefusesQueries) {
  const auto index = AnnIndex::make(random_rows(5, 1), Metric::L2, nullptr);
  const auto message = [&](std::vector<float> query, AttrFilter filter) {
    return message_of<FennoxError>([&] { index->search(query, {.filter = filter}); });
  };
  EXPECT_EQ(message({1, 2}, {}), "invalid input: query dimension 2 does not match index dimension 1");
  EXPECT_TRUE(message({NAN}, {}).ends_with("for dimension 1, got NaN"));
  EXPECT_EQ(message({1}, {{{0, {}}, {1, {0}}}}),
            "invalid input: attribute index 1 is out of range for 1 attributes");
}

}  // namespace
}  // namespace vorlane
