#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/cancel.h"
#include "base/secret.h"
#include "mem/embedding_model.h"

namespace vorlane {

// The vector of a text gives the text away, so it is wiped like one.
using Embedding = SecretVector<float>;

// Turns texts into vectors. Several threads may call it at once, and none of them holds a lock of the engine
// meanwhile. It fails with an EmbedError. The flag may be null.
class Embedder {
 public:
  virtual ~Embedder() = default;

  virtual size_t dim() const = 0;
  virtual EmbeddingMetric metric() const = 0;
  virtual std::string model_id() const = 0;

  // One vector for each text, in their order.
  virtual std::vector<Embedding> embed(std::span<const std::string_view> texts,
                                       const std::shared_ptr<CancelFlag>& cancel) = 0;

  // The same for texts that are searched with, not stored.
  virtual std::vector<Embedding> embed_queries(std::span<const std::string_view> texts,
                                               const std::shared_ptr<CancelFlag>& cancel) {
    return embed(texts, cancel);
  }
};

// Asks the embedder once, and refuses a dimension or an id that no region can have.
EmbeddingModel model_of(const Embedder& embedder);

// Scores passages against a query. It is called as an Embedder is.
class Reranker {
 public:
  virtual ~Reranker() = default;

  virtual std::string model_id() const = 0;

  // One score for each passage, in their order; higher is more relevant.
  virtual std::vector<float> rerank(std::string_view query, std::span<const std::string_view> passages,
                                    const std::shared_ptr<CancelFlag>& cancel) = 0;
};

}  // namespace vorlane
