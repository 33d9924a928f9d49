#include "sql/executor/subquery/member_search.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/executor/scan/choose_read.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/views_with_joins.h"
#include "sql/executor/subquery/outer_row.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/executor/subquery/run_subquery.h"
#include "sql/planner/access_planner.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/costs.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/safe_condition.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

std::optional<ColumnPosition> find_column(const Expr& expr, const TableSchema& table, SuppliedRows supplied) {
  const uint32_t position = named_position(expr, table_scope(table), supplied);
  if (position >= table.columns.size()) return std::nullopt;
  return static_cast<ColumnPosition>(position);
}

// Where types or collations differ, no key of the one column is a key of the other.
bool have_same_keys(const TableColumn& a, const TableColumn& b) {
  return a.data_type.tag == b.data_type.tag && a.comparison_collation() == b.comparison_collation();
}

// Whether the block gives a column of each row that meets its WHERE, and does no more.
bool only_names_column(const SelectStmt& block) {
  return is_simple_block(block) && keeps_first_row(block) && !block.limit && block.columns.size() == 1 &&
         block.columns.front().kind == SelectColumn::Expression;
}

// Whether some name means no column of the table that the block reads. It may be of a row around the block,
// for each of which there are other members. Or it means nothing: any row would report that, and a search may
// come to none.
bool has_foreign_name(const SelectStmt& block, const TableSchema& table, SuppliedRows supplied) {
  return any_expr(block, [&](const Expr& expr) {
    return is_name(expr) && !supplied.have(expr) &&
           (is_of_other_source(expr, block.from) || !find_column(expr, table, supplied));
  });
}

// Whether the condition fails for no row, so that a search may step over some.
bool is_safe_over(const TableSchema& table, Expr condition, SuppliedRows supplied) {
  bind_names(condition, table_scope(table), supplied);
  return is_safe_condition(condition, known_columns(table));
}

uint64_t count_asking(const QueryContext& queries, const AskingRows& asking) {
  std::vector<Expr> plain;
  for (const Expr* part : split_conjuncts(asking.where))
    if (!expr_has_subquery(*part) && !reads_slot(*part)) plain.push_back(*part);
  const auto where = plain.empty() ? std::nullopt : std::optional(conjoin(std::move(plain)));
  return estimate_read(queries.txn, asking.table, where ? &*where : nullptr, queries.context);
}

// Whether a condition fails for no row: it compares columns of tables, if only in a subquery.
bool asks_safely(const QueryContext& queries, const Expr& condition) {
  const auto* exists = condition.as<ExistsExpr>();
  const auto test = as_member_test(condition);
  if (exists == nullptr && !test) return is_safe_condition(condition);
  const SelectStmt& block = test ? test->subquery : *exists->subquery;
  const auto are_safe = [&](const std::optional<Expr>& where) {
    const auto is_safe = [&](const Expr* part) { return asks_safely(queries, *part); };
    return !where || std::ranges::all_of(split_conjuncts(*where), is_safe);
  };
  for (size_t number = 0; number <= block.joins.size(); ++number)
    if (const auto table = find_joined_table(queries, block, from_item(block, number));
        !table || !are_safe(table->where))
      return false;
  return keeps_first_row(block) && (exists != nullptr || computes_nothing(block)) &&
         are_safe(block.where_clause) && std::ranges::all_of(block.joins, are_safe, &JoinClause::on_clause);
}

// A block that reads the table of a view, without what this asks about its rows. Nothing: that may fail, or
// the block reads more.
std::optional<SelectStmt> without_subqueries(const QueryContext& queries, SelectStmt block) {
  if (!block.joins.empty() || !block.where_clause) return std::nullopt;
  std::vector<Expr> plain;
  for (const Expr* part : split_conjuncts(*block.where_clause))
    if (!expr_has_subquery(*part))
      plain.push_back(*part);
    else if (!asks_safely(queries, *part))
      return std::nullopt;
  block.where_clause = plain.empty() ? std::nullopt : std::optional(conjoin(std::move(plain)));
  return block;
}

// Where an IN finds its members: the column of a table, be that behind a view, and a tree that leads by it to
// few rows.
struct Members {
  TablePtr table;
  ColumnPosition column;
  std::optional<Expr> where;
  bool has_subquery = false;  // the view, so that each search asks it anew
};

std::optional<Members> find_members(const QueryContext& queries, const SelectStmt& subquery) {
  if (!only_names_column(subquery)) return std::nullopt;
  const SuppliedRows supplied = SuppliedRows::of(queries.context);
  const auto over_table = join_tables_of_views(queries, subquery);
  const auto plain = over_table ? without_subqueries(queries, *over_table) : std::optional(subquery);
  const auto source = plain ? find_stored_source(queries, plain->from, &*plain) : std::nullopt;
  if (!source) return std::nullopt;
  const auto merged = source->filter != nullptr ? merge_filter(*source, *plain, supplied)
                                                : std::optional(MergedFilter{source->table, *plain});
  if (!merged) return std::nullopt;
  const auto& [table, block] = *merged;
  const auto column = find_column(block.columns.front().expr, *table, supplied);
  if (!column || !has_tree_by(*table, *column) || has_foreign_name(block, *table, supplied) ||
      (block.where_clause && !is_safe_over(*table, *block.where_clause, supplied)))
    return std::nullopt;
  return Members{table, *column, block.where_clause, over_table.has_value()};
}

// For how many rows it takes less to look for what they ask about than to make a set of all members;
// UINT64_MAX: no more will ask. Nothing: too many do. A guess at how many a LIMIT needs is too dear where a
// search is.
std::optional<uint64_t> count_cheap_searches(const QueryContext& queries, const Members& members,
                                             uint64_t rows, uint64_t wanted) {
  const Expr* const where = members.where ? &*members.where : nullptr;
  const uint64_t work = work_to_read(queries.txn, *members.table, where, queries.context);
  const uint64_t work_per_search = members.has_subquery ? kRowsPerQuery : kRowsPerSearch;
  const uint64_t most_rows = work >= kRowsPerQuery ? work / work_per_search : 0;
  if (rows <= most_rows) return UINT64_MAX;
  return wanted <= most_rows && !members.has_subquery ? std::optional(most_rows) : std::nullopt;
}

void replace_all(Expr& expr, const Expr& old, const Expr& replacement) {
  if (expr == old)
    expr = replacement;
  else
    for_each_child(expr, [&](Expr& child) { replace_all(child, old, replacement); });
}

}  // namespace

Expr MemberSearch::has_null() const { return has_row_with(IsNullExpr{boxed(column())}); }

Expr MemberSearch::has(Expr value) const {
  return has_row_with(binary(std::move(value), BinOp::Eq, column()));
}

Expr MemberSearch::has_row_with(std::optional<Expr> condition) const {
  SelectStmt block{.from = subquery.from, .joins = subquery.joins, .where_clause = subquery.where_clause};
  block.columns.push_back({.kind = SelectColumn::Expression, .expr = LiteralExpr{Value::integer(1)}});
  if (condition) add_conditions({*std::move(condition)}, block.where_clause);
  Expr exists = ExistsExpr{make_box<SelectStmt>(std::move(block))};
  limit_rows(exists);
  return exists;
}

std::optional<MemberSearch> find_member_search(const QueryContext& queries, const Expr& expr,
                                               const AskingRows& asking) {
  const auto test = as_member_test(expr);
  if (!test) return std::nullopt;
  const auto position = find_column(test->operand, asking.table, SuppliedRows::of(queries.context));
  const auto members = find_members(queries, test->subquery);
  if (!position || !members ||
      !have_same_keys(asking.table.columns[*position], members->table->columns[members->column]))
    return std::nullopt;

  const uint64_t rows = count_asking(queries, asking);
  const auto most_rows = count_cheap_searches(queries, *members, rows, asking.wanted.value_or(rows));
  if (!most_rows) return std::nullopt;
  return MemberSearch{.operand = test->operand,
                      .position = *position,
                      .may_ask_for_null = asking.table.may_be_null(*position),
                      .subquery = test->subquery,
                      .may_have_null = members->table->may_be_null(members->column),
                      .negated = test->negated,
                      .most_rows = *most_rows};
}

uint64_t count_cheap_rows(const std::vector<SearchedIn>& searched) {
  uint64_t fewest = UINT64_MAX;
  for (const SearchedIn& in : searched) fewest = std::min(fewest, in.most_rows);
  return fewest;
}

bool may_search(const QueryContext& queries, std::vector<SearchedIn>& searched, const AskingRows& asking) {
  const Expr never_fails = IsNullExpr{boxed(ParameterExpr{0})};  // and nobody knows its result
  const std::vector<KnownColumn> known = known_columns(asking.table);
  bool may_fail = false;
  for (const Expr* part : split_conjuncts(asking.where)) {
    Expr without_searches = *part;
    for (const SearchedIn& in : searched) replace_all(without_searches, in.search, never_fails);
    const bool has_search = without_searches != *part;
    bind_names(without_searches, table_scope(asking.table), SuppliedRows::of(queries.context));
    if (is_safe_condition(without_searches, known)) continue;
    if (has_search) return false;  // a set would leave out rows before the rest of this part
    may_fail |= !reads_slot(*part);
  }
  if (may_fail && asking.wanted == UINT64_MAX) return false;  // the block may come to any number of rows
  // A try over some rows more than LIMIT wants may come to one that fails.
  if (!asking.wanted || !may_fail)
    std::erase_if(searched, [](const SearchedIn& in) { return in.most_rows == UINT64_MAX; });
  return true;
}

void replace_by_sets(const QueryContext& queries, std::vector<SearchedIn> searched, Expr& where) {
  // A TRUE may stand before a search, which gives no truth value, but before a set it says nothing.
  const Expr yes = LiteralExpr{Value::boolean(true)};
  std::vector<Expr> parts;
  for (const Expr* part : split_conjuncts(where))
    if (*part != yes) parts.push_back(*part);
  for (SearchedIn& in : searched) {
    const Expr set = run_subquery(queries, in.written);
    for (Expr& part : parts) replace_all(part, in.search, set);
  }
  where = conjoin(std::move(parts));
}

std::optional<SearchedIn> find_member_search(const QueryContext& queries, const Expr& expr,
                                             const JoinPlan& join, std::span<const uint64_t> all,
                                             std::span<const uint64_t> wanted) {
  const auto test = as_member_test(expr);
  if (!test || test->negated || !is_of_other_source(test->operand, test->subquery.from)) return std::nullopt;
  const uint32_t position =
      named_position(test->operand, scope_of_items(join.sources), SuppliedRows::of(queries.context));
  const auto members = find_members(queries, test->subquery);
  if (position >= join.width || !members) return std::nullopt;
  const uint32_t number = *join.find_only_source({&position, 1});
  const JoinPlan::Source& source = join.sources[number];
  const SourceColumn& operand = source.columns[position - source.first_column];
  const TableColumn& column = members->table->columns[members->column];
  if (operand.data_type.tag != column.data_type.tag || operand.collation != column.comparison_collation())
    return std::nullopt;
  const auto most_rows = count_cheap_searches(queries, *members, all[number], wanted[number]);
  if (!most_rows) return std::nullopt;
  return SearchedIn{
      .written = expr,
      .search = MemberSearch{.operand = test->operand, .subquery = test->subquery}.has(test->operand),
      .most_rows = *most_rows};
}

}  // namespace vorlane
