#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "io/memory_io.h"
#include "sql/executor/ddl/create_table.h"
#include "sql/parser/parse.h"
#include "sql/schema/catalog_load.h"

namespace vorlane {
namespace {

// A database with a thousand tables of ten columns.
struct Database {
  Database() {
    auto txn = manager->begin_write();
    for (int i = 0; i < 1000; ++i) create_table(*txn, i);
    confirm_catalog(catalog, *txn);
    publish_catalog(catalog, commit(std::move(txn)), attachments);
  }

  void create_table(WriteTxn& txn, int number) {
    const std::string sql = fmt::format(
        "CREATE TABLE table_number_{} (id INTEGER PRIMARY KEY, a TEXT NOT NULL DEFAULT 'none', b INTEGER "
        "CHECK (b > 0), c TEXT UNIQUE, d REAL, e DATE, f JSONB, g TEXT, h TIMESTAMP, i BLOB)",
        number);
    execute_create_table({txn, catalog, StatementContext()},
                         *parse_sql(sql, TextOrigin::User).as<CreateTableStmt>());
  }

  std::unique_ptr<TxnManager> manager =
      TxnManager::create(std::make_unique<MemoryIo>(), {}, {.cache_size = 10'000}, 1, {});
  Attachments attachments;
  Catalog catalog;
};

Database& database() {
  static Database database;
  return database;
}

void load_thousand_tables(benchmark::State& state) {
  const auto txn = database().manager->begin_read();
  for (auto _ : state) benchmark::DoNotOptimize(load_schema_objects(*txn));
}
BENCHMARK(load_thousand_tables)->Unit(benchmark::kMillisecond);

void open_second_session(benchmark::State& state) {
  Database& shared = database();
  for (auto _ : state) {
    Catalog catalog;
    refresh_catalog(catalog, *shared.manager->begin_read(), shared.attachments);
    benchmark::DoNotOptimize(catalog.find_table("table_number_1"));
  }
}
BENCHMARK(open_second_session)->Unit(benchmark::kMicrosecond);

void refresh_with_nothing_changed(benchmark::State& state) {
  Database& shared = database();
  const auto txn = shared.manager->begin_read();
  for (auto _ : state) refresh_catalog(shared.catalog, *txn, shared.attachments);
}
BENCHMARK(refresh_with_nothing_changed);

void create_one_more_table(benchmark::State& state) {
  Database& shared = database();
  auto txn = shared.manager->begin_write();
  const Catalog before = shared.catalog;
  int number = 1000;
  for (auto _ : state) shared.create_table(*txn, number++);
  shared.catalog.restore(before);
}
BENCHMARK(create_one_more_table)->Unit(benchmark::kMicrosecond)->Iterations(100);

}  // namespace
}  // namespace vorlane
