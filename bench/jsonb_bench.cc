#include <benchmark/benchmark.h>

#include "json/read.h"
#include "sql/json/contains.h"
#include "sql/json/gin.h"
#include "sql/json/jsonb.h"

namespace vorlane {
namespace {

// A payload as the memory engine keeps it, and the filter of a read.
constexpr std::string_view kPayload =
    R"({"source":"chat","topic":"travel","people":["Ada","Ben"],"place":{"city":"Lisbon","country":"PT"},)"
    R"("rating":4.5,"pinned":false,"session":1734,"language":"en","created_by":"assistant"})";
constexpr std::string_view kFilter = R"({"source":"chat","place":{"city":"Lisbon"}})";

void contain_payload(benchmark::State& state) {
  const std::string payload = *jsonb_from_text(kPayload), filter = *jsonb_from_text(kFilter);
  for (auto _ : state) benchmark::DoNotOptimize(jsonb_contains(payload, filter));
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(contain_payload);

void encode_payload(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(jsonb_from_text(kPayload));
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kPayload.size()));
}
BENCHMARK(encode_payload);

void show_payload(benchmark::State& state) {
  const std::string payload = *jsonb_from_text(kPayload);
  for (auto _ : state) benchmark::DoNotOptimize(jsonb_to_text(payload));
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kPayload.size()));
}
BENCHMARK(show_payload);

void index_payload(benchmark::State& state) {
  const std::string payload = *jsonb_from_text(kPayload);
  for (auto _ : state) {
    std::vector<std::string> terms;
    gin_terms_path_ops(jsonb_to_json_value(payload), terms);
    benchmark::DoNotOptimize(terms);
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(index_payload);

}  // namespace
}  // namespace vorlane
