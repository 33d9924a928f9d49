#include "ai/graph/self_model.h"

#include <unordered_set>

#include "ai/graph/payload.h"
#include "ai/graph/store.h"
#include "mem/edges/link.h"
#include "mem/read/fetch.h"

namespace vorlane {
namespace {

constexpr uint64_t kMaxVersions = 4096;

using Obstacle = std::function<bool(const RegionView&)>;

// The obstacle is looked for before the embedder is asked, and again when nobody else writes. A version
// without its edge would be a second head, so an edge that is refused undoes it.
AtomId add_version(const BeliefGraph& graph, const SelfModel& self_model, std::optional<AtomId> predecessor,
                   const Obstacle& obstacle, const GraphError& refusal) {
  if (read_graph(graph, obstacle)) throw refusal;
  const NewAtom atom{.kind = record_kind::kSelfModel,
                     .text = self_model.identity,
                     .payload = JsonObject{{"identity", self_model.identity},
                                           {"goal_ref", json_or_null(self_model.goal_ref)}},
                     .immutable = true};
  const AtomId version = write_record(graph, atom, [&](RegionWrite& write, const PreparedAtom& record) {
    if (obstacle(write)) throw refusal;
    const StoredRecord stored = store(write, record);
    if (predecessor) link_atoms(write, {stored.id, *predecessor, EdgeKind::Supersedes});
    return stored;
  });
  graph.note_written_self_model(version);
  return version;
}

std::optional<AtomId> find_head(const RegionView& view) {
  std::vector<AtomId> versions;
  for (const AtomHit& version :
       query_atoms(view, {.kind = std::string(record_kind::kSelfModel), .limit = kMaxVersions}))
    versions.push_back(version.id);
  if (versions.empty()) return std::nullopt;

  std::unordered_set<AtomId> heads(versions.begin(), versions.end());
  for (const EdgeRecord& edge : all_edges(view, std::nullopt, versions, EdgeKind::Supersedes))
    heads.erase(edge.dst);
  if (heads.size() != 1) throw GraphError(GraphError::SelfModelChainCorrupt);
  return *heads.begin();
}

}  // namespace

AtomId set_self_model(const BeliefGraph& graph, const SelfModel& self_model) {
  const auto exists = [](const RegionView& view) {
    return newest_record(view, record_kind::kSelfModel).has_value();
  };
  return add_version(graph, self_model, std::nullopt, exists, GraphError(GraphError::SelfModelExists));
}

AtomId supersede_self_model(const BeliefGraph& graph, const SelfModel& self_model) {
  const std::optional<AtomId> head = current_self_model_id(graph);
  if (!head) throw GraphError(GraphError::NoSelfModel);
  const auto is_superseded = [&](const RegionView& view) {
    return !all_edges(view, std::nullopt, std::vector{*head}, EdgeKind::Supersedes).empty();
  };
  return add_version(graph, self_model, head, is_superseded,
                     GraphError(GraphError::SelfModelSuperseded, *head));
}

std::optional<AtomId> current_self_model_id(const BeliefGraph& graph) {
  if (!graph.known_self_model())
    if (const std::optional<AtomId> head = verify_self_model_chain(graph)) graph.note_seen_self_model(*head);
  return graph.known_self_model();
}

std::optional<SelfModel> current_self_model(const BeliefGraph& graph) {
  const std::optional<AtomId> head = current_self_model_id(graph);
  const std::optional<AtomHit> record = head ? find_record(graph, *head) : std::nullopt;
  if (!record) return std::nullopt;
  return SelfModel{RequiredMembers(record_kind::kSelfModel, record->payload).string("identity"),
                   find_integer<AtomId>(record->payload, "goal_ref")};
}

std::optional<AtomId> verify_self_model_chain(const BeliefGraph& graph) {
  return read_graph(graph, find_head);
}

}  // namespace vorlane
