#include "sql/executor/subquery/subquery_plan.h"

#include <algorithm>
#include <utility>

#include "sql/executor/kept_parts.h"
#include "sql/executor/query.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/execute_select.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/subquery/kept_source.h"
#include "sql/executor/subquery/prepared_select.h"

namespace vorlane {
namespace {

constexpr uint64_t kFewRuns = 8;  // for these, reading and keeping all rows never pays
constexpr uint64_t kManyRuns = 256;

bool is_wildcard_or_literal(const SelectColumn& column) {
  return column.kind != SelectColumn::Expression || column.expr.as<LiteralExpr>();
}

// Whether a simple block has a row as soon as its WHERE lets one of its source pass.
bool only_filters(const SelectStmt& block) {
  const auto* limit = block.limit ? block.limit->as<LiteralExpr>() : nullptr;
  const bool has_room = !block.limit || (limit != nullptr && limit->value.tag() == ValueTag::Integer &&
                                         limit->value.as_integer() > 0);
  return has_room && !block.offset && block.group_by.empty() && !block.having && block.order_by.empty() &&
         std::ranges::all_of(block.columns, is_wildcard_or_literal);
}

// Null unless the block reads one table and nothing else.
TablePtr find_only_table(const QueryContext& queries, const SelectStmt& block) {
  return block.from.is_named() && is_simple_block(block) ? find_source_table(queries, block.from.name)
                                                         : nullptr;
}

// The read that finds a row just when the block has one. Null: there is none.
std::unique_ptr<TableRead> plan_search(const QueryContext& queries, const SelectStmt& block) {
  const TablePtr table = only_filters(block) ? find_only_table(queries, block) : nullptr;
  if (table == nullptr) return nullptr;
  WantedRows wanted{.where = block.where_clause ? &*block.where_clause : nullptr,
                    .columns = std::vector<ColumnPosition>()};
  return std::make_unique<TableRead>(*table, std::move(wanted), SuppliedRows::of(queries.context));
}

}  // namespace

SubqueryPlan::SubqueryPlan(const QueryContext& around, OuterReferences& references,
                           std::function<StreamPtr()> open)
    : references_(references),
      parameters_(around.context.parameters.begin(), around.context.parameters.end()),
      context_(around.context),
      queries_(around.with_context(context_)),
      query_(std::move(open)) {
  parameters_.resize(parameters_.size() + references.positions().size());
  context_.parameters = parameters_;
}

SubqueryPlan::SubqueryPlan(const QueryContext& around, const SelectStmt& subquery,
                           OuterReferences& references)
    : SubqueryPlan(around, references, [this, &subquery] { return open_select(queries_, subquery); }) {
  block_ = &subquery;
}

SubqueryPlan::SubqueryPlan(const QueryContext& around, const SelectQuery& lateral,
                           OuterReferences& references)
    : SubqueryPlan(around, references, [this, &lateral] { return open_query(queries_, lateral); }) {
  if (lateral.ctes.empty()) block_ = lateral.body.as<SelectStmt>();
}

SubqueryPlan::~SubqueryPlan() = default;

void SubqueryPlan::set_values(std::span<const Value> values) {
  references_.run_constants(queries_);
  references_.assign(values, parameters_);
  // A NULL says nothing about how the others would be found.
  if (block_ != nullptr && std::ranges::none_of(values, &Value::is_null)) count_run();
  reads_kept_rows_ = kept_ != nullptr && kept_->find_rows();
}

void SubqueryPlan::count_run() {
  if (++runs_ == kFewRuns) {
    kept_ = KeptSource::plan(queries_, *block_);
    if (kept_ != nullptr) runs_to_keep_ = std::max(kFewRuns, kept_->runs_to_pay());
  }
  if (runs_ == runs_to_keep_) kept_->read();
  if (runs_ == kManyRuns)
    gains_from_workers_ = kept_ == nullptr && find_only_table(queries_, *block_) != nullptr;
}

RowStream& SubqueryPlan::open() { return reads_kept_rows_ ? kept_->open() : query_.open_next(); }

bool SubqueryPlan::has_row() {
  if (!search_) search_ = may_be_kept_part(queries_, *block_) ? nullptr : plan_search(queries_, *block_);
  if (*search_ != nullptr && !reads_kept_rows_) return TableScan(queries_.txn, **search_, context_).next();
  bool has_row = false;
  open().hand_to([&has_row](Batch&) { return has_row = true; });
  return has_row;
}

}  // namespace vorlane
