#include <benchmark/benchmark.h>

#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "sql/fts/analyze.h"
#include "sql/fts/constructors.h"
#include "sql/fts/match.h"

namespace vorlane {
namespace {

// English prose that every Debian has.
std::string read_prose() {
  std::string prose;
  for (const char* name : {"GPL-3", "GFDL-1.3", "MPL-2.0", "Apache-2.0", "Artistic"}) {
    std::ifstream file(std::string("/usr/share/common-licenses/") + name);
    prose.append(std::istreambuf_iterator<char>(file), {});
  }
  return prose;
}

void analyze_english(benchmark::State& state) {
  const std::string text = read_prose();
  for (auto _ : state) {
    FtsTokenizer words(TsConfig::English, text, nullptr);
    while (auto word = words.next()) benchmark::DoNotOptimize(word->position);
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * text.size()));
}
BENCHMARK(analyze_english)->Unit(benchmark::kMicrosecond);

void to_tsvector(benchmark::State& state) {
  const std::string text = read_prose();
  const auto size = static_cast<size_t>(state.range(0));
  size_t begin = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        eval_to_tsvector(TsConfig::English, std::string_view(text).substr(begin, size), nullptr));
    begin = (begin + size) % (text.size() - size);
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
}
BENCHMARK(to_tsvector)->Arg(100)->Arg(10'000)->Unit(benchmark::kMicrosecond);

void match_short_documents(benchmark::State& state, const char* query_text) {
  const std::string text = read_prose();
  std::vector<Value> documents;
  for (size_t begin = 0; begin + 100 < text.size(); begin += 100)
    documents.push_back(
        eval_to_tsvector(TsConfig::English, std::string_view(text).substr(begin, 100), nullptr));
  const Value query = eval_to_tsquery(TsConfig::English, query_text, nullptr);
  for (auto _ : state)
    for (const Value& document : documents)
      benchmark::DoNotOptimize(tsquery_matches(document, query, nullptr));
  state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * documents.size()));
}
BENCHMARK_CAPTURE(match_short_documents, words, "license & (copy | work)")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(match_short_documents, phrase, "free <-> software")->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace vorlane
