// The index for vectors beside hnswlib, with the same threads and the same clustered vectors. ANN_POINTS in
// the environment says how many there are.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdlib>
#include <map>
#include <memory>
#include <random>
#include <vector>

#include "ann/index.h"
#include "base/worker_pool.h"
#include "hnsw/hnsw.h"

namespace vorlane {
namespace {

constexpr size_t kNeighbours = 10;
constexpr size_t kQueries = 300;

// Like embeddings, the points of a cluster vary in far fewer directions than they have dimensions.
class Clusters {
 public:
  explicit Clusters(size_t dim) : dim_(dim), centres_(draw(kCount * dim)), axes_(draw(kAxes * dim)) {}

  std::vector<float> next() {
    const size_t cluster = random_() % kCount;
    std::vector<float> vector(&centres_[cluster * dim_], &centres_[cluster * dim_] + dim_);
    for (size_t axis = 0; axis < kAxesOfOne; ++axis) {
      const float* direction = &axes_[(cluster * 7 + axis) % kAxes * dim_];
      const float weight = 0.2F * normal_(random_);
      for (float& value : vector) value += weight * *direction++;
    }
    return vector;
  }

 private:
  static constexpr size_t kCount = 100, kAxes = 256, kAxesOfOne = 32;

  std::vector<float> draw(size_t count) {
    std::vector<float> values(count);
    for (float& value : values) value = normal_(random_);
    return values;
  }

  std::mt19937 random_;
  std::normal_distribution<float> normal_;
  size_t dim_;
  std::vector<float> centres_, axes_;
};

struct Data {
  explicit Data(uint16_t dim) : rows(dim, 0) {
    const char* wanted = std::getenv("ANN_POINTS");
    const size_t count = wanted != nullptr ? std::strtoul(wanted, nullptr, 10) : 100'000;
    Clusters clusters(dim);
    for (size_t i = 0; i < count; ++i) rows.add(static_cast<int64_t>(i), clusters.next());
    exact = make_index(Metric::L2);
    for (size_t i = 0; i < kQueries; ++i) {
      queries.push_back(clusters.next());
      answers.push_back(exact->search(queries.back(), {.k = kNeighbours}));
    }
  }

  std::shared_ptr<AnnIndex> make_index(Metric metric) const {
    AnnRows copy(rows.dim, 0);
    copy.reserve(rows.ids.size());
    copy.ids = rows.ids;
    copy.vectors.assign(rows.vectors.begin(), rows.vectors.end());
    return AnnIndex::make(std::move(copy), metric, nullptr);
  }

  const AnnIndex& ours() {
    if (graph == nullptr) graph = exact->with_graph(nullptr);
    return *graph;
  }

  Hnsw& theirs() {
    if (hnsw != nullptr) return *hnsw;
    hnsw = std::make_unique<Hnsw>(rows.dim, rows.ids.size());
    hnsw->add(rows.vectors.data(), 0);
    parallel_for(rows.ids.size() - 1, [&](size_t i) { hnsw->add(&rows.vectors[(i + 1) * rows.dim], i + 1); });
    return *hnsw;
  }

  AnnRows rows;
  std::vector<std::vector<float>> queries;
  std::vector<std::vector<Neighbour>> answers;
  std::shared_ptr<AnnIndex> exact, graph;
  std::unique_ptr<Hnsw> hnsw;
};

Data& data_of(const benchmark::State& state) {
  static std::map<int64_t, Data> all;
  return all.try_emplace(state.range(0), static_cast<uint16_t>(state.range(0))).first->second;
}

// search(query) gives the rows that it finds.
template <class Search>
void run_searches(benchmark::State& state, const Data& data, Search search) {
  size_t next = 0, hits = 0;
  for (auto _ : state) {
    const size_t query = next++ % kQueries;
    for (const int64_t row : search(data.queries[query]))
      hits += std::ranges::count(data.answers[query], row, &Neighbour::row);
  }
  state.SetItemsProcessed(state.iterations());
  state.counters["recall"] = static_cast<double>(hits) / static_cast<double>(next * kNeighbours);
}

// On all cores: the bytes a second are those of one.
void exact_search(benchmark::State& state) {
  const Data& data = data_of(state);
  const auto index = data.make_index(static_cast<Metric>(state.range(1)));
  for (auto _ : state) benchmark::DoNotOptimize(index->search(data.queries[0], {.k = kNeighbours}));
  state.SetBytesProcessed(state.iterations() *
                          static_cast<int64_t>(data.rows.vectors.size() * sizeof(float)));
}

void build_graph(benchmark::State& state) {
  Data& data = data_of(state);
  for (auto _ : state) data.ours();
}

void build_graph_hnswlib(benchmark::State& state) {
  Data& data = data_of(state);
  for (auto _ : state) data.theirs();
}

void search_graph(benchmark::State& state) {
  Data& data = data_of(state);
  const AnnIndex& index = data.ours();
  run_searches(state, data, [&](const std::vector<float>& query) {
    std::vector<int64_t> rows;
    for (const Neighbour& found : index.search(query, {.k = kNeighbours, .ef = state.range(1)}))
      rows.push_back(found.row);
    return rows;
  });
}

void search_graph_hnswlib(benchmark::State& state) {
  Data& data = data_of(state);
  Hnsw& hnsw = data.theirs();
  run_searches(state, data, [&](const std::vector<float>& query) {
    return hnsw.search(query.data(), kNeighbours, static_cast<size_t>(state.range(1)));
  });
}

void once_for_each_dimension(benchmark::internal::Benchmark* benchmark) {
  benchmark->Arg(128)->Arg(768)->Iterations(1)->MeasureProcessCPUTime()->Unit(benchmark::kSecond);
}

BENCHMARK(exact_search)
    ->ArgNames({"dim", "metric"})
    ->ArgsProduct({{128, 768}, {0, 1, 2}})
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(build_graph)->Apply(once_for_each_dimension);
BENCHMARK(build_graph_hnswlib)->Apply(once_for_each_dimension);
BENCHMARK(search_graph)->ArgNames({"dim", "ef"})->ArgsProduct({{128, 768}, {12, 16, 24, 128}});
BENCHMARK(search_graph_hnswlib)->ArgNames({"dim", "ef"})->ArgsProduct({{128, 768}, {32, 48, 96, 160}});

}  // namespace
}  // namespace vorlane
