#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/scratch.h"
#include "sql/eval/row_evaluator.h"
#include "sql/value/batch.h"

namespace vorlane {

// Which columns of their row some expressions may read. It may name more, never fewer.
class ColumnsRead {
 public:
  ColumnsRead() = default;
  ColumnsRead(const Expr& expr, const StatementContext& context) { add(expr, context); }

  void add(const ColumnsRead& other) noexcept {
    bits_ |= other.bits_;
    has_slot_ |= other.has_slot_;
  }

  bool has(size_t column) const noexcept { return (bits_ >> column % 64 & 1) != 0; }
  bool is_empty() const noexcept { return bits_ == 0; }
  bool has_slot() const noexcept { return has_slot_; }

 private:
  void add(const Expr& expr, const StatementContext& context);

  uint64_t bits_ = 0;  // columns that are 64 apart share one
  bool has_slot_ = false;
};

// One row of a batch after the other, for `eval_expr`. The columns that are not read are NULL.
class BatchRow {
 public:
  BatchRow(const Batch& batch, ColumnsRead read);
  ~BatchRow() { memory_->values.clear(); }

  // Good until the next call.
  std::span<const Value> at(size_t place) {
    Row& values = memory_->values;
    for (const uint32_t column : memory_->columns) values[column] = batch_.columns[column].at(place);
    return values;
  }

 private:
  struct Memory {
    Row values;
    std::vector<uint32_t> columns;
  };

  const Batch& batch_;
  Scratch<Memory> memory_;
};

}  // namespace vorlane
