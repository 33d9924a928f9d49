#include "sql/executor/select/join_sources.h"

#include <algorithm>
#include <utility>

#include "sql/eval/eval_batch.h"
#include "sql/eval/membership.h"
#include "sql/executor/keep_columns.h"
#include "sql/executor/scan/choose_read.h"
#include "sql/planner/costs.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/wanted_rows.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_set.h"

namespace vorlane {

// What is no column of the table is one of an index.
bool leads_to_rows(const JoinPlan& plan, const JoinPlan::Link& link) {
  const TableSchema& table = *plan.sources[link.to].table;
  return link.column >= table.columns.size() || has_tree_by(table, static_cast<ColumnPosition>(link.column));
}

bool leads_to_one_row(const JoinPlan& plan, const JoinPlan::Link& link) {
  const JoinPlan::Source& to = plan.sources[link.to];
  return to.has_id(to.first_column + link.column);
}

Expr has_one_of(Expr column, std::span<const Value> keys, const CancelFlag* cancel) {
  if (keys.size() == 1) return binary(std::move(column), BinOp::Eq, LiteralExpr{keys.front()});
  return make_in_set(std::move(column), std::make_shared<ValueSet>(keys, cancel), false, Collation::Binary);
}

ColumnRows keep_rows(const JoinPlan::Source& source, const BatchProducer& produce, size_t most_bytes) {
  return keep_columns(produce, source.columns.size(), source.read_columns, most_bytes);
}

bool JoinSources::end_join() const noexcept {
  for (uint32_t source = 0; source < size(); ++source)
    if (sources_[source].has_rows() && sources_[source].kept_rows().empty() &&
        plan_.sources[source].ends_join_if_empty)
      return true;
  return false;
}

void JoinSources::keep_only(uint32_t source, ColumnRows rows) {
  forget_keys_of(source);
  sources_[source].rows = std::move(rows);
  sources_[source].passing_rows = sources_[source].rows->size();
}

void JoinSources::forget(uint32_t table) {
  forget_keys_of(table);
  sources_[table] = {};
}

void JoinSources::forget_keys_of(uint32_t source) {
  std::erase_if(keys_of_kept_, [source](const auto& entry) { return entry.first->from == source; });
}

std::vector<Expr> JoinSources::find_own_conditions(uint32_t number) const {
  std::vector<Expr> conditions = plan_.sources[number].searches;
  if (const std::optional<Expr>& where = plan_.sources[number].where)
    for (const Expr* part : split_conjuncts(*where))
      if (auto condition = with_positions(*part, {}, queries_.context))
        conditions.push_back(*std::move(condition));
  return conditions;
}

std::optional<std::vector<Value>> JoinSources::work_out_keys(const JoinPlan::Link& link,
                                                             const BatchProducer& from) const {
  const RowEvaluator evaluate{queries_.context, plan_.sources[link.from].scope};
  BatchProjection project({&link.key, 1}, evaluate);
  std::vector<Value> keys;
  const BatchSink collect = [&](Batch& batch) {
    poll_cancel(queries_.cancel());
    for (const uint16_t place : batch.rows)
      if (!batch.columns.front().is_null(place)) keys.push_back(batch.columns.front().at(place));
    return true;
  };
  try {
    from([&](Batch& batch) { return project.pass(batch, collect); });
  } catch (const SqlError&) {
    return std::nullopt;
  }
  return keys;
}

const std::optional<std::vector<Value>>& JoinSources::keys_of_kept(const JoinPlan::Link& link) const {
  const auto [entry, is_new] = keys_of_kept_.try_emplace(&link);
  if (is_new) {
    auto keys = work_out_keys(link, batches_of(sources_[link.from].kept_rows()));
    if (keys && have_type_of(link, *keys) && !leave_most_rows(link, *keys)) entry->second = std::move(keys);
  }
  return entry->second;
}

ValueTag JoinSources::type_of(const JoinPlan::Link& link) const {
  const TreeKeys& keys = TreeKeys::of(*plan_.sources[link.to].table);
  return keys.column(static_cast<ColumnPosition>(link.column)).data_type.tag;
}

bool JoinSources::have_type_of(const JoinPlan::Link& link, std::span<const Value> keys) const {
  const ValueTag type = type_of(link);
  return std::ranges::all_of(keys, [&](const Value& key) { return key.tag() == type; });
}

// As the keys of all customers do with their orders.
bool JoinSources::leave_most_rows(const JoinPlan::Link& link, std::span<const Value> keys) const {
  if (keys.size() <= kLittleWork || !leads_to_rows(plan_, link)) return false;
  // All orders of a customer have the same one.
  const ValueSet different(keys, queries_.cancel());
  if (different.size() <= kLittleWork) return false;
  std::vector<Value> sample;
  for (size_t i = 0; i < kSampledKeys; ++i)
    sample.push_back(different.members().at(i * different.size() / kSampledKeys));
  const uint64_t rows = count_rows(link.to, has_one_of(link.side, sample, queries_.cancel())).value_or(0);
  return rows * different.size() / kSampledKeys > sources_[link.to].all_rows / 2;
}

std::optional<uint64_t> JoinSources::count_rows(uint32_t source, const Expr& where) const {
  const TableSchema& table = *plan_.sources[source].table;
  const AccessPath path = plan_table_access(table, &where, queries_.context);
  if (leads_to_all_rows(path)) return std::nullopt;
  return estimate_rows(queries_.txn, table, path);
}

std::optional<uint64_t> JoinSources::count_partners(const JoinPlan::Link& link,
                                                    std::span<const Value> keys) const {
  if (KeyedReads* const reads = reads_by(keys)) return reads->count(queries_, link, keys);
  return count_rows(link.to, has_one_of(link.side, keys, queries_.cancel()));
}

}  // namespace vorlane
