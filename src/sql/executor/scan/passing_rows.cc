#include "sql/executor/scan/passing_rows.h"

#include <algorithm>

#include "base/eager.h"
#include "base/storage_error.h"
#include "sql/encoding/key_codec.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// A sink may have enough long before the end: the first batches are smaller.
constexpr size_t kFirstBatchSize = unless_eager(256, 64);

// Empty when the key has no more parts than these.
std::string_view leading_parts(std::string_view key, size_t count) {
  std::string_view rest = key;
  for (size_t part = 0; part < count; ++part) skip_key_value(rest);
  return rest.empty() ? rest : key.substr(0, key.size() - rest.size());
}

}  // namespace

PassingRows::PassingRows(PathRows& path, BatchReader& reader, RowLimit limit)
    : path_(path),
      reader_(reader),
      reads_rows_(!read_.wants_keys_only() ||
                  (reader.split() != nullptr && reader.split()->tested.reads_row())),
      long_rows_(path.txn(), reader.split(), reader.rest(), path.reads_table()),
      left_(limit) {
  if (!reads_rows_) path.leave_out_rows();
}

PassingRows::~PassingRows() {
  if (taken_) path_.forget_visits_behind(run(), *taken_);
  run().clear();
  memory_->columns.clear();
}

bool PassingRows::next_tested(size_t wanted) {
  Batch& batch = memory_->batch;
  do {
    if (failure_) std::rethrow_exception(failure_);
    if (!next_cells(wanted)) return false;
    batch.columns.assign(read_.table().columns.size(), Column());
    batch.select_all(cells_.size());
    take_up_to(cells_.size() - 1);
    if (reader_.split() != nullptr) test();
    if (left_.rows != 0) apply_limit();
  } while (batch.rows.empty());
  return true;
}

bool PassingRows::next_decoded() {
  Batch& batch = memory_->batch;
  do {
    if (!next_tested(kFirstBatchSize)) return false;
    decode(reader_.rest());
  } while (batch.rows.empty());
  if (reader_.split() != nullptr)
    for (const ColumnPosition column : reader_.split()->only_tested) batch.columns[column] = {};
  memory_->columns.finish(batch);
  return true;
}

bool PassingRows::hand_to(const BatchSink& sink) {
  while (next_decoded())
    if (!sink(batch())) return false;
  return true;
}

bool PassingRows::next_cells(size_t wanted) {
  if (left_.rows == 0 && equal_prefix_.empty()) return false;
  long_rows_.release();
  if (next_cell_ == run().size() && !read_run(std::min<uint64_t>(wanted, std::max<uint64_t>(left_.rows, 1))))
    return false;
  first_cell_ = next_cell_;
  cells_ = run().cells().subspan(first_cell_);
  if (reads_rows_) cells_ = cells_.first(long_rows_.count_together(first_cell_));
  if (left_.rows == 0 && !keep_equal_cells()) return false;
  next_cell_ += cells_.size();
  return true;
}

bool PassingRows::read_run(size_t wanted) {
  run().clear();
  first_cell_ = next_cell_ = 0;
  taken_.reset();
  if (left_.abandoned != nullptr && left_.abandoned->tripped()) return false;
  if (!path_failure_ && path_.rows_read() < pause_after_) {
    path_.pause_after(pause_after_ - path_.rows_read());
    try {
      path_.read_run(run(), wanted);
    } catch (const StorageError&) {
      path_failure_ = std::current_exception();
    } catch (const SqlError&) {
      path_failure_ = std::current_exception();
    }
  }
  if (run().size() == 0 && path_failure_) std::rethrow_exception(path_failure_);
  if (reads_rows_) long_rows_.begin(run().cells());
  return run().size() != 0;
}

// False when there is none.
bool PassingRows::keep_equal_cells() {
  const auto end = std::ranges::find_if(
      cells_, [&](const LeafCell& cell) { return !cell.key.starts_with(equal_prefix_); });
  cells_ = {cells_.begin(), end};
  if (!cells_.empty()) return true;
  take_up_to(0);
  equal_prefix_.clear();
  return false;
}

void PassingRows::decode(const DecodePlan& plan) {
  if (plan.reads_row())
    if (auto failure = long_rows_.fetch(first_cell_, batch().rows, plan)) failure_ = std::move(failure);
  if (auto failure = memory_->columns.decode(plan, cells_, batch(), reader_.context()))
    failure_ = std::move(failure);
}

void PassingRows::test() {
  const RowExcerpt* const excerpt = long_rows_.find_excerpt();
  if (const DecodePlan* plan = excerpt != nullptr ? reader_.plan_short_test(*excerpt) : nullptr) {
    decode(*plan);
    reader_.keep_passing_short_test(batch());
  }
  decode(reader_.split()->tested);
  if (batch().rows.empty()) return;
  if (auto failure = reader_.keep_passing(batch())) failure_ = std::move(failure);
}

void PassingRows::apply_limit() {
  std::vector<uint16_t>& rows = batch().rows;
  if (rows.size() < left_.rows) {
    left_.rows -= rows.size();
    return;
  }
  rows.resize(std::exchange(left_.rows, 0));
  failure_ = nullptr;
  take_up_to(rows.back());
  next_cell_ = *taken_ + 1;
  equal_prefix_ = left_.equal_key_columns ? leading_parts(key(rows.back()), *left_.equal_key_columns) : "";
}

}  // namespace vorlane
