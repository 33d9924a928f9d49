// The nearest ten rows of a table in a file. ANN_POINTS says how many rows it has, 100,000 unless it is set.
// The benchmarks follow one another: each begins with what the one before has left.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <random>

#include "core/builder.h"
#include "sql/connection/transaction.h"
#include "txn/read_txn.h"
#include "vector/column_index.h"
#include "vector/column_vectors.h"
#include "vector/tree_pieces.h"

namespace vorlane {
namespace {

constexpr size_t kDim = 768;
constexpr const char* kThroughIndex = "SELECT id FROM t ORDER BY e <-> $1 LIMIT 10";
constexpr const char* kExact = "SELECT id FROM t ORDER BY e <#> $1 LIMIT 10";  // which has no index

class Table {
 public:
  Table() : folder_(std::filesystem::temp_directory_path() / "vorlane-vectors-XXXXXX") {
    mkdtemp(folder_.data());
    open(builder().create());
    connection_->execute("CREATE TABLE t (id INTEGER PRIMARY KEY, e VECTOR(768))");
    connection_->execute("CREATE INDEX near ON t USING ann (e)");
    for (float& value : centres_) value = normal_(random_);
    const char* const wanted = std::getenv("ANN_POINTS");
    const int64_t count = wanted != nullptr ? std::atoll(wanted) : 100'000;
    for (int64_t id = 0; id < count;) {
      Transaction transaction = Transaction::write(*connection_);
      for (const int64_t end = std::min(id + 10'000, count); id < end; ++id)
        connection_->execute("INSERT INTO t VALUES ($1, $2)", Row{Value::integer(id), vector()});
      transaction.commit();
    }
  }
  ~Table() {
    close();
    std::filesystem::remove_all(folder_);
  }

  void reopen() {
    close();
    open(builder().open());
  }

  // With a new vector as its parameter.
  void run(const char* sql) { benchmark::DoNotOptimize(connection_->execute(sql, Row{vector()})); }

  void read_all_rows() {
    const std::unique_ptr<ReadTxn> txn = database_->begin_read();
    TreePieces(*txn, txn->open_tree("t")).read([](size_t, TreePieces::Entries& rows) {
      while (rows.next()) benchmark::DoNotOptimize(rows.row());
    });
  }

  bool lacks_graph() {
    const std::unique_ptr<ReadTxn> txn = database_->begin_read();
    const TablePtr table = connection_->table_schema("t");
    const auto column = ColumnVectors::of(*database_).find(*txn, indexed_columns(*table).front(), {});
    const auto index = column->large_set()->index();
    return index->graph() == nullptr && index->would_use_graph({.k = 10});
  }

  void store_index() { connection_->persist_ann_index("t", "e"); }

 private:
  static constexpr size_t kClusters = 200;

  DatabaseBuilder builder() const {
    return {.path = folder_ + "/db", .passphrase = to_secret("pass"), .argon2_profile = Argon2Profile::Iot};
  }
  void open(std::shared_ptr<DatabaseCore> database) { connection_.emplace(database_ = std::move(database)); }
  void close() {
    connection_.reset();
    database_.reset();
  }

  Value vector() {
    const float* const centre = &centres_[random_() % kClusters * kDim];
    std::vector<float> values(kDim);
    for (size_t i = 0; i < kDim; ++i) values[i] = centre[i] + normal_(random_) / 2;
    return Value::vector(values);
  }

  std::string folder_;
  std::shared_ptr<DatabaseCore> database_;
  std::optional<Connection> connection_;
  std::mt19937 random_;
  std::normal_distribution<float> normal_;
  std::vector<float> centres_ = std::vector<float>(kClusters * kDim);
};

Table& table() {
  static Table table;
  return table;
}

void reading_the_table(benchmark::State& state) {
  Table& rows = table();
  for (auto _ : state) rows.read_all_rows();
}

void exact_plan(benchmark::State& state) {
  Table& rows = table();
  for (auto _ : state) rows.run(kExact);
}

void first_query(benchmark::State& state) {
  table().reopen();
  for (auto _ : state) table().run(kThroughIndex);
}

void queries_that_build_the_graph(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  std::vector<double> times;
  for (auto _ : state) {
    while (table().lacks_graph()) {
      const Clock::time_point start = Clock::now();
      table().run(kThroughIndex);
      times.push_back(std::chrono::duration<double, std::milli>(Clock::now() - start).count());
    }
  }
  if (times.empty()) return;
  std::ranges::sort(times);
  state.counters = {{"queries", static_cast<double>(times.size())},
                    {"median_ms", times[times.size() / 2]},
                    {"slowest_ms", times.back()}};
}

void query_through_the_graph(benchmark::State& state) {
  Table& rows = table();
  for (auto _ : state) rows.run(kThroughIndex);
}

void storing(benchmark::State& state) {
  Table& rows = table();
  for (auto _ : state) rows.store_index();
}

void first_query_with_stored_index(benchmark::State& state) { first_query(state); }

void query_after_an_update(benchmark::State& state) {
  for (auto _ : state) {
    state.PauseTiming();
    table().run("UPDATE t SET e = $1 WHERE id = 7");
    state.ResumeTiming();
    table().run(kThroughIndex);
  }
}

void timed(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseRealTime()->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK(reading_the_table)->Apply(timed)->Iterations(3);
BENCHMARK(exact_plan)->Apply(timed)->Iterations(3);
BENCHMARK(first_query)->Apply(timed)->Iterations(1);
BENCHMARK(queries_that_build_the_graph)->Apply(timed)->Iterations(1);
BENCHMARK(query_through_the_graph)->Apply(timed)->Iterations(500);
BENCHMARK(storing)->Apply(timed)->Iterations(1);
BENCHMARK(first_query_with_stored_index)->Apply(timed)->Iterations(1);
BENCHMARK(query_after_an_update)->Apply(timed)->Iterations(100);

}  // namespace
}  // namespace vorlane
