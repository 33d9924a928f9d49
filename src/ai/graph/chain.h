#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "ai/graph/belief_graph.h"
#include "json/value.h"

namespace vorlane {

// The checks of a region, in the order of their ids, are one chain: each holds the hash of the one before.

enum class CheckVerdict : uint8_t { Pass, Violation, Drift };
std::string_view to_string(CheckVerdict verdict);

// Whether an action served the goal and kept to its constraints.
struct CoInstantiationCheck {
  Text action_id;
  AtomId goal_ref;
  AtomId self_model_ref;
  bool has_provenance;
  bool constraints_satisfied;
  uint32_t drift_count;  // violations of the run so far
  uint32_t drift_bound;

  // It follows from the last four. Only a stored one that was tampered with says something else.
  CheckVerdict verdict = !has_provenance || !constraints_satisfied ? CheckVerdict::Violation
                         : drift_count > drift_bound               ? CheckVerdict::Drift
                                                                   : CheckVerdict::Pass;

  // These are stamped when it is recorded.
  uint32_t version = kVersion;
  int64_t timestamp_micros = 0;
  Text prev_hash = {};  // empty in the first
  Text this_hash = {};

  static constexpr uint32_t kVersion = 1;

  JsonValue to_payload() const;
  static CoInstantiationCheck from_payload(const JsonValue& payload);
};

// BLAKE3 of all its members but `this_hash`, in hexadecimal.
std::string record_digest(const CoInstantiationCheck& check);

// Appends the check, whoever else appends meanwhile. Its goal and self-model must be there and immutable.
AtomId record_check(const BeliefGraph& graph, CoInstantiationCheck check, AtomId action_atom);

struct ChainBreach {
  AtomId atom;
  std::string reason;
};

struct ChainReport {
  uint64_t total_checks = 0;
  std::vector<ChainBreach> breaches;  // those of atoms and their anchors, then those of hashes

  bool valid() const noexcept { return breaches.empty(); }
};

ChainReport verify_chain(const BeliefGraph& graph);

// As they are stored, sound or not.
std::vector<CoInstantiationCheck> export_audit_trail(const BeliefGraph& graph);

}  // namespace vorlane
