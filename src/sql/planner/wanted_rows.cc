#include "sql/planner/wanted_rows.h"

#include <algorithm>
#include <numeric>

#include "base/ascii.h"
#include "sql/eval/bind_names.h"
#include "sql/planner/block_plan.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/fold_constants.h"
#include "sql/planner/group_plan.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_select.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Nothing unless it is the same in all runs for rows around the query.
std::optional<uint64_t> find_count(const Expr& expr, const StatementContext& context) {
  const auto value = any_expr(expr, is_outer_value) ? std::nullopt : constant_value(expr, context);
  if (!value || value->tag() != ValueTag::Integer || value->as_integer() < 0) return std::nullopt;
  return value->as_integer();
}

// How many rows a block wants before its OFFSET and LIMIT cut them. Nothing: all.
std::optional<uint64_t> find_end(const SelectStmt& block, const StatementContext& context) {
  if (!block.limit) return std::nullopt;
  const auto limit = find_count(*block.limit, context);
  const auto offset = block.offset ? find_count(*block.offset, context) : 0;
  if (!limit || !offset || *limit + *offset > INT64_MAX) return std::nullopt;
  return *limit + *offset;
}

// Whether a condition on the result may be tested on the source: not behind LIMIT or an aggregate over all
// rows.
bool can_test_before(const SelectStmt& block) {
  const bool makes_one_row = block.group_by.empty() && is_grouped(block);
  return !makes_one_row && !block.limit && !block.offset;
}

// Finds in the source of a block what conditions on its output are about.
class OutputReader {
 public:
  OutputReader(const SelectStmt& block, const std::vector<SourceColumn>& source, const ColumnScope& scope,
               SuppliedRows supplied)
      : block_(block), source_(source), scope_(scope), supplied_(supplied) {
    for (const SelectColumn& item : block.columns) {
      if (!is_wildcard(item)) {
        positions_.push_back(named_position(item.expr, scope, supplied));
        continue;
      }
      positions_.resize(positions_.size() + source.size());
      std::iota(positions_.end() - std::ssize(source), positions_.end(), 0U);
    }
  }

  std::vector<KnownColumn> known_output(const std::vector<KnownColumn>& source) const {
    std::vector<KnownColumn> output;
    for (const uint32_t position : positions_)
      output.push_back(position < source.size() ? source[position] : KnownColumn());
    return output;
  }

  // The expression over the columns of the source, by their names. Nothing when it reads what the block
  // computes, or tells rows apart that the block takes for equal.
  std::optional<Expr> over_source(Expr expr) const {
    bool can_read = true;
    replace_columns(expr, [&](const InputRefExpr& column) -> Expr {
      const uint32_t position = positions_[column.index];
      if (position >= source_.size() || !decides_alone(position)) {
        can_read = false;
        return Expr();
      }
      const Expr name = ColumnExpr{ascii_lower(source_[position].name)};
      can_read &= named_position(name, scope_, supplied_) == position;
      return name;
    });
    return can_read ? std::optional(std::move(expr)) : std::nullopt;
  }

 private:
  // Whether rows that differ in this column have nothing to do with each other.
  bool decides_alone(uint32_t position) const {
    if (keeps_rows_apart(block_) && !any_child(block_.order_by, expr_contains_window_function)) return true;
    const auto is_column = [&](const Expr& key) {
      return named_position(key, scope_, supplied_) == position;
    };
    const auto is_group_key = [&](const Expr& key) {
      return is_column(resolve_group_key(key, block_.columns, scope_));
    };
    const auto looks_beyond = [&](const Expr& expr) {
      const auto* window = expr.as<WindowFunctionExpr>();
      return window != nullptr && std::ranges::none_of(window->call->spec.partition_by, is_column);
    };
    return has_exact_equality(source_[position]) &&
           (block_.group_by.empty() || std::ranges::any_of(block_.group_by, is_group_key)) &&
           !any_expr(block_.columns, looks_beyond) && !any_expr(block_.order_by, looks_beyond);
  }

  const SelectStmt& block_;
  const std::vector<SourceColumn>& source_;
  const ColumnScope& scope_;
  const SuppliedRows supplied_;
  std::vector<uint32_t> positions_;  // in the source, by column of the output
};

}  // namespace

bool has_exact_equality(const SourceColumn& column) noexcept {
  return column.collation == Collation::Binary && column.data_type.tag != ValueTag::Null;
}

std::optional<Expr> with_positions(Expr condition, const ColumnScope& scope,
                                   const StatementContext& context) {
  const SuppliedRows supplied = SuppliedRows::of(context);
  bool has_all = true;
  const auto replace = [&](Expr& expr, const auto& self) -> void {
    if (supplied.have(expr)) {  // a view does not know OLD and NEW, nor the collations of their texts
      auto value = constant_value(expr, context);
      has_all &= value && value->tag() != ValueTag::Text;
      if (has_all) expr = LiteralExpr{*std::move(value)};
    } else if (is_name(expr)) {
      const uint32_t position = named_position(expr, scope, supplied);
      has_all &= position < scope.size();
      expr = InputRefExpr{position, scope.collation_of(position)};
    } else {
      for_each_child(expr, [&](Expr& child) { self(child, self); });
    }
  };
  replace(condition, replace);
  return has_all ? std::optional(std::move(condition)) : std::nullopt;
}

std::optional<std::vector<OrderByItem>> find_wanted_order(const SelectStmt& block, const ColumnScope& scope,
                                                          SuppliedRows supplied) {
  std::vector<OrderByItem> order_by;
  for (const OrderByItem& item : block.order_by) {
    const uint32_t position = find_sorted_column(item, block, scope, supplied);
    if (item.output_ordinal || position >= scope.size()) return std::nullopt;
    order_by.push_back({.expr = InputRefExpr{position, scope.collation_of(position)},
                        .descending = item.descending,
                        .nulls_first = item.nulls_first});
  }
  return order_by;
}

std::vector<Expr> find_safe_parts(const std::vector<Expr>& conditions, std::span<const KnownColumn> columns) {
  std::vector<Expr> parts;
  for (const Expr& condition : conditions)
    if (auto part = find_safe_part(condition, columns)) parts.push_back(*std::move(part));
  return parts;
}

WantedOutput find_wanted_output(const SelectStmt& block, const ColumnScope& scope,
                                const StatementContext& context, std::vector<KnownColumn> known) {
  known.resize(scope.size());
  WantedOutput wanted;
  bool says_all = keeps_rows_apart(block);
  if (block.where_clause)
    for (const Expr* part : split_conjuncts(*block.where_clause)) {
      Expr written = *part;
      if (!is_safe_condition(written)) fold_lasting_constants(written, context);
      auto condition =
          expr_has_subquery(written) ? std::nullopt : with_positions(std::move(written), scope, context);
      if (condition && !may_be_safe(*condition, known)) condition.reset();
      says_all &= condition.has_value();
      if (condition) wanted.conditions.push_back(*std::move(condition));
    }
  if (const auto limit = says_all ? find_end(block, context) : std::nullopt) {
    if (auto order_by = find_wanted_order(block, scope, SuppliedRows::of(context))) {
      wanted.order_by = *std::move(order_by);
      wanted.limit = limit;
    }
  }
  return wanted;
}

std::vector<KnownColumn> find_known_output(const SelectStmt& block, const std::vector<SourceColumn>& source,
                                           const ColumnScope& scope, const std::vector<KnownColumn>& known,
                                           SuppliedRows supplied) {
  return OutputReader(block, source, scope, supplied).known_output(known);
}

std::optional<SelectStmt> narrow_block(const SelectStmt& block, const WantedOutput& wanted,
                                       const std::vector<SourceColumn>& source, const ColumnScope& scope,
                                       const std::vector<KnownColumn>* known,
                                       const StatementContext& context) {
  if (wanted.is_all() || !can_test_before(block)) return std::nullopt;
  const OutputReader output(block, source, scope, SuppliedRows::of(context));
  const std::vector<Expr> safe_parts =
      known != nullptr ? find_safe_parts(wanted.conditions, output.known_output(*known)) : wanted.conditions;
  std::vector<Expr> conditions;
  for (const Expr& condition : safe_parts)
    if (auto moved = output.over_source(condition)) conditions.push_back(*std::move(moved));

  // A block that sorts may be cut only by a reader who does not.
  bool takes_limit = wanted.limit && conditions.size() == safe_parts.size() &&
                     safe_parts == wanted.conditions && (block.order_by.empty() || wanted.order_by.empty());
  std::vector<OrderByItem> order_by = wanted.order_by;
  for (OrderByItem& item : order_by) {
    auto moved = output.over_source(std::move(item.expr));
    takes_limit &= moved.has_value();
    if (moved) item.expr = *std::move(moved);
  }
  if (conditions.empty() && !takes_limit) return std::nullopt;

  SelectStmt narrower = block;
  const auto is_truth_column = [&](const Expr& where) {
    const uint32_t position = named_position(where, scope, SuppliedRows::of(context));
    return known != nullptr && position < known->size() && (*known)[position].type() == ValueTag::Boolean;
  };
  // Beside others it need not be made a truth value, and may serve as a key.
  if (!conditions.empty() && narrower.where_clause && is_truth_column(*narrower.where_clause))
    conditions.insert(conditions.begin(), *std::exchange(narrower.where_clause, std::nullopt));
  add_conditions(std::move(conditions), narrower.where_clause);
  if (takes_limit) {
    if (!order_by.empty()) narrower.order_by = std::move(order_by);
    narrower.limit = LiteralExpr{Value::integer(static_cast<int64_t>(*wanted.limit))};
  }
  return narrower;
}

}  // namespace vorlane
