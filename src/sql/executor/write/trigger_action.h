#pragma once

#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/write/prepared_change.h"

namespace vorlane {

struct ParsedTrigger;

// WHEN and body of one trigger. Each statement of the body is prepared when its turn first comes, and is kept
// for the next rows.
class TriggerAction {
 public:
  // `inside` has OLD and NEW, or the transition tables. Both outlive it.
  TriggerAction(const QueryContext& inside, const TriggerDef& trigger) : inside_(inside), trigger_(trigger) {}

  TriggerTiming timing() const noexcept { return trigger_.timing; }

  // The body, unless WHEN is against it. What its statements give is dropped; the first failure ends it.
  void run();

 private:
  const QueryContext& inside_;
  const TriggerDef& trigger_;
  const ParsedTrigger* parsed_ = nullptr;  // from the first run on; the trigger keeps it
  std::vector<PreparedChange> prepared_;   // the first statements of the body
};

}  // namespace vorlane
