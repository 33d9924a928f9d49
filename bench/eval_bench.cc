#include <benchmark/benchmark.h>

#include "sql/eval/bind_names.h"
#include "sql/eval/eval.h"
#include "sql/parser/parse.h"

namespace vorlane {
namespace {

const ScopeColumn kColumns[] = {{"a"}, {"b"}, {"c"}, {"name"}};

// Evaluates an expression over rows of integers and a text.
void evaluate(benchmark::State& state, const char* sql) {
  const ColumnScope scope(kColumns);
  const StatementContext context;
  Expr expr = parse_stored_expression(sql);
  bind_names(expr, scope);
  std::vector<Row> rows;
  for (int64_t i = 0; i < 1000; ++i)
    rows.push_back({Value::integer(i), Value::integer(i % 7), Value::integer(500), Value::text("some name")});
  size_t next = 0;
  for (auto _ : state) {
    const Row& row = rows[next++ % rows.size()];
    benchmark::DoNotOptimize(eval_expr(expr, {.statement = context, .scope = scope, .row = row}));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK_CAPTURE(evaluate, arithmetic, "a + b * 2 < c");
BENCHMARK_CAPTURE(evaluate, comparison, "a = 5 AND name = 'other'");
BENCHMARK_CAPTURE(evaluate, function, "LENGTH(name)");
BENCHMARK_CAPTURE(evaluate, like, "name LIKE '%nam%'");

}  // namespace
}  // namespace vorlane
