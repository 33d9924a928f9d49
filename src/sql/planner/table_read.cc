#include "sql/planner/table_read.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "sql/encoding/key_codec.h"
#include "sql/eval/stands_still.h"
#include "sql/planner/access_planner.h"
#include "sql/planner/indexed_search.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/simple_condition.h"
#include "sql/planner/steady_way.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// The constants that the columns of the primary key equal, in its order. None unless all do.
std::vector<const Expr*> find_key_constants(const WhereParts& where, const TableSchema& table) {
  std::vector<const Expr*> constants;
  for (const ColumnPosition column : table.primary_key) {
    const auto test = std::ranges::find_if(where.tests, [column](const ColumnTest& test) {
      return test.column == column && test.op == BinOp::Eq && test.constant != nullptr;
    });
    if (test == where.tests.end() || table.columns[column].comparison_collation() != Collation::Binary)
      return {};
    constants.push_back(test->constant);
  }
  return constants;
}

// Whether the entries of the index give back the values of the column as they were.
bool holds_column(const IndexDef& index, const TableColumn& column) {
  return !column.is_virtual() && column.data_type.tag != ValueTag::Interval &&
         std::ranges::count(index.keys, IndexKey(KeyColumn{column.position, Collation::Binary})) > 0;
}

// How many leading columns of the key give this order to rows that agree in the first `known` ones. Nothing
// when the key does not give it.
std::optional<size_t> count_ordering_columns(const ColumnOrder& order, const TableSchema& table,
                                             size_t known) {
  size_t count = known;
  for (const ColumnPosition position : order.columns) {
    if (count == table.primary_key.size()) return count;  // no two rows are equal by now
    const size_t part = std::ranges::find(table.primary_key, position) - table.primary_key.begin();
    if (part < count) continue;
    if (part > count || part == table.primary_key.size()) return std::nullopt;
    const TableColumn& column = table.columns[position];
    if (column.comparison_collation() != Collation::Binary || !sorts_as_stored(column)) return std::nullopt;
    // The two zeros are equal but have two keys: nothing else may decide between them.
    const bool has_last_word = position == order.columns.back() && order.use != ColumnOrder::Beginning &&
                               order.direction == ScanDirection::Forward;
    if (column.data_type.tag == ValueTag::Real && !has_last_word) return std::nullopt;
    ++count;
  }
  if (order.use == ColumnOrder::Beginning && count < table.primary_key.size()) return std::nullopt;
  return count;
}

bool looks_for_outer_value(const Expr& expr) {
  return is_search(expr) && any_expr(*expr.as<BinaryExpr>()->right, is_outer_value);
}

// Whether a part that may fail as it is written could turn out to be safe in a run: id = abs($1). What reads
// a row around the query is worked out for each row, and so may fail there in every run, unless a search
// looks for it.
bool waits_for_constants(const Expr& part, SuppliedRows supplied) {
  const auto is_unknown = [&](const Expr& expr) {
    return looks_for_outer_value(expr) ||
           (!expr.as<LiteralExpr>() && stands_still(expr, supplied) && !any_expr(expr, is_outer_value));
  };
  return !is_safe_condition(part) && any_expr(part, is_unknown);
}

}  // namespace

TableRead::TableRead(const TableSchema& table, WantedRows wanted, SuppliedRows supplied)
    : table_(table),
      decoded_(wanted.columns
                   ? &some_columns_.emplace(table, *std::move(wanted.columns), std::move(wanted.null_tests))
                   : &DecodePlan::of_whole_row(table)),
      order_(wanted.order),
      first_by_(std::move(wanted.first_by)),
      supplied_(supplied) {
  if (wanted.where != nullptr) {
    key_ = find_key_constants(where_.emplace(*wanted.where, table, supplied), table);
    has_search_ = vorlane::has_search(*wanted.where);
    looks_for_outer_values_ = has_search_ && any_expr(*wanted.where, looks_for_outer_value);
    may_have_steady_way_ = key_.empty() && SteadyWay::may_serve(*where_);
  }
  if (table.indexes.empty()) return;
  std::ranges::copy(decoded_->columns(), std::back_inserter(read_columns_));
  if (where_)
    std::ranges::copy(expr_column_positions(where_->where, table), std::back_inserter(read_columns_));
}

TableRead::~TableRead() = default;

BoundRead TableRead::bind(const StatementContext& context) const {
  if (auto key = bind_key(context)) {
    BoundRead lookup{{.kind = AccessPath::PkLookup,
                      .known_key_columns = key_.size(),
                      .answered = says_only_key() ? Answered::all() : Answered()}};
    lookup.path.ranges.front() = KeyRange::starting_with(*std::move(key));
    return lookup;
  }
  if (!may_have_steady_way_ || !has_run_.exchange(true, std::memory_order_relaxed)) return plan(context);
  const auto values = SteadyWay::find_values(*where_, context);
  if (!values) return plan(context);
  is_planned_.run([&] { steady_way_ = SteadyWay::find(plan(context), *where_, *values, first_by_); });
  return steady_way_ != nullptr ? steady_way_->follow(*values) : plan(context);
}

BoundRead TableRead::plan(const StatementContext& context) const {
  BoundRead bound;
  if (where_) bound.path = bound.planner.emplace(*where_, context).plan();
  settle_order(bound.path);
  prefer_key(bound);
  if (!first_by_.columns.empty()) follow_order(bound);
  fit_to_reader(bound.path);
  if (!bound.comes_in_order) find_ordered_path(bound);
  return bound;
}

std::optional<std::string> TableRead::bind_key(const StatementContext& context) const {
  if (key_.empty()) return std::nullopt;
  std::string key;
  for (size_t part = 0; part < key_.size(); ++part) {
    const auto value = constant_value(*key_[part], context);
    const auto bound =
        value ? find_key_bound(table_.columns[table_.primary_key[part]], BinOp::Eq, *value) : std::nullopt;
    if (!bound) return std::nullopt;
    encode_key_value(bound->value, key);
  }
  return key;
}

// Nobody sees the order of an index where the rows are sorted by their key.
void TableRead::settle_order(AccessPath& path) const {
  const bool is_hidden =
      order_ != RowOrder::OfPath ||
      count_ordering_columns(first_by_, table_, path.known_key_columns) == table_.primary_key.size();
  if (is_hidden) path.ordering_index = nullptr;
  path.keeps_key_order |= is_hidden && !follows_key_order(path, table_);
}

// An index gives way to the key of the table that narrows the search as much: there the rows need no look-up.
void TableRead::prefer_key(BoundRead& bound) const {
  AccessPath& path = bound.path;
  if (path.kind != AccessPath::IndexScan || path.known_key_columns == 0 || path.inverted_index != nullptr ||
      !follows_key_order(path, table_))
    return;
  AccessPath by_key = bound.planner->through_table();
  if (!lies_within(by_key, path, table_)) return;
  by_key.known_key_columns = path.known_key_columns;
  path = std::move(by_key);
}

void TableRead::follow_order(BoundRead& bound) const {
  const auto count = count_ordering_columns(first_by_, table_, bound.path.known_key_columns);
  bound.comes_in_order = count && follows_key_order(bound.path, table_);
  if (!bound.comes_in_order) return;
  bound.ordering_key_columns = *count;
  if (*count > bound.path.known_key_columns) bound.direction = first_by_.direction;
}

void TableRead::find_ordered_path(BoundRead& bound) const {
  if (table_.indexes.empty() || bound.path.kind == AccessPath::PkLookup) return;
  const AccessPlanner* const planner = bound.planner ? &*bound.planner : nullptr;
  bound.ordered_path = vorlane::find_ordered_path(table_, planner, bound.path, first_by_);
  if (bound.ordered_path) fit_to_reader(bound.ordered_path->path);
}

AccessPath TableRead::find_unsorted_path(const BoundRead& bound) const {
  const AccessPath& first = bound.path;
  if (first.keeps_key_order) return bound.planner->through_table();
  if (first.ordering_index == nullptr) return first;
  AccessPath path = bound.planner->through_index(*first.ordering_index);
  fit_to_reader(path);
  return path;
}

bool TableRead::may_read_less(const BoundRead& bound) const {
  return bound.planner && may_have_other_paths(*bound.planner, bound.path);
}

std::vector<PathUnion> TableRead::find_other_paths(const BoundRead& bound) const {
  if (!may_read_less(bound)) return {};
  std::vector<PathUnion> others = vorlane::find_other_paths(*bound.planner, bound.path);
  for (PathUnion& parts : others)
    if (parts.size() == 1) fit_to_reader(parts.front());
  return others;
}

void TableRead::fit_to_reader(AccessPath& path) const {
  if (path.kind == AccessPath::InvertedScan) path.is_covering = path.answered.is_all() && wants_keys_only();
  if (path.kind != AccessPath::IndexScan || path.ordering_index != nullptr) return;
  const std::span<const ColumnPosition> read = path.answered.is_all() ? decoded_->columns() : read_columns_;
  path.is_covering = std::ranges::all_of(read, [&](ColumnPosition column) {
    return table_.is_key_column(column) || holds_column(*path.index, table_.columns[column]);
  });
  if (path.is_covering && order_ == RowOrder::Any && first_by_.columns.empty()) path.keeps_key_order = false;
}

RowReader TableRead::filtering_reader(const StatementContext& context, const Answered& answered) const {
  if (!where_ || answered.is_all()) return reader();
  if (answered.is_nothing()) return RowReader(*split(), condition_of_run(context));
  Expr condition = condition_of_run(context, answered.part());
  auto plans = std::make_shared<const SplitDecodePlan>(split_by(condition));
  return {std::move(plans), std::move(condition)};
}

const SplitDecodePlan* TableRead::split() const {
  if (!where_) return nullptr;
  is_split_.run([&] { split_.emplace(table_, where_->where, *decoded_); });
  return &*split_;
}

SplitDecodePlan TableRead::split_by(const Expr& condition_of_run) const {
  return {table_, with_column_names(condition_of_run, table_), *decoded_};
}

const Expr* TableRead::condition() const {
  is_bound_.run([&] {
    const auto waits = [&](const Expr* part) { return waits_for_constants(*part, supplied_); };
    if (std::ranges::any_of(where_->conjuncts, waits)) return;
    Expr condition = where_->where;
    bind_names(condition, table_scope(table_), supplied_);
    condition_ = guarded(std::move(condition), nullptr);
  });
  return condition_ ? &*condition_ : nullptr;
}

Expr TableRead::condition_of_run(const StatementContext& context, const Expr* answered) const {
  return guarded(bind_to_run(where_->where, table_, context), answered);
}

Expr TableRead::guarded(Expr bound, const Expr* answered) const {
  return where_->may_fail || where_->has_attempt
             ? with_safe_parts_first(std::move(bound), known_columns(table_), answered)
             : bound;
}

}  // namespace vorlane
