#include "txn/turn.h"

#include <algorithm>

#include "txn/txn.h"

namespace vorlane {

Turn::Turn(Txn& txn, uint64_t most_work)
    : txn_(txn), most_work_(most_work), work_(std::make_shared<TurnWork>(most_work, txn.limits.turn)) {
  txn_.limits.turn = work_;
}

Turn::~Turn() {
  stay();
  txn_.limits.turn = work_->around_;
}

uint64_t Turn::most_for_next() const noexcept {
  const uint64_t most = std::max(most_work_, work());
  return most < UINT64_MAX / 2 ? 2 * most : UINT64_MAX;
}

}  // namespace vorlane
