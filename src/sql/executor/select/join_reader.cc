#include "sql/executor/select/join_reader.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "sql/eval/comparison.h"
#include "sql/eval/membership.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/block.h"
#include "sql/planner/constant_values.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/safe_condition.h"

namespace vorlane {
namespace {

// A table with so few rows is read at once, whatever the conditions.
constexpr uint64_t kFewRows = 100;

// Conditions of which no tree tells anything are taken to leave one of so many rows.
constexpr uint64_t kRowsPerPassingRow = 4;

Expr table_column(const JoinSource& source, uint32_t position) {
  return ColumnExpr{ascii_lower(source.table->columns[position - source.first_column].name)};
}

// Indexes are recognised by the names of their columns.
std::vector<Expr> conditions_on_table(const JoinSource& source, std::vector<Expr> conditions) {
  for (Expr& condition : conditions)
    replace_columns(condition,
                    [&](const InputRefExpr& column) { return table_column(source, column.index); });
  if (source.where) conditions.push_back(*source.where);
  return conditions;
}

// Whether rows with a known value in the column can be found without reading the table.
bool leads_to_rows(const TableSchema& table, ColumnPosition column) {
  if (table.columns[column].comparison_collation() != Collation::Binary) return false;
  const auto is_led = [&](const IndexDef& index) {
    return index.is_plain() && index.keys.front() == IndexKey(KeyColumn{column, Collation::Binary});
  };
  return table.primary_key.front() == column || std::ranges::any_of(table.indexes, is_led);
}

bool keeps_lonely_rows(const JoinPlan::Step& step) {
  return step.type != JoinType::Inner && step.type != JoinType::Cross;
}

class JoinReader {
 public:
  JoinReader(const QueryContext& queries, const JoinPlan& plan, std::vector<JoinSource>& sources)
      : queries_(queries),
        plan_(plan),
        sources_(sources),
        joins_all_pairs_(std::ranges::none_of(plan.steps, keeps_lonely_rows)),
        states_(sources.size()) {
    for (const JoinPlan::Link& link : plan.links) {
      const uint32_t to = source_of(link.column);
      const TablePtr& table = sources_[to].table;
      const Collation collation = effective_collation(link.key, {}).value_or(Collation::Binary);
      if (table != nullptr && collation == Collation::Binary &&
          leads_to_rows(*table, static_cast<ColumnPosition>(link.column - sources_[to].first_column)))
        links_.push_back({to, link.key_source, &link});
    }
  }

  void run() {
    if (!links_.empty()) count_rows();
    for (size_t i = 0; i < sources_.size(); ++i) {
      const uint32_t next = choose_next();
      read(next);
      if (sources_[next].rows.size() == 0 && joins_all_pairs_) return;
      states_[next].is_read = true;
      states_[next].expected_rows = sources_[next].rows.size();
    }
  }

 private:
  struct State {
    bool is_read = false;
    uint64_t expected_rows = 0;  // those that there are, once it is read
    uint64_t all_rows = 0;       // of a table
  };
  struct UsableLink {
    uint32_t to, from;  // the sources
    const JoinPlan::Link* values;
  };

  uint32_t source_of(uint32_t position) const {
    const auto next = std::ranges::upper_bound(sources_, position, {}, &JoinSource::first_column);
    return static_cast<uint32_t>(next - sources_.begin() - 1);
  }

  void count_rows() {
    for (uint32_t source = 0; source < sources_.size(); ++source) {
      if (const TablePtr& table = sources_[source].table)
        states_[source].all_rows = queries_.txn.open_tree(table->name).entries;
      states_[source].expected_rows =
          expect_source_rows(queries_, sources_[source], plan_.sources[source].conditions);
    }
  }

  // Whether the link's rows are there, and few enough to look up their partners.
  bool is_good(const UsableLink& link) const {
    return states_[link.from].is_read &&
           states_[link.from].expected_rows <= states_[link.to].all_rows / kRowsPerLookup;
  }

  // Of equals the first one.
  uint32_t choose_next() const {
    uint32_t best = 0;
    uint64_t fewest = UINT64_MAX;
    for (uint32_t source = 0; source < sources_.size(); ++source) {
      if (states_[source].is_read) continue;
      uint64_t rows = states_[source].expected_rows;
      for (const UsableLink& link : links_)
        if (link.to == source && is_good(link)) rows = std::min(rows, states_[link.from].expected_rows);
      if (rows < fewest) best = source;
      fewest = std::min(fewest, rows);
    }
    return best;
  }

  void read(uint32_t source) {
    sources_[source].rows = PackedRows(plan_.sources[source].columns.size());
    if (sources_[source].table != nullptr)
      scan(source);
    else
      take_made_rows(source);
  }

  void scan(uint32_t source) {
    std::vector<Expr> conditions = conditions_on_table(sources_[source], plan_.sources[source].conditions);
    for (const UsableLink& link : links_)
      if (link.to == source && is_good(link))
        if (auto condition = find_keys(link)) conditions.push_back(*std::move(condition));
    std::optional<Expr> where;
    if (!conditions.empty()) where = conjoin(std::move(conditions));

    const std::vector<uint32_t> columns = read_columns(source);
    scan_table(queries_.txn, *sources_[source].table,
               {.where = where ? &*where : nullptr,
                .columns = std::vector<ColumnPosition>(columns.begin(), columns.end()),
                .order = RowOrder::OfKey},
               queries_.context, [&](std::string_view, Row& row) { keep(source, row, columns); });
  }

  // The columns that the plan reads of a source, by their positions there.
  std::vector<uint32_t> read_columns(uint32_t source) const {
    std::vector<uint32_t> columns;
    const uint32_t first = sources_[source].first_column;
    for (const uint32_t position : plan_.sources[source].columns)
      if (position < first + sources_[source].columns.size()) columns.push_back(position - first);
    return columns;
  }

  void keep(uint32_t source, Row& row, const std::vector<uint32_t>& columns) {
    PackedRows& rows = sources_[source].rows;
    const auto number = static_cast<int64_t>(rows.size());
    PackedRows::NewRow kept = rows.add();
    for (const uint32_t column : columns) kept.push_back(std::move(row[column]));
    if (plan_.has_row_numbers) kept.push_back(Value::integer(number));
  }

  // The condition that the column has one of the values that the other source gives. Nothing when these are
  // of other types and may equal other keys, or one of them fails.
  std::optional<Expr> find_keys(const UsableLink& link) const {
    const JoinSource& source = sources_[link.to];
    const ValueTag type = source.table->columns[link.values->column - source.first_column].data_type.tag;
    const std::vector<uint32_t>& layout = plan_.sources[link.from].columns;
    Expr key = link.values->key;
    replace_columns(key, [&](const InputRefExpr& column) {
      const auto place = std::ranges::lower_bound(layout, column.index) - layout.begin();
      return InputRefExpr{static_cast<uint32_t>(place), column.collation};
    });

    const ColumnScope no_names;
    const RowEvaluator evaluate{queries_.context, no_names};
    const PackedRows& rows = sources_[link.from].rows;
    std::vector<Value> keys;
    keys.reserve(rows.size());
    CancelTicker ticker(queries_.cancel());
    for (size_t row = 0; row < rows.size(); ++row) {
      ticker.tick();
      auto value = try_constant([&] { return evaluate(key, rows[row]); });
      if (!value || (!value->is_null() && value->tag() != type)) return std::nullopt;
      if (!value->is_null()) keys.push_back(*std::move(value));
    }
    return make_in_set(table_column(source, link.values->column), keys, false, Collation::Binary);
  }

  void take_made_rows(uint32_t source) {
    ColumnRows rows = std::move(sources_[source].made_rows);
    if (!plan_.sources[source].conditions.empty()) {
      Expr condition = conjoin(plan_.sources[source].conditions);
      replace_columns(condition, [&](const InputRefExpr& column) {
        return InputRefExpr{column.index - sources_[source].first_column, column.collation};
      });
      const ColumnScope no_names;
      filter_rows(rows, condition, {queries_.context, no_names});
    }
    const std::vector<uint32_t> columns = read_columns(source);
    for (Row& row : rows.to_rows()) keep(source, row, columns);
  }

  const QueryContext& queries_;
  const JoinPlan& plan_;
  std::vector<JoinSource>& sources_;
  const bool joins_all_pairs_;  // a source without rows leaves none of the others a partner
  std::vector<State> states_;
  std::vector<UsableLink> links_;
};

}  // namespace

uint64_t expect_source_rows(const QueryContext& queries, const JoinSource& source,
                            const std::vector<Expr>& conditions) {
  if (source.table == nullptr) return source.made_rows.size() / (conditions.empty() ? 1 : kRowsPerPassingRow);
  const uint64_t rows = queries.txn.open_tree(source.table->name).entries;
  if (rows <= kFewRows || (conditions.empty() && !source.where)) return rows;
  const Expr where = conjoin(conditions_on_table(source, conditions));
  const AccessPath path = plan_table_access(*source.table, &where, queries.context);
  return leads_to_all_rows(path) ? rows / kRowsPerPassingRow
                                 : estimate_rows(queries.txn, *source.table, path);
}

void read_join_sources(const QueryContext& queries, const JoinPlan& plan, std::vector<JoinSource>& sources) {
  JoinReader(queries, plan, sources).run();
}

}  // namespace vorlane
