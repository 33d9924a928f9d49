#include "sql/executor/select/projection.h"

#include <algorithm>
#include <numeric>

#include "base/cancel.h"

namespace vorlane {
namespace {

// The columns that the expressions read, or nothing when one of them computes, or a column is wanted twice.
std::vector<uint32_t> distinct_columns(const std::vector<Expr>& exprs) {
  std::vector<uint32_t> columns;
  for (const Expr& expr : exprs) {
    const auto column = plain_column(expr);
    if (!column || std::find(columns.begin(), columns.end(), *column) != columns.end()) return {};
    columns.push_back(*column);
  }
  return columns;
}

}  // namespace

Projection::Projection(std::span<const SelectColumn> items, const std::vector<SourceColumn>& source,
                       const RowEvaluator& evaluate)
    : evaluate_(evaluate), source_width_(source.size()) {
  for (const SelectColumn& item : items) {
    if (item.kind == SelectColumn::Expression) {
      exprs_.push_back(evaluate.bind(item.expr));
      continue;
    }
    for (uint32_t position = 0; position < source.size(); ++position)
      exprs_.push_back(InputRefExpr{position});
  }
  columns_ = distinct_columns(exprs_);
}

bool Projection::passes_rows_on() const noexcept {
  if (columns_.empty() || columns_.size() != source_width_) return false;
  for (uint32_t i = 0; i < columns_.size(); ++i)
    if (columns_[i] != i) return false;
  return true;
}

// Whether the columns can move up within a row without leaving most of it empty.
bool Projection::narrows_rows() const noexcept {
  constexpr size_t kMostEmpty = 4;
  return source_width_ <= kMostEmpty * columns_.size() && std::ranges::is_sorted(columns_);
}

void Projection::move_columns(std::vector<Row>& rows) const {
  const bool in_place = narrows_rows();
  CancelTicker ticker(evaluate_.cancel());
  for (Row& row : rows) {
    ticker.tick();
    if (in_place) {
      for (size_t i = 0; i < columns_.size(); ++i) row[i] = std::move(row.at(columns_[i]));
      row.resize(columns_.size());
      continue;
    }
    Row projected;
    projected.reserve(columns_.size());
    for (const uint32_t column : columns_) projected.push_back(std::move(row.at(column)));
    row = std::move(projected);
  }
}

void Projection::apply(const Row& row, Row& projected) const {
  projected.clear();
  projected.reserve(exprs_.size());
  for (const Expr& expr : exprs_) projected.push_back(evaluate_(expr, row));
}

std::vector<Row> Projection::apply(std::vector<Row> rows) const {
  if (passes_rows_on()) {
    for (Row& row : rows) row.resize(source_width_);
    return rows;
  }
  if (!columns_.empty()) {
    move_columns(rows);
    return rows;
  }
  CancelTicker ticker(evaluate_.cancel());
  for (Row& row : rows) {
    ticker.tick();
    Row projected;
    apply(row, projected);
    row = std::move(projected);
  }
  return rows;
}

}  // namespace vorlane
