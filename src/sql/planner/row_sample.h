#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// What some rows have as their keys, as ascending hashes. Two samples tell how many rows equal others: where
// a client has a third of all orders and of all payments, a ninth of all pairs is equal, however few the
// other clients have.
using RowSample = std::vector<uint64_t>;

// A sample of no more rows has them all.
inline constexpr size_t kLeastSample = 64;

// Another seed chooses other rows. The keys are bound; it fails when one of them does.
RowSample sample_rows(const ColumnRows& rows, std::span<const Expr> keys, const RowEvaluator& evaluate,
                      uint32_t seed);

// About which part of all pairs of rows is equal. NULLs equal nothing; letter case and spaces at the end of a
// text do not count. Samples of the same rows need other seeds.
double share_of_equals(const RowSample& one, const RowSample& other);

}  // namespace vorlane
