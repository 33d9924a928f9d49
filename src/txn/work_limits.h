#pragma once

#include <memory>

#include "base/cancel.h"
#include "txn/read_budget.h"
#include "txn/visit_scope.h"

namespace vorlane {

// What stops, bounds and counts the work of a transaction. A copy shares all of it with the original.
struct WorkLimits {
  std::shared_ptr<CancelFlag> cancel = nullptr;
  std::shared_ptr<ReadBudget> budget = nullptr;
  VisitCounters visits = {};  // a cursor adds the entries that it stepped over once, when it ends
  bool spares_cache = false;  // for whoever keeps what he reads himself: long values go past the cache
};

}  // namespace vorlane
