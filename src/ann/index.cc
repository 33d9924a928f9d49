#include "ann/index.h"

#include <algorithm>
#include <cmath>

#include "ann/build_graph.h"
#include "ann/error.h"
#include "ann/graph/search_graph.h"
#include "ann/points.h"
#include "ann/search.h"

namespace vorlane {

std::shared_ptr<AnnIndex> AnnIndex::make(AnnRows rows, Metric metric, const CancelFlag* cancel) {
  return make(std::move(rows), FennoxParams{.metric = metric}, cancel);
}

std::shared_ptr<AnnIndex> AnnIndex::make(AnnRows rows, const FennoxParams& params, const CancelFlag* cancel) {
  if (rows.ids.empty()) throw AnnBuildError("ANN build requires at least one row");
  try {
    auto points = std::make_shared<Points>(Points::arrange(std::move(rows), params, cancel));
    return std::make_shared<AnnIndex>(std::move(points), nullptr);
  } catch (const FennoxError& error) {
    throw AnnBuildError(fmt::format("FENNOX rejected the index: {}", error.what()));
  }
}

std::shared_ptr<AnnIndex> AnnIndex::with_graph(const CancelFlag* cancel) const {
  GraphBuild build(*this);
  while (!build.is_done()) build.step(cancel);
  return build.result();
}

bool AnnIndex::would_use_graph(const AnnSearch& how) const {
  return SearchRoute(*points_, how).strategy == SearchRoute::Walk;
}

std::vector<Neighbour> AnnIndex::search(std::span<const float> query, const AnnSearch& how) const {
  if (query.size() != dim())
    throw FennoxError(FennoxError::InvalidInput, "query dimension {} does not match index dimension {}",
                      query.size(), dim());
  check_vector_values(query, dim(), "query");
  const SearchRoute route(*points_, how);
  if (route.k == 0) return {};

  SecretVector<float> vector(query.begin(), query.end());
  if (metric() == Metric::Cosine) normalize(vector);
  const std::vector<Scored> found =
      find_nearest(VectorQuery(*points_, vector, how.hidden, how.cancel), graph(), route);

  std::vector<Neighbour> neighbours;
  neighbours.reserve(found.size());
  for (const Scored scored : found) {
    const float distance = metric() == Metric::L2 ? std::sqrt(scored.distance()) : scored.distance();
    neighbours.push_back({points_->ids[scored.point()], distance});
  }
  return neighbours;
}

void AnnIndex::wipe(std::span<const int64_t> rows) {
  Points& points = *points_;
  for (const int64_t row : rows) {
    const auto point = points.find(row);
    if (!point) continue;
    OPENSSL_cleanse(&points.vectors[size_t{*point} * dim()], dim() * sizeof(float));
    if (!points.norms.empty()) points.norms[*point] = 0;
    points.wiped.resize(size());
    points.wiped[*point] = true;
  }
  if (!points.wiped.empty()) graph_ = nullptr;
}

std::span<const float> AnnIndex::vector_of(int64_t row) const {
  const auto point = points_->find(row);
  return point ? points_->vector(*point) : std::span<const float>();
}

void AnnIndex::copy_rows_to(AnnRows& rows, std::span<const int64_t> hidden) const {
  const Points& points = *points_;
  for (const uint32_t point : points.by_id) {
    if (points.is_wiped(point) || std::ranges::binary_search(hidden, points.ids[point])) continue;
    const auto codes = points.cells.values(points.cells.cell_of(point));
    rows.add(points.ids[point], points.vector(point), rows.attributes.empty() ? codes.first(0) : codes);
  }
}

Metric AnnIndex::metric() const noexcept { return points_->params.metric; }
uint16_t AnnIndex::dim() const noexcept { return points_->dim; }
size_t AnnIndex::size() const noexcept { return points_->size(); }

size_t AnnIndex::memory_size() const noexcept {
  const Points& points = *points_;
  return points.vectors.size() * sizeof(float) + points.norms.size() * sizeof(double) +
         size() * (sizeof(int64_t) + sizeof(uint32_t)) + points.cells.memory_size() +
         (graph_ != nullptr ? graph_->memory_size() : 0);
}

}  // namespace vorlane
