#pragma once

#include "mem/embedder.h"

namespace vorlane {

// Both need no model and answer the same on every machine. A word is what lies between white space, as it is
// written.

// Counts the words of a text, each in the component that its hash chooses.
class MockEmbedder final : public Embedder {
 public:
  explicit MockEmbedder(size_t dim, EmbeddingMetric metric = EmbeddingMetric::Cosine)
      : dim_(dim), metric_(metric) {}

  size_t dim() const override { return dim_; }
  EmbeddingMetric metric() const override { return metric_; }
  std::string model_id() const override { return "mock-fnv1a-bow-v1"; }
  std::vector<Embedding> embed(std::span<const std::string_view> texts,
                               const std::shared_ptr<CancelFlag>& cancel) override;

 private:
  const size_t dim_;
  const EmbeddingMetric metric_;
};

// Counts the words of a passage that the query has.
class MockReranker final : public Reranker {
 public:
  std::string model_id() const override { return "mock-reranker"; }
  std::vector<float> rerank(std::string_view query, std::span<const std::string_view> passages,
                            const std::shared_ptr<CancelFlag>& cancel) override;
};

}  // namespace vorlane
