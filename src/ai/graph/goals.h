#pragma once

#include <optional>

#include "ai/graph/belief_graph.h"

namespace vorlane {

// A goal never changes, so that checks can be anchored to it. Its status is a record of its own.

AtomId add_goal(const BeliefGraph& graph, const Goal& goal);

// Takes any atom whose payload reads as a goal.
std::optional<Goal> get_goal(const BeliefGraph& graph, AtomId id);

void set_goal_status(const BeliefGraph& graph, AtomId goal_id, GoalStatus status);
std::optional<GoalStatus> get_goal_status(const BeliefGraph& graph, AtomId goal_id);

// Whether the action refines the goal, and that is immutable.
bool has_provenance(const BeliefGraph& graph, AtomId action_atom, AtomId goal_ref);

}  // namespace vorlane
