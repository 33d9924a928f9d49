#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <vector>

#include "base/once.h"
#include "sql/encoding/row_reader.h"
#include "sql/planner/access_planner.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/other_paths.h"

namespace vorlane {

class SteadyWay;

// In which order rows are wanted.
enum class RowOrder : uint8_t {
  OfPath,  // by key, or as the index lies that the WHERE names
  OfKey,
  Any,  // nobody can see it
};

// What a statement wants of one table.
struct WantedRows {
  const Expr* where = nullptr;                         // null: every row
  std::optional<std::vector<ColumnPosition>> columns;  // nothing: all; any other one is NULL in the rows
  std::vector<ColumnPosition> null_tests = {};  // those that are only tested for NULL, as for a DecodePlan
  RowOrder order = RowOrder::OfPath;
  ColumnOrder first_by = {};  // a limit means the first rows in this order
};

// The way to the rows, for the values of one run.
struct BoundRead {
  AccessPath path;
  ScanDirection direction = ScanDirection::Forward;
  bool comes_in_order = true;       // that of `first_by`; else a limit cannot end the read
  size_t ordering_key_columns = 0;  // rows that agree in so many leading columns of the key are equal in it

  std::optional<OrderedPath> ordered_path = {};  // where the rows do not come in order

  // The planner of the WHERE. Without one, no other path can take less work.
  std::optional<AccessPlanner> planner = {};
};

// How the rows of one table are read, as far as schema and statement tell: what is decoded, which conditions
// can serve as keys, whether they name one row. It never changes, so it can be kept and run by any number of
// threads with other parameters. The table and the WHERE outlive it.
class TableRead {
 public:
  TableRead(const TableSchema& table, WantedRows wanted, SuppliedRows supplied);
  TableRead(const TableRead&) = delete;
  TableRead& operator=(const TableRead&) = delete;
  ~TableRead();

  const TableSchema& table() const noexcept { return table_; }
  const Expr* where() const noexcept { return where_ ? &where_->where : nullptr; }  // as it was wanted

  RowOrder order() const noexcept { return order_; }
  const ColumnOrder& first_by() const noexcept { return first_by_; }

  // Of the rows that satisfy the WHERE.
  bool wants_keys_only() const noexcept { return !decoded_->reads_row(); }

  // Whether something in the WHERE takes long unless an index answers it.
  bool has_search() const noexcept { return has_search_; }
  // Whether a search looks for what comes from a row around the query. Then each run has another condition.
  bool looks_for_outer_values() const noexcept { return looks_for_outer_values_; }

  // The tree and its keys, for the parameters of the context.
  BoundRead bind(const StatementContext& context) const;
  // The other paths that may take less work than the bound one. To find them takes as long as to read some
  // rows, so the first function says whether there can be any.
  bool may_read_less(const BoundRead& bound) const;
  std::vector<PathUnion> find_other_paths(const BoundRead& bound) const;
  // A path in the same order that needs no sorting, where that one comes in order.
  AccessPath find_unsorted_path(const BoundRead& bound) const;
  // The key of the one row for which the WHERE can be true. Nothing when the WHERE names no single row, or
  // these values are no key, as a NULL or a text for a number.
  std::optional<std::string> bind_key(const StatementContext& context) const;
  // Whether the WHERE says nothing but that key, so that it is true for the row.
  bool says_only_key() const noexcept { return !key_.empty() && where_->conjuncts.size() == key_.size(); }

  // For rows of which it is known that they satisfy the WHERE, and for those on a path that has `answered`
  // some of it, or nothing. Both refer to this plan.
  RowReader reader() const { return RowReader(*decoded_); }
  RowReader filtering_reader(const StatementContext& context, const Answered& answered = {}) const;

  // The parts of these, for those who read batches.
  const DecodePlan& decoded() const noexcept { return *decoded_; }
  const SplitDecodePlan* split() const;  // null without a WHERE
  SplitDecodePlan split_by(const Expr& condition_of_run) const;
  // The WHERE with its names as positions, and with the constants of one run worked out. What cannot fail
  // comes first; what the path has `answered` of that is left out.
  Expr condition_of_run(const StatementContext& context, const Expr* answered = nullptr) const;
  // The same for any run. Null where only the constants tell what cannot fail.
  const Expr* condition() const;

 private:
  BoundRead plan(const StatementContext& context) const;
  void follow_order(BoundRead& bound) const;
  void settle_order(AccessPath& path) const;
  void prefer_key(BoundRead& bound) const;
  void find_ordered_path(BoundRead& bound) const;
  void fit_to_reader(AccessPath& path) const;
  Expr guarded(Expr bound, const Expr* answered) const;

  const TableSchema& table_;
  std::optional<WhereParts> where_;
  bool has_search_ = false, looks_for_outer_values_ = false, may_have_steady_way_ = false;
  std::vector<const Expr*> key_;  // the constants that the columns of the key equal; empty: not all do
  std::optional<DecodePlan> some_columns_;
  const DecodePlan* decoded_;                 // these, or the whole row
  std::vector<ColumnPosition> read_columns_;  // all that anybody looks at, where an index might have them
  const RowOrder order_;
  const ColumnOrder first_by_;
  const SuppliedRows supplied_;

  // Made when they are first wanted: most lookups never test their WHERE.
  mutable Once is_split_, is_bound_, is_planned_;
  mutable std::optional<SplitDecodePlan> split_;
  mutable std::optional<Expr> condition_;                // nothing: constants decide
  mutable std::unique_ptr<const SteadyWay> steady_way_;  // null: other values may need another one
  mutable std::atomic<bool> has_run_{false};             // for a single run nobody wants that
};

}  // namespace vorlane
