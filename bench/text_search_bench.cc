// Text search through an index, beside SQLite's FTS5: 100,000 texts of 40 words, of which few are frequent
// and most are rare. Each run asks for the next of 50 words, which stand in nearly all texts down to a
// twentieth.

#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <algorithm>
#include <random>

#include "core/builder.h"
#include "sql/connection/connection.h"
#include "sql/program/kept_result.h"
#include "sqlite.h"

namespace vorlane {
namespace {

constexpr int64_t kTexts = 100'000;
constexpr int kFirstWord = 3;
constexpr int kWords = 50;

template <class Visit>
void for_each_text(Visit visit) {
  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> uniform;
  for (int64_t id = 0; id < kTexts; ++id) {
    std::string text;
    for (int word = 0; word < 40; ++word) {
      const double r = 1 - uniform(random);
      text += fmt::format("w{} ", static_cast<int>(std::min(1 / (r * r), 30'000.0)));
    }
    visit(id, text);
  }
}

struct Vorlane {
  Vorlane() {
    KeptResults::of(*core).switch_off();
    connection.execute("CREATE TABLE t (id INTEGER PRIMARY KEY, body TEXT)");
    connection.execute("BEGIN");
    for_each_text([&](int64_t id, const std::string& text) {
      connection.execute("INSERT INTO t VALUES ($1, $2)", std::vector{Value::integer(id), Value::text(text)});
    });
    connection.execute("CREATE INDEX words ON t USING fts (body)");
    connection.execute("COMMIT");
  }

  const std::shared_ptr<DatabaseCore> core{DatabaseBuilder{
      .passphrase = to_secret("pass"), .cache_size = 32'768, .argon2_profile = Argon2Profile::Iot}
                                               .create_in_memory()};
  Connection connection{core};
};

struct Sqlite {
  Sqlite() {
    connection.run("CREATE VIRTUAL TABLE t USING fts5 (body); BEGIN");
    SqliteStatement insert(connection, "INSERT INTO t (rowid, body) VALUES ($1, CAST($2 AS TEXT))");
    for_each_text([&](int64_t id, const std::string& text) {
      insert.bind(1, id);
      insert.bind(2, text);
      insert.step();
      insert.reset();
    });
    connection.run("COMMIT; INSERT INTO t (t) VALUES ('optimize')");
  }

  SqliteConnection connection{SqliteLibrary::plain(), ":memory:"};
};

// The rows go into a result on our side; SQLite only steps through them.
void ours(benchmark::State& state, const char* sql, const char* query) {
  static Vorlane database;
  int word = 0;
  for (auto _ : state) {
    const Value parameter = Value::text(fmt::format(fmt::runtime(query), kFirstWord + word++ % kWords));
    benchmark::DoNotOptimize(database.connection.execute(sql, {&parameter, 1}));
  }
}

void fts5(benchmark::State& state, const char* sql, const char* query) {
  static Sqlite database;
  SqliteStatement statement(database.connection, sql);
  int word = 0;
  for (auto _ : state) {
    const std::string parameter = fmt::format(fmt::runtime(query), kFirstWord + word++ % kWords);
    statement.bind(1, parameter);
    while (statement.step()) benchmark::DoNotOptimize(statement.column(0));
    statement.reset();
  }
}

constexpr const char* kOurKeys = "SELECT id FROM t WHERE to_tsvector(body) @@ to_tsquery($1)";
constexpr const char* kOurBest =
    "SELECT id, ts_rank(to_tsvector(body), to_tsquery($1)) AS score FROM t "
    "WHERE to_tsvector(body) @@ to_tsquery($1) ORDER BY score DESC LIMIT 10";
constexpr const char* kTheirKeys = "SELECT rowid FROM t WHERE t MATCH CAST($1 AS TEXT)";
constexpr const char* kTheirBest =
    "SELECT rowid, rank FROM t WHERE t MATCH CAST($1 AS TEXT) ORDER BY rank LIMIT 10";

void twice_each_word(benchmark::internal::Benchmark* added) {
  added->Iterations(2 * kWords)->Unit(benchmark::kMicrosecond);
}

BENCHMARK_CAPTURE(ours, word, kOurKeys, "w{}")->Apply(twice_each_word);
BENCHMARK_CAPTURE(fts5, word, kTheirKeys, "w{}")->Apply(twice_each_word);
BENCHMARK_CAPTURE(ours, two words, kOurKeys, "w{} & w10")->Apply(twice_each_word);
BENCHMARK_CAPTURE(fts5, two words, kTheirKeys, "w{} AND w10")->Apply(twice_each_word);
BENCHMARK_CAPTURE(ours, phrase, kOurKeys, "w{} <-> w2")->Apply(twice_each_word);
BENCHMARK_CAPTURE(fts5, phrase, kTheirKeys, "w{} + w2")->Apply(twice_each_word);
BENCHMARK_CAPTURE(ours, best 10, kOurBest, "w{}")->Apply(twice_each_word);
BENCHMARK_CAPTURE(fts5, best 10, kTheirBest, "w{}")->Apply(twice_each_word);

}  // namespace
}  // namespace vorlane
