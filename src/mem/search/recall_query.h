#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/text.h"
#include "json/value.h"
#include "mem/edges/edge.h"
#include "mem/embedder.h"

namespace vorlane {

// What each signal counts in the relevance of an atom. Any finite numbers will do, negative ones too.
struct FusionWeights {
  float semantic = 0.45F;
  float keyword = 0.20F;
  float recency = 0.20F;
  float importance = 0.15F;
};

// Ranks by distance alone.
inline constexpr FusionWeights kSemanticWeights = {1, 0, 0, 0};

// Adds to the ranked hits the atoms that their edges lead to.
struct GraphExpand {
  std::vector<EdgeKind> edge_kinds = {};  // empty: all
  uint64_t depth = 1;
  uint64_t max_nodes = 10'000;  // the recall fails when the walk meets more
};

// What one recall asks. It needs a text or an embedding.
struct RecallQuery {
  std::optional<Text> text = {};            // for keywords and the reranker, and embedded unless there is
  std::optional<Embedding> embedding = {};  // this
  uint64_t k = 10;
  std::vector<std::string> kinds = {};           // empty: all
  std::optional<JsonValue> payload_filter = {};  // what a payload must contain
  FusionWeights weights = {};
  std::optional<int64_t> as_of_micros = {};  // from when ages count; expiry always goes by the clock
  std::optional<GraphExpand> graph_expand = {};
  bool include_superseded = false;

  bool wants_kind(std::string_view kind) const noexcept;
};

// How many varied hits `recall_mmr` picks among the `k` of its query.
struct MmrOptions {
  uint64_t k = 4;
  float lambda_mult = 0.5F;  // 1: relevance alone counts, 0: variety alone
};

// Settings that an agent lays over each of its queries.
struct RecallContext {
  // What was learned, whenever that was: the same question gets the same answer later.
  static RecallContext narrative();

  std::vector<std::string> kinds = {};
  FusionWeights weights = {};
  std::optional<int64_t> as_of_micros = {};
  std::optional<GraphExpand> graph_expand = {};
  std::optional<JsonValue> payload_filter = {};
};

// The query with the weights of the context, and with whatever else that does not leave empty.
RecallQuery apply_recall_context(const RecallContext& context, RecallQuery query);

}  // namespace vorlane
