#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "ann/metric.h"

namespace vorlane {

// The metric of a region, which is stored by its name. The vector index numbers them otherwise.
enum class EmbeddingMetric : uint8_t { Cosine, L2, Inner };

std::string_view metric_name(EmbeddingMetric metric) noexcept;  // "cosine", "l2" or "inner"
std::optional<EmbeddingMetric> find_embedding_metric(std::string_view name) noexcept;
Metric to_ann_metric(EmbeddingMetric metric) noexcept;

// What makes vectors comparable.
struct EmbeddingModel {
  std::string id;
  uint16_t dim = 0;
  EmbeddingMetric metric = EmbeddingMetric::Cosine;

  bool operator==(const EmbeddingModel&) const = default;
};

// The id without white space at its ends. An empty one and a placeholder are `Invalid`.
std::string validate_model_id(std::string_view id);

// Throws `DimMismatch`, or `Invalid` for a component that is not finite. The label tells the role of the
// vector: "passage", "query", "stored" or "re-embedded".
void validate_embedding(std::string_view region, uint16_t dim, std::span<const float> vector,
                        std::string_view label);

}  // namespace vorlane
