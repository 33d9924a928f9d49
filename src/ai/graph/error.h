#pragma once

#include <cstdint>
#include <string>

#include "base/error.h"
#include "base/error_text.h"

namespace vorlane {

// What a belief graph refuses; failures of the memory engine pass through it as they are. The fields of each
// kind stand beside its name, in the order in which the constructor takes them.
class GraphError : public Error {
 public:
  enum Kind : uint8_t {
    MalformedPayload,  // kind of record, detail
    TaskNotFound,      // atom
    TooManyAtoms,      // limit, kind of record
    SelfModelExists,
    NoSelfModel,
    SelfModelNotFound,  // atom
    GoalNotFound,       // atom
    GoalMutable,        // atom
    SelfModelMutable,   // atom
    SelfModelChainCorrupt,
    SelfModelSuperseded,  // atom
    EvictionRefused,
    NoLlmTraces,
    CandidateNotFound,  // atom
  };

  template <class... Fields>
  explicit GraphError(Kind kind, const Fields&... fields)
      : Error(fill_error_text(kMessages[kind], fmt::make_format_args(fields...))), kind_(kind) {}

  Kind kind() const noexcept { return kind_; }

 private:
  static constexpr const char* kMessages[] = {
      "malformed {} payload: {}",
      "task {} not found",
      "belief graph exceeds {} {} atoms",
      "a self-model already exists; it is write-once (use supersede_self_model)",
      "no self-model exists to supersede; call set_self_model first",
      "self-model {} not found",
      "goal {} not found",
      "goal {} is mutable; co-instantiation anchors must be immutable",
      "self-model {} is mutable; co-instantiation anchors must be immutable",
      "self-model version chain is not single-headed (corruption)",
      "self-model {} is already superseded; cannot branch",
      "eviction refused: PurgeRegion would destroy the audit/self-model chain (pass force=true)",
      "no llm_trace atoms recorded to replay",
      "candidate atom {} not found",
  };
  static_assert(std::size(kMessages) == CandidateNotFound + 1);

  Kind kind_;
};

}  // namespace vorlane
