#include "sql/executor/scan/first_keys.h"

#include <algorithm>
#include <span>
#include <utility>

#include "base/ascii.h"
#include "sql/encoding/key_codec.h"
#include "sql/executor/scan/path_rows.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/planner/costs.h"
#include "sql/planner/safe_condition.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// The same bytes, or the two zeros, or two NaNs.
bool sort_as_equals(std::string_view a, std::string_view b) {
  if (a == b) return true;
  while (!a.empty() && !b.empty())
    if (compare_values(decode_key_value(a), decode_key_value(b)) != 0) return false;
  return a.empty() && b.empty();
}

// What lies both on the path and in the range.
AccessPath cut_path(AccessPath path, const KeyRange& range) {
  for (KeyRange& own : path.ranges) {
    own.begin = std::max(own.begin, range.begin);
    if (own.reaches(range.end)) own.end = range.end;
  }
  std::erase_if(path.ranges, [](const KeyRange& own) { return own.begin >= own.end; });
  return path;
}

// Reads the path until it has enough rows. The limit may then cut a run of equal ones, of which others than
// those that have come may be the first.
class FirstKeys {
 public:
  FirstKeys(Txn& txn, const TableRead& read, const OrderedPath& ordered, FirstRowsLimits limits,
            const StatementContext& context)
      : txn_(txn),
        read_(read),
        ordered_(ordered),
        context_(context),
        reader_(read.filtering_reader(context, ordered.path.answered)),
        limits_(limits) {}

  std::optional<RowKeys> find() && {
    PathRows rows(txn_, read_.table(), ordered_.path, read_.first_by().direction);
    read_to_limit(rows);
    if (keys_.size() == limits_.rows) {
      if (ordered_.ties == OrderedPath::ByKey && is_long_run())
        read_run_by_key();
      else if (ordered_.ties >= OrderedPath::ByKey)
        finish_run(rows);
      if (ordered_.ties == OrderedPath::Reversed) turn_run_round();
    }
    const bool lacks_nulls = read_.first_by().nulls_last && keys_.size() < limits_.rows;
    if (limits_.entries == 0 || lacks_nulls) return std::nullopt;
    return std::move(keys_);
  }

 private:
  void read_to_limit(PathRows& rows) {
    while (keys_.size() < limits_.rows && next(rows)) {
      if (!passes(rows)) continue;
      if (const std::string_view parts = ordering_parts(rows); parts != run_) {
        run_ = parts;
        run_begin_ = keys_.size();
      }
      keys_.emplace_back(rows.key());
    }
  }

  void finish_run(PathRows& rows) {
    while (next(rows) && sort_as_equals(ordering_parts(rows), run_))
      if (passes(rows)) keys_.emplace_back(rows.key());
  }

  bool is_long_run() const {
    const AccessPath run = cut_path(ordered_.path, KeyRange::starting_with(run_));
    return estimate_rows(txn_, read_.table(), run) > kLittleWork;
  }

  // The first rows with these values by their key, in whichever way is the shortest: where a third of all are
  // of this kind, the table begins with some.
  void read_run_by_key() {
    const TableSchema& table = read_.table();
    const std::span<const ColumnPosition> columns =
        TreeKeys::of(table).of_index(*ordered_.path.index).entry_columns();
    std::vector<Expr> conditions;
    std::string_view values = run_;
    for (const ColumnPosition column : columns.first(ordered_.ordering_parts))
      conditions.push_back(IsDistinctFromExpr{boxed(ColumnExpr{ascii_lower(table.columns[column].name)}),
                                              boxed(LiteralExpr{decode_key_value(values)}),
                                              /*negated=*/true});
    std::optional<Expr> where = read_.where() != nullptr ? std::optional(*read_.where()) : std::nullopt;
    add_conditions(std::move(conditions), where);
    const TableRead read(table, {.where = &*where, .columns = table.primary_key, .order = RowOrder::OfKey},
                         SuppliedRows::of(context_));
    keys_.resize(run_begin_);
    for (TableScan scan(txn_, read, context_, limits_.rows - run_begin_);
         keys_.size() < limits_.rows && scan.next();)
      keys_.emplace_back(scan.key());
  }

  // However long the run is, its first rows are at its other end.
  void turn_run_round() {
    keys_.resize(run_begin_);
    PathRows rows(txn_, read_.table(), cut_path(ordered_.path, KeyRange::starting_with(run_)),
                  ScanDirection::Forward);
    read_to_limit(rows);
    std::ranges::reverse(std::span(keys_).subspan(run_begin_));
  }

  bool next(PathRows& rows) {
    rows.pause_after(limits_.entries);
    const bool has_row = rows.next();
    limits_.entries = rows.entries_left();
    return has_row && limits_.entries > 0;
  }

  bool passes(PathRows& rows) {
    const auto row = reader_.tests_row() ? rows.row(reader_.is_enough_to_test()) : "";
    return reader_.passes(rows.key(), row, values_, context_);
  }

  // An entry of a unique index may end before them.
  std::string_view ordering_parts(const PathRows& rows) const {
    const std::string_view entry = rows.entry_key();
    std::string_view rest = entry;
    for (size_t part = 0; part < ordered_.ordering_parts && !rest.empty(); ++part) skip_key_value(rest);
    return entry.substr(0, entry.size() - rest.size());
  }

  Txn& txn_;
  const TableRead& read_;
  const OrderedPath& ordered_;
  const StatementContext& context_;
  const RowReader reader_;
  FirstRowsLimits limits_;  // with the entries that are left

  RowKeys keys_;
  std::string run_;       // the ordering parts of the last of them,
  size_t run_begin_ = 0;  // and the first that has the same
  Row values_;            // scratch
};

}  // namespace

std::optional<RowKeys> find_first_keys(Txn& txn, const TableRead& read, const OrderedPath& ordered,
                                       FirstRowsLimits limits, const StatementContext& context) {
  return FirstKeys(txn, read, ordered, limits, context).find();
}

}  // namespace vorlane
