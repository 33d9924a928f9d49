#include <fmt/format.h>

#include <random>

#include <gtest/gtest.h>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// The same random texts in a database with indexes and in one without.
class TextSearch : public testing::TestWithParam<const char*> {
 protected:
  TextSearch() {
    run(fmt::format("CREATE TABLE t (id {} PRIMARY KEY, n INTEGER, body TEXT, doc TSVECTOR, j JSONB)",
                    GetParam()));
    run("CREATE INDEX numbers ON t (n)");
    for (const char* index : {"words ON t USING fts (body) WITH (config = 'simple')",
                              "docs ON t USING fts (doc)", "members ON t USING gin (j)"})
      indexed_.execute(fmt::format("CREATE INDEX {}", index));
    run("BEGIN");
  }

  void insert(int id, const std::string& body, const std::string& doc) {
    run(fmt::format(R"(INSERT INTO t VALUES (CAST({} AS {}), {}, {}, {}, '{{"a": {}, "b": {}}}'))", id,
                    GetParam(), below(50), body, doc, below(3), below(40)));
  }

  void run(const std::string& sql) {
    indexed_.execute(sql);
    plain_.execute(sql);
  }

  static std::string outcome(Connection& connection, const std::string& sql) {
    std::string text;
    try {
      for (const Row& row : connection.query_rows(sql))
        for (const Value& value : row) text += value.debug_text() + " ";
    } catch (const SqlError& error) {
      text = error.what();
    }
    return text;
  }

  int below(int end) { return static_cast<int>(random_() % end); }
  std::string word() { return fmt::format("{}{}", "wvx"[below(3) / 2], below(1 + below(1 + below(16)))); }

  std::string text() {
    std::string words;
    for (int left = below(40) == 0 ? 900 : below(12); left > 0; --left) words += word() + " ";
    return below(30) == 0 ? "NULL" : "'" + words + "'";
  }

  std::string document() {
    const auto part = [&] {
      return fmt::format("setweight(to_tsvector('simple', {}), '{}')", text(), "ABCD"[below(4)]);
    };
    return below(10) == 0 ? "strip(" + part() + ")" : part() + " || " + part();
  }

  std::string phrase(int depth) {
    if (depth == 0 || below(2) == 0) return word() + (below(6) > 0 ? "" : below(4) > 0 ? ":AC" : ":*");
    return fmt::format("({} <{}> {})", phrase(depth - 1), 1 + below(2), phrase(depth - 1));
  }

  std::string query() {
    constexpr const char* kLinks[] = {" & ", " & ", " & ", " & ", " | ", " & !"};
    std::string query = phrase(below(3));
    while (below(3) == 0) query += kLinks[below(6)] + phrase(below(2));
    return "to_tsquery('simple', '" + query + "')";
  }

  static std::shared_ptr<DatabaseCore> make_database() {
    return DatabaseBuilder{.passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot}
        .create_in_memory();
  }

  std::mt19937 random_{static_cast<unsigned>(GTEST_FLAG_GET(random_seed))};
  Connection indexed_{make_database()};
  Connection plain_{make_database()};
};

TEST_P(TextSearch, GivesWithIndexesWhatItGivesWithout) {
  for (int id = -50; id < 350; ++id) insert(id, text(), document());
  run("DELETE FROM t WHERE n = 3");
  run("UPDATE t SET body = 'w9 w1 ' || body WHERE n < 9");
  if (GetParam() == std::string_view("TEXT"))
    run("INSERT INTO t (id, body) VALUES ('k\x1f\x02"
        "7', 'w1')");
  for (int round = 0; round < 60; ++round) {
    if (round == 30) run("COMMIT");
    const char* document = round % 2 == 0 ? "doc" : "to_tsvector('simple', body)";
    const std::string wanted =
        round == 7 ? "to_tsquery('simple', '''w1\x1f'':* | ''w1\x1f\x02k''')" : query();
    const std::string where = round % 10 == 9 ? fmt::format(R"(j @> '{{"a": 1, "b": {}}}'::jsonb)", below(40))
                                              : fmt::format("{} @@ {}", document, wanted);
    const std::string rank = fmt::format("ts_rank({}, {})", document, below(4) == 0 ? query() : wanted);
    for (const char* form :
         {"SELECT id FROM t WHERE {0}",
          "SELECT count(*) FROM t WHERE {0} AND n > 9",
          "SELECT id, n FROM t WHERE {0} LIMIT 3 OFFSET 2",
          "SELECT id FROM t WHERE n > 30 AND {0} ORDER BY n DESC LIMIT 9",
          "SELECT id, m FROM t LEFT JOIN (SELECT 30 AS m) q ON m < n WHERE {0}",
          "SELECT id FROM t WHERE {0} OR n = 7 OR body @@ 'w1 w2'",
          "SELECT id FROM t WHERE ({0} OR n = ANY(ARRAY[7, 8])) AND {0} AND n = 7 ORDER BY id LIMIT 6",
          "SELECT id, m FROM (SELECT * FROM t WHERE n < 40 UNION ALL SELECT * FROM t) q "
          "JOIN (SELECT 30 AS m) p ON m < n WHERE length(body) > 9 AND {0}",
          "SELECT DISTINCT n FROM t a WHERE NOT EXISTS (SELECT 1 FROM t WHERE n = a.n AND {0})",
          "SELECT id FROM t WHERE {0} ORDER BY id DESC LIMIT 40",
          "SELECT id, {1} AS r FROM t WHERE {0} ORDER BY r DESC LIMIT 5",
          "SELECT id, 1 / n FROM t WHERE {0} ORDER BY {1} LIMIT 4 OFFSET 3",
          "SELECT 1 / n, {1} AS r FROM t WHERE {0} ORDER BY r LIMIT 1",
          "SELECT {1}, id FROM t WHERE {0} ORDER BY 1, n DESC LIMIT 3",
          "SELECT id FROM t WHERE {0} AND body IS NOT NULL ORDER BY {1} DESC LIMIT 3",
          "SELECT id, n FROM t WHERE n % 25 = 1 AND {0} ORDER BY {1}, id LIMIT 1 OFFSET 1",
          "SELECT id FROM t WHERE {0} AND n % 2 = 0 ORDER BY {1} DESC LIMIT 1152921504606846676",
          "SELECT id FROM t WHERE {0} ORDER BY ts_rank(body, to_tsquery('w0')) LIMIT 1",
          "SELECT (SELECT max(id) FROM t WHERE n < 9 AND {2} @@ to_tsquery('w' || a.n)) FROM t a",
          "EXPLAIN SELECT id FROM t WHERE {0} ORDER BY {1} DESC LIMIT 5"}) {
      const std::string sql = fmt::format(fmt::runtime(form), where, rank, document);
      ASSERT_EQ(outcome(indexed_, sql), outcome(plain_, sql)) << sql;
    }
  }
}

TEST_P(TextSearch, FindsAllWordsOfALongTextAndThePhrasesThatHaveAPlace) {
  std::string talk;
  for (int i = 0; i < 1500; ++i) talk += "so we talked about the plan and who will e-mail the others ";
  const std::string long_text = "'my zoo " + talk + "zebra crossing zoo'";
  insert(1, "'Send an e-mail to Ada'", "to_tsvector('simple', 'Send an e-mail to Ada')");
  insert(2, long_text, "to_tsvector('simple', " + long_text + ")");

  const struct {
    const char *query, *found;
  } cases[] = {
      {"websearch_to_tsquery('simple', 'e-mail')", "12"},
      {"to_tsquery('simple', 'zebra')", "2"},
      {"to_tsquery('simple', 'zeb:* & !(zebra <-> crossing)')", "2"},
      {"to_tsquery('simple', 'zebra <-> crossing | zebra <-> zoo')", ""},
      {"to_tsquery('simple', 'my <-> zoo & !(crossing <-> zoo)')", "2"},
      {"to_tsquery('simple', 'zebra:A & zoo:D & !zoo:A')", "2"},  // without a place every weight counts
      {"to_tsquery('simple', 'mail <13> mail')", "2"},
      {"to_tsquery('simple', 'mail <3900> mail')", ""},  // only the first 255 places of a word are known
  };
  for (const auto& [query, found] : cases) {
    for (const char* document : {"doc", "to_tsvector('simple', body)"}) {
      const std::string match = fmt::format("{} @@ {}", document, query);
      const std::string rows = fmt::format("SELECT id || '' FROM t WHERE {}", match);
      const std::string best =
          fmt::format("SELECT id, n, ts_rank({}, {}) AS r FROM t WHERE {} ORDER BY r DESC LIMIT 5", document,
                      query, match);
      std::string ids;
      for (const Row& row : plain_.query_rows(rows)) ids += row[0].as_text();
      EXPECT_EQ(ids, found) << match;
      EXPECT_EQ(outcome(indexed_, rows), outcome(plain_, rows)) << match;
      EXPECT_EQ(outcome(indexed_, best), outcome(plain_, best)) << match;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Keys, TextSearch, testing::Values("INTEGER", "TEXT"));

}  // namespace
}  // namespace vorlane
