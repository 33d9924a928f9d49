#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "io/memory_io.h"
#include "sql/encoding/key_codec.h"
#include "sql/encoding/row_codec.h"
#include "sql/executor/select/select_from_table.h"
#include "sql/executor/write/index_build.h"
#include "sql/parser/parse.h"
#include "sql/planner/table_select.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

constexpr int64_t kRows = 1'000'000;

struct Example {
  int64_t id, amount;
  double price;
  std::string name;

  explicit Example(int64_t id)
      : id(id),
        amount(id * 7919 % 1000),
        price(static_cast<double>(id % 97) / 4),
        name("item " + std::to_string(id)) {}
};

// The same million rows in both systems.
class OurTable {
 public:
  OurTable() {
    table_.name = "t";
    const std::pair<const char*, ValueTag> columns[] = {{"id", ValueTag::Integer},
                                                        {"amount", ValueTag::Integer},
                                                        {"price", ValueTag::Real},
                                                        {"name", ValueTag::Text}};
    for (const auto& [name, type] : columns)
      table_.columns.push_back(
          {.name = name, .data_type = type, .position = static_cast<ColumnPosition>(table_.columns.size())});
    table_.primary_key = {0};
    table_.indexes = {IndexDef::for_columns("x_amount", std::vector<ColumnPosition>{1}, {}, false)};
    table_.compute_layout();

    manager_ = TxnManager::create(std::make_unique<MemoryIo>(), {}, {.cache_size = 100'000}, 1, {});
    auto txn = manager_->begin_write();
    OpenTable& tree = txn->create_table("t");
    std::string key, row;
    for (int64_t id = 0; id < kRows; ++id) {
      const Example example(id);
      key.clear();
      encode_key_value(Value::integer(id), key);
      encode_row(
          std::vector{Value::integer(example.amount), Value::real(example.price), Value::text(example.name)},
          row);
      txn->insert(tree, key, row);
    }
    build_index(*txn, table_, table_.indexes.front(), {});
    commit(std::move(txn));
    txn_ = manager_->begin_read();
  }

  TableSelect plan(const SelectStmt& block) const { return {table_, block, {}}; }

  Relation select(const TableSelect& plan, std::span<const Value> parameters) {
    return select_from_table(*txn_, plan, {.parameters = parameters});
  }

 private:
  TableSchema table_;
  std::unique_ptr<TxnManager> manager_;
  std::unique_ptr<ReadTxn> txn_;
};

class SqliteTable {
 public:
  SqliteTable() {
    sqlite3_open(":memory:", &db_);
    sqlite3_exec(db_, "CREATE TABLE t (id INTEGER PRIMARY KEY, amount INTEGER, price REAL, name TEXT); BEGIN",
                 nullptr, nullptr, nullptr);
    sqlite3_stmt* insert = prepare("INSERT INTO t VALUES (?, ?, ?, ?)");
    for (int64_t id = 0; id < kRows; ++id) {
      const Example example(id);
      sqlite3_bind_int64(insert, 1, id);
      sqlite3_bind_int64(insert, 2, example.amount);
      sqlite3_bind_double(insert, 3, example.price);
      sqlite3_bind_text(insert, 4, example.name.c_str(), -1, SQLITE_TRANSIENT);
      sqlite3_step(insert);
      sqlite3_reset(insert);
    }
    sqlite3_finalize(insert);
    sqlite3_exec(db_, "CREATE INDEX x_amount ON t (amount)", nullptr, nullptr, nullptr);
  }

  sqlite3_stmt* prepare(const char* sql) {
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(db_, sql, -1, &statement, nullptr);
    return statement;
  }

 private:
  sqlite3* db_ = nullptr;
};

OurTable& our_table() {
  static OurTable table;
  return table;
}
SqliteTable& sqlite_table() {
  static SqliteTable table;
  return table;
}

void run_ours(benchmark::State& state, const char* sql) {
  OurTable& table = our_table();
  const Statement statement = parse_sql(sql, TextOrigin::User);
  const TableSelect plan = table.plan(*statement.as<SelectQuery>()->body.as<SelectStmt>());
  int64_t id = 0;
  for (auto _ : state) {
    id = (id + 7919) % kRows;
    const Value parameters[] = {Value::integer(id)};
    benchmark::DoNotOptimize(table.select(plan, parameters));
  }
}

void run_sqlite(benchmark::State& state, const char* sql) {
  sqlite3_stmt* statement = sqlite_table().prepare(sql);
  int64_t id = 0;
  for (auto _ : state) {
    id = (id + 7919) % kRows;
    sqlite3_bind_int64(statement, 1, id);
    while (sqlite3_step(statement) == SQLITE_ROW)
      for (int column = 0; column < sqlite3_column_count(statement); ++column)
        benchmark::DoNotOptimize(sqlite3_column_blob(statement, column));
    sqlite3_reset(statement);
  }
  sqlite3_finalize(statement);
}

constexpr const char* kLookup = "SELECT * FROM t WHERE id = $1";
constexpr const char* kColumns = "SELECT name, id FROM t";
constexpr const char* kIndex = "SELECT id, name FROM t WHERE amount = $1 % 1000";
constexpr const char* kFilter = "SELECT id, name FROM t WHERE price > 23.5";
constexpr const char* kFilters = "SELECT id, name FROM t WHERE price < 2.5 AND name >= 'item 9'";
constexpr const char* kComputed = "SELECT id, name FROM t WHERE price * 2 = 7";

BENCHMARK_CAPTURE(run_ours, columns, kColumns)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run_sqlite, columns, kColumns)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run_ours, lookup, kLookup);
BENCHMARK_CAPTURE(run_sqlite, lookup, kLookup);
BENCHMARK_CAPTURE(run_ours, index, kIndex)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(run_sqlite, index, kIndex)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(run_ours, filter, kFilter)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run_sqlite, filter, kFilter)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run_ours, two_filters, kFilters)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run_sqlite, two_filters, kFilters)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run_ours, computed_filter, kComputed)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run_sqlite, computed_filter, kComputed)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vorlane
