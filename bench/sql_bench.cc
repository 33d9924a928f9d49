// Triggers, definitions and windows, beside SQLite in WAL mode with prepared statements: the same million
// rows in a file, and caches that hold all of them. Ordinary queries are measured by queries_bench.py.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>

#include "core/builder.h"
#include "sql/connection/concurrently.h"
#include "sql/connection/connection.h"
#include "sql/parser/parse.h"
#include "sql/program/kept_result.h"
#include "sqlite.h"

namespace vorlane {
namespace {

constexpr int64_t kRows = 1'000'000;

constexpr const char* kCreate[] = {
    "CREATE TABLE t (id INTEGER PRIMARY KEY, amount INTEGER, price REAL, name TEXT)",
    "CREATE TABLE u (id INTEGER PRIMARY KEY, amount INTEGER, price REAL, name TEXT)",
    "CREATE TABLE watched (id INTEGER PRIMARY KEY, amount INTEGER)",
    "CREATE TABLE log (id INTEGER PRIMARY KEY, amount INTEGER)",
    "CREATE TRIGGER inserted AFTER INSERT ON watched FOR EACH ROW BEGIN INSERT INTO log VALUES (NEW.id, "
    "NEW.amount); END",
    "CREATE TRIGGER updated AFTER UPDATE ON watched FOR EACH ROW BEGIN UPDATE log SET amount = NEW.amount "
    "WHERE id = OLD.id; END",
};
// Filled from t when that has its rows.
constexpr const char* kCreateSmall = "CREATE TABLE v (id INTEGER PRIMARY KEY, t_id INTEGER)";
constexpr const char* kFillSmall = "INSERT INTO v SELECT id, id * 7919 % 1000000 FROM t WHERE id < 100000";
constexpr const char* kFillWatched = "INSERT INTO watched SELECT id, t_id FROM v";
constexpr const char* kFill = "INSERT INTO t VALUES ($1, $1 * 7919 % 1000, $1 % 97 / 4.0, 'item ' || $1)";

// Statements with one parameter, or with none.
class Vorlane {
 public:
  explicit Vorlane(const std::filesystem::path& folder)
      : core_(DatabaseBuilder{.path = folder / "vorlane.db",
                              .passphrase = to_secret("pass"),
                              .cache_size = 32'768,
                              .argon2_profile = Argon2Profile::Iot}
                  .create()) {
    KeptResults::of(*core_).switch_off();
  }

  const std::shared_ptr<DatabaseCore>& core() const noexcept { return core_; }

  class Prepared {
   public:
    Prepared(Vorlane& database, const char* sql)
        : connection_(database.connection_),
          sql_(sql),
          parameters_(std::string_view(sql).find('$') != sql_.npos) {}

    void run(int64_t parameter) {
      const Value value = Value::integer(parameter);
      benchmark::DoNotOptimize(connection_.execute(sql_, {&value, parameters_}));
    }

   private:
    Connection& connection_;
    const std::string_view sql_;
    const size_t parameters_;
  };

 private:
  const std::shared_ptr<DatabaseCore> core_;
  Connection connection_{core_};
};

class Sqlite {
 public:
  explicit Sqlite(const std::filesystem::path& folder)
      : connection_(SqliteLibrary::plain(), folder / "sqlite.db") {
    connection_.run("PRAGMA journal_mode = WAL; PRAGMA cache_size = -262144");
  }

  class Prepared {
   public:
    Prepared(Sqlite& database, const char* sql) : statement_(database.connection_, sql) {}

    void run(int64_t parameter) {
      statement_.bind(1, parameter);
      while (statement_.step())
        for (int column = 0; column < statement_.columns(); ++column)
          benchmark::DoNotOptimize(statement_.column(column));
      statement_.reset();
    }

   private:
    SqliteStatement statement_;
  };

 private:
  SqliteConnection connection_;
};

// The database with its rows, made when it is first asked for.
template <class Database>
Database& database() {
  struct Folder {
    std::filesystem::path path;
    Folder() {
      std::string name = std::filesystem::temp_directory_path() / "vorlane-bench-XXXXXX";
      path = mkdtemp(name.data());
    }
    ~Folder() { std::filesystem::remove_all(path); }
  };
  static const Folder folder;
  static Database& made = [&]() -> Database& {
    static Database database(folder.path);
    const auto run = [&](const char* sql) { typename Database::Prepared(database, sql).run(0); };
    for (const char* create : kCreate) run(create);
    run("BEGIN");
    typename Database::Prepared fill(database, kFill);
    for (int64_t id = 0; id < kRows; ++id) fill.run(id);
    run(kCreateSmall);
    run(kFillSmall);
    run(kFillWatched);
    run("COMMIT");
    return database;
  }();
  return made;
}

struct Measurement {
  const char* name;
  const char* sql;                // its parameter goes through all ids
  const char* begin = nullptr;    // null: each run is a transaction of its own
  int64_t iterations = 0;         // 0: as many as it takes
  const char* prepare = nullptr;  // runs once behind `begin`, and is not measured
  bool in_sqlite = true;
};

constexpr Measurement kMeasurements[] = {
    {"insert in transaction", "INSERT INTO u VALUES ($1, 17, 2.5, 'something')", "BEGIN", kRows / 2},
    {"insert with a trigger", "INSERT INTO watched SELECT id + ($1 + 1) * 100000, t_id FROM v", "BEGIN", 5},
    {"update with a trigger", "UPDATE watched SET amount = amount + 1", "BEGIN", 5},
    {"create index", "CREATE INDEX i ON t (amount, name)", "BEGIN", 1},
    {"reindex", "REINDEX i", "BEGIN", 1, "CREATE INDEX i ON t (amount, name)"},
    {"add column", "ALTER TABLE t ADD COLUMN added INTEGER DEFAULT 7", "BEGIN", 1},
    {"first refresh", "REFRESH MATERIALIZED VIEW m", "BEGIN", 1,
     "CREATE MATERIALIZED VIEW m AS SELECT * FROM t WITH NO DATA", false},
    {.name = "rank", .sql = "SELECT id, rank() OVER (ORDER BY price DESC) FROM t", .iterations = 5},
    {.name = "running sum",
     .sql = "SELECT id, sum(price) OVER (PARTITION BY amount ORDER BY id) FROM t",
     .iterations = 5},
    {.name = "moving maximum",
     .sql = "SELECT max(amount) OVER (ORDER BY id ROWS 100 PRECEDING) FROM t",
     .iterations = 5},
    {"join a few", "SELECT v.id, t.name FROM v JOIN t ON t.id = v.t_id WHERE v.id BETWEEN $1 AND $1 + 9"},
};

template <class Database>
void measure(benchmark::State& state, const Measurement& measurement) {
  Database& found = database<Database>();
  const auto run_once = [&](const char* sql) { typename Database::Prepared(found, sql).run(0); };
  if (measurement.begin != nullptr) run_once(measurement.begin);
  if (measurement.prepare != nullptr) run_once(measurement.prepare);
  {
    typename Database::Prepared statement(found, measurement.sql);
    int64_t id = 0;
    for (auto _ : state) {
      statement.run(id);
      id = (id + 1) % kRows;
    }
  }
  if (measurement.begin != nullptr) run_once("ROLLBACK");
}

template <class Database>
void add(const std::string& system, const Measurement& measurement) {
  auto* added = benchmark::RegisterBenchmark((measurement.name + (", " + system)).c_str(), measure<Database>,
                                             measurement);
  added->Unit(benchmark::kMicrosecond);
  if (measurement.iterations != 0)
    added->Iterations(measurement.iterations);
  else
    added->MinWarmUpTime(0.5);
}

// How long a statement with CONCURRENTLY holds the writer, the commit included.
void last_step(benchmark::State& state, const char* prepare, const char* sql, const char* clean_up) {
  Session session(database<Vorlane>().core());
  Connection connection(session.database);
  const Statement statement = parse_sql(sql, TextOrigin::User);
  VORLANE_CHECK(!connection.execute_script(prepare).error, "the preparation failed");
  const LastStep step = prepare_concurrently(session, statement);
  for (auto _ : state) finish_concurrently(session, step);
  connection.execute_script(clean_up);
}
BENCHMARK_CAPTURE(last_step, create index, "SELECT 1", "CREATE INDEX CONCURRENTLY i ON t (amount, name)",
                  "DROP INDEX i")
    ->Iterations(1)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(
    last_step, refresh a hundredth,
    "CREATE TABLE cut (id INTEGER PRIMARY KEY);"
    "CREATE MATERIALIZED VIEW m AS SELECT id, name, id % 100 = 0 AND EXISTS (SELECT 1 FROM cut) FROM t;"
    "CREATE UNIQUE INDEX by_name ON m (name); INSERT INTO cut VALUES (1)",
    "REFRESH MATERIALIZED VIEW CONCURRENTLY m", "DROP MATERIALIZED VIEW m; DROP TABLE cut")
    ->Iterations(1)
    ->Unit(benchmark::kMicrosecond);

const bool added = [] {
  for (const Measurement& measurement : kMeasurements) {
    add<Vorlane>("ours", measurement);
    if (measurement.in_sqlite) add<Sqlite>("SQLite", measurement);
  }
  return true;
}();

}  // namespace
}  // namespace vorlane
