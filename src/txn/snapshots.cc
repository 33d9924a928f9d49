#include "txn/snapshots.h"

namespace vorlane {

Snapshots::Snapshots(Snapshot first) : current_(&places_.emplace_back()) {
  places_.front().snapshot = std::move(first);
}

Snapshots::Pin Snapshots::pin() noexcept {
  for (;;) {
    Place& place = *current_.load();
    place.readers.fetch_add(1);
    if (&place == current_.load()) return Pin(place);
    place.readers.fetch_sub(1);
  }
}

void Snapshots::reserve() {
  for (Place& place : places_) {
    next_ = &place;
    if (next_ != current_.load() && place.readers.load() == 0) return;
  }
  next_ = &places_.emplace_back();
}

void Snapshots::publish(Snapshot next) noexcept {
  Place& place = *std::exchange(next_, nullptr);
  place.snapshot = std::move(next);
  current_.store(&place);
}

std::optional<TxnId> Snapshots::oldest_pinned() const noexcept {
  std::optional<TxnId> oldest;
  for (const Place& place : places_) {
    const TxnId txn = place.snapshot.slot.txn_id;
    if (place.readers.load() != 0 && (!oldest || txn < *oldest)) oldest = txn;
  }
  return oldest;
}

}  // namespace vorlane
