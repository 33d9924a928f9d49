#pragma once

#include <optional>

#include "ai/graph/belief_graph.h"

namespace vorlane {

// The self-model never changes: a new version supersedes the last. The one that nothing supersedes is the
// head.

// Only the first version of a region.
AtomId set_self_model(const BeliefGraph& graph, const SelfModel& self_model);

// These go by the version that the handle knows. When somebody else has superseded that, the first refuses.
AtomId supersede_self_model(const BeliefGraph& graph, const SelfModel& self_model);
std::optional<AtomId> current_self_model_id(const BeliefGraph& graph);
std::optional<SelfModel> current_self_model(const BeliefGraph& graph);

// The head as it is stored; nothing when there is no version. Throws unless there is exactly one among the
// first 4,096 versions.
std::optional<AtomId> verify_self_model_chain(const BeliefGraph& graph);

}  // namespace vorlane
