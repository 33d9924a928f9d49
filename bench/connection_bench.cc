#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "core/builder.h"
#include "sql/connection/connection.h"

namespace vorlane {
namespace {

std::shared_ptr<DatabaseCore> make_database(int64_t tables) {
  const auto database =
      DatabaseBuilder{
          .passphrase = to_secret("pass"), .cache_size = 4096, .argon2_profile = Argon2Profile::Iot}
          .create_in_memory();
  Connection connection(database);
  connection.execute("BEGIN");
  for (int64_t i = 0; i < tables; ++i)
    connection.execute(fmt::format(
        "CREATE TABLE t{} (id INTEGER PRIMARY KEY, name TEXT NOT NULL DEFAULT 'x', v INTEGER CHECK (v > 0))",
        i));
  connection.execute("COMMIT");
  return database;
}

// What the memory engine does for each of its operations.
void open_connection(benchmark::State& state) {
  const auto database = make_database(state.range(0));
  for (auto _ : state) Connection connection(database);
}
BENCHMARK(open_connection)->Arg(1)->Arg(1000)->Unit(benchmark::kMicrosecond);

// What a statement costs beside its work.
void run_statement(benchmark::State& state, const char* before, const char* sql) {
  const auto database = make_database(1000);
  Connection connection(database);
  connection.execute(before);
  for (auto _ : state) benchmark::DoNotOptimize(connection.query(sql));
}
BENCHMARK_CAPTURE(run_statement, alone, "SET TIME ZONE 0", "SELECT 1");
BENCHMARK_CAPTURE(run_statement, in_transaction, "BEGIN", "SELECT 1");

}  // namespace
}  // namespace vorlane
