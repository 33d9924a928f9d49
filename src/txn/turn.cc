#include "txn/turn.h"

#include "txn/txn.h"

namespace vorlane {

Turn::Turn(Txn& txn, uint64_t most_work)
    : txn_(txn), work_(std::make_shared<TurnWork>(most_work, txn.limits.turn)) {
  txn_.limits.turn = work_;
}

Turn::~Turn() {
  stay();
  txn_.limits.turn = work_->around_;
}

}  // namespace vorlane
