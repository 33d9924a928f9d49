#pragma once

#include <algorithm>
#include <optional>
#include <span>
#include <vector>

#include "ai/graph/belief_graph.h"

namespace vorlane {

// The tasks of a region, whichever goal they refine. Any status may follow any other.

inline constexpr uint64_t kMaxTasks = 10'000;

struct StoredTask {
  AtomId id;
  Task task;
};

// Nobody checks that the dependencies are tasks: one that is none blocks it for good.
AtomId add_task(const BeliefGraph& graph, const Task& task, std::span<const AtomId> deps, AtomId goal_id);

// These take any atom for a task, if its payload reads as one.
std::optional<Task> get_task(const BeliefGraph& graph, AtomId id);
void update_task(const BeliefGraph& graph, AtomId id, const Task& task);
void set_task_status(const BeliefGraph& graph, AtomId id, TaskStatus status);
void record_task_failure(const BeliefGraph& graph, AtomId id, const Text& error);  // counts an attempt

// These go by the order of the tasks' ids, and refuse a region with more than `kMaxTasks`.
std::vector<StoredTask> tasks(const BeliefGraph& graph);
// The pending ones all of whose dependencies are done.
std::vector<StoredTask> next_unblocked_tasks(const BeliefGraph& graph);
// What supports the tasks that refine the goal: task by task, and the oldest first.
std::vector<Evidence> evidence_for_goal(const BeliefGraph& graph, AtomId goal_id);

inline uint32_t count_tasks(std::span<const StoredTask> all, TaskStatus status) {
  return std::ranges::count(all, status, [](const StoredTask& stored) { return stored.task.status; });
}

}  // namespace vorlane
