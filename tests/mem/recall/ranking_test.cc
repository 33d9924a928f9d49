#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>
#include <functional>
#include <numeric>

#include "mem/engine.h"
#include "mem/recall/fusion.h"
#include "mem/recall/keywords.h"
#include "mem/recall/mmr.h"
#include "mem/recall/rerank.h"
#include "support/failure.h"

namespace vorlane {
namespace {

constexpr int64_t kThirtyDays = 2'592'000'000'000;

RecallCandidate candidate(int64_t id, std::optional<float> distance, AtomFacts facts = {},
                          float keywords = 0) {
  facts.id = id;
  return {facts, "", "null", distance, keywords};
}

// "id:relevance ..."
std::string text_of(const std::vector<AtomHit>& hits) {
  std::vector<std::string> texts;
  for (const AtomHit& hit : hits) texts.push_back(fmt::format("{}:{:.5g}", hit.id, *hit.relevance));
  return fmt::format("{}", fmt::join(texts, " "));
}

TEST(KeywordsTest, WordsAreLoweredAndCountOnce) {
  const std::pair<const char*, const char*> cases[] = {
      {"The cat, the CAT; the cat's bowl", "bowl|cat|cat's|the"},
      {" ?! _ ... ", ""},
      {"3.5 a.b x_1 1,a", "1|3.5|a|a.b|x_1"},
      {"ΟΔΟΣ Straße ﬁn", "straße|οδος|ﬁn"},
  };
  for (const auto& [text, expected] : cases) {
    std::vector<std::string> words;
    for (const Text& word : query_words(text)) words.push_back(word.str());
    EXPECT_EQ(fmt::format("{}", fmt::join(words, "|")), expected);
  }
}

TEST(KeywordsTest, ScoresAreBm25OverTheCandidates) {
  const struct {
    const char* query;
    std::vector<const char*> texts;
    std::vector<float> scores;
  } cases[] = {
      {"cat", {"cat"}, {0.28768F}},
      {"cat", {"", ""}, {0, 0}},
      {"Apple APPLE apple", {"APPLES and apple", "pear"}, {0.57544F, 0}},
      {"a b", {"b A a", "b c", "c"}, {1.57256F, 0.47000F, 0}},
      {"kelvin", {"\u212Aelvin"}, {0.28768F}},  // the sign, which is longer than its lower case
  };
  for (const auto& [query, texts, scores] : cases) {
    std::vector<RecallCandidate> candidates;
    for (const char* text : texts) candidates.emplace_back().text = text;
    bm25_score_candidates(candidates, query_words(query), nullptr);
    for (size_t i = 0; i < scores.size(); ++i)
      EXPECT_NEAR(candidates[i].keyword_score, scores[i], 1e-5) << query;
  }
}

TEST(FusionTest, SignalsAreScaledOverTheListAndAdded) {
  const struct {
    FusionWeights weights;
    std::vector<RecallCandidate> candidates;
    const char* hits;
  } cases[] = {
      {{}, {candidate(1, 0.3F, {.importance = 0.8F}, 2.5F)}, "1:0.4"},
      {{}, {candidate(1, 0.5F, {.importance = 2}, 1), candidate(2, 0.1F, {}, 4)}, "2:0.85 1:0.4"},
      {{1, 0, 0, 0}, {candidate(1, {}), candidate(2, 0.5F), candidate(3, 0.1F)}, "3:1 2:0 1:0"},
      {{0, 0, 0, 0},
       {candidate(2, 0.5F), candidate(1, {}), candidate(3, 0.1F), candidate(4, 0)},
       "1:0 2:0 3:0"},
      {{0, 0, -1, 0},
       {candidate(1, 0, {.created_at = 5}), candidate(2, 0, {.created_at = -kThirtyDays}),
        candidate(3, 0, {.created_at = INT64_MIN})},
       "3:0 2:-0.5 1:-1"},
      {{1, 0, 0, 2},
       {candidate(1, -FLT_MAX, {.importance = -FLT_MAX}), candidate(2, 0),
        candidate(3, FLT_MAX, {.importance = FLT_MAX})},
       "3:2 2:1.5 1:1"},
  };
  for (const auto& [weights, candidates, hits] : cases)
    EXPECT_EQ(text_of(fuse_and_order(candidates, weights, 0, 3)), hits);
}

struct ScriptedReranker final : Reranker {
  std::string model_id() const override { return "scripted"; }
  std::vector<float> rerank(std::string_view, std::span<const std::string_view>,
                            const std::shared_ptr<CancelFlag>&) override {
    return scores;
  }

  std::vector<float> scores;
};

// The candidates have the ids from 1 on, and each is nearer than the next.
std::string reranked(size_t count, std::vector<float> scores, Reranking::Strategy strategy) {
  std::vector<RecallCandidate> candidates;
  for (int64_t id = 1; candidates.size() < count; ++id)
    candidates.push_back(candidate(id, static_cast<float>(id)));
  const auto reranker = std::make_shared<ScriptedReranker>();
  reranker->scores = std::move(scores);
  std::string hits;
  const std::string failure = failure_of([&] {
    hits = text_of(rerank_candidates({reranker, strategy}, "", Shortlist(candidates, {}, 0), 3, nullptr));
  });
  return hits + failure;
}

TEST(RerankTest, ScoresReplaceTheRelevanceOrTheirRanksAreFused) {
  EXPECT_EQ(reranked(3, {-2, -1, -2}, Reranking::Replace), "2:-1 1:-2 3:-2");
  EXPECT_EQ(reranked(3, {7, 7, 7}, Reranking::Rrf), "1:0.1 2:0.095238 3:0.090909");
  EXPECT_EQ(reranked(3, {5, 0, 9}, Reranking::Rrf), "1:0.097619 3:0.095455 2:0.093074");

  std::vector<float> rising(256);
  std::iota(rising.begin(), rising.end(), 1);
  EXPECT_EQ(reranked(257, rising, Reranking::Replace), "256:256 255:255 254:254");

  EXPECT_EQ(reranked(4, {1, 2, 3}, Reranking::Rrf),
            "embedding backend error: reranker returned 3 scores for 4 passages");
  EXPECT_EQ(reranked(3, {1, 2, NAN}, Reranking::Rrf),
            "embedding backend error: reranker returned a non-finite score for passage 2");
}

TEST(MmrTest, LikenessToEarlierPicksCountsAgainstRelevance) {
  const Embedding query{0.8F, 0.6F};
  const Embedding vectors[] = {{1, 0}, {1, 0}, {0, 1}, {0, 0}};
  const std::pair<MmrOptions, std::vector<size_t>> cases[] = {
      {{2, 0.5F}, {0, 2}}, {{2, 1}, {0, 1}}, {{2, 0}, {0, 2}}, {{9, 0.5F}, {0, 2, 3, 1}}};
  for (const auto& [mmr, picks] : cases) EXPECT_EQ(mmr_select(vectors, query, mmr, nullptr), picks);
}

TEST(MmrTest, WorkIsBounded) {
  const auto refusal = [](uint16_t dim, uint64_t fetch_k, uint64_t k) {
    return failure_of([&] { check_mmr_limits({.dim = dim}, fetch_k, {k}); });
  };
  EXPECT_EQ(refusal(4096, 1024, 1), "");
  EXPECT_EQ(refusal(4096, 1025, 1), "MMR candidate-vector bytes exceeds the work limit of 16777216");
  EXPECT_EQ(refusal(16, 2048, UINT64_MAX), "");
  EXPECT_EQ(refusal(17, 2048, 2048), "MMR similarity components exceeds the work limit of 67108864");
}

}  // namespace
}  // namespace vorlane
