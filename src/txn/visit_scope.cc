#include "txn/visit_scope.h"

#include "txn/txn.h"

namespace vorlane {

VisitScope::VisitScope(Txn& txn) : txn_(txn), counter_(std::make_shared<VisitCounters::Counter>()) {
  txn_.limits.visits.counters_.push_back(counter_);
}

VisitScope::~VisitScope() { std::erase(txn_.limits.visits.counters_, counter_); }

}  // namespace vorlane
