#include "sql/planner/wanted_rows.h"

#include <algorithm>
#include <numeric>

#include "base/ascii.h"
#include "base/ordered_set.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/comparison.h"
#include "sql/planner/block_plan.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/fold_constants.h"
#include "sql/planner/group_columns.h"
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

std::vector<KnownColumn> known_at(std::span<const uint32_t> positions, std::span<const KnownColumn> source) {
  std::vector<KnownColumn> known;
  for (const uint32_t position : positions)
    known.push_back(position < source.size() ? source[position] : KnownColumn());
  return known;
}

// The columns by which rows of the source may be left out, since rows that differ there have nothing to do
// with each other; ascending.
std::vector<uint32_t> find_deciding_columns(const BlockOverSource& block) {
  std::vector<uint32_t> columns;
  if (is_grouped(block.select) || block.select.distinct) {
    columns = find_group_columns(block);
  } else {
    columns.resize(block.columns.size());
    std::iota(columns.begin(), columns.end(), 0);
  }
  const auto keep_those_of_window = [&](const Expr& expr) {
    const auto* window = expr.as<WindowFunctionExpr>();
    if (window == nullptr) return false;
    std::vector<uint32_t> keys;
    for (const Expr& key : window->call->spec.partition_by)
      keys.push_back(named_position(key, block.scope, block.supplied));
    columns = intersection(columns, with_equal_columns(block, keys));
    return false;
  };
  any_expr(block.select.columns, keep_those_of_window);
  any_expr(block.select.order_by, keep_those_of_window);
  return columns;
}

// What the select list says for each column of the output. Null: that comes by a star.
std::vector<const Expr*> find_items(const BlockOverSource& block) {
  std::vector<const Expr*> items;
  for (const SelectColumn& item : block.select.columns)
    items.insert(items.end(), is_wildcard(item) ? block.columns.size() : 1,
                 is_wildcard(item) ? nullptr : &item.expr);
  return items;
}

// Whether a part of it compares texts by more than their bytes.
bool has_collation(const Expr& expr, const ColumnScope& scope) {
  return any_expr(expr, [&](const Expr& node) {
    return effective_collation(node, scope).value_or(Collation::Binary) != Collation::Binary;
  });
}

// Finds in the source of a block what conditions on its output are about.
class OutputReader {
 public:
  OutputReader(const BlockOverSource& block, std::span<const uint32_t> positions)
      : block_(block),
        positions_(positions),
        deciding_(find_deciding_columns(block)),
        items_(find_items(block)) {}

  // The expression over the columns of the source, by their names. Nothing when it reads what only the block
  // can compute, or tells rows apart that the block takes for equal.
  std::optional<Expr> over_source(Expr expr) const {
    bool can_read = true;
    const bool is_bytewise = !has_collation(expr, {});
    replace_columns(expr, [&](const InputRefExpr& column) -> Expr {
      const Expr* const item = items_[column.index];
      const auto* written = item != nullptr ? item->as<LiteralExpr>() : nullptr;
      if (written != nullptr)
        return BoundColumnExpr{written->value, column.collation.value_or(Collation::Binary)};
      const uint32_t position = positions_[column.index];
      if (position >= block_.columns.size() && is_bytewise && can_compute(*item)) return *item;
      if (!std::ranges::binary_search(deciding_, position)) {
        can_read = false;
        return Expr();
      }
      const Expr name = ColumnExpr{ascii_lower(block_.columns[position].name)};
      can_read &= named_position(name, block_.scope, block_.supplied) == position;
      return name;
    });
    return can_read ? std::optional(std::move(expr)) : std::nullopt;
  }

 private:
  // Whether what the select list computes means the same in WHERE. There it fails for no more rows, unless it
  // stands before a sort: behind that, somebody may want the first ones only.
  bool can_compute(const Expr& item) const {
    const auto is_of_run = [&](const Expr& node) {
      return is_subquery(node) || node.as<InputRefExpr>() || varies_by_call(node) ||
             block_.supplied.have(node);
    };
    return keeps_rows_apart(block_.select) && block_.select.order_by.empty() && !any_expr(item, is_of_run) &&
           !has_collation(item, block_.scope);
  }

  const BlockOverSource& block_;
  const std::span<const uint32_t> positions_;  // in the source, by column of the output
  const std::vector<uint32_t> deciding_;
  const std::vector<const Expr*> items_;
};

}  // namespace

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
                                const StatementContext& context, std::span<const KnownColumn> known) {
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

std::vector<KnownColumn> find_known_output(const SelectStmt& block, const ColumnScope& scope,
                                           const std::vector<KnownColumn>& known, SuppliedRows supplied) {
  return known_at(output_positions(block.columns, scope, supplied), known);
}

std::optional<SelectStmt> narrow_block(const SelectStmt& block, const WantedOutput& wanted,
                                       const std::vector<SourceColumn>& source, const ColumnScope& scope,
                                       const std::vector<KnownColumn>* known,
                                       const StatementContext& context) {
  if (wanted.is_all() || !can_test_before(block)) return std::nullopt;
  const SuppliedRows supplied = SuppliedRows::of(context);
  const auto of_source = known != nullptr ? std::span(*known) : std::span<const KnownColumn>();
  const std::vector<uint32_t> positions = output_positions(block.columns, scope, supplied);
  const std::vector<Expr> safe_parts =
      known != nullptr ? find_safe_parts(wanted.conditions, known_at(positions, of_source))
                       : wanted.conditions;
  const BlockOverSource over{block, source, scope, of_source, supplied};
  const OutputReader output(over, positions);
  std::vector<Expr> conditions;
  for (const Expr& condition : safe_parts)
    if (auto moved = output.over_source(condition)) conditions.push_back(*std::move(moved));

  // A block that sorts may be cut only by a reader who does not.
  const bool tests_all = conditions.size() == safe_parts.size() && safe_parts == wanted.conditions;
  bool takes_limit = wanted.limit && (wanted.asks_for_more || tests_all) &&
                     (block.order_by.empty() || wanted.order_by.empty());
  std::vector<OrderByItem> order_by = wanted.order_by;
  for (OrderByItem& item : order_by) {
    auto moved = output.over_source(std::move(item.expr));
    takes_limit &= moved.has_value();
    if (moved) item.expr = *std::move(moved);
  }
  // All rows are equal in these.
  std::erase_if(order_by, [](const OrderByItem& item) { return item.expr.as<BoundColumnExpr>() != nullptr; });
  if (conditions.empty() && !takes_limit) return std::nullopt;

  SelectStmt narrower = block;
  if (!conditions.empty() && narrower.where_clause)
    conditions.insert(conditions.begin(),
                      as_truth_value(*std::exchange(narrower.where_clause, std::nullopt), scope, of_source));
  add_conditions(std::move(conditions), narrower.where_clause);
  if (takes_limit) {
    if (!order_by.empty()) narrower.order_by = std::move(order_by);
    narrower.limit = LiteralExpr{Value::integer(static_cast<int64_t>(*wanted.limit))};
  }
  return narrower;
}

}  // namespace vorlane
