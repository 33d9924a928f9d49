#include "sql/executor/select/lateral_query.h"

#include <algorithm>
#include <utility>

#include "base/eager.h"
#include "base/error.h"
#include "sql/executor/join/row_pairs.h"
#include "sql/executor/kept/results_by_values.h"
#include "sql/executor/query.h"
#include "sql/executor/select/source_name.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// So many rows of results, or results, are kept for later left rows.
constexpr size_t kMostKept = unless_eager(1 << 16, 8);

// Columns of a LATERAL query go by their own names, without the source that they come from.
void drop_qualifiers(SelectBody& body) {
  check_stack();
  if (auto* compound = body.as<CompoundSelect>()) return drop_qualifiers(compound->left);
  auto* block = body.as<SelectStmt>();
  if (block == nullptr) return;
  for (SelectColumn& column : block->columns)
    if (const auto* name = column.expr.as<QualifiedColumnExpr>(); name != nullptr && !column.alias)
      column.alias = name->column.str();
}

void ask_for_no_rows(SelectBody& body) {
  check_stack();
  if (auto* compound = body.as<CompoundSelect>()) {
    ask_for_no_rows(compound->left);
    ask_for_no_rows(compound->right);
  } else if (auto* block = body.as<SelectStmt>()) {
    block->limit = LiteralExpr{Value::integer(0)};
    block->offset.reset();
  }
}

SelectQuery without_qualifiers(SelectQuery query) {
  drop_qualifiers(query.body);
  return query;
}

}  // namespace

// The results of some runs, one behind the other.
class LateralQuery::Results {
 public:
  Results(LateralQuery& query, size_t width)
      : query_(query), varies_(any_expr(query.query_, varies_by_call)), rows_(width) {}

  const ColumnRows& rows() const noexcept { return rows_; }

  // The numbers of the rows that belong to a left row. Good until the next call.
  std::span<const uint32_t> find(const Batch& left, size_t place) {
    left.read_row(place, row_);
    query_.references_.read(row_, query_.queries_.context, values_);
    const Range range = find_range();
    while (numbers_.size() < range.end) numbers_.push_back(static_cast<uint32_t>(numbers_.size()));
    return std::span(numbers_).subspan(range.begin, range.end - range.begin);
  }

  bool is_full() const noexcept { return std::max(rows_.size(), ranges_.size()) > kMostKept; }
  void clear() {
    rows_.clear();
    ranges_.clear();
  }

 private:
  struct Range {
    size_t begin, end;
  };

  Range find_range() {
    std::optional<Range>* const place = varies_ ? nullptr : ranges_.place_of(values_);
    if (place == nullptr) return run();
    if (!*place) *place = run();
    return **place;
  }

  Range run() {
    poll_cancel(query_.queries_.cancel());
    query_.plan_.set_values(values_);
    const size_t begin = rows_.size();
    query_.plan_.hand_to([this](Batch& batch) {
      VORLANE_CHECK(batch.columns.size() == rows_.width(), "a LATERAL query changes its columns");
      rows_.append(batch);
      return true;
    });
    return {begin, rows_.size()};
  }

  LateralQuery& query_;
  const bool varies_;
  ColumnRows rows_;
  ResultsByValues<Range> ranges_;
  std::vector<uint32_t> numbers_;  // 0, 1, 2, ...
  Row row_, values_;               // scratch
};

LateralQuery::LateralQuery(const QueryContext& queries, const SelectStmt& select, SelectQuery query,
                           const ColumnScope& before)
    : queries_(queries),
      query_(without_qualifiers(std::move(query))),
      references_(bind_outer_references(queries, OuterRow(before, select), query_)),
      plan_(queries, query_, references_) {}

std::optional<Relation> LateralQuery::run_once() const {
  if (!references_.empty()) return std::nullopt;
  try {
    return run_query(queries_, query_);
  } catch (const SqlError&) {
    return std::nullopt;
  }
}

std::vector<SourceColumn> LateralQuery::find_columns() const {
  if (const auto* block = query_.body.as<SelectStmt>();
      block != nullptr && query_.ctes.empty() && block->joins.empty() && block->from.is_named())
    if (const TablePtr table = find_source_table(queries_, block->from.name))
      return output_columns(block->columns, source_columns(*table), table_scope(*table));

  // Only a run tells types and collations. This one reads a row of NULLs, so its failure says nothing.
  SelectQuery query = query_;
  ask_for_no_rows(query.body);
  OuterReferences references = references_;
  try {
    return SubqueryPlan(queries_, query, references).find_columns();
  } catch (const SqlError&) {
    auto columns = find_column_names(queries_, query_);
    if (!columns) throw;
    return *std::move(columns);
  }
}

void LateralQuery::join(const BatchProducer& left, const JoinStep& step, const RowEvaluator& evaluate,
                        const BatchSink& sink) {
  Results results(*this, step.end_column - step.first_column);
  RowPairs pairs(step, results.rows(), evaluate, queries_.txn.limits, sink);
  pairs.test_by(step.conditions);
  left([&](Batch& batch) {
    for (const uint16_t place : batch.rows) {
      if (results.is_full()) {
        if (!pairs.flush(batch)) return false;
        results.clear();
      }
      std::span<const uint32_t> candidates;
      try {
        candidates = results.find(batch, place);
      } catch (const SqlError&) {
        if (!pairs.flush(batch)) return false;
        throw;
      }
      if (!pairs.add(batch, place, candidates)) return false;
    }
    return pairs.flush(batch);
  });
}

}  // namespace vorlane
