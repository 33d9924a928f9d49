#include "sql/executor/select/planned_join.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <numeric>
#include <ranges>
#include <utility>

#include "sql/executor/join/join.h"
#include "sql/executor/repeatable.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/join_estimate.h"
#include "sql/executor/select/join_reader.h"
#include "sql/executor/select/lateral_query.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/sort/sort_columns.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/planner/table_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/refuse.h"

namespace vorlane {
namespace {

bool is_same_column(const SourceColumn& a, const SourceColumn& b) {
  return a.name == b.name && a.data_type == b.data_type && a.collation == b.collation;
}

}  // namespace

// The pipeline of one run: the rows of the first source stream through all steps.
class PlannedJoin::Run {
 public:
  // `filter` may be null.
  Run(const PlannedJoin& join, JoinReader& reader, SourceFilter* filter)
      : join_(join), plan_(*join.plan_), reader_(reader), filter_(filter), steps_(arrange()) {}

  void hand_to(const BatchSink& sink) {
    run_steps(steps_.size() - 1, [&](Batch& batch) { return sink(output_of(batch)); });
  }

 private:
  std::vector<JoinStep> arrange() const {
    const uint32_t first = reader_.first();
    const auto try_arrange = [&] {
      return arrange_steps(plan_, first, reader_.source_rows(), join_.queries_.context);
    };
    auto steps = try_arrange();
    if (!steps.empty() && steps.front().source == first) return steps;
    return reader_.try_to_keep(first) && !steps.empty() ? steps : try_arrange();
  }

  void run_steps(size_t last, const BatchSink& sink) const {
    steps_[last].restores_order ? restore_order(last, sink) : make_rows(last, sink);
  }

  // Hands on the rows that a step makes.
  void make_rows(size_t last, const BatchSink& sink) const {
    check_stack();
    if (last == 0) return read_first(sink);
    const BatchProducer left = [&](const BatchSink& next) { run_steps(last - 1, next); };
    const JoinStep& step = steps_[last];
    const auto has_subquery = [](const JoinCondition* part) { return expr_has_subquery(part->expr); };
    if (std::ranges::any_of(step.conditions, has_subquery))
      run_with_subqueries(left, step, sink);
    else
      run_step(left, step, {join_.queries_.context, plan_.sources[step.source].scope}, sink);
  }

  void read_first(const BatchSink& sink) const {
    const JoinStep& step = steps_.front();
    Batch wide{.columns = std::vector<Column>(step.width)};
    ColumnBuffer numbers;
    int64_t next_number = 0;
    reader_.hand_to(step.source, [&](Batch& batch) {
      wide.size = batch.size;
      wide.rows = batch.rows;
      std::copy_n(batch.columns.begin(), step.end_column - step.first_column,
                  wide.columns.begin() + step.first_column);
      if (step.number_column < step.width) {
        int64_t* const first = numbers.make_numbers(ValueTag::Integer, batch.size);
        std::iota(first, first + batch.size, next_number);
        next_number += static_cast<int64_t>(batch.size);
        wide.columns[step.number_column] = numbers.view();
      }
      return sink(wide);
    });
  }

  void run_step(const BatchProducer& left, const JoinStep& step, const RowEvaluator& evaluate,
                const BatchSink& sink) const {
    if (plan_.sources[step.source].kind == JoinItem::Lateral)
      join_.open_[step.source].lateral->join(left, step, evaluate, sink);
    else if (reader_.is_too_large(step.source))
      join_in_pieces(left, step, evaluate, sink);
    else
      join(left, reader_.rows(step.source), step, evaluate, sink);
  }

  void join(const BatchProducer& left, const ColumnRows& right, const JoinStep& step,
            const RowEvaluator& evaluate, const BatchSink& sink) const {
    Join(right, step, evaluate, join_.queries_.txn.limits, sink).run(left);
  }

  // The links to a step's source whose keys the rows before it have. None where the source cannot be made
  // anew for some left rows at a time.
  std::vector<const JoinPlan::Link*> links_to(const JoinStep& step) const {
    std::vector<const JoinPlan::Link*> links;
    if (step.number_column < step.width || keeps_unmatched_right_rows(step.type) ||
        !is_repeatable_in_statement(*join_.select_, join_.queries_.catalog))
      return links;
    const auto before = std::prev(std::ranges::find(steps_, step.source, &JoinStep::source));
    for (const JoinPlan::Link& link : plan_.links) {
      const auto is_missing = [&](const Expr& node) {
        const auto* read = node.as<InputRefExpr>();
        return read != nullptr && !std::ranges::binary_search(
                                      before->columns, plan_.sources[link.from].first_column + read->index);
      };
      if (link.to == step.source && !any_expr(link.key, is_missing)) links.push_back(&link);
    }
    return links;
  }

  // Of a source that is too large, only what a piece of the left rows wants is kept at a time. The more left
  // rows a piece has, the fewer times the source is made.
  void join_in_pieces(const BatchProducer& left, const JoinStep& step, const RowEvaluator& evaluate,
                      const BatchSink& sink) const {
    constexpr size_t kGrowth = 4;
    const std::vector<const JoinPlan::Link*> links = links_to(step);
    if (links.empty()) return join(left, reader_.rows(step.source), step, evaluate, sink);
    ColumnRows piece(step.width);
    size_t piece_size = kBatchSize;
    bool wants_more = true;
    const BatchSink watched = [&](Batch& batch) { return wants_more = sink(batch); };
    const auto join_piece = [&] {
      const ColumnRows right = reader_.make_for(piece, step.source, links);
      join(batches_of(piece), right, step, evaluate, watched);
      if (std::max(right.bytes(), piece.bytes()) < most_kept_bytes() / kGrowth / 2) piece_size *= kGrowth;
      piece.clear();
      return wants_more;
    };
    left([&](Batch& batch) {
      piece.append(batch);
      return piece.size() < piece_size || join_piece();
    });
    if (wants_more && !piece.empty()) join_piece();
  }

  // A subquery in the condition of a join runs before it, or when a pair of rows first asks for it.
  void run_with_subqueries(const BatchProducer& left, JoinStep step, const BatchSink& sink) const {
    const ColumnScope& scope = plan_.sources[step.source].scope;
    const OuterRow row(scope, *join_.select_);
    SubquerySlots slots(join_.queries_, row);
    const RowEvaluator evaluate{join_.queries_.context, scope, &slots};
    std::vector<JoinCondition> prepared;
    prepared.reserve(step.conditions.size());
    for (const JoinCondition*& condition : step.conditions) {
      Expr& expr = prepared.emplace_back(*condition).expr;
      slots.prepare(expr);
      expr = evaluate.bind(std::move(expr));
      condition = &prepared.back();
    }
    if (slots.read_row()) refuse("a subquery in a JOIN condition that reads a joined row");
    run_step(left, step, evaluate, sink);
  }

  Batch& output_of(const Batch& joined) {
    output_.size = joined.size;
    output_.rows = joined.rows;
    output_.columns.clear();
    for (const uint32_t column : plan_.output) output_.columns.push_back(joined.columns[column]);
    return output_;
  }

  // Sorts by the numbers of the rows that each row was made of. Where the first of these ascend, all that is
  // made of a row has come when the next one does. So it goes on before the join ends, which LIMIT may do.
  // But if a page needs all that the last step makes, this is perhaps given up, and then nothing was sorted.
  void restore_order(size_t last, const BatchSink& sink) const {
    ColumnRows rows(steps_[last].width);
    const auto hand_on = [&](size_t count) {
      std::vector<SortColumn> keys;
      for (size_t number = plan_.width; number < rows.width(); ++number)
        keys.push_back({rows.column(number)});
      return rows.hand_to(sink, sorted_rows(keys, count, UINT64_MAX, join_.queries_.cancel()));
    };
    const bool needs_all = last + 1 == steps_.size() && plan_.first_rows && !join_.gives_order_;
    size_t enough = steps_.front().source == 0 && !needs_all ? kBatchSize : SIZE_MAX;
    bool wants_more = true;
    make_rows(last, [&](Batch& batch) {
      rows.append(batch);
      if (needs_all && filter_ != nullptr) filter_->count_joined(batch.rows.size());
      if (rows.size() < enough) return true;
      const Column numbers = rows.column(plan_.width);
      const size_t complete =
          *std::ranges::partition_point(std::views::iota(size_t{0}, rows.size()), [&](size_t row) {
            return numbers.at(row).as_integer() < numbers.at(rows.size() - 1).as_integer();
          });
      // One row may have most of them, and more to come.
      if (complete > rows.size() / 2) {
        wants_more = hand_on(complete);
        std::vector<uint32_t> others(rows.size() - complete);
        std::iota(others.begin(), others.end(), complete);
        rows = rows.take(others);
      }
      enough = kBatchSize + 2 * rows.size();
      return wants_more;
    });
    if (wants_more) hand_on(rows.size());
  }

  const PlannedJoin& join_;
  const JoinPlan& plan_;
  JoinReader& reader_;
  SourceFilter* const filter_;
  const std::vector<JoinStep> steps_;
  Batch output_;
};

PlannedJoin::PlannedJoin(const QueryContext& queries, const SelectStmt& select,
                         std::shared_ptr<const JoinPlan> earlier)
    : queries_(queries),
      select_(&select),
      open_(select.joins.size() + 1),
      whole_(open_.size()),
      plan_(std::move(earlier)) {
  if (plan_ != nullptr && plan_->suits(queries.context) && open_for(*plan_)) return;
  for (const JoinClause& join : select.joins)
    if (join.source.args)
      refuse(fmt::format("table function on the right side of JOIN: {}", join.source.name));
  std::vector<JoinItem> items;
  for (size_t source = 0; source < open_.size(); ++source) items.push_back(open(source, items));
  plan_ = std::make_shared<const JoinPlan>(plan_join(select, std::move(items), queries.context));
}

PlannedJoin::~PlannedJoin() = default;

// What an earlier run has made may lack the partners of other rows. False when they have other columns than
// the plan knows.
bool PlannedJoin::open_for(const JoinPlan& plan) {
  for (size_t source = 0; source < open_.size(); ++source) {
    const FromItem& item = from_item(*select_, source);
    if (plan.sources[source].kind != JoinItem::Made || open_[source].stream != nullptr ||
        whole_[source] != nullptr)
      continue;
    open_[source].stream = open_source(queries_, *select_, source);
    if (!std::ranges::equal(qualified(item, open_[source].stream->columns), plan.sources[source].columns,
                            is_same_column))
      return false;
  }
  return true;
}

JoinItem PlannedJoin::open(size_t source, std::span<const JoinItem> before) {
  const FromItem& item = from_item(*select_, source);
  if (source > 0 && item.is_lateral()) return open_lateral(source, before);
  StreamPtr& stream = open_[source].stream;
  if (stream == nullptr) {
    if (auto table = find_joined_table(queries_, *select_, item)) return *std::move(table);
    stream = open_source(queries_, *select_, source);
  }
  JoinItem made{JoinItem::Made, qualified(item, stream->columns)};
  for (const KnownColumn& column : stream->known_output()) made.types.push_back(column.type());
  return made;
}

JoinItem PlannedJoin::open_lateral(size_t source, std::span<const JoinItem> before) {
  const FromItem& item = from_item(*select_, source);
  auto lateral =
      std::make_unique<LateralQuery>(queries_, *select_, item.subquery->query, scope_of_items(before));
  if (auto rows = lateral->run_once()) {
    whole_[source] = std::make_shared<const Relation>(*std::move(rows));
    return {JoinItem::Made, qualified(item, whole_[source]->columns)};
  }
  open_[source].lateral = std::move(lateral);
  return {JoinItem::Lateral, qualified(item, open_[source].lateral->find_columns())};
}

std::vector<SourceColumn> PlannedJoin::columns() const {
  std::vector<SourceColumn> columns;
  for (const JoinItem& item : plan_->sources)
    columns.insert(columns.end(), item.columns.begin(), item.columns.end());
  return columns;
}

std::vector<KnownColumn> PlannedJoin::known_columns() const {
  std::vector<KnownColumn> columns;
  for (uint32_t source = 0; source < plan_->sources.size(); ++source)
    std::ranges::copy(plan_->sources[source].known_columns(source), std::back_inserter(columns));
  return columns;
}

std::vector<JoinItem> PlannedJoin::items() const {
  std::vector<JoinItem> items;
  for (size_t source = 0; source < open_.size(); ++source) {
    const JoinItem& item = plan_->sources[source];
    // What the view of a table says has become one with the conditions of the block.
    auto table = item.kind == JoinItem::Table
                     ? find_joined_table(queries_, *select_, from_item(*select_, source))
                     : std::nullopt;
    items.push_back(table ? *std::move(table) : item);
  }
  return items;
}

bool PlannedJoin::narrow(const SelectStmt& narrower, const WantedOutput& wanted) {
  auto plan = std::make_shared<const JoinPlan>(plan_join(narrower, items(), queries_.context));
  const uint64_t limit = wanted.limit.value_or(UINT64_MAX);
  if (wanted.most_entries && std::ranges::max(estimate_reads(queries_, *plan, limit)) > *wanted.most_entries)
    return false;
  select_ = &narrower;
  plan_ = std::move(plan);
  return true;
}

uint64_t PlannedJoin::count_entries() const {
  uint64_t count = 0;
  for (size_t source = 0; source < open_.size(); ++source) {
    if (const TablePtr& table = plan_->sources[source].table)
      count += queries_.txn.open_tree(table->name).entries;
    else if (open_[source].stream != nullptr)
      count += open_[source].stream->count_entries();
  }
  return count;
}

void PlannedJoin::run(const BatchSink& sink, KeptSides* sides, SourceFilter* filter) {
  run_over(*take_reader(sides), sink, filter);
}

RanOver PlannedJoin::run_over_first_rows(uint64_t count, FirstRowsBy way, const BatchSink& sink,
                                         KeptSides* sides, SourceFilter* filter) {
  std::unique_ptr<JoinReader> reader = take_reader(sides);
  auto ran_over = RanOver::None;
  // This also finds the keys that make any way shorter.
  const bool saves_work = reader->saves_work(count);
  if (saves_work || way == FirstRowsBy::AnyWay) ran_over = reader->keep_first_rows(count, way);
  if (ran_over != RanOver::None)
    run_over(*reader, sink, filter);
  else
    reader_ = std::move(reader);
  return ran_over;
}

const ColumnRows* PlannedJoin::kept_rows(uint32_t source) const {
  return running_->source_rows()[source].kept;
}

uint64_t PlannedJoin::expect_work(KeptSides* sides) {
  reader_ = take_reader(sides);
  return reader_->expect_work();
}

// Whatever ends the run by an exception takes it along.
std::unique_ptr<JoinReader> PlannedJoin::take_reader(KeptSides* sides) {
  if (reader_ != nullptr) return std::move(reader_);
  open_for(*plan_);
  std::vector<JoinSource> sources;
  for (size_t source = 0; source < open_.size(); ++source)
    sources.push_back({std::move(open_[source].stream), {whole_[source]}});
  return std::make_unique<JoinReader>(queries_, *select_, *plan_, std::move(sources), whole_, sides);
}

void PlannedJoin::run_over(JoinReader& reader, const BatchSink& sink, SourceFilter* filter) {
  if (filter != nullptr) filter->begin_run();
  reader.set_filter(filter);  // not before: it might ask for more rows than the first ones need
  if (!reader.keep_sources()) return;
  gives_order_ = reader.gives_order();
  running_ = &reader;
  Run(*this, reader, filter).hand_to(filter != nullptr ? filter->behind(sink) : sink);
}

}  // namespace vorlane
