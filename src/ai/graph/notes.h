#pragma once

#include <cstdint>
#include <vector>

#include "ai/graph/belief_graph.h"
#include "mem/atoms/atom_hit.h"
#include "mem/erase/evict.h"
#include "mem/search/recall_query.h"

namespace vorlane {

// What an agent notes on its way, recalls later and forgets in the end.

AtomId add_hypothesis(const BeliefGraph& graph, const Hypothesis& hypothesis, AtomId refines_goal);
AtomId add_evidence(const BeliefGraph& graph, const Evidence& evidence, AtomId supports);
AtomId add_reflection(const BeliefGraph& graph, const Reflection& reflection, AtomId about);

std::vector<AtomHit> recall_relevant(const BeliefGraph& graph, const Text& query, uint64_t k,
                                     const RecallContext& context);

// As evict(), but it refuses to purge a region that has checks, a self-model or verified artifacts.
uint64_t evict_guarded(const BeliefGraph& graph, const EvictionPolicy& policy);

}  // namespace vorlane
