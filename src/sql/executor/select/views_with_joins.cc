#include "sql/executor/select/views_with_joins.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <utility>
#include <vector>

#include "base/ascii.h"
#include "sql/executor/select/moved_subquery.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/select/view.h"
#include "sql/executor/subquery/run_subquery.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/fold_constants.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/planner/wanted_rows.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

// Views over views could multiply to thousands, and planning a join takes time for each pair of its sources.
constexpr size_t kMostSources = 64;

// The tables that stand in the place of a view.
struct JoinedTables {
  std::vector<JoinClause> items;      // the first has no ON
  std::vector<Expr> conditions;       // the WHERE of the view, for the rows of all of them
  std::vector<SelectColumn> columns;  // what the view gives, by its names
};

// Takes the block of a view apart, whose tables the item of FROM then stands for.
class ViewReader {
 public:
  // `inside` is where the names in the view have their meaning.
  ViewReader(const QueryContext& queries, const QueryContext& inside, const SelectStmt& view,
             const FromItem& item)
      : queries_(queries),
        inside_(inside),
        supplied_(SuppliedRows::of(inside.context)),
        view_(view),
        item_(item) {}

  // `names` are those that CREATE VIEW gives to the first columns.
  std::optional<JoinedTables> read(std::span<const std::string> names) {
    if (is_plain() || !can_run_in_pieces(view_) || has_subquery_outside_where() ||
        any_expr(view_, [&](const Expr& expr) { return supplied_.have(expr); }) || !find_tables() ||
        !name_columns(names) || !read_conditions())
      return std::nullopt;
    for (size_t number = 0; number < tables_.size(); ++number)
      joined_.items[number].source = make_item(number);
    return std::move(joined_);
  }

 private:
  // Such a view stands for its table in another way.
  bool is_plain() const { return view_.joins.empty() && !any_child(view_.where_clause, expr_has_subquery); }

  bool has_subquery_outside_where() const {
    const Expr* const where = view_.where_clause ? &*view_.where_clause : nullptr;
    return any_child(view_, [&](const Expr& expr) { return &expr != where && expr_has_subquery(expr); });
  }

  bool find_tables() {
    for (size_t number = 0; number <= view_.joins.size(); ++number) {
      auto table = find_joined_table(inside_, view_, from_item(view_, number));
      if (!table || !means_the_same_outside(*table)) return false;
      first_columns_.push_back(known_.size());
      std::ranges::copy(known_columns(*table->table), std::back_inserter(known_));
      tables_.push_back(*std::move(table));
    }
    scope_ = scope_of_items(tables_);
    names_.resize(known_.size());
    return true;
  }

  // A TEMP table or an entry of WITH may hide the table there, and a trigger has its own OLD and NEW.
  bool means_the_same_outside(const JoinItem& table) const {
    const SuppliedRows outside = SuppliedRows::of(queries_.context);
    return find_source_table(queries_, table.table->name) == table.table &&
           !any_expr(table.where, [&](const Expr& expr) { return outside.have(expr); });
  }

  // Whether the view gives columns of its tables, each once and by a name of its own.
  bool name_columns(std::span<const std::string> names) {
    std::vector<std::pair<uint32_t, std::string>> given;
    for (const SelectColumn& column : view_.columns) {
      if (!is_wildcard(column)) {
        given.emplace_back(named_position(column.expr, scope_, supplied_), output_name(column));
        continue;
      }
      for (const JoinItem& table : tables_)
        for (const SourceColumn& of_table : tables_.size() > 1 ? table.columns : source_columns(*table.table))
          given.emplace_back(static_cast<uint32_t>(given.size()), of_table.name);
    }
    for (size_t i = 0; i < given.size(); ++i) {
      auto& [position, name] = given[i];
      if (i < names.size()) name = names[i];
      const auto has_name = [&](const std::string& other) { return equals_ignore_case(other, name); };
      if (position >= names_.size() || !names_[position].empty() || std::ranges::any_of(names_, has_name))
        return false;
      names_[position] = name;
      joined_.columns.push_back({SelectColumn::Expression, column_at(position), name});
    }
    return true;
  }

  bool read_conditions() {
    joined_.items.resize(tables_.size());
    for (size_t number = 1; number < tables_.size(); ++number) {
      const JoinClause& join = view_.joins[number - 1];
      std::vector<Expr> on;
      if (join.on_clause && !add_conditions(*join.on_clause, is_inner(join.join_type), on)) return false;
      joined_.items[number].join_type = join.join_type;
      if (!on.empty()) joined_.items[number].on_clause = conjoin(std::move(on));
    }
    return !view_.where_clause ||
           (can_stand_alone(*view_.where_clause) &&
            add_conditions(*view_.where_clause, /*may_fail=*/true, joined_.conditions));
  }

  // Behind an outer join the WHERE stays among the conditions of the block, one of which may fail. Whoever
  // tests them there knows no types, and so not that NOT gone is safe. But what reads none of the columns
  // that the join may fill with NULLs moves down to the tables.
  bool can_stand_alone(const Expr& where) const {
    if (is_inner(joined_.items.back().join_type) || is_safe_condition(where)) return true;
    return std::ranges::all_of(joined_.items, passes_left_rows, &JoinClause::join_type) &&
           !any_expr(where, [&](const Expr& expr) {
             const uint32_t position = named_position(expr, scope_, supplied_);
             const auto next = std::ranges::upper_bound(first_columns_, position);
             return position < scope_.size() &&
                    !is_inner(joined_.items[next - first_columns_.begin() - 1].join_type);
           });
  }

  // Adds the parts of a condition. False where chance decides for each row of the view, or an outer join may
  // fail: elsewhere it would do so for other rows.
  bool add_conditions(const Expr& written, bool may_fail, std::vector<Expr>& conditions) {
    for (const Expr* part : split_conjuncts(written)) {
      auto condition = with_positions(*part, scope_, inside_.context);
      if (!condition || any_expr(*condition, varies_by_call) || !(may_fail || never_fails(*condition)))
        return false;
      if (!move_subqueries(*condition)) return false;
      replace_columns(*condition, [&](const InputRefExpr& column) { return column_at(column.index); });
      conditions.push_back(*std::move(condition));
    }
    return true;
  }

  // Lets the subqueries of a condition stand in the block around. False: there they would read something
  // else.
  bool move_subqueries(Expr& expr) {
    const auto name_column = [this](uint32_t position) { return column_at(position); };
    if (is_subquery(expr) && !move_out_of_view(subquery_of(expr), OuterRow(scope_, view_), inside_, queries_,
                                               item_.qualifier(), name_column))
      return false;
    return !any_child(expr, [this](Expr& child) { return !move_subqueries(child); });
  }

  // This statement can tell what constants give, as CURRENT_DATE - 30, and the next one asks anew.
  bool never_fails(Expr condition) const {
    fold_lasting_constants(condition, inside_.context);
    return is_safe_condition(condition, known_);
  }

  // The column as the block around names it.
  Expr column_at(uint32_t position) {
    std::string& name = names_[position];
    if (name.empty()) name = std::string(1, '\0') + std::to_string(position);
    return QualifiedColumnExpr{ascii_lower(item_.qualifier()), ascii_lower(name)};
  }

  FromItem make_item(size_t number) {
    const TableSchema& table = *tables_[number].table;
    const auto first = static_cast<uint32_t>(first_columns_[number]);
    const auto has_name = [](const std::string& name) { return !name.empty(); };
    if (std::none_of(names_.begin() + first, names_.begin() + first + table.columns.size(), has_name))
      column_at(first);  // a SELECT gives some column
    SelectStmt rows{.from = {.name = table.name}, .where_clause = tables_[number].where};
    for (uint32_t column = 0; column < table.columns.size(); ++column)
      if (const std::string& name = names_[first + column]; !name.empty())
        rows.columns.push_back(
            {SelectColumn::Expression, ColumnExpr{ascii_lower(table.columns[column].name)}, name});
    return {.name = item_.name,
            .alias = item_.alias,
            .subquery = make_box<DerivedTable>(SelectQuery{.body = {make_box<SelectStmt>(std::move(rows))}})};
  }

  const QueryContext& queries_;
  const QueryContext& inside_;
  const SuppliedRows supplied_;
  const SelectStmt& view_;
  const FromItem& item_;
  std::vector<JoinItem> tables_;
  std::vector<size_t> first_columns_;  // by table, in a row of all
  std::vector<KnownColumn> known_;
  ColumnScope scope_;
  std::vector<std::string> names_;  // of each column around the view; empty: nobody reads it there
  JoinedTables joined_;
};

std::optional<JoinedTables> read_query(const QueryContext& queries, const QueryContext& inside,
                                       const SelectQuery& query, const FromItem& item,
                                       std::span<const std::string> names) {
  const auto* written = query.ctes.empty() ? query.body.as<SelectStmt>() : nullptr;
  if (written == nullptr || written->from.name.empty()) return std::nullopt;
  const std::optional<SelectStmt> joined = join_tables_of_views(inside, *written);
  return ViewReader(queries, inside, joined ? *joined : *written, item).read(names);
}

std::optional<JoinedTables> find_joined_tables(const QueryContext& queries, const FromItem& item) {
  if (item.subquery)
    return item.is_lateral() ? std::nullopt : read_query(queries, queries, item.subquery->query, item, {});
  const ViewPtr view = item.is_named() ? find_source_view(queries, item.name) : nullptr;
  if (view == nullptr) return std::nullopt;
  const ViewContext inside(queries);
  inside.check_depth(*view);
  return read_query(queries, inside.queries(), parsed_query(*view), item, view->columns);
}

// Whether each name in a block over nothing but the view means the same when its columns have the view's name
// in front, as those of joined items do. It may not where the view gives SELECT a.id, b.id, or "a.id".
bool means_the_same_when_joined(const SelectStmt& block, const std::vector<SelectColumn>& columns) {
  const std::string qualifier = ascii_lower(block.from.qualifier());
  std::vector<SourceColumn> alone, joined;
  for (const SelectColumn& column : columns) {
    alone.push_back({*column.alias, {}});
    joined.push_back({qualifier + "." + *column.alias, {}});
  }
  const ColumnScope alone_scope = scope_of_only(alone, qualifier), joined_scope = scope_of(joined);
  return !any_expr(block, [&](const Expr& expr) {
    return named_position(expr, alone_scope, {}) != named_position(expr, joined_scope, {});
  });
}

// Whether a join may get fewer rows than are written before it: it fails for none of the others.
bool may_lack_rows(const JoinClause& join) {
  return !join.source.is_lateral() &&
         (is_inner(join.join_type) || !join.on_clause || is_safe_condition(*join.on_clause));
}

// Whether the subqueries of a view may wait until its rows have met the rest of the block. Who joins all of
// them, as groups mostly do, has the view made first, since they tell which other rows are needed. So has a
// block of which anything may fail: it would do so for rows that the view leaves out.
bool may_ask_later(const QueryContext& queries, const SelectStmt& block) {
  const auto is_safe = [](const std::optional<Expr>& condition) {
    return !condition || std::ranges::all_of(split_conjuncts(*condition), [](const Expr* part) {
      return expr_has_subquery(*part) || is_safe_condition(*part);
    });
  };
  if (!is_safe(block.where_clause) || !std::ranges::all_of(block.joins, is_safe, &JoinClause::on_clause))
    return false;
  const auto is_read_as_tables = [&](const FromItem& item, JoinType type) {
    return find_stored_source(queries, item) || (is_inner(type) && find_joined_tables(queries, item));
  };
  return block.joins.empty() ||
         (block.limit && keeps_rows_apart(block) && is_read_as_tables(block.from, JoinType::Inner) &&
          std::ranges::all_of(block.joins, [&](const JoinClause& join) {
            return is_read_as_tables(join.source, join.join_type);
          }));
}

// Puts the tables in the place of a source, and what is left of the view's WHERE to those of others. False:
// the block would give other rows or meet other errors.
bool replace_source(JoinedTables tables, size_t source, SelectStmt& block, std::vector<Expr>& of_views) {
  JoinClause* const join = source > 0 ? &block.joins[source - 1] : nullptr;
  if (join != nullptr && !(is_inner(join->join_type) && !join->source.is_lateral() &&
                           std::ranges::all_of(tables.items, passes_left_rows, &JoinClause::join_type)))
    return false;
  JoinClause& last = tables.items.back();
  const bool joins = tables.items.size() > 1, has_on = joins && is_inner(last.join_type);
  std::vector<Expr> on, where;
  for (Expr& condition : tables.conditions)
    (has_on && !expr_has_subquery(condition) ? on : where).push_back(std::move(condition));
  const bool moves_on = joins && join != nullptr && join->on_clause;
  if (moves_on) (has_on ? on : where).push_back(as_truth_value(*join->on_clause));

  const auto later = block.joins.begin() + static_cast<ptrdiff_t>(source);
  if (!where.empty()) {
    const auto lets_decide_later = [](const JoinClause& other) {
      return passes_left_rows(other.join_type) && may_lack_rows(other);
    };
    // A bare name in ON may mean several columns where later sources are known as well.
    const bool has_bare_name =
        moves_on && !has_on && later != block.joins.end() &&
        any_expr(join->on_clause, [](const Expr& expr) { return expr.as<ColumnExpr>(); });
    if (has_bare_name || !std::all_of(later, block.joins.end(), lets_decide_later)) return false;
    std::ranges::move(where, std::back_inserter(of_views));
  }
  add_conditions(std::move(on), last.on_clause);
  if (has_on && last.on_clause) last.join_type = JoinType::Inner;
  FromItem& first = tables.items.front().source;
  if (join == nullptr)
    block.from = std::move(first);
  else if (joins)
    *join = {JoinType::Cross, std::move(first)};
  else
    join->source = std::move(first);
  block.joins.insert(later, std::make_move_iterator(tables.items.begin() + 1),
                     std::make_move_iterator(tables.items.end()));
  return true;
}

// What `*` gives of a source that is a table or such a view. False: it is something else.
bool append_columns(const QueryContext& queries, const FromItem& item, const JoinedTables* view,
                    bool is_alone, std::vector<SelectColumn>& output) {
  std::vector<SelectColumn> columns;
  if (view != nullptr) {
    columns = view->columns;
  } else {
    const TablePtr table = item.is_named() ? find_source_table(queries, item.name) : nullptr;
    if (table == nullptr) return false;
    for (const TableColumn& column : table->columns)
      columns.push_back({SelectColumn::Expression,
                         QualifiedColumnExpr{ascii_lower(item.qualifier()), ascii_lower(column.name)},
                         column.name});
  }
  for (SelectColumn& column : columns) {
    if (!is_alone) column.alias = ascii_lower(item.qualifier() + "." + *column.alias);
    output.push_back(std::move(column));
  }
  return true;
}

}  // namespace

std::optional<SelectStmt> join_tables_of_views(const QueryContext& queries, const SelectStmt& block) {
  check_stack();
  const bool has_star = has_wildcard(block), is_alone = block.joins.empty();
  if (has_star && !keeps_rows_apart(block)) return std::nullopt;
  std::optional<SelectStmt> joined;
  bool has_changed = false;
  std::vector<Expr> of_views;         // conditions, in the order of their sources
  std::vector<SelectColumn> columns;  // what the star gives
  for (size_t source = 0; source <= block.joins.size(); ++source) {
    const FromItem& item = from_item(block, source);
    auto view = find_joined_tables(queries, item);
    if (has_star && !append_columns(queries, item, view ? &*view : nullptr, is_alone, columns))
      return std::nullopt;
    if (!view || (std::ranges::any_of(view->conditions, expr_has_subquery) && !may_ask_later(queries, block)))
      continue;
    if (!joined) {
      if (!has_clear_names(block, SuppliedRows::of(queries.context)) ||
          (is_alone && view->items.size() > 1 && !means_the_same_when_joined(block, view->columns)))
        return std::nullopt;
      joined = block;
    }
    const size_t added = joined->joins.size() - block.joins.size();  // by the views before this one
    if (joined->joins.size() + view->items.size() <= kMostSources)
      has_changed |= replace_source(*std::move(view), source + added, *joined, of_views);
  }
  if (!has_changed) return std::nullopt;
  // A row that a view leaves out asks no subquery of the block.
  if (joined->where_clause && !of_views.empty())
    of_views.push_back(as_truth_value(*std::exchange(joined->where_clause, std::nullopt)));
  add_conditions(std::move(of_views), joined->where_clause);
  if (has_star) replace_stars(joined->columns, columns);
  return joined;
}

}  // namespace vorlane
