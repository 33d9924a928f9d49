#pragma once

#include <memory>

#include "base/cancel.h"
#include "txn/read_budget.h"
#include "txn/turn.h"
#include "txn/visit_scope.h"

namespace vorlane {

// What stops, bounds and counts the work of a transaction. A copy shares all of it with the original.
struct WorkLimits {
  // Each leaf that is read, and each look-up, asks whether to go on.
  void poll() const {
    poll_cancel(cancel.get());
    add_work(TurnWork::kLookUp);
  }
  // So does whoever tries pairs of rows,
  void add_pairs(uint64_t pairs) {
    visits.add_pairs(pairs);
    add_work(pairs);
  }
  // or does anything else that may be very much.
  void add_work(uint64_t work) const {
    if (turn != nullptr) turn->add(work);
  }

  std::shared_ptr<CancelFlag> cancel = nullptr;
  std::shared_ptr<ReadBudget> budget = nullptr;
  VisitCounters visits = {};  // a cursor adds the entries that it stepped over once, when it ends
  std::shared_ptr<TurnWork> turn = nullptr;
  bool spares_cache = false;  // for whoever keeps what he reads himself: long values go past the cache
};

}  // namespace vorlane
