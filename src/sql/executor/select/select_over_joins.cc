#include "sql/executor/select/select_over_joins.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "base/eager.h"
#include "base/error.h"
#include "sql/executor/join/kept_sides.h"
#include "sql/executor/select/first_rows.h"
#include "sql/executor/select/join_estimate.h"
#include "sql/executor/select/joined_subquery.h"
#include "sql/executor/select/open_block.h"
#include "sql/executor/select/page_by_keys.h"
#include "sql/executor/select/plain_filter.h"
#include "sql/executor/select/planned_join.h"
#include "sql/executor/select/row_window.h"
#include "sql/executor/select/select_plan.h"
#include "sql/executor/subquery/member_search.h"
#include "sql/executor/subquery/run_subquery.h"
#include "sql/planner/costs.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/wanted_rows.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"
#include "txn/turn.h"
#include "txn/visit_scope.h"

namespace vorlane {
namespace {

// A block over joins. These are opened for each run, with the plan of the last one if that serves.
class JoinBlock final : public RowStream {
 public:
  // `searched` stands in its WHERE. `plan` may be null.
  JoinBlock(const QueryContext& queries, const SelectStmt& select, std::vector<SearchedIn> searched = {},
            std::shared_ptr<const JoinPlan> plan = nullptr)
      : queries_(queries),
        select_(&select),
        searched_(std::move(searched)),
        plan_(find_plan(queries, select).join),
        join_(std::in_place, queries, select, plan_ != nullptr ? plan_->join : std::move(plan)) {
    columns = open_block();
  }

  void hand_to(const BatchSink& sink) override {
    if (!block_) open_anew();  // the last run has ended while it made sets
    if (shows_few_of(block_->window().end()) && find_page()) return hand_page_to(sink, &JoinBlock::hand_to);
    join_plan_->first_rows ? take_turns(sink) : run_over_all(sink);
  }

  bool narrow(const WantedOutput& wanted) override {
    const std::vector<SourceColumn> source = join_->columns();
    const std::vector<KnownColumn> known = join_->known_columns();
    auto narrower = narrow_block(*select_, wanted, source, scope_of(source), &known, queries_.context);
    if (!narrower) return false;
    const auto kept = std::make_shared<const SelectStmt>(*std::move(narrower));
    if (!join_->narrow(*kept, wanted)) return false;
    keep_alive(kept, Lasts::Always);
    select_ = &*kept;
    wants_few_entries_ = wanted.most_entries.has_value();
    block_.reset();
    plan_ = nullptr;
    open_block();
    return true;
  }

  std::vector<KnownColumn> known_output() const override {
    return find_known_output(*select_, scope_of(join_->columns()), join_->known_columns(),
                             SuppliedRows::of(queries_.context));
  }

  uint64_t count_entries() const override { return join_->count_entries(); }

 private:
  // Half a millisecond over the first rows. All are soon read, one beside the other, and so is what
  // subqueries keep.
  static constexpr uint64_t kLeastTurn = unless_eager(20'000, 8);
  static constexpr uint64_t kLeastTurnOverAll = unless_eager(500'000, 16);
  static constexpr size_t kMostHeldBytes = unless_eager(1 << 20, 1 << 12);  // of the result of a turn

  enum class Way : uint8_t {
    Done,
    Long,       // it has taken more work than it may, and handed on nothing
    Promising,  // so it has, and no try that came to its end was in vain
    Closed,     // neither keys nor an index lead there
  };

  // An estimate says which way begins, and how much work that may take. Then the other one has its turn, and
  // so on, each time with more work, until one is done. No estimate speaks twice. If no try over the first
  // rows was in vain, these have another turn before all rows have their first one. What a turn has learnt
  // from subqueries, and made of views, serves the next ones.
  void take_turns(const BatchSink& sink) {
    const bool may_repeat = queries_.txn.limits.budget == nullptr;  // which each turn would charge
    // First rows that must be sorted out of all of a source save nothing but pairs.
    const bool has_way = join_plan_->first_rows->has_way;
    const uint64_t least = has_way && any_expr(*select_, is_subquery) ? kLeastTurnOverAll : kLeastTurn;
    work_for_all_ = may_repeat ? join_->expect_work(&*sides_) : UINT64_MAX;
    const uint64_t expected = (has_way ? 4 : 1) * work_for_all_;
    most_work_ = may_repeat ? std::max({expected, least, enough_work_}) : UINT64_MAX;
    first_count_.reset();
    const auto begin_by = wants_few_entries_ ? FirstRowsBy::AnyWay : FirstRowsBy::ShortWay;
    // A turn over all that ends in vain is the dearest, so already the first one gets far more.
    const uint64_t most_for_all = std::max(8 * expected, (has_way ? 1 : 8) * kLeastTurnOverAll);
    Way first = hand_first_to(sink, begin_by);
    if (first != Way::Done && !searched_.empty()) {
      make_sets();  // they serve whichever way begins now
      return take_turns(sink);
    }
    if (first == Way::Closed && may_repeat) first = Way::Long;  // it only seemed to be more work
    if (first == Way::Promising) first = hand_first_to(sink, FirstRowsBy::AnyWay);
    most_work_ = std::max(most_work_, most_for_all);
    while (first != Way::Done) {
      if (first == Way::Closed) most_work_ = UINT64_MAX;
      if (hand_all_to(sink)) return;
      first = hand_first_to(sink, FirstRowsBy::AnyWay);
    }
  }

  Way hand_first_to(const BatchSink& sink, FirstRowsBy by) {
    VORLANE_CHECK(join_plan_->first_rows, "sets in WHERE leave a plan its first rows");
    const auto& leading = join_plan_->first_rows->leading;
    const bool wants_extreme = leading && leading->is_extreme;  // then a try gives all or nothing
    // Some rows have very many partners, so fewer may do. But what is no table takes as long to make again.
    bool is_promising =
        !first_count_ && std::ranges::count(join_plan_->sources, nullptr, &JoinPlan::Source::table) == 0;
    bool is_in_vain = false;         // so much so that the next try would take as long as to join all
    double work_for_row = INFINITY;  // as the last try tells, if it gave some
    const auto run_over_first = [&](uint64_t count, const BatchSink& result) {
      if (is_in_vain) return RanOver::None;
      first_count_ = count / 4;
      bool has_result = false;
      const VisitScope work(queries_.txn);
      const bool is_short = count * work_for_row < work_for_all_ / 4;
      if (is_short) is_promising = false;  // until it is done: else it is far longer than it seemed
      const RanOver ran_over = join_first(count, is_short ? FirstRowsBy::AnyWay : by, [&](Batch& batch) {
        has_result |= !batch.rows.empty();
        return result(batch);
      });
      is_promising = has_result && !wants_extreme;
      if (is_promising) work_for_row = static_cast<double>(work.count() + work.count_pairs()) / count;
      is_in_vain = ran_over == RanOver::FirstRows && !has_result && most_work_ < UINT64_MAX &&
                   work.count() + work.count_pairs() > work_for_all_ / 4;
      if (is_in_vain) first_count_ = 4 * count;
      return ran_over;
    };
    const RowsToTry rows{first_count_, count_cheap_rows(searched_)};
    Turn turn(queries_.txn, most_work_);
    const BatchSink hand_on = hand_on_from(turn, sink);
    bool is_done = false;
    const bool has_ended =
        turn.take([&] { is_done = select_from_first_rows(*block_, leading, run_over_first, hand_on, rows); });
    if (is_done && most_work_ < UINT64_MAX) enough_work_ = most_work_;
    most_work_ = turn.most_for_next();
    if (!has_ended) forget_sides();
    if (is_done) return Way::Done;
    if (is_in_vain) most_work_ = 4 * std::min(most_work_, UINT64_MAX / 4);  // for all rows
    if (has_ended && !is_in_vain) return Way::Closed;
    return is_promising ? Way::Promising : Way::Long;
  }

  // False: that takes more work than it may, and nothing has been handed on.
  bool hand_all_to(const BatchSink& sink) {
    Turn turn(queries_.txn, most_work_);
    ColumnRows held(columns.size());
    bool has_result = false, wants_more = true;
    const auto hand_on = [&] {
      turn.stay();
      return wants_more = std::exchange(held, ColumnRows(columns.size())).hand_to(sink);
    };
    const BatchSink hold = [&](Batch& batch) {
      has_result = true;
      held.append(batch);
      return held.bytes() <= kMostHeldBytes || hand_on();
    };
    try {
      if (!turn.take([&] { run_over_all(hold); })) {
        work_for_all_ = std::max(work_for_all_, most_work_);
        most_work_ = turn.most_for_next();
        forget_sides();
        return false;
      }
    } catch (const SqlError&) {
      turn.stay();
      if (!has_result && most_work_ < UINT64_MAX && finds_page_without_failure(sink)) return true;
      if (wants_more && hand_on()) throw;  // what comes before the row that fails was not enough
      return true;
    }
    if (wants_more) hand_on();
    return true;
  }

  // Of all rows one has failed, which may not be wanted. The first ones tell.
  bool finds_page_without_failure(const BatchSink& sink) {
    most_work_ = UINT64_MAX;
    return hand_first_to(sink, FirstRowsBy::AnyWay) == Way::Done;
  }

  // They have counted what was done in vain, and would read more because of that.
  void forget_sides() { sides_.emplace(queries_, *select_, join_plan_, reads_, nullptr); }

  RanOver join_first(uint64_t count, FirstRowsBy by, const BatchSink& sink) {
    auto ran_over = RanOver::None;
    const BatchProducer produce = [&](const BatchSink& rows) {
      ran_over = join_->run_over_first_rows(count, by, trust(rows), &*sides_, find_filter());
    };
    block_->run(produce, sink);
    return ran_over;
  }

  void run_over_all(const BatchSink& sink) {
    if (!searched_.empty()) make_sets();
    if (find_page() && shows_few_of(std::ranges::max(estimate_reads(queries_, *join_plan_, UINT64_MAX))))
      return hand_page_to(sink, &JoinBlock::join_all);
    join_all(sink);
  }

  void join_all(const BatchSink& sink) {
    block_->run([this](const BatchSink& rows) { join_->run(trust(rows), &*sides_, find_filter()); }, sink);
  }

  // A sink for the joined rows that spares them the rest of WHERE as long as this has failed for none, and
  // ends the join where they come in order.
  BatchSink trust(const BatchSink& rows) {
    const bool meet_where = join_plan_->has_tried_where && !block_->has_subqueries();
    return [this, &rows, meet_where, joined = uint64_t{0}, most = kRowsPerQuery](Batch& batch) mutable {
      if (meet_where) block_->trust_rows(!queries_.context.may_have_passed_failure());
      block_->expect_order(join_->gives_order() ? join_plan_->first_rows->sorted_keys : 0);
      joined += batch.rows.size();
      if (joined >= most) most = expect_sorted_values(joined);
      return rows(batch);
    };
  }

  // Where one source has all that ORDER BY reads, its rows tell what comes first: a page that is full of that
  // ends the joins. They are asked once as many rows are joined. Gives the number of joined rows at which to
  // try this again.
  uint64_t expect_sorted_values(uint64_t joined) {
    std::vector<uint32_t> columns = block_->sorted_columns();
    for (uint32_t& column : columns) {
      if (column >= join_plan_->output.size()) return UINT64_MAX;  // a subquery gives it
      column = join_plan_->output[column];
    }
    const auto number = join_plan_->find_only_source(columns);
    const ColumnRows* const rows = number ? join_->kept_rows(*number) : nullptr;
    if (rows == nullptr) return UINT64_MAX;
    if (joined < rows->size()) return rows->size();
    block_->expect_sorted_values([&](const BatchSink& sink) {
      Batch missing = join_plan_->missing_output();
      if (!join_plan_->may_lack(*number) || sink(missing))
        rows->hand_to([&](const Batch& batch) {
          Batch joined = join_plan_->output_of(*number, batch);
          return sink(joined);
        });
    });
    return UINT64_MAX;
  }

  void make_sets() {
    const auto with_sets = std::make_shared<SelectStmt>(*select_);
    replace_by_sets(queries_, searched_, *with_sets->where_clause);
    searched_.clear();
    keep_alive(with_sets, Lasts::OneStatement);
    select_ = &*with_sets;
    open_anew();
  }

  void open_anew() {
    block_.reset();
    plan_ = nullptr;
    join_.emplace(queries_, *select_);
    open_block();
  }

  // Whether so many rows are worth another query, which leaves out what is read only of those that are shown.
  bool shows_few_of(uint64_t rows) const {
    return rows > kRowsPerQuery && rows / kRowsPerLookup > block_->window().limit;
  }

  bool find_page() {
    if (!page_) page_.emplace(PageByKeys::find(queries_, *select_, *join_plan_));
    return page_->has_value();
  }

  // By a block over the keys of its rows, which runs in that way.
  void hand_page_to(const BatchSink& sink, void (JoinBlock::*run)(const BatchSink&)) const {
    const PageByKeys& page = **page_;
    JoinBlock block(queries_, page.keys());
    ColumnRows keys(block.columns.size());
    (block.*run)(append_to(keys));
    const SelectStmt shown{.columns = select_->columns};
    SelectBlock(shown, join_plan_->columns, join_plan_->scope, queries_.context)
        .run([&](const BatchSink& rows) { page.hand_to(keys, rows); }, sink);
  }

  const std::vector<SourceColumn>& open_block() {
    filter_.reset();
    page_.reset();
    join_plan_ = join_->plan();
    limit_to(join_plan_->lasts);
    reads_ = has_kept_plan() ? plan_->reads : std::make_shared<KeyedReads>(join_plan_);
    sides_.emplace(queries_, *select_, join_plan_, reads_, has_kept_plan() ? queries_.parts : nullptr);
    return contains_subquery(*select_) ? prepare_subqueries() : bind_block();
  }

  bool has_kept_plan() const noexcept { return plan_ != nullptr && plan_->join == join_plan_; }

  const std::vector<SourceColumn>& bind_block() {
    if (!has_kept_plan()) {
      plan_ = std::make_shared<const JoinSelect>(*select_, join_plan_, SuppliedRows::of(queries_.context));
      if (join_plan_->lasts == Lasts::Always) keep_plan(queries_, *select_, {.join = plan_});
    }
    return block_.emplace(plan_->block, RowEvaluator{queries_.context, join_plan_->scope}).output();
  }

  const std::vector<SourceColumn>& prepare_subqueries() {
    const auto prepared = std::make_shared<const PreparedSelect>(queries_, behind_join(*select_, *join_plan_),
                                                                 join_plan_->scope);
    limit_to(prepared->lasts);
    block_.emplace(queries_, prepared, join_plan_->columns, join_plan_->scope);
    if (queries_.txn.limits.budget == nullptr) filter_.emplace(queries_.txn, *prepared, *join_plan_, *block_);
    return block_->output();
  }

  SourceFilter* find_filter() noexcept { return filter_ ? &*filter_ : nullptr; }

  bool reopen_sources() override {
    return join_.emplace(queries_, *select_, join_plan_).plan() == join_plan_;
  }

  const QueryContext& queries_;
  const SelectStmt* select_;
  std::vector<SearchedIn> searched_;
  std::shared_ptr<const JoinSelect> plan_;  // null with subqueries
  std::optional<PlannedJoin> join_;
  std::shared_ptr<const JoinPlan> join_plan_;
  std::shared_ptr<KeyedReads> reads_;
  std::optional<KeptSides> sides_;
  std::optional<OpenBlock> block_;
  std::optional<SourceFilter> filter_;             // of rows that are to be joined
  std::optional<std::optional<PageByKeys>> page_;  // nothing: nobody has asked
  uint64_t most_work_ = UINT64_MAX;                // of the next turn
  uint64_t work_for_all_ = 0;                      // as it seems, without pairs
  uint64_t enough_work_ = 0;                       // for the first rows of the last run
  std::optional<uint64_t> first_count_;            // with which the next turn over first rows begins
  bool wants_few_entries_ = false;  // the reader, who has found that the first rows are less work
};

// A block that also has a form with the subquery of its WHERE among the sources. This form asks for each row
// of a table, where the block as it is written may come to few of them, or end with its LIMIT; or it may try
// many pairs. So the two take turns, each with more work, until one is done. The joined form may also fail
// for a row to which the block does not come. So where anything fails, the written one tells.
class JoinedSubqueryBlock final : public RowStream {
 public:
  // `begins_written`: that form may come to few pairs.
  JoinedSubqueryBlock(const QueryContext& queries, const SelectStmt& written, const JoinedSubquery& joined,
                      std::shared_ptr<const JoinPlan> plan, bool begins_written)
      : queries_(queries),
        begins_written_(begins_written),
        select_(written),
        plan_(std::move(plan)),
        joined_(joined) {
    columns = any_child(written.columns, expr_has_subquery)
                  ? this->written().columns
                  : SelectBlock(written, plan_->columns, plan_->scope, queries.context).output();
  }

  void hand_to(const BatchSink& sink) override {
    auto way = Way::Long;
    const uint64_t enough = begins_written_ ? std::min(std::max(4 * count_entries(), kLeastForFewPairs),
                                                       kWorkToAsk * joined_.runs)
                                            : 0;
    for (uint64_t most_work = std::max(kLeastTurn, enough); way == Way::Long; most_work *= 8) {
      if (begins_written_ || most_work > kLeastTurn) way = hand_written_to(sink, most_work);
      if (way == Way::Long) way = hand_joined_to(sink, kWorkToAsk * most_work);
    }
    if (way == Way::Failed) written().hand_to(sink);
  }

  bool narrow(const WantedOutput& wanted) override {
    if (!written().narrow(wanted)) return false;
    wanted_.emplace(wanted).most_entries.reset();
    return true;
  }

  std::vector<KnownColumn> known_output() const override { return written().known_output(); }
  uint64_t count_entries() const override { return written().count_entries(); }

 private:
  static constexpr uint64_t kLeastTurn = unless_eager(2'000, 16);
  static constexpr uint64_t kLeastForFewPairs = 16 * kLeastTurn;  // a millisecond
  static constexpr uint64_t kWorkToAsk = kRowsPerSearch;

  // Unless it is done, no row has been handed on.
  enum class Way : uint8_t { Done, Long, Failed };

  // Opened when somebody wants it: mostly the other form is all that runs.
  JoinBlock& written() const {
    return written_ ? *written_ : written_.emplace(queries_, select_, std::vector<SearchedIn>(), plan_);
  }

  Way hand_written_to(const BatchSink& sink, uint64_t most_work) {
    Turn turn(queries_.txn, most_work);
    ColumnRows rows(columns.size());
    bool has_all = false;
    try {
      if (!turn.take([&] { has_all = read_up_to(written(), UINT64_MAX, rows); }) || !has_all)
        return Way::Long;
    } catch (const SqlError&) {
      return Way::Failed;
    }
    rows.hand_to(sink);
    return Way::Done;
  }

  // Before the first row is handed on, the subquery has run for all.
  Way hand_joined_to(const BatchSink& sink, uint64_t most_work) {
    Turn turn(queries_.txn, most_work);
    const BatchProducer joined = [&](const BatchSink& rows) {
      JoinBlock block(queries_, joined_.block);
      if (wanted_) block.narrow(*wanted_);
      block.hand_to(rows);
    };
    const BatchSink hand_on = hand_on_from(turn, sink);
    bool has_failed = false;
    if (!turn.take([&] { has_failed = !try_to_hand_on(joined, hand_on); })) return Way::Long;
    return has_failed ? Way::Failed : Way::Done;
  }

  bool reopen_sources() override { return !written_ || written_->reopen(); }

  const QueryContext& queries_;
  const bool begins_written_;
  const SelectStmt& select_;
  const std::shared_ptr<const JoinPlan> plan_;
  mutable std::optional<JoinBlock> written_;
  const JoinedSubquery& joined_;
  std::optional<WantedOutput> wanted_;
};

// Where keys lead to few rows of the joins, an IN over many rows of a table need not make a set of them.
// Gives those to which more rows may come.
std::vector<SearchedIn> search_members(const QueryContext& queries, SelectStmt& block) {
  if (!block.where_clause) return {};
  const auto is_member_test = [](const Expr* part) { return as_member_test(*part).has_value(); };
  const std::vector<const Expr*> parts = split_conjuncts(*block.where_clause);
  std::vector<Expr> plain, searched;
  for (const Expr* part : parts)
    if (!expr_has_subquery(*part)) plain.push_back(*part);
  if ((plain.empty() && !block.limit) || std::ranges::none_of(parts, is_member_test)) return {};
  // To open anything but a table may take long.
  for (size_t source = 0; source <= block.joins.size(); ++source)
    if (!find_joined_table(queries, block, from_item(block, source))) return {};
  SelectStmt rows = block;
  rows.where_clause = plain.empty() ? std::nullopt : std::optional(conjoin(std::move(plain)));
  const PlannedJoin join(queries, rows);
  // A set leaves out rows before such a join, and a search behind it.
  const auto may_fail = [](const JoinPlan::Source& source) {
    return !source.has_safe_conditions() || source.fails_late;
  };
  if (std::ranges::any_of(join.plan()->sources, may_fail)) return {};
  const uint64_t limit = RowWindow(block.offset, block.limit, queries.context).end();
  const std::vector<uint64_t> all = estimate_reads(queries, *join.plan(), UINT64_MAX),
                              wanted = estimate_reads(queries, *join.plan(), limit);
  std::vector<SearchedIn> for_few;
  for (const Expr* part : parts) {
    const auto in = find_member_search(queries, *part, *join.plan(), all, wanted);
    searched.push_back(in ? in->search : *part);
    if (in && in->most_rows < UINT64_MAX && !any_expr(*part, is_outer_value)) for_few.push_back(*in);
  }
  block.where_clause = conjoin(std::move(searched));
  return for_few;
}

// `written` gets the keys that its subqueries tell.
StreamPtr open_with_subqueries(const QueryContext& queries, SelectStmt& written,
                               std::vector<SearchedIn> searched) {
  const std::vector<SubqueryTest> tests = add_compared_keys(queries, written);
  std::shared_ptr<const JoinPlan> plan;
  std::optional<JoinedSubquery> joined;
  if (searched.empty() && queries.txn.limits.budget == nullptr)
    joined = join_subquery(queries, written, tests, plan);
  if (!joined) return std::make_unique<JoinBlock>(queries, written, std::move(searched), std::move(plan));
  // A page may need few of all that belongs together.
  const bool begins_written =
      written.limit || std::ranges::max(estimate_reads(queries, *plan, UINT64_MAX)) < joined->runs;
  const auto kept = std::make_shared<const JoinedSubquery>(*std::move(joined));
  const Lasts lasts = plan->lasts;
  auto stream =
      std::make_unique<JoinedSubqueryBlock>(queries, written, *kept, std::move(plan), begins_written);
  stream->keep_alive(kept, lasts);
  return stream;
}

}  // namespace

StreamPtr select_over_joins(const QueryContext& queries, const SelectStmt& select) {
  if (!any_child(select, expr_has_subquery)) return std::make_unique<JoinBlock>(queries, select);
  const auto with_results = std::make_shared<SelectStmt>(select);
  std::vector<SearchedIn> searched = search_members(queries, *with_results);
  const Lasts lasts = run_constant_subqueries(queries, *with_results);
  StreamPtr stream = open_with_subqueries(queries, *with_results, std::move(searched));
  stream->keep_alive(with_results, lasts);
  return stream;
}

}  // namespace vorlane
