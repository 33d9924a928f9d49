#include "ai/graph/chain.h"

#include <unordered_map>

#include "ai/graph/payload.h"
#include "ai/graph/store.h"
#include "base/bytes.h"
#include "base/clock.h"
#include "base/hex.h"
#include "crypto/blake3.h"

namespace vorlane {
namespace {

// In the order of CheckVerdict.
constexpr std::string_view kVerdictWords[] = {"pass", "violation", "drift"};

void append_sized(std::string& bytes, std::string_view text) {
  append_le<uint64_t>(bytes, text.size());
  bytes += text;
}

enum class Anchor : uint8_t { Missing, Mutable, Sound };

Anchor inspect_anchor(const RegionView& view, AtomId id) {
  const std::vector<StoredAtom> atoms = read_atoms(view, {&id, 1}, AtomDetail::Facts, wall_clock_micros());
  if (atoms.empty()) return Anchor::Missing;
  return atoms.front().facts().immutable ? Anchor::Sound : Anchor::Mutable;
}

// Gives the reason to refuse the check, if there is one.
std::optional<GraphError> find_unsound_anchor(const RegionView& view, const CoInstantiationCheck& check) {
  if (const Anchor goal = inspect_anchor(view, check.goal_ref); goal != Anchor::Sound)
    return GraphError(goal == Anchor::Missing ? GraphError::GoalNotFound : GraphError::GoalMutable,
                      check.goal_ref);
  if (const Anchor self = inspect_anchor(view, check.self_model_ref); self != Anchor::Sound)
    return GraphError(self == Anchor::Missing ? GraphError::SelfModelNotFound : GraphError::SelfModelMutable,
                      check.self_model_ref);
  return std::nullopt;
}

// Where the chain of each region ended when somebody last looked, so that nobody has to go through all of it.
// A wrong entry only costs time. The lock of the memory graph guards it.
struct ChainEnds {
  std::unordered_map<int64_t, AtomId> by_region;
};

Text newest_hash(const RegionWrite& write) {
  AtomId& end = write.database().attachments().get<ChainEnds>().by_region[write.region().id];
  std::optional<AtomHit> newest = newest_record(write, record_kind::kAudit, end - 1);
  if (!newest && end != 0) newest = newest_record(write, record_kind::kAudit);
  if (!newest) return {};
  end = newest->id;
  return CoInstantiationCheck::from_payload(newest->payload).this_hash;
}

// Takes the records of a chain one after the other.
class ChainReplay {
 public:
  explicit ChainReplay(const RegionView& view) noexcept : view_(view) {}

  void add(StoredAtom& record) {
    const AtomId id = record.id();
    const auto check = CoInstantiationCheck::from_payload(record.payload());
    ++report_.total_checks;
    if (!record.facts().immutable) report_.breaches.push_back({id, "audit atom is not immutable"});
    test_anchor(id, "goal", check.goal_ref);
    test_anchor(id, "self-model", check.self_model_ref);
    if (check.prev_hash != last_hash_) of_hashes_.push_back({id, "prev_hash does not link to predecessor"});
    if (check.this_hash != record_digest(check))
      of_hashes_.push_back({id, "this_hash does not match recomputed hash"});
    last_hash_ = check.this_hash;
  }

  ChainReport finish() && {
    std::ranges::move(of_hashes_, std::back_inserter(report_.breaches));
    return std::move(report_);
  }

 private:
  void test_anchor(AtomId record, std::string_view role, AtomId id) {
    auto anchor = anchors_.find(id);
    if (anchor == anchors_.end()) anchor = anchors_.emplace(id, inspect_anchor(view_, id)).first;
    if (anchor->second == Anchor::Sound) return;
    report_.breaches.push_back(
        {record, fmt::format("{} anchor {} is {}", role, id,
                             anchor->second == Anchor::Missing ? "missing" : "mutable")});
  }

  const RegionView& view_;
  std::unordered_map<AtomId, Anchor> anchors_;
  Text last_hash_;  // as it is stored, so that one changed record is one breach
  ChainReport report_;
  std::vector<ChainBreach> of_hashes_;
};

}  // namespace

std::string_view to_string(CheckVerdict verdict) { return kVerdictWords[static_cast<size_t>(verdict)]; }

JsonValue CoInstantiationCheck::to_payload() const {
  return JsonObject{{"version", version},
                    {"action_id", action_id},
                    {"goal_ref", goal_ref},
                    {"self_model_ref", self_model_ref},
                    {"has_provenance", has_provenance},
                    {"constraints_satisfied", constraints_satisfied},
                    {"verdict", to_string(verdict)},
                    {"drift_count", drift_count},
                    {"drift_bound", drift_bound},
                    {"timestamp_micros", timestamp_micros},
                    {"prev_hash", prev_hash},
                    {"this_hash", this_hash}};
}

CoInstantiationCheck CoInstantiationCheck::from_payload(const JsonValue& payload) {
  const RequiredMembers required(record_kind::kAudit, payload);
  return {.action_id = required.string("action_id"),
          .goal_ref = required.integer("goal_ref"),
          .self_model_ref = required.integer("self_model_ref"),
          .has_provenance = find_boolean(payload, "has_provenance").value_or(false),
          .constraints_satisfied = find_boolean(payload, "constraints_satisfied").value_or(false),
          .drift_count = count_or_zero(payload, "drift_count"),
          .drift_bound = count_or_zero(payload, "drift_bound"),
          .verdict = required.word<CheckVerdict>("verdict", kVerdictWords),
          .version = count_or_zero(payload, "version"),
          .timestamp_micros = find_integer<int64_t>(payload, "timestamp_micros").value_or(0),
          .prev_hash = string_or_empty(payload, "prev_hash"),
          .this_hash = string_or_empty(payload, "this_hash")};
}

std::string record_digest(const CoInstantiationCheck& check) {
  std::string bytes;
  append_le<uint32_t>(bytes, check.version);
  append_sized(bytes, check.action_id);
  append_le<int64_t>(bytes, check.goal_ref);
  append_le<int64_t>(bytes, check.self_model_ref);
  append_le<uint8_t>(bytes, check.has_provenance);
  append_le<uint8_t>(bytes, check.constraints_satisfied);
  append_le<uint8_t>(bytes, static_cast<uint8_t>(check.verdict));
  append_le<uint32_t>(bytes, check.drift_count);
  append_le<uint32_t>(bytes, check.drift_bound);
  append_le<int64_t>(bytes, check.timestamp_micros);
  append_sized(bytes, check.prev_hash);
  return to_hex(view(Blake3().add(bytes).finish<32>()));
}

AtomId record_check(const BeliefGraph& graph, CoInstantiationCheck check, AtomId action_atom) {
  const auto inspect = [&](const RegionView& view) { return find_unsound_anchor(view, check); };
  if (const std::optional<GraphError> refusal = read_graph(graph, inspect)) throw *refusal;

  NewAtom atom{.kind = record_kind::kAudit,
               .text = check.action_id,
               .confidence = check.verdict == CheckVerdict::Pass ? 1.0F : 0.0F,
               .immutable = true};
  return write_record(graph, atom, [&](RegionWrite& write, const PreparedAtom& record) {
    check.version = CoInstantiationCheck::kVersion;
    check.timestamp_micros = wall_clock_micros();
    check.prev_hash = newest_hash(write);
    check.this_hash = record_digest(check);
    atom.payload = check.to_payload();
    return store(write, record,
                 {{{action_atom, EdgeKind::DerivedFrom}, {check.goal_ref, EdgeKind::Refines}}});
  });
}

ChainReport verify_chain(const BeliefGraph& graph) {
  return read_graph(graph, [](const RegionView& view) {
    ChainReplay replay(view);
    visit_all_records(view, record_kind::kAudit, [&](StoredAtom& record) { replay.add(record); });
    return std::move(replay).finish();
  });
}

std::vector<CoInstantiationCheck> export_audit_trail(const BeliefGraph& graph) {
  return read_graph(graph, [](const RegionView& view) {
    std::vector<CoInstantiationCheck> checks;
    visit_all_records(view, record_kind::kAudit, [&](StoredAtom& record) {
      checks.push_back(CoInstantiationCheck::from_payload(record.payload()));
    });
    return checks;
  });
}

}  // namespace vorlane
