#include "sql/executor/select/views_with_joins.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <utility>
#include <vector>

#include "base/ascii.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/select/view.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/planner/wanted_rows.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

bool is_inner(const JoinClause& join) noexcept {
  return join.join_type == JoinType::Inner || join.join_type == JoinType::Cross;
}

// What stands in the place of the view.
struct JoinedTables {
  std::vector<JoinClause> items;      // the first has no ON
  std::vector<Expr> conditions;       // on the rows of all of them
  std::vector<SelectColumn> columns;  // what `*` gives of the view, by its names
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
    if (view_.joins.empty() || !can_run_in_pieces(view_) || any_child(view_, expr_has_subquery) ||
        any_expr(view_, [&](const Expr& expr) { return supplied_.have(expr); }) || !find_tables() ||
        !name_columns(names) || !read_conditions())
      return std::nullopt;
    for (size_t number = 0; number < tables_.size(); ++number)
      joined_.items[number].source = make_item(number);
    return std::move(joined_);
  }

 private:
  bool find_tables() {
    for (size_t number = 0; number <= view_.joins.size(); ++number) {
      auto table = find_joined_table(inside_, view_, from_item(view_, number));
      if (!table || find_source_table(queries_, table->table->name) != table->table) return false;
      first_columns_.push_back(known_.size());
      std::ranges::copy(known_columns(*table->table), std::back_inserter(known_));
      tables_.push_back(*std::move(table));
    }
    scope_ = scope_of_items(tables_);
    names_.resize(known_.size());
    return true;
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
        for (const SourceColumn& of_table : table.columns)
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
    for (size_t number = 0; number < tables_.size(); ++number) {
      const bool is_first = number == 0;
      JoinClause& joined = joined_.items[number];
      if (!is_first) joined.join_type = view_.joins[number - 1].join_type;
      std::vector<Expr> on;
      if (!is_first && view_.joins[number - 1].on_clause &&
          !add_conditions(*view_.joins[number - 1].on_clause, scope_, 0, on))
        return false;
      const JoinItem& table = tables_[number];
      if (table.where && ((!is_first && !is_inner(joined)) ||
                          !add_conditions(*table.where, table_scope(*table.table), first_columns_[number],
                                          is_first ? joined_.conditions : on)))
        return false;
      if (!on.empty()) joined.on_clause = conjoin(std::move(on));
      if (joined.on_clause && joined.join_type == JoinType::Cross) joined.join_type = JoinType::Inner;
    }
    return !view_.where_clause || add_conditions(*view_.where_clause, scope_, 0, joined_.conditions);
  }

  // False when one of them may fail: elsewhere it would do so for other rows.
  bool add_conditions(const Expr& written, const ColumnScope& scope, size_t first_column,
                      std::vector<Expr>& conditions) {
    for (const Expr* part : split_conjuncts(written)) {
      auto condition = with_positions(*part, scope, inside_.context);
      if (!condition) return false;
      replace_columns(*condition, [&](const InputRefExpr& column) {
        return InputRefExpr{column.index + static_cast<uint32_t>(first_column), column.collation};
      });
      if (!is_safe_condition(*condition, known_)) return false;
      replace_columns(*condition, [&](const InputRefExpr& column) { return column_at(column.index); });
      conditions.push_back(*std::move(condition));
    }
    return true;
  }

  // The column as the block around names it.
  Expr column_at(uint32_t position) {
    std::string& name = names_[position];
    if (name.empty()) name = std::string(1, '\0') + std::to_string(position);
    return QualifiedColumnExpr{ascii_lower(item_.qualifier()), ascii_lower(name)};
  }

  FromItem make_item(size_t number) {
    const TableSchema& table = *tables_[number].table;
    const size_t first = first_columns_[number], end = first + table.columns.size();
    SelectStmt rows{.from = {.name = table.name}};
    for (size_t position = first; position < end; ++position)
      if (!names_[position].empty())
        rows.columns.push_back({SelectColumn::Expression,
                                ColumnExpr{ascii_lower(table.columns[position - first].name)},
                                names_[position]});
    if (rows.columns.empty()) {
      column_at(static_cast<uint32_t>(first));
      return make_item(number);
    }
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
  if (!item.is_named()) return std::nullopt;
  const NamedSource source = find_source(queries, item.name);
  const auto* view = std::get_if<ViewPtr>(&source);
  if (view == nullptr) return std::nullopt;
  const ViewContext inside(queries);
  return inside.is_too_deep()
             ? std::nullopt
             : read_query(queries, inside.queries(), parsed_query(**view), item, (*view)->columns);
}

// Whether a column could be meant by two names that a single source need not qualify, as in SELECT a.id,
// b.id.
bool has_ambiguous_names(const std::vector<SelectColumn>& columns) {
  const auto bare_name = [](const SelectColumn& column) {
    return ascii_lower(std::string_view(*column.alias).substr(column.alias->rfind('.') + 1));
  };
  std::vector<std::string> names;
  for (const SelectColumn& column : columns) names.push_back(bare_name(column));
  std::ranges::sort(names);
  return std::ranges::adjacent_find(names) != names.end();
}

// The first source of a block becomes these tables. False: it must stay as it is.
bool join_first(JoinedTables joined, SelectStmt& block) {
  const auto keeps_left_rows = [](const JoinClause& join) {
    return is_inner(join) || join.join_type == JoinType::Left;
  };
  std::vector<Expr>& where = joined.conditions;
  if (!where.empty() && !std::ranges::all_of(block.joins, keeps_left_rows)) return false;
  if (has_wildcard(block)) block.columns = std::move(joined.columns);
  block.from = std::move(joined.items.front().source);
  block.joins.insert(block.joins.begin(), std::make_move_iterator(joined.items.begin() + 1),
                     std::make_move_iterator(joined.items.end()));
  if (where.empty()) return true;
  if (block.where_clause) where.push_back(as_truth_value(*std::move(block.where_clause)));
  block.where_clause = conjoin(std::move(where));
  return true;
}

// The same for a source that a join adds.
bool join_later(JoinedTables joined, size_t number, SelectStmt& block) {
  const JoinClause& join = block.joins[number];
  if (!is_inner(join) || !std::ranges::all_of(joined.items, is_inner) ||
      (join.on_clause && !is_safe_condition(*join.on_clause)))
    return false;
  JoinClause& last = joined.items.back();
  std::vector<Expr>& on = joined.conditions;
  if (last.on_clause) on.push_back(*std::move(last.on_clause));
  if (join.on_clause) on.push_back(as_truth_value(*join.on_clause));
  last.join_type = on.empty() ? JoinType::Cross : JoinType::Inner;
  if (!on.empty()) last.on_clause = conjoin(std::move(on));
  joined.items.front().join_type = JoinType::Cross;
  const auto place = block.joins.erase(block.joins.begin() + static_cast<ptrdiff_t>(number));
  block.joins.insert(place, std::make_move_iterator(joined.items.begin()),
                     std::make_move_iterator(joined.items.end()));
  return true;
}

}  // namespace

std::optional<SelectStmt> join_tables_of_views(const QueryContext& queries, const SelectStmt& block) {
  check_stack();
  const bool has_one_source = block.joins.empty();
  if (has_wildcard(block) && !(has_one_source && keeps_rows_apart(block) && block.columns.size() == 1))
    return std::nullopt;
  std::optional<SelectStmt> merged;
  // From the last to the first, so that the places of those before it stay.
  for (size_t number = block.joins.size() + 1; number-- > 0;) {
    auto joined = find_joined_tables(queries, from_item(block, number));
    if (!joined || (has_one_source && has_ambiguous_names(joined->columns))) continue;
    SelectStmt next = merged ? *merged : block;
    const bool is_joined =
        number == 0 ? join_first(*std::move(joined), next) : join_later(*std::move(joined), number - 1, next);
    if (is_joined) merged = std::move(next);
  }
  return merged;
}

}  // namespace vorlane
