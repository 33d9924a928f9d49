#include "mem/recall/recall_test.h"

#include "core/work_scope.h"
#include "json/read.h"
#include "mem/access_log.h"
#include "mem/edges/link.h"
#include "mem/erase/forget.h"
#include "mem/notes_test.h"
#include "mem/read/count.h"
#include "mem/recall/candidates.h"
#include "mem/recall/profile.h"
#include "mem/region/region_read.h"
#include "mem/region/region_write.h"
#include "mem/write/insert_atoms.h"
#include "mem/write/update_payload.h"

namespace vorlane {
namespace {

constexpr int64_t kDay = 86'400'000'000, kToday = 1000 * kDay;
constexpr const char* kRegions[] = {"plain", "sealed"};

// The mock reranker, which first lets somebody act.
struct WatchedReranker final : Reranker {
  std::string model_id() const override { return "watched"; }
  std::vector<float> rerank(std::string_view query, std::span<const std::string_view> passages,
                            const std::shared_ptr<CancelFlag>& cancel) override {
    if (meanwhile) meanwhile();
    return MockReranker().rerank(query, passages, cancel);
  }

  std::function<void()> meanwhile;
};

// The same atoms in a plaintext and in an encrypted region.
class RecallTest : public MemoryTest {
 protected:
  RecallTest() {
    create("plain", false);
    create("sealed", true);
  }

  // Returns the id of "a"; the others follow it.
  int64_t tell_story(const char* region) {
    const auto atom = [](const char* kind, const char* text, Embedding vector, const char* payload = "null") {
      return NewAtom{.kind = kind,
                     .text = text,
                     .payload = *read_json(payload),
                     .embedding = std::move(vector),
                     .created_at = kToday - 90 * kDay};
    };
    std::vector<NewAtom> atoms = {
        atom("fact", "a green tea", turned(10), R"({"tags": ["x", "y"]})"),
        atom("note", "b green tea", turned(10)),
        atom("fact", "c black Coffee, no sugar", turned(35), R"({"tags": ["y"], "n": 1})"),
        atom("note", "d coffee with milk and sugar", turned(-50), R"({"tags": ["x"]})"),
        atom("fact", "e water", turned(170)),
        atom("fact", "old coffee", turned(3)),
        atom("fact", "expired coffee", turned(1)),
        atom("fact", "forgotten coffee", turned(2)),
        atom("note", "zero", Embedding(8)),
    };
    atoms[3].created_at = kToday;
    atoms[4].importance = 5;
    atoms[4].confidence = 0.5F;
    atoms[4].expires_at = INT64_MAX;
    atoms[4].immutable = true;
    const int64_t a = remember_batch(engine(), region, atoms).front();
    for (const auto [src, dst, kind] : {EdgeKey{4, 5, EdgeKind::Supersedes},
                                        {6, 2, EdgeKind::Supersedes},
                                        {7, 3, EdgeKind::Supersedes},
                                        {0, 3, EdgeKind::Causes},
                                        {0, 6, EdgeKind::Causes},
                                        {3, 4, EdgeKind::Refines},
                                        {4, 0, EdgeKind::Causes}})
      link(engine(), region, {a + src, a + dst, kind});
    sql(fmt::format("UPDATE {} SET expires_at = created_at WHERE id = {}",
                    resolve_region(engine(), region)->atom_table, a + 6));
    forget(engine(), region, {{a + 7}});
    return a;
  }
};

// JSONB writes this number in another way.
TEST_F(RecallTest, AnExpandedHitPassesTheFilterThatItsSeedPasses) {
  const JsonValue payload = *read_json("1e-05");
  const auto atom = [&](double degrees) {
    return NewAtom{.kind = "note", .text = "t", .payload = payload, .embedding = turned(degrees)};
  };
  for (const char* region : kRegions) {
    const int64_t seed = remember(engine(), region, atom(0)), other = remember(engine(), region, atom(90));
    link(engine(), region, {seed, other, EdgeKind::Causes});
    const RecallQuery query{
        .embedding = turned(0), .k = 1, .payload_filter = payload, .graph_expand = GraphExpand{}};
    EXPECT_EQ(recall(engine(), region, query).size(), 2U) << region;
  }
}

TEST_F(RecallTest, BothKindsOfRegionGiveTheSameHits) {
  const auto near = [](void (*change)(RecallQuery&), uint64_t k = 10) {
    RecallQuery query = nearest_to(turned(0), k);
    change(query);
    return query;
  };
  const auto reranker = std::make_shared<MockReranker>();
  const RecallQuery with_sugar{
      .text = "milk sugar", .embedding = turned(0), .k = 3, .weights = kSemanticWeights};
  const struct {
    const char* hits;
    RecallQuery query;
    Reranking reranking = {};
    std::optional<MmrOptions> mmr = {};
  } cases[] = {
      {"a b c d e zero", nearest_to(turned(0), UINT64_MAX)},
      {"a b", nearest_to(turned(0), 2)},
      {"a b c d e zero", nearest_to(Embedding(8))},
      {"old a b", near([](RecallQuery& query) { query.include_superseded = true; }, 3)},
      {"b d zero", near([](RecallQuery& query) { query.kinds = {"note", "unknown"}; })},
      {"", near([](RecallQuery& query) { query.kinds = {"Note"}; })},
      {"a d", near([](RecallQuery& query) { query.payload_filter = *read_json(R"({"tags": ["x"]})"); })},
      {"c d a", {.text = "COFFEE", .k = 3, .weights = {0, 1, 0, 0}}},
      {"d c a b e zero", {.text = "coffee", .embedding = turned(0), .as_of_micros = kToday}},
      {"c d a b e zero", {.text = "coffee", .embedding = turned(0), .as_of_micros = 0}},
      {"e", {.embedding = turned(0), .k = 1, .weights = {0.1F, 0, 0, 1}}},
      {"a d+1", near([](RecallQuery& query) { query.graph_expand.emplace(); }, 1)},
      {"a b d+1 e+2 old+3", near([](RecallQuery& query) { query.graph_expand = {.depth = UINT64_MAX}; }, 2)},
      {"a d+1", near([](RecallQuery& query) { query.graph_expand = {{EdgeKind::Causes}, 5}; }, 1)},
      {"a e+2", {.embedding = turned(0), .k = 1, .kinds = {"fact"}, .graph_expand = GraphExpand{.depth = 2}}},
      {"a",
       {.embedding = turned(0),
        .k = 1,
        .payload_filter = *read_json(R"({"tags": ["y"]})"),
        .graph_expand = GraphExpand{.depth = 3}}},
      {"d c a", with_sugar, {reranker, Reranking::Replace}},
      {"a d c", with_sugar, {reranker, Reranking::Rrf}},
      {"a b", nearest_to(turned(0), 2), {reranker, Reranking::Replace}},
      {"a d c", nearest_to(turned(0), 4), {}, MmrOptions{3, 0.3F}},
      {"a b c", nearest_to(turned(0), 4), {}, MmrOptions{3, 1}},
      {"a d", with_sugar, {reranker, Reranking::Replace}, MmrOptions{2}},
  };
  for (const char* region : kRegions) tell_story(region);
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    engine().set_reranking(test.reranking);
    const auto run = [&](const char* region) {
      return test.mmr ? recall_mmr(engine(), region, test.query, *test.mmr)
                      : recall(engine(), region, test.query);
    };
    EXPECT_EQ(names_of(run("plain")), test.hits);
    expect_same_hits(run("plain"), run("SEALED"));
  }
}

// The plaintext region is the model of what the encrypted one keeps in memory.
TEST_F(RecallTest, TheyStayAlikeThroughAnyChangesUnderEachMetric) {
  std::mt19937 random(18);
  for (const EmbeddingMetric metric :
       {EmbeddingMetric::Cosine, EmbeddingMetric::L2, EmbeddingMetric::Inner}) {
    embedder_ = std::make_shared<MockEmbedder>(8, metric);
    const std::string regions[] = {create(fmt::format("plain {}", metric_name(metric)), false)->name,
                                   create(fmt::format("sealed {}", metric_name(metric)), true)->name};
    std::vector<int64_t> ids[2];
    for (int round = 0; round < 60; ++round) {
      std::vector<NewAtom> atoms(1 + random() % 12);
      for (NewAtom& atom : atoms)
        atom = {.kind = random() % 2 ? "fact" : "note",
                .text = fmt::to_string(random()),
                .embedding = random_vector(random),
                .created_at = kToday};
      const size_t changed = random(), forgotten = random(), forgotten_count = random() % 9;
      for (const int i : {0, 1}) {
        std::ranges::copy(remember_batch(engine(), regions[i], atoms), std::back_inserter(ids[i]));
        update_atom_payload(engine(), regions[i], ids[i][changed % ids[i].size()], round);
        const auto first = ids[i].begin() + forgotten % ids[i].size();
        const auto last = first + std::min<ptrdiff_t>(forgotten_count, ids[i].end() - first);
        forget(engine(), regions[i], {first, last});
        ids[i].erase(first, last);
      }
      if (random() % 4 == 0) continue;
      RecallQuery query = nearest_to(random_vector(random), 1000);
      if (round % 3 == 0) query.kinds = {"fact"};
      expect_same_hits(recall(engine(), regions[0], query), recall(engine(), regions[1], query));
    }
  }
}

// So many atoms are checked, decrypted and fetched on all cores.
TEST_F(RecallTest, TheyAreAlikeWithMoreAtomsThanThePoolAcrossAnOpening) {
  std::mt19937 random(17);
  std::vector<NewAtom> atoms;
  for (int i = 0; i < 6000; ++i)
    atoms.push_back({.kind = "fact",
                     .text = fmt::to_string(i),
                     .embedding = random_vector(random),
                     .created_at = kToday,
                     .expires_at = i % 20 == 0 ? kToday - 9000 * kDay : INT64_MAX});
  for (const char* region : kRegions) remember_batch(engine(), region, atoms);
  reopen();
  create("plain", false);
  create("sealed", true);

  EXPECT_EQ(count(engine(), "sealed"), 5700U);
  const RecallQuery query = nearest_to(random_vector(random), 300);
  expect_same_hits(recall(engine(), "plain", query), recall(engine(), "sealed", query));
}

TEST_F(RecallTest, NeighboursAreFoundBehindZeroVectorsAndSupersededAtoms) {
  for (const char* region : kRegions) {
    std::vector<NewAtom> atoms(50, {.kind = "note", .text = "zero", .embedding = Embedding(8)});
    for (int i = 0; i < 100; ++i)
      atoms.push_back(
          {.kind = i % 2 ? "note" : "fact", .text = fmt::to_string(i), .embedding = turned(i / 4)});
    const std::vector<int64_t> ids = remember_batch(engine(), region, atoms);
    for (size_t i = 50; i < 142; ++i) link(engine(), region, {ids.back(), ids[i], EdgeKind::Supersedes});
    const RegionHandle handle = resolve_region(engine(), region);
    link(engine(), region, {ids[49], ids[142], EdgeKind::Supersedes});
    sql(fmt::format("UPDATE {} SET expires_at = created_at WHERE id = {}", handle->atom_table, ids[49]));

    const auto found = [&](uint64_t k) {
      return ids_of(similarity_candidates(RegionRead(*database_, *handle), {.k = k}, turned(0)).nearest);
    };
    std::vector<int64_t> all_and_a_zero(ids.begin() + 142, ids.end());
    all_and_a_zero.push_back(ids.front());
    for (const char* share : {"most atoms", "fewer"}) {
      EXPECT_EQ(found(2), (std::vector{ids[142], ids[143]})) << share;
      EXPECT_EQ(found(9), all_and_a_zero) << share;
      remember_batch(engine(), region, std::vector(atoms.begin(), atoms.begin() + 49));
    }
  }
}

TEST_F(RecallTest, RefusalsComeInTheirOrder) {
  tell_story("plain");
  const auto expanding = [](GraphExpand expand) {
    return RecallQuery{.embedding = turned(0), .k = 1, .weights = kSemanticWeights, .graph_expand = expand};
  };
  const auto rrf = [](float k) { return Reranking{std::make_shared<MockReranker>(), Reranking::Rrf, k}; };
  const struct {
    const char* failure;
    RecallQuery query;
    Reranking reranking = {};
  } cases[] = {
      {"", {.k = 0, .weights = {NAN}}, rrf(0)},
      {"recall fusion weight 'keyword' must be finite", {.weights = {1, NAN, NAN}}, rrf(0)},
      {"recall fusion weights exceed the finite score range", {.weights = {3e38F, 3e38F}}},
      {"reranker RRF constant must be finite and greater than zero", {}, rrf(0)},
      {"reranker RRF constant exceeds the finite score range for 2 contributing rankings", {}, rrf(1e-39F)},
      {"recall requires either text or embedding", {}},
      {"region 'plain' exists with dim 8, embedder has dim 1", {.text = "a", .embedding = Embedding{1}}},
      {"query embedding for region 'plain' has a non-finite component at index 0", nearest_to(turned(NAN))},
      {"", expanding({.depth = 0, .max_nodes = 100'001})},
      {"graph expansion exceeds the work limit of 100000", expanding({.max_nodes = 100'001})},
      {"graph expansion exceeds the work limit of 2", expanding({.depth = 3, .max_nodes = 2})},
  };
  for (const auto& test : cases) {
    engine().set_reranking(test.reranking);
    EXPECT_EQ(failure_of([&] { recall(engine(), "plain", test.query); }), test.failure);
  }

  embedder_ = std::make_shared<MockEmbedder>(8, EmbeddingMetric::L2);
  create("l2", false);
  const auto mmr_failure = [&](const char* region, RecallQuery query, MmrOptions mmr) {
    return failure_of([&] { recall_mmr(engine(), region, query, mmr); });
  };
  EXPECT_EQ(mmr_failure("none", {.k = 4097}, {0, NAN}), "MMR lambda must be finite and between 0 and 1");
  EXPECT_EQ(mmr_failure("none", {.k = 4097}, {0}), "MMR candidate count exceeds the work limit of 4096");
  EXPECT_EQ(mmr_failure("none", expanding({}), {0}), "MMR recall does not support graph expansion");
  EXPECT_EQ(mmr_failure("none", {}, {0}), "");
  EXPECT_EQ(failure_of([&] { preflight_mmr(engine(), "l2", 20, {}); }),
            "MMR recall currently requires a cosine region");
  EXPECT_EQ(failure_of([&] { recall(engine(), "none", {.k = 0}); }),
            "region 'none' not found (call create_region first)");
}

TEST_F(RecallTest, HitsThatCallersGetCountAsAccessedUntilTheyAreErased) {
  const int64_t a = tell_story("sealed");
  const RegionHandle region = resolve_region(engine(), "sealed");
  recall_core(*database_, *region, nearest_to(turned(0)));
  for (const uint64_t k : {1, 2}) recall(engine(), "sealed", nearest_to(turned(0), k));
  const AccessLog& log = AccessLog::of(*database_);
  EXPECT_EQ(log.in(region->id).size(), 2U);
  EXPECT_EQ(log.in(region->id).at(a).count, 2U);

  forget(engine(), "sealed", {{a}});
  EXPECT_EQ(log.in(region->id).size(), 1U);
}

TEST_F(RecallTest, ARerankerRunsWithoutLocksAndKeepsItsSealedAtoms) {
  const int64_t plain = tell_story("plain"), sealed = tell_story("sealed");
  const auto reranker = std::make_shared<WatchedReranker>();
  engine().set_reranking({reranker});
  const RecallQuery query{.text = "tea", .embedding = turned(0), .k = 2};

  reranker->meanwhile = [&] { forget(engine(), "plain", {{plain}}); };
  EXPECT_EQ(names_of(recall_mmr(engine(), "plain", query, {})), "b");

  reranker->meanwhile = [&] {
    remember(engine(), "sealed", note("meanwhile"));
    EXPECT_NE(failure_of([&] { forget(engine(), "sealed", {{sealed}}); }), "");
  };
  EXPECT_EQ(names_of(recall_mmr(engine(), "sealed", query, {})), "a b");

  const auto flag = std::make_shared<CancelFlag>();
  reranker->meanwhile = [&] { flag->trip(); };
  {
    const WorkScope scope(*database_, {.cancel = flag});
    EXPECT_EQ(failure_of([&] { recall(engine(), "sealed", query); }), "the operation was cancelled");
  }
  EXPECT_EQ(forget(engine(), "sealed", {{sealed}}).erased_count, 1U);
}

TEST_F(RecallTest, ReadLimitsBoundTheCandidatesAndTheHits) {
  for (const char* region : kRegions) {
    remember_batch(engine(), region, std::vector(20, note(std::string(1000, 'x'))));
    const auto failure = [&](uint64_t frame_limit, uint64_t k) {
      const ReadLimitScope scope(frame_limit);
      return failure_of([&] { recall(engine(), region, {.text = "x", .k = k}); });
    };
    EXPECT_EQ(failure(6000, 2), "");
    EXPECT_EQ(
        failure(6000, 3),
        "memory read limit exceeded: item is 1024 bytes, per-item limit is 3000 bytes, 952 bytes remain");
    remember_batch(engine(), region, std::vector(100, note(std::string(1000, 'x'))));
    EXPECT_EQ(failure(6000, 1), "");  // the farthest candidates are left out
  }
}

TEST_F(RecallTest, AStoredVectorThatNoIndexCanHoldNamesItsAtom) {
  const NewAtom atom{.kind = "note", .text = "large", .embedding = Embedding(8, 3e38F)};
  const RegionHandle sealed = resolve_region(engine(), "sealed");
  const int64_t id =
      write_region(*database_, *sealed, [&](RegionWrite& write) { return insert_atom(write, {&atom}); });
  EXPECT_EQ(
      failure_of([&] { recall(engine(), "sealed", {.text = "x"}); }),
      fmt::format("the vector of atom {} has a component that is too large to be compared; forget that atom",
                  id));
  forget(engine(), "sealed", {{id}});
  EXPECT_TRUE(recall(engine(), "sealed", {.text = "x"}).empty());
}

TEST_F(RecallTest, AProfileHasTheEdgesBetweenItsHits) {
  tell_story("sealed");
  const auto edges = [&](uint64_t k, uint64_t limit) {
    const MemoryProfile known = profile(engine(), "sealed", nearest_to(turned(0), k), limit);
    return text_of(known.edges) + (known.edges_truncated ? " ..." : "");
  };
  EXPECT_EQ(edges(0, 0), "");
  EXPECT_EQ(edges(4, 0), " ...");
  EXPECT_EQ(edges(4, 1), "1>4 causes");
  EXPECT_EQ(edges(5, 2), "1>4 causes, 4>5 refines ...");
  EXPECT_EQ(failure_of([&] { edges(1, UINT64_MAX); }), "profile edge limit out of range");
}

TEST(RecallContextTest, WhatItLeavesEmptyStaysAsItIsInTheQuery) {
  const RecallQuery own{.kinds = {"own"}, .payload_filter = 1, .as_of_micros = 5};
  const RecallQuery narrative = apply_recall_context(RecallContext::narrative(), own);
  EXPECT_EQ(narrative.kinds, (std::vector<std::string>{"evidence", "fact", "reflection"}));
  EXPECT_EQ(narrative.weights.recency, 0);
  EXPECT_EQ(narrative.as_of_micros, 5);
  EXPECT_EQ(apply_recall_context({.payload_filter = 2}, own).kinds, own.kinds);
}

}  // namespace
}  // namespace vorlane
