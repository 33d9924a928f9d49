#include "mem/embedder.h"

#include "mem/error.h"

namespace vorlane {

EmbeddingModel model_of(const Embedder& embedder) {
  const size_t dim = embedder.dim();
  if (dim == 0) throw invalid("embedding dimension must be at least 1, got 0");
  if (dim > UINT16_MAX)
    throw invalid("embedding dimension must be between 1 and {}, got {}", UINT16_MAX, dim);
  const EmbeddingMetric metric = embedder.metric();
  return {validate_model_id(embedder.model_id()), static_cast<uint16_t>(dim), metric};
}

}  // namespace vorlane
