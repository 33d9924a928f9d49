#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "sql/parser/parse.h"

namespace vorlane {
namespace {

// 200 bytes of what an application sends all day.
constexpr char kStatement[] =
    "SELECT m.id, m.content, m.created_at, COUNT(r.id) AS replies FROM messages m LEFT JOIN replies r ON "
    "r.parent = m.id WHERE m.author = 'ada' AND m.id > 1000 GROUP BY m.id ORDER BY m.id DESC LIMIT 20";
static_assert(sizeof kStatement - 1 > 190 && sizeof kStatement - 1 < 210);

void parse_statement(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(parse_sql(kStatement, TextOrigin::User));
}
BENCHMARK(parse_statement);

// SQLite has no step of its own for parsing: this includes its plan.
void sqlite_prepare_statement(benchmark::State& state) {
  sqlite3* database = nullptr;
  sqlite3_open(":memory:", &database);
  sqlite3_exec(database,
               "CREATE TABLE messages (id INTEGER PRIMARY KEY, content, created_at, author);"
               "CREATE TABLE replies (id INTEGER PRIMARY KEY, parent)",
               nullptr, nullptr, nullptr);
  for (auto _ : state) {
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v2(database, kStatement, -1, &statement, nullptr) != SQLITE_OK)
      state.SkipWithError(sqlite3_errmsg(database));
    sqlite3_finalize(statement);
  }
  sqlite3_close(database);
}
BENCHMARK(sqlite_prepare_statement);

// One text with many rows, as a bulk load sends it.
void parse_long_insert(benchmark::State& state) {
  std::string sql = "INSERT INTO t (id, name, score) VALUES (0, 'name', 0.5)";
  for (int row = 1; row < 1000; ++row)
    sql += ", (" + std::to_string(row) + ", 'a name of some length', 2.25)";
  for (auto _ : state) benchmark::DoNotOptimize(parse_sql(sql, TextOrigin::User));
  state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(parse_long_insert);

}  // namespace
}  // namespace vorlane
