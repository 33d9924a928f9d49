#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "ai/graph/records.h"

namespace vorlane {

class MemoryEngine;

// What an agent believes and wants, as atoms and edges of one region. The handle keeps the engine open and
// checks nothing; the operations are functions over it, in the files beside this one. Any thread may call
// them.
class BeliefGraph {
 public:
  BeliefGraph(std::shared_ptr<MemoryEngine> engine, std::string region)
      : engine_(std::move(engine)), region_(std::move(region)) {}

  MemoryEngine& engine() const noexcept { return *engine_; }
  const std::shared_ptr<MemoryEngine>& share_engine() const noexcept { return engine_; }
  const std::string& region() const noexcept { return region_; }

  // The version of the self-model that this handle has seen first or written last. It does not follow what
  // others write, so that nobody supersedes a version that he has not read.
  std::optional<AtomId> known_self_model() const noexcept {
    const AtomId id = known_self_model_;
    return id == kNone ? std::nullopt : std::optional(id);
  }
  void note_written_self_model(AtomId id) const noexcept { known_self_model_ = id; }
  void note_seen_self_model(AtomId id) const noexcept {
    AtomId none = kNone;
    known_self_model_.compare_exchange_strong(none, id);
  }

 private:
  static constexpr AtomId kNone = 0;  // ids begin with 1

  const std::shared_ptr<MemoryEngine> engine_;
  const std::string region_;
  mutable std::atomic<AtomId> known_self_model_ = kNone;
};

}  // namespace vorlane
