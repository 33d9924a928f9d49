#include <cmath>
#include <random>

#include "mem/edges/graph_walk.h"
#include "mem/edges/link.h"
#include "mem/notes_test.h"
#include "mem/read_limits.h"
#include "mem/region/region_read.h"

namespace vorlane {
namespace {

using enum EdgeKind;
using Ids = std::vector<int64_t>;

class EdgesTest : public NotesTest {
 protected:
  std::string try_link(const EdgeRecord& edge) const {
    return failure_of([&] { link(engine(), "Notes", edge); });
  }
  void link_all(const std::vector<EdgeRecord>& edges) const {
    write_region(*database_, *notes(), [&](RegionWrite& write) {
      for (const EdgeRecord& edge : edges) link_upsert_edge(write, edge);
    });
  }
};
INSTANTIATE_TEST_SUITE_P(, EdgesTest, testing::Bool(), kind_of_region);

TEST_P(EdgesTest, LinkAndUnlinkMeanExactlyOneEdge) {
  remember_notes(2);
  for (const EdgeRecord& edge : std::vector<EdgeRecord>{{1, 2, Refines, 2, JsonValue("gone")},
                                                        {1, 2, Refines, -3.5},
                                                        {1, 2, Causes},
                                                        {1, 2, Causes, 0, JsonArray{1}},
                                                        {2, 1, Causes, 1, JsonValue()}})
    link(engine(), "notes", edge);
  reopen();
  attach();
  EXPECT_EQ(edges(), "1>2 causes 0 [1], 1>2 refines -3.5, 2>1 causes null");
  EXPECT_TRUE(unlink(engine(), "notes", {1, 2, Causes}));
  EXPECT_FALSE(unlink(engine(), "notes", {1, 2, Causes}));
  EXPECT_FALSE(unlink(engine(), "notes", {1, 1, Causes}));
  EXPECT_EQ(edges(), "1>2 refines -3.5, 2>1 causes null");

  const auto stays_owned = [&](const std::function<void()>& change) {
    sql("INSERT INTO memory_similarity_edges VALUES (1, 2) ON CONFLICT DO NOTHING");
    change();
    return sql("SELECT * FROM memory_similarity_edges") == "1|2";
  };
  EXPECT_TRUE(stays_owned([&] { link(engine(), "notes", {1, 2, Causes}); }));
  EXPECT_TRUE(stays_owned([&] { unlink(engine(), "notes", {1, 2, SimilarTo}); }));
  EXPECT_FALSE(stays_owned([&] { link(engine(), "notes", {1, 2, SimilarTo}); }));
  EXPECT_FALSE(stays_owned([&] { unlink(engine(), "notes", {1, 2, SimilarTo}); }));
}

TEST_P(EdgesTest, RefusesDeadEndsAndCycles) {
  remember_notes(5);
  remember(engine(), "other", note("elsewhere"));
  link_all({{1, 2, Supersedes},
            {2, 3, Supersedes},
            {1, 4, DependsOn},
            {1, 5, DependsOn},
            {4, 3, DependsOn},
            {5, 3, DependsOn}});
  EXPECT_EQ(try_link({3, 1, DependsOn}), "link 3->1 would create a cycle");
  expire(4);
  cripple(5);

  const std::pair<EdgeRecord, const char*> cases[] = {
      {{9, 9, Causes, NAN}, "edge weight must be finite"},
      {{9, 9, Causes}, "atom 9 is not live in region 'notes'"},
      {{5, 4, Causes}, "atom 5 is not live in region 'notes'"},
      {{1, 4, Causes}, "atom 4 is not live in region 'notes'"},
      {{1, 6, Causes}, "atom 6 is not live in region 'notes'"},
      {{1, 1, Causes}, "link 1->1 would create a cycle"},
      {{3, 1, Supersedes}, "link 3->1 would create a cycle"},
      {{1, 2, Supersedes}, ""},
      {{1, 3, Supersedes}, ""},
      {{3, 1, Causes}, ""},
      {{1, 3, Causes}, ""},
      {{3, 1, DependsOn}, ""},  // the ways back lead through dead atoms
  };
  for (const auto& [edge, failure] : cases) EXPECT_EQ(try_link(edge), failure) << text_of({edge});
  EXPECT_EQ(failure_of([&] { unlink(engine(), "notes", {1, 4, DependsOn}); }),
            "atom 4 is not live in region 'notes'");
}

TEST_P(EdgesTest, WalksLevelByLevelWithinItsLimits) {
  remember_notes(7);
  link_all({{1, 4, Causes},
            {1, 3, Refines},
            {1, 2, Causes},
            {3, 4, Causes},
            {4, 1, Causes},
            {4, 5, Causes},
            {2, 6, Causes},
            {7, 6, Causes}});
  expire(2);
  expire(7);
  const auto levels = [&](std::vector<EdgeKind> kinds, uint64_t atom_limit) {
    const RegionHandle region = notes();
    const RegionRead read(*database_, *region);
    std::optional<Ids> level = Ids{7, 1};
    GraphWalk walk(read, *level, kinds, atom_limit);
    std::string text;
    while ((level = walk.next_level(*level)) && !level->empty())
      text += fmt::format("({})", fmt::join(*level, " "));
    return level ? text : text + " too many";
  };
  EXPECT_EQ(levels({}, 3), "(3 4)(5)");
  EXPECT_EQ(levels({}, 2), "(3 4) too many");
  EXPECT_EQ(levels({Refines, Precedes}, 9), "(3)");

  sql("INSERT INTO memory_edges (src_id, dst_id, kind) WITH RECURSIVE n (i) AS "
      "(SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 399) "
      "SELECT 6, 100 + 400 * a.i + b.i, 'causes' FROM n a, n b WHERE a.i < 250");
  EXPECT_EQ(try_link({5, 6, Supersedes}), "");
  EXPECT_EQ(try_link({3, 5, Supersedes}), "");  // nobody has to walk, since nothing enters 3
  EXPECT_EQ(try_link({1, 4, Supersedes}), "");
  EXPECT_EQ(try_link({4, 3, Supersedes}), "graph edge inspection exceeds the work limit of 100000");
}

TEST_P(EdgesTest, PagesGiveWhatFilteringAllEdgesGives) {
  constexpr int64_t kAtoms = 30, kLive = 12;  // most edges are dead, so that pages have to be filled up
  remember_notes(kAtoms - 1);
  remember(engine(), "other", note("elsewhere"));
  std::mt19937 random(1);
  std::vector<EdgeRecord> all;
  for (int64_t src = 1; src <= kAtoms; ++src)
    for (int64_t dst = 1; dst <= kAtoms; ++dst)
      for (const EdgeKind kind : {Causes, DerivedFrom, Refines})  // in the order of their names
        if (random() % 3 == 0) all.push_back({src, dst, kind});
  link_all(all);
  const auto is_live = [](int64_t id) { return id % 2 == 0 && id <= 2 * kLive; };
  for (int64_t id = 1; id < kAtoms; ++id)
    if (!is_live(id)) id % 3 == 0 ? cripple(id) : expire(id);

  const IdFilter filters[] = {std::nullopt, Ids{}, Ids{4}, Ids{8, 3, 2, 8},
                              Ids{30, 24, 22, 20, 13, 12, 6, 5, 4, 2}};
  const auto passes = [&](const IdFilter& filter, int64_t id) {
    return is_live(id) && (!filter || std::ranges::count(*filter, id) > 0);
  };
  for (const IdFilter& src : filters)
    for (const IdFilter& dst : filters)
      for (const auto kind : {std::optional<EdgeKind>(), std::optional(DerivedFrom)}) {
        std::vector<EdgeRecord> expected;
        std::ranges::copy_if(all, std::back_inserter(expected), [&](const EdgeRecord& edge) {
          return passes(src, edge.src) && passes(dst, edge.dst) && kind.value_or(edge.kind) == edge.kind;
        });
        for (const uint64_t limit : {1, 7, 100}) {
          std::vector<EdgeRecord> found;
          EdgeQuery query{src, dst, kind, std::nullopt, limit};
          do {
            const EdgePage page = edge_page(engine(), "notes", query);
            found.insert(found.end(), page.edges.begin(), page.edges.end());
            ASSERT_EQ(page.next.has_value(), found.size() < expected.size());
            ASSERT_TRUE(!page.next || page.edges.size() == limit);
            query.after = page.next;
          } while (query.after);
          ASSERT_EQ(text_of(found), text_of(expected));
        }
        if (src && !dst && kind) {
          EXPECT_TRUE(std::ranges::equal(provenance_edges(engine(), "notes", *src), expected, {}, {},
                                         &EdgeRecord::key));
        }
      }
}

TEST_P(EdgesTest, ReadsKeepTheirLimits) {
  remember_notes(3);
  link_all({{1, 2, Causes, 1, JsonValue("small")}, {1, 3, Causes, 1, JsonValue(std::string(100'000, 'x'))}});
  EXPECT_EQ(edges({.limit = 0}), "");
  EXPECT_TRUE(edge_page(engine(), "missing", {.limit = 0}).edges.empty());
  EXPECT_EQ(edge_page(engine(), "notes", {.limit = INT64_MAX - 1}).edges.size(), 2);
  for (const uint64_t limit : {uint64_t{INT64_MAX}, UINT64_MAX})
    EXPECT_EQ(failure_of([&] { edge_page(engine(), "notes", {.limit = limit}); }),
              "edge fetch limit out of range");
  {
    const ReadLimitScope scope(10'000);
    EXPECT_TRUE(
        failure_of([&] { edge_page(engine(), "notes", {}); }).starts_with("memory read limit exceeded"));
  }
  expire(3);
  {
    const ReadLimitScope scope(10'000);
    EXPECT_EQ(edges(), R"(1>2 causes "small")");  // what is not shown costs nothing
  }
  sql("INSERT INTO memory_edges (src_id, dst_id, kind) VALUES (2, 1, 'Causes')");
  EXPECT_EQ(failure_of([&] { edges(); }), "unknown edge kind: Causes");
}

}  // namespace
}  // namespace vorlane
