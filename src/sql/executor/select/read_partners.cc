#include "sql/executor/select/read_partners.h"

#include <cmath>
#include <optional>
#include <span>
#include <utility>

#include "sql/eval/operators.h"
#include "sql/executor/join/join_ranges.h"
#include "sql/executor/join/kept_sides.h"
#include "sql/executor/scan/read_rows.h"
#include "sql/executor/select/join_estimate.h"
#include "sql/planner/costs.h"
#include "sql/planner/safe_condition.h"

namespace vorlane {
namespace {

// The highest key for LtEq, the lowest one for GtEq. Nothing where keys may have another order among each
// other than beside the values of a column of this type, as a NaN and numbers beside dates have.
std::optional<Value> find_end(std::span<const Value> keys, BinOp op, ValueTag column) {
  const Value* end = nullptr;
  for (const Value& key : keys) {
    const bool is_nan = key.tag() == ValueTag::Real && std::isnan(key.as_real());
    if (is_nan || key.tag() != keys.front().tag() || !JoinRanges::share_order(key.tag(), column))
      return std::nullopt;
    if (end == nullptr || comparison_holds(*end, op, key)) end = &key;
  }
  return end != nullptr ? std::optional(*end) : std::nullopt;
}

// A row has one of the keys in the column of one of the links.
void add_either_keys(const JoinSources& sources, uint32_t number, std::vector<Expr>& conditions) {
  for (const JoinPlan::EitherLink& links : sources.plan().either_links) {
    const JoinPlan::Link& first = links.front();
    if (first.to != number || !sources[first.from].is_kept || !narrows(sources, first)) continue;
    std::vector<Expr> parts;
    for (const JoinPlan::Link& link : links)
      if (const auto& keys = sources.keys_of_kept(link))
        parts.push_back(has_one_of(link.side, *keys, sources.queries().cancel()));
    if (parts.size() < links.size()) continue;
    Expr either = std::move(parts.front());
    for (Expr& part : std::span(parts).subspan(1))
      either = binary(std::move(either), BinOp::Or, std::move(part));
    conditions.push_back(std::move(either));
  }
}

// The rows that meet these conditions beside the table's own.
void scan(const JoinSources& sources, uint32_t number, std::vector<Expr> conditions, const BatchSink& sink) {
  const QueryContext& queries = sources.queries();
  const JoinPlan::Source& source = sources.plan().sources[number];
  if (conditions.empty()) return read_rows(queries.txn, *source.read, queries.context, sink);
  if (source.where) conditions.insert(conditions.begin(), *source.where);
  const std::optional<Expr> where = conjoin(std::move(conditions));
  const TableRead read(*source.table, sources.plan().wanted_of(number, where),
                       SuppliedRows::of(queries.context));
  read_rows(queries.txn, read, queries.context, sink);
}

}  // namespace

std::vector<Expr> find_bounds(const JoinSources& sources, uint32_t number) {
  std::vector<Expr> bounds;
  for (const auto& [link, op] : sources.plan().bounds) {
    if (link.to != number || !sources[link.from].is_kept || !narrows(sources, link)) continue;
    const auto keys = sources.work_out_keys(link, batches_of(sources[link.from].kept_rows()));
    if (!keys) return {};
    if (auto end = find_end(*keys, op, sources.type_of(link)))
      bounds.push_back(binary(link.side, op, LiteralExpr{*std::move(end)}));
  }
  if (bounds.empty()) return bounds;
  const auto rows = sources.count_rows(number, conjoin(bounds));
  if (!rows || *rows > sources[number].all_rows / 2) bounds.clear();
  return bounds;
}

void read_partners(const JoinSources& sources, uint32_t number, KeptSides* sides, const BatchSink& sink) {
  std::vector<std::pair<const JoinPlan::Link*, std::span<const Value>>> wanted;
  for (const JoinPlan::Link& link : sources.plan().links)
    if (link.to == number && sources[link.from].is_kept && narrows(sources, link))
      if (const auto& keys = sources.keys_of_kept(link)) wanted.emplace_back(&link, *keys);
  std::vector<Expr> others = find_bounds(sources, number);
  add_either_keys(sources, number, others);
  const auto find = [&](const BatchSink& found) {
    if (wanted.size() == 1 && others.empty())
      if (const auto& [link, keys] = wanted.front(); KeyedReads* const reads = sources.reads_by(keys))
        return reads->hand_to(sources.queries(), *link, keys, found);
    std::vector<Expr> conditions = others;
    for (const auto& [link, keys] : wanted)
      conditions.push_back(has_one_of(link->side, keys, sources.queries().cancel()));
    scan(sources, number, std::move(conditions), found);
  };
  if (wanted.size() > 1 || !others.empty() || sides == nullptr) return find(sink);
  if (wanted.empty()) return sides->hand_whole_to(number, find, sink);

  const auto& [link, keys] = wanted.front();
  const auto read_all = [&] {
    return keep_rows(sources.plan().sources[number],
                     [&](const BatchSink& all) { scan(sources, number, {}, all); });
  };
  // What is long takes as long to fetch in both ways, and nobody counts it.
  const bool has_tree = leads_to_rows(sources.plan(), *link);
  const auto [one, all] = work_for(sources, number);
  const uint64_t all_rows = sources[number].all_rows, work = has_tree ? all * kRowsPerLookup / one : all_rows;
  sides->hand_to({*link, keys, all_rows, work, has_tree, read_all, find}, sink);
}

}  // namespace vorlane
