#include <benchmark/benchmark.h>

#include <numeric>

#include "sql/encoding/decode_plan.h"
#include "sql/encoding/key_codec.h"
#include "sql/encoding/leaf_columns.h"
#include "sql/encoding/row_codec.h"

namespace vorlane {
namespace {

Row mixed_row() {
  return {Value::integer(123'456),
          Value::text("a short text"),
          Value::real(2.5),
          Value::boolean(true),
          Value(),
          Value::timestamp(1'700'000'000'000'000),
          Value::date(19'000),
          Value::integer(-5),
          Value::text("ab"),
          Value::interval({1, 2, 3})};
}

// A table with an INTEGER key before the columns of the row.
TableSchema mixed_table() {
  using enum ValueTag;
  TableSchema table{.name = "t", .primary_key = {0}};
  for (const ValueTag type :
       {Integer, Integer, Text, Real, Boolean, Integer, Timestamp, Date, Integer, Text, Interval}) {
    const auto position = static_cast<ColumnPosition>(table.columns.size());
    table.columns.push_back(
        {.name = "c" + std::to_string(position), .data_type = type, .position = position});
  }
  table.compute_layout();
  return table;
}

const StatementContext kNoStatement;

struct StoredEntry {
  std::string key, row;
};

StoredEntry mixed_entry() {
  StoredEntry entry;
  encode_key_value(Value::integer(7), entry.key);
  encode_row(mixed_row(), entry.row);
  return entry;
}

void encode_mixed_row(benchmark::State& state) {
  const Row values = mixed_row();
  std::string row;
  for (auto _ : state) {
    encode_row(values, row);
    benchmark::DoNotOptimize(row.data());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(encode_mixed_row);

void decode_whole_row(benchmark::State& state) {
  const TableSchema table = mixed_table();
  const DecodePlan& plan = DecodePlan::of_whole_row(table);
  const StoredEntry entry = mixed_entry();
  Row values(table.columns.size());
  for (auto _ : state) {
    plan.decode_row(entry.key, entry.row, values, kNoStatement);
    benchmark::DoNotOptimize(values.data());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(decode_whole_row);

// The column before any text, and the one behind everything but a text and an interval.
void decode_integer_column(benchmark::State& state) {
  const TableSchema table = mixed_table();
  const DecodePlan plan(table, {static_cast<ColumnPosition>(state.range(0))});
  const StoredEntry entry = mixed_entry();
  Row values(table.columns.size());
  for (auto _ : state) {
    plan.decode_row(entry.key, entry.row, values, kNoStatement);
    benchmark::DoNotOptimize(values.data());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(decode_integer_column)->Arg(1)->Arg(8);

void decode_column_of_batch(benchmark::State& state) {
  const TableSchema table = mixed_table();
  const DecodePlan plan(table, {static_cast<ColumnPosition>(state.range(0))});
  const StoredEntry entry = mixed_entry();
  const std::vector<LeafCell> cells(kBatchSize, {.key = entry.key, .value = entry.row});
  Batch batch{.columns = std::vector<Column>(table.columns.size())};
  batch.select_all(cells.size());
  LeafColumns columns;
  for (auto _ : state) benchmark::DoNotOptimize(columns.decode(plan, cells, batch, kNoStatement));
  state.SetItemsProcessed(state.iterations() * kBatchSize);
}
BENCHMARK(decode_column_of_batch)->Arg(0)->Arg(1)->Arg(2)->Arg(8);

void encode_integer_key(benchmark::State& state) {
  std::string key;
  int64_t id = 0;
  for (auto _ : state) {
    key.clear();
    encode_key_value(Value::integer(++id), key);
    benchmark::DoNotOptimize(key.data());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(encode_integer_key);

}  // namespace
}  // namespace vorlane
