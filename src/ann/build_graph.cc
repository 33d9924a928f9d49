#include "ann/build_graph.h"

#include <algorithm>

#include "ann/graph/local_graphs.h"
#include "ann/graph/search_graph.h"
#include "ann/linked/linked.h"
#include "ann/points.h"
#include "base/eager.h"
#include "base/error.h"

namespace vorlane {
namespace {

constexpr size_t kDimensionsInStep = unless_eager(128, 2);
constexpr size_t kValuesInStep = 1 << 22;
constexpr size_t kPointsInStep = unless_eager(2048, 16);

PointRange point_range(size_t begin, size_t end) noexcept {
  return {static_cast<uint32_t>(begin), static_cast<uint32_t>(end)};
}

}  // namespace

GraphBuild::GraphBuild(const AnnIndex& index) : index_(index) {
  const Points& points = index_.points();
  const FennoxParams& params = points.params;
  if (index.graph() != nullptr || !params.builds_sq8_codes(points.size())) return;
  graph_ = std::make_shared<SearchGraph>();
  plan_codes();
  if (params.is_graph_index(points.size())) plan_local_graphs();
  if (params.builds_binary_codes() || params.uses_global_graph(points.size(), points.cells.size()))
    stages_.push_back({1, 1, [this](size_t, size_t) { add_linked(index_.points(), *graph_); }});
}

GraphBuild::~GraphBuild() = default;

void GraphBuild::plan_codes() {
  const std::span<const float> vectors = index_.points().vectors;
  const size_t dim = index_.dim();
  Sq8Codes& sq8 = graph_->codes = Sq8Codes::empty(dim);
  sq8.codes.reserve(vectors.size());
  if (!Sq8Codes::are_bytes(vectors)) {
    stages_.push_back({dim, kDimensionsInStep,
                       [=, &sq8](size_t begin, size_t end) { sq8.fit(vectors, begin, end, nullptr); }});
  }
  stages_.push_back({vectors.size(), kValuesInStep / dim * dim, [=, &sq8](size_t begin, size_t end) {
                       sq8.append(vectors.subspan(begin, end - begin), nullptr);
                     }});
}

void GraphBuild::plan_local_graphs() {
  stages_.push_back({1, 1, [this](size_t, size_t) { graph_->copies = Copies(index_.points(), nullptr); }});
  local_graphs_ = std::make_unique<LocalGraphs>(index_.points(), *graph_);
  LocalGraphs& graphs = *local_graphs_;
  const size_t count = index_.size();
  stages_.push_back(
      {count, kPointsInStep, [&](size_t begin, size_t end) { graphs.seed(point_range(begin, end)); }});
  stages_.push_back({graphs.batch_count(), 1, [&](size_t batch, size_t) { graphs.insert(batch); }});
  stages_.push_back(
      {count, kPointsInStep, [&](size_t begin, size_t end) { graphs.emit(point_range(begin, end)); }});
}

void GraphBuild::step(const CancelFlag* cancel) {
  VORLANE_CHECK(!is_done(), "a graph is built only once");
  poll_cancel(cancel);
  const Stage& stage = stages_.front();
  const size_t end = std::min(stage.count, done_ + stage.stride);
  stage.work(done_, end);
  done_ = end;
  if (done_ < stage.count) return;
  stages_.pop_front();
  done_ = 0;
}

std::shared_ptr<AnnIndex> GraphBuild::result() const {
  VORLANE_CHECK(is_done(), "a graph is searched only when it is built");
  return std::make_shared<AnnIndex>(index_.points_, graph_ != nullptr ? graph_ : index_.graph_);
}

}  // namespace vorlane
