#include "sql/executor/select/join_reader.h"

#include <algorithm>
#include <utility>

#include "base/ascii.h"
#include "sql/eval/membership.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/block.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/safe_condition.h"

namespace vorlane {
namespace {

// A table with so few rows is read at once, whatever the conditions.
constexpr uint64_t kFewRows = 100;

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
      const uint32_t to = source_of(link.column), from = source_of(link.other);
      const TablePtr& table = sources_[to].table;
      const SourceColumn& other = sources_[from].columns[link.other - sources_[from].first_column];
      if (table != nullptr && other.collation == Collation::Binary &&
          leads_to_rows(*table, static_cast<ColumnPosition>(link.column - sources_[to].first_column)))
        links_.push_back({to, from, link});
    }
  }

  void run() {
    if (!links_.empty())
      for (uint32_t source = 0; source < sources_.size(); ++source)
        states_[source].expected_rows = expect_rows(source);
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
    JoinPlan::Link columns;
  };

  uint32_t source_of(uint32_t position) const {
    const auto next = std::ranges::upper_bound(sources_, position, {}, &JoinSource::first_column);
    return static_cast<uint32_t>(next - sources_.begin() - 1);
  }

  uint64_t expect_rows(uint32_t source) {
    const TablePtr& table = sources_[source].table;
    if (table == nullptr) return sources_[source].made_rows.size();
    const uint64_t rows = states_[source].all_rows = queries_.txn.open_tree(table->name).entries;
    std::vector<Expr> conditions = conditions_on_table(source);
    if (rows <= kFewRows || conditions.empty()) return rows;
    const Expr where = conjoin(std::move(conditions));
    return estimate_rows(queries_.txn, *table, plan_table_access(*table, &where, queries_.context));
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
    std::vector<Expr> conditions = conditions_on_table(source);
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
    if (!plan_.in_written_order) kept.push_back(Value::integer(number));
  }

  // Indexes are recognised by the names of their columns.
  std::vector<Expr> conditions_on_table(uint32_t source) const {
    std::vector<Expr> conditions = plan_.sources[source].conditions;
    for (Expr& condition : conditions)
      replace_columns(condition,
                      [&](const InputRefExpr& column) { return table_column(source, column.index); });
    if (sources_[source].where) conditions.push_back(*sources_[source].where);
    return conditions;
  }

  Expr table_column(uint32_t source, uint32_t position) const {
    return ColumnExpr{
        ascii_lower(sources_[source].table->columns[position - sources_[source].first_column].name)};
  }

  // The condition that the column has one of the values that the other source has. Nothing when these are of
  // other types and may equal other keys.
  std::optional<Expr> find_keys(const UsableLink& link) const {
    const uint32_t column = link.columns.column - sources_[link.to].first_column;
    const ValueTag type = sources_[link.to].table->columns[column].data_type.tag;
    const std::vector<uint32_t>& layout = plan_.sources[link.from].columns;
    const size_t place = std::ranges::lower_bound(layout, link.columns.other) - layout.begin();
    std::vector<Value> keys;
    const PackedRows& rows = sources_[link.from].rows;
    keys.reserve(rows.size());
    for (size_t row = 0; row < rows.size(); ++row) {
      const Value& key = rows[row][place];
      if (key.is_null()) continue;
      if (key.tag() != type) return std::nullopt;
      keys.push_back(key);
    }
    return make_in_set(table_column(link.to, link.columns.column), keys, false, Collation::Binary);
  }

  void take_made_rows(uint32_t source) {
    std::vector<Row> rows = std::move(sources_[source].made_rows);
    if (!plan_.sources[source].conditions.empty()) {
      Expr condition = conjoin(plan_.sources[source].conditions);
      replace_columns(condition, [&](const InputRefExpr& column) {
        return InputRefExpr{column.index - sources_[source].first_column, column.collation};
      });
      const ColumnScope no_names;
      filter_rows(rows, condition, {queries_.context, no_names});
    }
    const std::vector<uint32_t> columns = read_columns(source);
    for (Row& row : rows) keep(source, row, columns);
  }

  const QueryContext& queries_;
  const JoinPlan& plan_;
  std::vector<JoinSource>& sources_;
  const bool joins_all_pairs_;  // a source without rows leaves none of the others a partner
  std::vector<State> states_;
  std::vector<UsableLink> links_;
};

}  // namespace

void read_join_sources(const QueryContext& queries, const JoinPlan& plan, std::vector<JoinSource>& sources) {
  JoinReader(queries, plan, sources).run();
}

}  // namespace vorlane
