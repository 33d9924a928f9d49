#include "ai/graph/tasks.h"

#include <algorithm>

#include "ai/graph/payload.h"
#include "ai/graph/store.h"
#include "base/clock.h"
#include "base/sort.h"
#include "mem/read/fetch.h"
#include "mem/write/update_payload.h"

namespace vorlane {
namespace {

JsonValue task_payload(const Task& task) {
  return JsonObject{{"description", task.description},
                    {"status", to_string(task.status)},
                    {"attempts", task.attempts},
                    {"last_error", json_or_null(task.last_error)}};
}

Task read_task(const JsonValue& payload) {
  const RequiredMembers required(record_kind::kTask, payload);
  return {.description = required.string("description"),
          .status = required.word<TaskStatus>("status", kTaskStatusWords),
          .attempts = count_or_zero(payload, "attempts"),
          .last_error = find_string(payload, "last_error")};
}

// Nobody writes between the reading and the writing.
void change_task(const BeliefGraph& graph, AtomId id, const std::function<void(Task&)>& change) {
  write_graph(graph, [&](RegionWrite& write) {
    const std::optional<AtomHit> record = find_record(write, id);
    if (!record) throw GraphError(GraphError::TaskNotFound, id);
    Task task = read_task(record->payload);
    change(task);
    update_payload(write, id, task_payload(task));
  });
}

std::vector<StoredTask> read_tasks(const RegionView& view) {
  const std::vector<AtomHit> records =
      query_atoms(view, {.kind = std::string(record_kind::kTask), .limit = kMaxTasks + 1});
  if (records.size() > kMaxTasks) throw GraphError(GraphError::TooManyAtoms, kMaxTasks, record_kind::kTask);
  std::vector<StoredTask> all;
  for (const AtomHit& record : records) all.push_back({record.id, read_task(record.payload)});
  return all;
}

std::vector<AtomId> ids_with_status(const std::vector<StoredTask>& all, TaskStatus status) {
  std::vector<AtomId> ids;
  for (const auto& [id, task] : all)
    if (task.status == status) ids.push_back(id);
  return ids;
}

// From the side of the tasks, since every check of the goal refines it too.
std::vector<AtomId> tasks_of_goal(const RegionView& view, AtomId goal_id) {
  std::vector<AtomId> all, refining;
  for (const StoredTask& stored : read_tasks(view)) all.push_back(stored.id);
  for (const EdgeRecord& edge : all_edges(view, all, std::nullopt, EdgeKind::Refines))
    if (edge.dst == goal_id) refining.push_back(edge.src);
  return refining;
}

// Task by task.
std::vector<AtomId> atoms_derived_from(const RegionView& view, const std::vector<AtomId>& task_ids) {
  std::vector<EdgeRecord> edges = all_edges(view, std::nullopt, task_ids, EdgeKind::DerivedFrom);
  stable_sort_by_moving(
      edges, [](const EdgeRecord& a, const EdgeRecord& b) { return a.dst < b.dst; }, view.cancel());
  std::vector<AtomId> ids;
  for (const EdgeRecord& edge : edges) ids.push_back(edge.src);
  return ids;
}

}  // namespace

AtomId add_task(const BeliefGraph& graph, const Task& task, std::span<const AtomId> deps, AtomId goal_id) {
  std::vector<EdgeTo> edges;
  for (const AtomId dependency : deps) edges.push_back({dependency, EdgeKind::DependsOn});
  edges.push_back({goal_id, EdgeKind::Refines});
  return add_record(
      graph, {.kind = record_kind::kTask, .text = task.description, .payload = task_payload(task)}, edges);
}

std::optional<Task> get_task(const BeliefGraph& graph, AtomId id) {
  const std::optional<AtomHit> record = find_record(graph, id);
  if (!record) return std::nullopt;
  return read_task(record->payload);
}

void update_task(const BeliefGraph& graph, AtomId id, const Task& task) {
  update_atom_payload(graph.engine(), graph.region(), id, task_payload(task));
}

void set_task_status(const BeliefGraph& graph, AtomId id, TaskStatus status) {
  change_task(graph, id, [&](Task& task) { task.status = status; });
}

void record_task_failure(const BeliefGraph& graph, AtomId id, const Text& error) {
  change_task(graph, id, [&](Task& task) {
    task.status = TaskStatus::Failed;
    if (task.attempts < UINT32_MAX) ++task.attempts;
    task.last_error = error;
  });
}

std::vector<StoredTask> tasks(const BeliefGraph& graph) { return read_graph(graph, read_tasks); }

std::vector<StoredTask> next_unblocked_tasks(const BeliefGraph& graph) {
  return read_graph(graph, [](const RegionView& view) {
    std::vector<StoredTask> all = read_tasks(view);
    const std::vector<AtomId> done = ids_with_status(all, TaskStatus::Done);
    std::vector<AtomId> blocked;  // in ascending order, as the edges come
    for (const EdgeRecord& edge :
         all_edges(view, ids_with_status(all, TaskStatus::Pending), std::nullopt, EdgeKind::DependsOn))
      if (!std::ranges::binary_search(done, edge.dst)) blocked.push_back(edge.src);
    std::erase_if(all, [&](const StoredTask& stored) {
      return stored.task.status != TaskStatus::Pending || std::ranges::binary_search(blocked, stored.id);
    });
    return all;
  });
}

std::vector<Evidence> evidence_for_goal(const BeliefGraph& graph, AtomId goal_id) {
  return read_graph(graph, [&](const RegionView& view) {
    const std::vector<AtomId> ids = atoms_derived_from(view, tasks_of_goal(view, goal_id));
    std::vector<StoredAtom> atoms = read_atoms(view, ids, AtomDetail::Content, wall_clock_micros());
    std::vector<Evidence> evidence;
    for (const AtomId id : ids) {
      const auto atom = std::ranges::lower_bound(atoms, id, {}, &StoredAtom::id);
      if (atom != atoms.end() && atom->id() == id && atom->facts().kind == record_kind::kEvidence)
        evidence.push_back({string_or_empty(atom->payload(), "source"), atom->text()});
    }
    return evidence;
  });
}

}  // namespace vorlane
