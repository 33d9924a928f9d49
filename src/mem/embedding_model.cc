#include "mem/embedding_model.h"

#include <algorithm>
#include <cmath>

#include "base/ascii.h"
#include "base/utf8.h"
#include "mem/error.h"

namespace vorlane {
namespace {

struct MetricFacts {
  std::string_view name;
  Metric ann_metric;
};

// In the order of EmbeddingMetric.
constexpr MetricFacts kMetrics[] = {{"cosine", Metric::Cosine}, {"l2", Metric::L2}, {"inner", Metric::Inner}};

}  // namespace

std::string_view metric_name(EmbeddingMetric metric) noexcept {
  return kMetrics[static_cast<size_t>(metric)].name;
}

std::optional<EmbeddingMetric> find_embedding_metric(std::string_view name) noexcept {
  const auto* found = std::ranges::find(kMetrics, name, &MetricFacts::name);
  if (found == std::end(kMetrics)) return std::nullopt;
  return static_cast<EmbeddingMetric>(found - kMetrics);
}

Metric to_ann_metric(EmbeddingMetric metric) noexcept {
  return kMetrics[static_cast<size_t>(metric)].ann_metric;
}

std::string validate_model_id(std::string_view id) {
  id = trim_white_space(id);
  if (id.empty()) throw invalid("model id must not be empty");
  if (equals_ignore_case(id, "unknown") || equals_ignore_case(id, "default"))
    throw invalid("model id '{}' is a placeholder; supply the embedder's stable model id", id);
  return std::string(id);
}

void validate_embedding(std::string_view region, uint16_t dim, std::span<const float> vector,
                        std::string_view label) {
  if (vector.size() != dim) throw MemError(MemError::DimMismatch, region, dim, vector.size());
  const auto wrong = std::ranges::find_if(vector, [](float component) { return !std::isfinite(component); });
  if (wrong != vector.end())
    throw invalid("{} embedding for region '{}' has a non-finite component at index {}", label, region,
                  wrong - vector.begin());
}

}  // namespace vorlane
