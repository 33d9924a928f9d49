#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <tuple>
#include <utility>

#include "sql/executor/query_context.h"
#include "sql/planner/join_plan.h"

namespace vorlane {

// The reads by which few rows of one source of a join lead to those of a table. Each run has other keys:
//
//   (SELECT COUNT(*) FROM allocation a JOIN payment p ON p.id = a.payment WHERE a.invoice = i.id)
//
// An invoice has three payments, and to plan a read of three takes longer than the read. So their keys are
// parameters, behind those of the statement, and `p.id IN ($2, $3, $4, $5)` is planned once. It holds no key,
// and serves all runs of the plan on any number of threads.
class KeyedReads {
 public:
  static constexpr size_t kMostKeys = 16;

  explicit KeyedReads(std::shared_ptr<const JoinPlan> plan) : plan_(std::move(plan)) {}

  static bool serve(std::span<const Value> keys) noexcept {
    return !keys.empty() && keys.size() <= kMostKeys;
  }

  // The rows with one of these keys that meet the table's own conditions. The link is one of the plan's.
  void hand_to(const QueryContext& queries, const JoinPlan::Link& link, std::span<const Value> keys,
               const BatchSink& sink);
  // About how many have one, whatever else is said of them. Nothing: no tree tells.
  std::optional<uint64_t> count(const QueryContext& queries, const JoinPlan::Link& link,
                                std::span<const Value> keys);

 private:
  struct Read {
    std::optional<Expr> where;
    std::unique_ptr<const TableRead> read;
  };

  // `own`: the table's own conditions, if they count.
  const TableRead& find(const JoinPlan::Link& link, size_t keys, const std::optional<Expr>& own,
                        const StatementContext& context);

  const std::shared_ptr<const JoinPlan> plan_;
  std::mutex mutex_;
  std::map<std::tuple<const JoinPlan::Link*, size_t, bool>, Read> reads_;  // for 1, 2, 4, 8 and 16 keys
};

}  // namespace vorlane
