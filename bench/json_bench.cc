#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <iterator>
#include <random>
#include <string>

#include "json/read.h"
#include "json/write.h"

namespace vorlane {
namespace {

constexpr size_t kDocumentSize = 10 << 20;

std::string random_words(std::mt19937& random, size_t count) {
  static constexpr const char* kWords[] = {"memory",  "of",         "a",       "walk",  "in",   "the",
                                           "evening", "café",       "with",    "quiet", "near", "friends",
                                           "harbour", "\\\"so\\\"", "weather", "water"};
  std::string text;
  for (size_t i = 0; i < count; ++i) {
    if (i > 0) text += ' ';
    text += kWords[random() % std::size(kWords)];
  }
  return text;
}

// An array of records as applications store them: short and long texts, numbers, flags, lists, inner objects.
std::string make_records() {
  std::mt19937 random(7);
  std::string text = "[";
  while (text.size() < kDocumentSize) {
    if (text.size() > 1) text += ',';
    fmt::format_to(
        std::back_inserter(text),
        R"({{"id":{},"kind":"{}","text":"{}","score":0.{},"pinned":{},"source":null,)"
        R"("tags":["{}","{}"],"place":{{"longitude":-{}.125,"latitude":{}.48213}},"created_at":{}}})",
        random(), random_words(random, 1), random_words(random, 2 + random() % 20), random() % 1000,
        random() % 2 == 0, random_words(random, 1), random_words(random, 2), random() % 180, random() % 90,
        1700000000000000 + random());
  }
  return text + "]";
}

void count_bytes(benchmark::State& state, size_t size) {
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
}

void read_document(benchmark::State& state) {
  const std::string text = make_records();
  for (auto _ : state) benchmark::DoNotOptimize(read_json(text));
  count_bytes(state, text.size());
}
BENCHMARK(read_document)->Unit(benchmark::kMillisecond);

void validate_document(benchmark::State& state) {
  const std::string text = make_records();
  for (auto _ : state) benchmark::DoNotOptimize(find_json_error(text));
  count_bytes(state, text.size());
}
BENCHMARK(validate_document)->Unit(benchmark::kMillisecond);

void write_document(benchmark::State& state) {
  const JsonValue records = *read_json(make_records());
  std::string text;
  for (auto _ : state) {
    text.clear();
    write_json_compact(records, text);
  }
  count_bytes(state, text.size());
}
BENCHMARK(write_document)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vorlane
