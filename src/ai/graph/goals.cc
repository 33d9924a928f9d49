#include "ai/graph/goals.h"

#include "ai/graph/payload.h"
#include "ai/graph/store.h"
#include "base/clock.h"
#include "mem/read/fetch.h"
#include "mem/write/update_payload.h"

namespace vorlane {
namespace {

JsonArray json_strings(const std::vector<Text>& texts) { return JsonArray(texts.begin(), texts.end()); }

std::optional<AtomHit> find_status_record(const RegionView& view, AtomId goal_id) {
  std::vector<AtomHit> atoms = query_atoms(view, {.kind = std::string(record_kind::kGoalStatus),
                                                  .payload_filter = JsonObject{{"goal_ref", goal_id}},
                                                  .limit = 1});
  if (atoms.empty()) return std::nullopt;
  return std::move(atoms.front());
}

// Nothing when the goal has no status yet.
std::optional<AtomId> rewrite_status(RegionWrite& write, AtomId goal_id, const JsonValue& payload) {
  const std::optional<AtomHit> record = find_status_record(write, goal_id);
  if (!record) return std::nullopt;
  update_payload(write, record->id, payload);
  return record->id;
}

}  // namespace

AtomId add_goal(const BeliefGraph& graph, const Goal& goal) {
  return add_record(graph,
                    {.kind = record_kind::kGoal,
                     .text = goal.prompt,
                     .payload = JsonObject{{"prompt", goal.prompt},
                                           {"acceptance_criteria", json_strings(goal.acceptance_criteria)},
                                           {"constraints", json_strings(goal.constraints)},
                                           {"target", json_or_null(goal.target)}},
                     .immutable = true});
}

std::optional<Goal> get_goal(const BeliefGraph& graph, AtomId id) {
  const std::optional<AtomHit> record = find_record(graph, id);
  if (!record) return std::nullopt;
  const JsonValue& payload = record->payload;
  return Goal{.prompt = RequiredMembers(record_kind::kGoal, payload).string("prompt"),
              .acceptance_criteria = strings_among(payload, "acceptance_criteria"),
              .constraints = strings_among(payload, "constraints"),
              .target = find_string(payload, "target")};
}

// Only the first status needs the embedder. Somebody else may have written one by the time that has answered.
void set_goal_status(const BeliefGraph& graph, AtomId goal_id, GoalStatus status) {
  const JsonValue payload = JsonObject{
      {"goal_ref", goal_id}, {"status", to_string(status)}, {"timestamp_micros", wall_clock_micros()}};
  const auto find = [&](const RegionView& view) { return find_status_record(view, goal_id); };
  const auto rewrite = [&](RegionWrite& write) { return rewrite_status(write, goal_id, payload); };
  if (read_graph(graph, find) && write_graph(graph, rewrite)) return;

  write_record(graph, {.kind = record_kind::kGoalStatus, .text = to_string(status), .payload = payload},
               [&](RegionWrite& write, const PreparedAtom& record) {
                 const std::optional<AtomId> rewritten = rewrite(write);
                 return rewritten ? StoredRecord{*rewritten}
                                  : store(write, record, {{{goal_id, EdgeKind::DerivedFrom}}});
               });
}

std::optional<GoalStatus> get_goal_status(const BeliefGraph& graph, AtomId goal_id) {
  const auto record =
      read_graph(graph, [&](const RegionView& view) { return find_status_record(view, goal_id); });
  if (!record) return std::nullopt;
  const RequiredMembers required(record_kind::kGoalStatus, record->payload);
  required.integer("goal_ref");  // the filter also matches 1.0 for 1
  return required.word<GoalStatus>("status", kGoalStatusWords);
}

bool has_provenance(const BeliefGraph& graph, AtomId action_atom, AtomId goal_ref) {
  return read_graph(graph, [&](const RegionView& view) {
    if (all_edges(view, std::vector{action_atom}, std::vector{goal_ref}, EdgeKind::Refines).empty())
      return false;
    const std::optional<AtomHit> goal = find_record(view, goal_ref);
    return goal && goal->immutable;
  });
}

}  // namespace vorlane
