#include "sql/executor/subquery/kept_source.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "base/eager.h"
#include "base/ordered_set.h"
#include "sql/eval/bind_names.h"
#include "sql/executor/kept_parts.h"
#include "sql/executor/scan/choose_read.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/execute_select.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/subquery/grouped_runs.h"
#include "sql/executor/subquery/outer_keys.h"
#include "sql/executor/subquery/outer_row.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/planner/access_path.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/costs.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/row_order.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/simple_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/planner/wanted_rows.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"
#include "txn/turn.h"

namespace vorlane {
namespace {

constexpr const char* kKeptName = "__vorlane_kept";  // no name in a statement is like it

// A run over more rows gains nothing from being done together with others.
constexpr size_t kMostRowsOfGroupedRun = unless_eager(64, 4);

bool varies(const DerivedTable& derived) {
  return any_expr(derived.query,
                  [](const Expr& expr) { return is_outer_value(expr) || varies_by_call(expr); });
}

// Whether the first source is the same in each run, and WHERE may leave out its rows before all joins.
bool has_steady_source(const SelectStmt& subquery) {
  const FromItem& from = subquery.from;
  return subquery.where_clause && !from.name.empty() && !from.args && !from.json_table &&
         std::ranges::all_of(subquery.joins, passes_left_rows, &JoinClause::join_type) &&
         !(from.subquery && varies(*from.subquery));
}

// Whether an expression reads more than the first source and the values around the subquery.
bool is_foreign(const QueryContext& queries, const SelectStmt& subquery, const ColumnScope& scope,
                const Expr& expr) {
  const SuppliedRows supplied = SuppliedRows::of(queries.context);
  return any_expr(expr, [&](const Expr& node) {
    if (supplied.have(node)) return false;
    if (!is_name(node)) return is_subquery(node) || node.as<InputRefExpr>();
    return (!subquery.joins.empty() && is_of_other_source(node, subquery.from)) ||
           named_position(node, scope, supplied) >= scope.size();
  });
}

// What WHERE says of the rows of the first source alone.
std::vector<Expr> find_own_conditions(const QueryContext& queries, const SelectStmt& subquery,
                                      const ColumnScope& scope) {
  std::vector<Expr> conditions;
  for (const Expr* part : split_conjuncts(*subquery.where_clause))
    if (any_expr(*part, is_name) && !is_foreign(queries, subquery, scope, *part)) conditions.push_back(*part);
  return conditions;
}

// By what the runs find their rows of the first source. What reads anything else is left to the run.
JoinKeys find_keys(const QueryContext& queries, const SelectStmt& subquery, const ColumnScope& scope) {
  return find_outer_keys(queries, find_own_conditions(queries, subquery, scope), scope);
}

// What WHERE says of the rows of the table in each run, and cannot fail.
std::optional<Expr> find_steady_condition(const QueryContext& queries, const SelectStmt& subquery,
                                          const TableSchema& table) {
  const ColumnScope& scope = table_scope(table);
  std::vector<Expr> parts;
  for (const Expr* part : split_conjuncts(*subquery.where_clause)) {
    if (any_expr(*part, is_outer_value) || is_foreign(queries, subquery, scope, *part)) continue;
    if (auto safe = find_safe_part(bind_to_run(*part, table, queries.context), known_columns(table)))
      parts.push_back(with_column_names(*std::move(safe), table));
  }
  return parts.empty() ? std::nullopt : std::optional(conjoin(std::move(parts)));
}

// Whether WHERE fails for no row to which a run would not come. Either nothing in it can, but for the
// constants of the conditions that lead the run to its rows, or these never fail, and so decide before the
// others.
bool adds_no_failure(const SelectStmt& subquery, const TableSchema& table, SuppliedRows supplied) {
  const WhereParts where(*subquery.where_clause, table, supplied);
  const auto is_safe = [](const Expr* part) { return is_safe_condition(*part); };
  const auto leads_to_rows = [&](const Expr* part) {
    return std::ranges::count(where.tests, part, &ColumnTest::conjunct) > 0;
  };
  return std::ranges::all_of(where.tests, is_safe, &ColumnTest::conjunct) ||
         std::ranges::all_of(where.conjuncts,
                             [&](const Expr* part) { return leads_to_rows(part) || is_safe(part); });
}

// The first source, which is no table, with the columns that a name in the block can mean: its texts may take
// more time than all the rest.
StreamPtr open_named_columns(const QueryContext& queries, const SelectStmt& subquery) {
  StreamPtr source = open_source(queries, subquery);
  const std::string qualifier = ascii_lower(subquery.from.qualifier());
  const ColumnScope scope = scope_of_only(source->columns, qualifier);
  SelectStmt reader = subquery;
  reader.from = {};  // the names in a derived table mean other columns
  std::vector<bool> is_named(source->columns.size());
  const bool is_unclear = has_wildcard(subquery) || any_expr(reader, [&](const Expr& expr) {
                            const uint32_t position = named_position(expr, scope, {});
                            if (position < is_named.size()) is_named[position] = true;
                            return position == ColumnScope::kAmbiguous;
                          });
  const auto named = std::make_shared<SelectStmt>(SelectStmt{.from = subquery.from});
  for (size_t column = 0; column < is_named.size(); ++column)
    if (const std::string& name = source->columns[column].name; is_named[column])
      named->columns.push_back(
          {SelectColumn::Expression, QualifiedColumnExpr{qualifier, ascii_lower(name)}, name});
  if (is_unclear || named->columns.empty()) return source;
  source = open_select(queries, *named);
  source->keep_alive(named, Lasts::Always);
  return source;
}

// How many entries of the tables behind a view or a derived table a run does not read, because keys lead it
// to a few others. 1: it reads them, but may make only some of the rows. 0: it makes all.
uint64_t count_spared_entries(const QueryContext& queries, const SelectStmt& subquery) {
  const StreamPtr source = open_source(queries, subquery);
  const ColumnScope scope = scope_of_only(source->columns, ascii_lower(subquery.from.qualifier()));
  WantedOutput wanted = find_wanted_output(subquery, scope, queries.context);
  wanted.most_entries = kFewEntries;
  if (source->narrow(wanted)) return source->count_entries();
  wanted.most_entries.reset();
  return source->narrow(wanted) || subquery.limit ? 1 : 0;
}

// Whether the rows might as well come in the order of their keys: nobody sees it, or ORDER BY sorts by all
// else that shows.
bool hides_order(const AccessPath& path, const SelectStmt& subquery, const Expr* node,
                 const TableSchema& table, SuppliedRows supplied) {
  const bool exists = node != nullptr && node->as<ExistsExpr>();
  if (follows_key_order(path, table) || (exists && keeps_first_row(subquery) && computes_nothing(subquery)) ||
      !sees_row_order(subquery, table_scope(table), known_columns(table), supplied))
    return true;
  const auto is_sorted = [&](const IndexKey& key) {
    const auto* const column = std::get_if<KeyColumn>(&key);
    return column != nullptr && sorts_by(subquery, table, column->position, supplied);
  };
  return path.kind == AccessPath::IndexScan && path.ordering_index == nullptr && keeps_rows_apart(subquery) &&
         std::all_of(path.index->keys.begin() + path.equal.size(), path.index->keys.end(), is_sorted);
}

// Whether nobody can tell the rows that hashing finds from those that a run finds by itself.
bool can_spare_search(const QueryContext& queries, const SelectStmt& subquery, const Expr* node,
                      const TableSchema& table) {
  const SuppliedRows supplied = SuppliedRows::of(queries.context);
  const Expr where = conjoin(find_own_conditions(queries, subquery, table_scope(table)));
  const AccessPath path = plan_table_access(table, &where, queries.context);
  if (path.kind == AccessPath::FullScan) return true;
  if (path.kind == AccessPath::InvertedScan && !path.comes_first) return false;
  return path.kind != AccessPath::PkLookup && hides_order(path, subquery, node, table, supplied) &&
         is_simple_block(subquery) && adds_no_failure(subquery, table, supplied) &&
         std::ranges::none_of(table.columns, &TableColumn::is_virtual) &&
         queries.txn.limits.budget == nullptr;
}

}  // namespace

std::optional<std::vector<ColumnPosition>> find_named_columns(const SelectStmt& subquery,
                                                              const TableSchema& table) {
  if (has_wildcard(subquery)) return std::nullopt;
  std::vector<ColumnPosition> columns;
  any_expr(subquery, [&](const Expr& expr) {
    const uint32_t position = named_position(expr, table_scope(table), {});
    if (position < table.columns.size()) columns.push_back(static_cast<ColumnPosition>(position));
    return false;
  });
  make_ordered_set(columns);
  return columns;
}

std::unique_ptr<KeptSource> KeptSource::plan(const QueryContext& queries, const SelectStmt& subquery,
                                             const Expr* node, const RunCosts& costs) {
  if (!has_steady_source(subquery)) return nullptr;
  TablePtr table = subquery.from.subquery ? nullptr : find_source_table(queries, subquery.from.name);
  if (table != nullptr && (find_keys(queries, subquery, table_scope(*table)).look_ups.empty() ||
                           !can_spare_search(queries, subquery, node, *table)))
    return nullptr;
  return std::make_unique<KeptSource>(queries, subquery, costs, std::move(table));
}

KeptSource::KeptSource(const QueryContext& queries, const SelectStmt& subquery, const RunCosts& costs,
                       TablePtr table)
    : around_(queries),
      subquery_(subquery),
      table_(std::move(table)),
      columns_(table_ != nullptr ? find_named_columns(subquery, *table_) : std::nullopt),
      steady_(table_ != nullptr ? find_steady_condition(queries, subquery, *table_) : std::nullopt),
      entries_(table_ != nullptr ? count_steady_rows() : count_spared_entries(queries, subquery)),
      costs_(costs),
      queries_(queries),
      over_matching_(subquery),
      query_([this] { return open_select(queries_, over_matching_); }) {
  over_matching_.from = {.name = kKeptName, .alias = ascii_lower(subquery.from.qualifier())};
}

uint64_t KeptSource::count_steady_rows() const {
  return estimate_read(around_.txn, *table_, steady_ ? &*steady_ : nullptr, around_.context);
}

bool KeptSource::is_worth_reading() const noexcept {
  const size_t columns = columns_ ? columns_->size() : table_ != nullptr ? table_->columns.size() : 1;
  if (!costs_.outweigh(entries_, columns)) return false;
  // To begin a run takes nearly as long over rows that are kept, so they spare little where it reads few of a
  // table. A view is planned anew by each run.
  constexpr uint64_t kFewPerRun = unless_eager(16, 0), kPatience = 8;
  const bool reads_few = table_ != nullptr && costs_.of_one_run() < kRowsPerSearch + kFewPerRun &&
                         !GroupedRuns::suits(subquery_);
  return !reads_few || costs_.total() >= kPatience * entries_;
}

// Nothing when a view has more rows than the runs have cost: two tables of 30,000 rows can make millions, of
// which each run wants a few. There is another try when the runs have cost twice as much. But a view of which
// each run would make all rows is read at once, if memory allows.
std::optional<Relation> KeptSource::read_source() {
  if (table_ != nullptr) {
    Relation source(source_columns(*table_), known_columns(*table_));
    const WantedRows steady{
        .where = steady_ ? &*steady_ : nullptr, .columns = columns_, .order = RowOrder::OfKey};
    const TableRead read(*table_, steady, SuppliedRows::of(around_.context));
    TableScan(around_.txn, read, around_.context).hand_to(append_to(source.rows));
    return source;
  }
  const StreamPtr stream = open_named_columns(around_, subquery_);
  Relation source(stream->columns, stream->known_output());
  const uint64_t most = entries_ > 0 ? costs_.total() : UINT64_MAX;
  bool has_all = false;
  Turn turn(around_.txn, entries_ > 0 ? 3 * most : UINT64_MAX);  // it may hold all before it hands them on
  turn.take([&] { has_all = read_up_to(*stream, most, source.rows); });
  if (has_all) return source;
  entries_ = 2 * costs_.total() + 1;
  return std::nullopt;
}

void KeptSource::read() {
  try {
    std::optional<Relation> source = read_source();
    is_read_ = source.has_value();
    if (!source) return;
    keys_ = find_keys(around_, subquery_, scope_of_only(source->columns, over_matching_.from.qualifier()));
    if (!keys_.look_ups.empty())
      hashed_.emplace(std::exchange(source->rows, ColumnRows(source->columns.size())), keys_.look_ups,
                      around_.cancel(),
                      [this](const ColumnRows& rows) { return keys_.values_of(rows, evaluate_); });
    else if (find_stored_source(around_, subquery_.from) ||
             (!subquery_.joins.empty() && source->rows.size() > costs_.of_one_run()))
      return;  // a run reads some rows as fast, to which the joins lead, and may leave early
    matching_ = std::make_shared<Relation>(*std::move(source));
    queries_.ctes.add(kKeptName, matching_);
  } catch (const SqlError&) {
    is_read_ = true;  // a run finds out whether it comes to the row that fails or has no key
  }
}

bool KeptSource::find_rows() {
  if (!is_read_ && is_worth_reading()) read();
  if (!hashed_) return matching_ != nullptr;
  const auto found = look_up();
  if (!found) return false;
  const uint64_t work = found->size() / 2;  // so many entries are read in that time
  // A run of its own may take less: it can stop at the first row, or read a MAX from an index.
  if (entries_ > 0 && work > costs_.of_one_run()) return false;
  around_.txn.limits.add_work(work);
  matching_->rows.clear();
  matching_->rows.append(hashed_->rows(), *found);
  return true;
}

// Nothing when a key fails, as the run may do.
std::optional<std::span<const uint32_t>> KeptSource::look_up() {
  values_.clear();
  try {
    for (const Expr& key : keys_.left) values_.push_back(evaluate_(key, around_.context.parameters));
  } catch (const SqlError&) {
    return std::nullopt;
  }
  return hashed_->find(values_);
}

std::span<const uint32_t> KeptSource::find_few_rows() {
  const auto found = look_up();
  return found && found->size() <= kMostRowsOfGroupedRun ? *found : std::span<const uint32_t>();
}

}  // namespace vorlane
