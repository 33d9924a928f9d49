#include "sql/fts/match.h"

#include <gtest/gtest.h>

#include <cmath>

#include "fts_testing.h"
#include "sql/fts/rank.h"

namespace vorlane {
namespace {

TEST(Match, EvaluatesQueries) {
  const struct {
    const char* document;
    const char* query;
    const char* outcome;
  } cases[] = {
      {"cat:1", "cat", "yes"},
      {"cat:1", "ca", "no"},
      {"cat:1", "ca:*", "yes"},
      {"bat:1 dog:2", "ca:*", "no"},
      {"cat:1,5B", "cat:A", "no"},
      {"cat:1,5B", "cat:AB", "yes"},
      {"cat", "cat:A", "yes"},
      {"cab:1A cat:2B", "ca:*B", "yes"},
      {"cat:1", "!dog", "yes"},
      {"cat:1 dog:2", "cat & !dog", "no"},
      {"cat:1", "dog | cat", "yes"},
      {"a:3 b:4", "a <-> b", "yes"},
      {"a:4 b:3", "a <-> b", "no"},
      {"a:1,7 b:3", "a <2> b", "yes"},
      {"a:1 b:2 c:3", "a <-> b <-> c", "yes"},
      {"a:1 b:2 c:4", "a <-> b <-> c", "no"},
      {"a:1 b:2 c:3", "a <-> (b <-> c)", "no"},  // the phrase b c ends two behind a
      {"a:1 b:2,5 c:3", "a <2> (b <-> c)", "yes"},
      {"a b", "a <-> b", "no"},
      {"ca:9 cab:4A cat:2C dog:5", "ca:* <-> dog", "yes"},
      {"a:1 b:2A", "a <-> b:B", "no"},
      {"a:1 c:2", "(a & b) <-> c", "unsupported: tsquery: AND/OR/NOT inside phrase operator not supported"},
      {"a:1 b:2 y:16383 z:16384", "a <-> b & z", "yes"},
      {"a:1 b:2 y:16383 z:16384", "y <-> z", "no"},
  };
  for (const auto& [document, query, expected] : cases) {
    const auto match = [&] {
      return tsquery_matches(make_document(document), make_query(query), nullptr) ? "yes" : "no";
    };
    EXPECT_EQ(outcome(match), expected) << document << " @@ " << query;
  }
}

TEST(Match, StopsWhenItIsTold) {
  CancelFlag flag;
  flag.trip();
  EXPECT_THROW(tsquery_matches(make_document("a"), make_query("a"), &flag), StorageError);
}

TEST(Rank, Scores) {
  const double ln2 = std::log(2.0), ln3 = std::log(3.0);
  const struct {
    const char* document;
    const char* query;
    int64_t normalization;
    double frequency;
    double cover;
  } cases[] = {
      {"cat:1,5A", "cat", 0, 1.1 * (ln3 + 1), 1.0},
      {"cat:1,5A", "cat & cat", 0, 2.2 * (ln3 + 1), 2.0},
      {"cat:1,5A", "!cat", 0, 0, 0},
      {"cat:1,5A", "!(!cat)", 0, 1.1 * (ln3 + 1), 0},
      {"cat:1,5A", "cat:A", 0, ln2 + 1, 1.0},
      {"a:1 b:3", "a & b", 0, 0.2 * (ln2 + 1), 0.2 / 3},
      {"a:1 b:2", "a <-> b", 0, 0.2 * (ln2 + 1), 0.1},
      {"a:1,8 b:5C,9B", "a & b", 0, 0.8 * (ln3 + 1), 0.25},
      {"a:1", "a | z", 0, 0.1 * (ln2 + 1), 0},
      {"ab:1 ac:2", "a:*", 0, 0.2 * (ln3 + 1), 0.1},
      {"a:1A b:2", "a", 1, (ln2 + 1) / (ln2 + 1), 1 / (ln2 + 1)},
      {"a:1A", "a", 1 | 16, ln2 + 1, 1},
      {"a:1A,2 b", "a", 2 | 8, 1.1 * (ln3 + 1) / 4, 0.25},
      {"a:1A b", "a", 4 | 16, 1, 1 / (ln2 + 1)},
      {"a:1A", "a", 32, (ln2 + 1) / (ln2 + 2), 0.5},
      {"a", "a", -1, 0, 0},
  };
  for (const auto& [document, query, normalization, frequency, cover] : cases) {
    const Value tsvector = make_document(document), tsquery = make_query(query);
    EXPECT_DOUBLE_EQ(ts_rank(tsvector, tsquery, normalization, nullptr), frequency) << document << query;
    EXPECT_DOUBLE_EQ(ts_rank_cd(tsvector, tsquery, normalization, nullptr), cover) << document << query;
  }
}

}  // namespace
}  // namespace vorlane
