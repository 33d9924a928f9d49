#include "sql/executor/join/join.h"

#include <numeric>
#include <utility>

#include "sql/value/sql_error.h"

namespace vorlane {

void Join::run(const BatchProducer& left) {
  bool wants_more = true;
  left([&](Batch& batch) { return wants_more = pass(batch); });
  if (wants_more) pairs_.add_unmatched_right_rows();
}

// Where a computed key fails, the join goes on without such keys: testing the pairs reports the failure, if
// it comes so far.
bool Join::pass(Batch& left) {
  size_t done = 0;
  bool is_pairing = false;
  try {
    if (!keys_) index_by(JoinKeys::find(step_));
    if (left_keys_)
      return left_keys_->pass(left, [&](Batch& keys) {
        is_pairing = true;
        const bool wants_more = pair_by_keys(left, keys);
        is_pairing = false;
        done = keys.rows.size();
        return wants_more;
      });
  } catch (const SqlError&) {
    if (is_pairing) throw;
    index_by(JoinKeys::find_columns(step_));
    left.rows.erase(left.rows.begin(), left.rows.begin() + static_cast<ptrdiff_t>(done));
    return pass(left);
  }
  return pair_with_all(left);
}

void Join::index_by(JoinKeys keys) {
  left_keys_.reset();
  index_.reset();
  keys_ = std::move(keys);
  pairs_.test_by(keys_->rest);
  ranges_.reset();
  if (right_.size() > JoinRanges::kFewRows)
    if (auto range = JoinRange::find(keys_->rest, step_))
      ranges_.emplace(right_, *std::move(range), evaluate_);
  ends_.reset();
  if (const auto column = JoinEnds::find(keys_->rest, step_))
    ends_.emplace(right_, *column, evaluate_.cancel());
  if (keys_->look_ups.empty()) {
    all_rows_.resize(right_.size());
    std::iota(all_rows_.begin(), all_rows_.end(), 0);
    return;
  }
  index_.emplace(keys_->values_of(right_, evaluate_), keys_->look_ups, evaluate_.cancel());
  left_keys_.emplace(keys_->left, evaluate_);
}

bool Join::pair_with_all(const Batch& left) {
  if (ranges_) ranges_->begin(left);
  for (const uint16_t place : left.rows)
    if (!pairs_.add(left, place, narrow(place, all_rows_))) return false;
  return pairs_.flush(left);
}

bool Join::pair_by_keys(const Batch& left, const Batch& keys) {
  index_->look_up(keys);
  const bool narrows = (ends_ || ranges_) && index_->keeps_partners_apart();
  if (ranges_) ranges_->begin(left);
  for (size_t nth = 0; nth < keys.rows.size(); ++nth) {
    const std::span<const uint32_t> partners = index_->partners(nth);
    const uint16_t place = keys.rows[nth];
    if (!pairs_.add(left, place, narrows ? narrow(place, partners) : partners)) return false;
  }
  return pairs_.flush(left);
}

// Leaves out partners without which the result is the same.
std::span<const uint32_t> Join::narrow(uint16_t place, std::span<const uint32_t> partners) {
  if (ends_) return ends_->narrow(partners);
  return ranges_ ? ranges_->narrow(place, partners) : partners;
}

}  // namespace vorlane
