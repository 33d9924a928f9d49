#pragma once

#include <memory>
#include <span>
#include <vector>

#include "sql/executor/aggregate/group_numbers.h"

namespace vorlane {

// One aggregate call over all groups of a query, kept up to date while the rows come.
class RunningCall {
 public:
  virtual ~RunningCall() = default;
  // Each row belongs to the group whose number stands at its place.
  virtual void add(std::span<const Row> rows, std::span<const uint32_t> groups) = 0;
  virtual Value result(uint32_t group) const = 0;
};

// The groups of rows that come some at a time and need not be kept.
class RunningGroups {
 public:
  // Whether a call's result can be kept up to date: COUNT, SUM, AVG, MIN and MAX without FILTER.
  static bool serves(const Expr& call);

  // Both are bound and outlive this. Each call is served. Without keys there is one group, even when no row
  // comes.
  RunningGroups(std::span<const Expr> keys, std::span<const Expr> calls, const RowEvaluator& evaluate);

  void add(std::span<const Row> rows);

  // A row for each group, ascending by the keys: its first row, made `width` columns wide, and the results of
  // the calls.
  std::vector<Row> finish(size_t width) const;

 private:
  void add_few(std::span<const Row> rows);

  const std::span<const Expr> keys_;
  const RowEvaluator& evaluate_;
  GroupNumbers numbers_;
  std::vector<std::unique_ptr<RunningCall>> calls_;
  std::vector<Row> first_rows_;     // by number of the group
  std::vector<uint32_t> group_of_;  // scratch: of the rows that are being added
};

}  // namespace vorlane
