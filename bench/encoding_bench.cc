#include <benchmark/benchmark.h>

#include <numeric>

#include "sql/encoding/key_codec.h"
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

void decode_mixed_row(benchmark::State& state) {
  std::string row;
  encode_row(mixed_row(), row);
  Row values(10);
  std::vector<uint32_t> all(10);
  std::iota(all.begin(), all.end(), 0);
  for (auto _ : state) {
    decode_row_columns(row, all, all, values);
    benchmark::DoNotOptimize(values.data());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(decode_mixed_row);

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
