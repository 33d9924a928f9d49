#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

#include "ai/graph/belief_graph.h"
#include "llm/replay.h"

namespace vorlane {

// The calls to language models that a region has recorded, from which a run can be replayed.

struct LlmTrace {
  Text request_hash;
  Text model_id;
  JsonValue response;  // as `outcome_json` writes it, though any value is stored
  std::optional<double> cost_usd = {};
  std::optional<JsonValue> prompt = {};  // which one was sent
};

AtomId record_llm_call(const BeliefGraph& graph, const LlmTrace& trace);

// The oldest first, without those that have no response.
std::vector<RecordedCall> load_llm_traces(const BeliefGraph& graph);

// That of the newest.
std::optional<Text> llm_model_id(const BeliefGraph& graph);

// Answers as the recorded model did. It does not need the graph afterwards.
std::shared_ptr<ReplayClient> make_replay_client(const BeliefGraph& graph);

struct KeepLastTraces {
  uint64_t count;
};
struct EvictTracesByAge {
  int64_t older_than_micros;
};
// The newest stay, as long as they have cost no more than this together.
struct EvictTracesByCost {
  double max_cost_usd;
};
using TraceEvictionPolicy = std::variant<KeepLastTraces, EvictTracesByAge, EvictTracesByCost>;

// Erases traces, immutable as they are, and returns how many.
uint64_t evict_traces(const BeliefGraph& graph, const TraceEvictionPolicy& policy);

}  // namespace vorlane
