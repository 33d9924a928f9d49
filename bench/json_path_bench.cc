#include <benchmark/benchmark.h>

#include <string>

#include "json/read.h"
#include "sql/json/convert.h"
#include "sql/json/path_functions.h"
#include "sql_json_path/eval.h"
#include "sql_json_path/parser.h"

namespace vorlane {
namespace {

constexpr const char* kPaths[] = {
    "$.items[*] ? (@.price > 10)",
    "strict $.items[*].price + 1 == 2 || $.missing == 1",
    R"($.items[*] ? (@.name like_regex "^b.*r$"))",
    "$.items[*] ? (@.price * 2 > 20.5).name",
};

// A list as an application stores it.
std::string make_items(int count) {
  std::string text = R"({"kind":"order","items":[)";
  for (int i = 0; i < count; ++i)
    text += (i > 0 ? "," : "") + (R"({"name":"butter )" + std::to_string(i)) + R"(","price":)" +
            std::to_string(i % 20) + ".50}";
  return text + "]}";
}

// The same path for row after row.
void call_for_each_row(benchmark::State& state) {
  const Value arguments[] = {parse_jsonb_literal(make_items(3)), Value::text(kPaths[state.range(0)])};
  const StatementContext context;
  for (auto _ : state) benchmark::DoNotOptimize(eval_jsonb_path_exists(arguments, context));
  state.SetItemsProcessed(static_cast<int64_t>(state.iterations()));
  state.SetLabel(kPaths[state.range(0)]);
}
BENCHMARK(call_for_each_row)->DenseRange(0, 3);

void walk_large_document(benchmark::State& state) {
  constexpr int kItems = 100'000;
  const JsonValue document = *read_json(make_items(kItems));
  const auto path = parse_json_path(kPaths[state.range(0)]);
  for (auto _ : state) benchmark::DoNotOptimize(jsonpath_eval({*path, document}));
  state.SetItemsProcessed(static_cast<int64_t>(state.iterations()) * kItems);
  state.SetLabel(kPaths[state.range(0)]);
}
BENCHMARK(walk_large_document)->DenseRange(0, 3)->Unit(benchmark::kMillisecond);

void parse_path(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(parse_json_path(kPaths[state.range(0)]));
  state.SetLabel(kPaths[state.range(0)]);
}
BENCHMARK(parse_path)->DenseRange(0, 3);

}  // namespace
}  // namespace vorlane
