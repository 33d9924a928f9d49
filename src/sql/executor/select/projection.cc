#include "sql/executor/select/projection.h"

#include "base/scratch.h"

namespace vorlane {
namespace {

// A type of its own, so that it does not compete with the producer's for the spare one.
struct PickedColumns : Batch {};

}  // namespace

bool Projection::pass(const Batch& batch, const BatchSink& sink) {
  if (computed_) return computed_->pass(batch, sink);
  Scratch<PickedColumns> picked;
  picked->columns.resize(exprs_.size());
  for (size_t i = 0; i < exprs_.size(); ++i) {
    const auto column = plain_column(exprs_[i]);
    if (!column || *column >= batch.columns.size())
      return computed_.emplace(exprs_, evaluate_).pass(batch, sink);
    picked->columns[i] = batch.columns[*column];
  }
  picked->size = batch.size;
  picked->rows = batch.rows;
  return sink(*picked);
}

}  // namespace vorlane
