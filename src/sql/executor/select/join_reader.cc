#include "sql/executor/select/join_reader.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "base/eager.h"
#include "base/error.h"
#include "sql/eval/eval_batch.h"
#include "sql/eval/membership.h"
#include "sql/eval/operators.h"
#include "sql/executor/join/join_ranges.h"
#include "sql/executor/join/kept_sides.h"
#include "sql/executor/keep_columns.h"
#include "sql/executor/scan/long_rows.h"
#include "sql/executor/scan/read_rows.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/from.h"
#include "sql/planner/costs.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/wanted_rows.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_set.h"

namespace vorlane {
namespace {

// Conditions of which no tree tells anything are taken to leave one of so many rows.
constexpr uint64_t kRowsPerPassingRow = unless_eager(4, 1);

// Of so many keys the rows are counted, to tell those of all.
constexpr size_t kSampledKeys = 8;

// How many rows satisfy the condition. Nothing: no tree tells.
std::optional<uint64_t> count_rows(const QueryContext& queries, const TableSchema& table, const Expr& where) {
  const AccessPath path = plan_table_access(table, &where, queries.context);
  if (leads_to_all_rows(path)) return std::nullopt;
  return estimate_rows(queries.txn, table, path);
}

uint64_t expect_passing_rows(const QueryContext& queries, const JoinPlan::Source& source, uint64_t all_rows) {
  if (!source.where) return all_rows;
  if (source.table == nullptr || all_rows <= kLittleWork) return all_rows / kRowsPerPassingRow;
  if (source.read->bind_key(queries.context)) return 1;
  const uint64_t rows = estimate_read(queries.txn, *source.read, queries.context, UINT64_MAX);
  return rows < all_rows ? rows : all_rows / kRowsPerPassingRow;
}

Expr has_one_of(Expr column, std::span<const Value> keys, const CancelFlag* cancel) {
  if (keys.size() == 1) return binary(std::move(column), BinOp::Eq, LiteralExpr{keys.front()});
  return make_in_set(std::move(column), std::make_shared<ValueSet>(keys, cancel), false, Collation::Binary);
}

// The highest key for LtEq, the lowest one for GtEq. Nothing where keys may have another order among each
// other than beside the values of a column of this type, as a NaN and numbers beside dates have.
std::optional<Value> find_end(std::span<const Value> keys, BinOp op, ValueTag column) {
  const Value* end = nullptr;
  for (const Value& key : keys) {
    const bool is_nan = key.tag() == ValueTag::Real && std::isnan(key.as_real());
    if (is_nan || key.tag() != keys.front().tag() || !JoinRanges::share_order(key.tag(), column))
      return std::nullopt;
    if (end == nullptr || comparison_holds(*end, op, key)) end = &key;
  }
  return end != nullptr ? std::optional(*end) : std::nullopt;
}

// The columns that are read of a source; the others stay NULL.
ColumnRows keep_rows(const JoinPlan::Source& source, const BatchProducer& produce) {
  return keep_columns(produce, source.columns.size(), source.read_columns);
}

// Whether rows of a table with a known value in the column can be found without reading it. What is no column
// of the table is one of an index.
bool leads_to_rows(const JoinPlan& plan, const JoinPlan::Link& link) {
  const TableSchema& table = *plan.sources[link.to].table;
  return link.column >= table.columns.size() || has_tree_by(table, static_cast<ColumnPosition>(link.column));
}

bool leads_to_one_row(const JoinPlan& plan, const JoinPlan::Link& link) {
  const JoinPlan::Source& to = plan.sources[link.to];
  return to.has_id(to.first_column + link.column);
}

}  // namespace

uint64_t estimate_entries(const QueryContext& queries, const JoinPlan& plan, uint64_t limit) {
  std::vector<uint64_t> all, read;
  for (const JoinPlan::Source& source : plan.sources) {
    all.push_back(source.table != nullptr ? queries.txn.open_tree(source.table->name).entries : 0);
    read.push_back(source.table != nullptr
                       ? estimate_read(queries.txn, *source.read, queries.context, UINT64_MAX)
                       : UINT64_MAX);
  }
  if (plan.first_rows && plan.first_rows->read != nullptr) {
    uint64_t& first = read[plan.first_rows->source];
    first = std::min(first, estimate_read(queries.txn, *plan.first_rows->read, queries.context, limit));
  }
  // From the rows of one table, keys lead on to those of others.
  for (size_t round = 0; round < plan.links.size(); ++round)
    for (const JoinPlan::Link& link : plan.links)
      if (plan.sources[link.to].table != nullptr && read[link.from] < UINT64_MAX &&
          leads_to_rows(plan, link)) {
        const uint64_t partners = all[link.to] / std::max<uint64_t>(all[link.from], 1) + 1;
        read[link.to] = std::min(read[link.to], read[link.from] * partners);
      }
  return std::ranges::max(read);
}

JoinReader::JoinReader(const QueryContext& queries, const SelectStmt& select, const JoinPlan& plan,
                       std::vector<JoinSource> sources, std::vector<RelationPtr>& whole, KeptSides* sides)
    : queries_(queries),
      select_(select),
      plan_(plan),
      whole_(whole),
      sides_(sides),
      sources_(std::move(sources)) {
  for (uint32_t source = 0; source < sources_.size(); ++source) estimate(source);
}

RanOver JoinReader::keep_first_rows(uint64_t count, FirstRowsBy way) {
  const JoinPlan::FirstRows& first = *plan_.first_rows;
  if (!is_table(first.source)) return make_first_rows(count, way);
  if (!first.leading) count = std::max<uint64_t>(count / partners_of_first_row(), 1);
  const TableRead& read = first_read_ ? *first_read_ : *first.read;
  const uint64_t work_behind = way == FirstRowsBy::AnyWay ? kMoreThanAnyRead : first_read_ ? 1 : 0;
  ChosenRead chosen = choose_read(queries_.txn, read, queries_.context, count, work_behind);
  if (!chosen.reads_first_rows_only) return RanOver::None;
  TableScan scan(queries_.txn, read, std::move(chosen), queries_.context);
  ColumnRows rows;
  try {
    rows = keep_rows(plan_.sources[first.source], [&](const BatchSink& sink) { scan.hand_forward_to(sink); });
  } catch (const SqlError&) {
    return RanOver::None;  // LIMIT may be reached before that row
  }
  const RanOver ran_over = keep_telling_rows(rows, first.leading, count, queries_.cancel());
  JoinSource& source = sources_[first.source];
  source.passing_rows = rows.size();
  source.rows = std::move(rows);
  source.is_kept = true;
  return ran_over;
}

// A customer may have a thousand orders: then one of them fills the page.
uint64_t JoinReader::partners_of_first_row() const {
  const uint32_t number = plan_.first_rows->source;
  uint64_t partners = 1;
  for (const JoinPlan::Link& link : plan_.links)
    if (link.from == number && is_table(link.to) && leads_to_rows(plan_, link) &&
        !leads_to_one_row(plan_, link))
      partners = std::max(partners,
                          sources_[link.to].passing_rows / std::max<uint64_t>(sources_[number].all_rows, 1));
  return partners;
}

bool JoinReader::saves_work(uint64_t count) {
  return !is_table(plan_.first_rows->source) || narrow_first_rows(count) || is_less_work(count);
}

// Small tables may tell which of the first rows have a partner. Whom many follow has written more than
// others, so no mean says how far away these are; but with the keys as a condition, `choose_read` does.
bool JoinReader::narrow_first_rows(uint64_t count) {
  const JoinPlan::FirstRows& first = *plan_.first_rows;
  if (first.order.columns.empty()) return false;  // a row that LIMIT does not reach may fail
  try {
    keep_small_tables(std::min(count, kLittleWork) * kRowsPerLookup);
  } catch (const SqlError&) {
    return false;  // the join may end before it comes to that row
  }
  std::vector<Expr> conditions;
  bool leads_there = false;
  for (const JoinPlan::Link& link : plan_.links) {
    if (link.to != first.source || !sources_[link.from].is_kept) continue;
    const auto keys = work_out_keys(link, batches_of(sources_[link.from].kept_rows()));
    if (!keys || !have_type_of(link, *keys)) continue;
    conditions.push_back(has_one_of(link.side, *keys, queries_.cancel()));
    leads_there |= leads_to_rows(plan_, link);
  }
  if (!leads_there) return false;
  std::ranges::move(find_bounds(first.source), std::back_inserter(conditions));
  const JoinPlan::Source& source = plan_.sources[first.source];
  if (source.where) conditions.insert(conditions.begin(), *source.where);
  first_where_ = conjoin(std::move(conditions));
  WantedRows wanted = plan_.wanted_of(first.source, first_where_);
  wanted.first_by = first.order;
  first_read_.emplace(*source.table, std::move(wanted), SuppliedRows::of(queries_.context));
  return true;
}

// Those that their conditions make small, and those of which their keys want few rows: one client, then his
// orders. The smallest comes first, so that it narrows the others.
void JoinReader::keep_small_tables(uint64_t most_rows) {
  std::vector<uint64_t> rows(sources_.size(), UINT64_MAX);  // of what is not kept
  for (const JoinPlan::Link& link : plan_.links)
    if (link.from != plan_.first_rows->source && is_table(link.from) && plan_.sources[link.from].where)
      rows[link.from] =
          std::max(sources_[link.from].passing_rows,
                   sources_[link.from].all_rows * work_to_test(queries_.txn, *plan_.sources[link.from].read));
  while (true) {
    const auto fewest = std::ranges::min_element(rows);
    if (*fewest > most_rows) return;
    const auto source = static_cast<uint32_t>(fewest - rows.begin());
    keep(source);
    *fewest = UINT64_MAX;
    for (const JoinPlan::Link& link : plan_.links)
      if (link.from == source && link.to != plan_.first_rows->source && is_table(link.to) && narrows(link) &&
          leads_to_rows(plan_, link))
        if (const auto& keys = keys_of_kept(link))
          rows[link.to] = std::min(rows[link.to], count_partners(link, *keys).value_or(UINT64_MAX));
  }
}

uint64_t JoinReader::expect_work() const {
  uint64_t work = 0;
  for (uint32_t source = 0; source < sources_.size(); ++source) {
    const auto [one, all] = work_for(source);
    work += plan_.sources[source].kind == JoinItem::Lateral
                ? sources_[plan_.first_rows->source].passing_rows * kRowsPerSearch
                : std::min(expect_joined(source) * one, all);
  }
  return work;
}

// The rows of a source that meet its conditions, and to which others lead.
uint64_t JoinReader::expect_joined(uint32_t source) const {
  uint64_t rows = sources_[source].passing_rows;
  for (const JoinPlan::Link& link : plan_.links)
    if (link.to == source && is_table(source) && leads_to_rows(plan_, link))
      rows = std::min(rows, expect_partners(link));
  return rows;
}

// The first rows are looked up in the other tables one by one.
bool JoinReader::is_less_work(uint64_t count) const {
  const JoinPlan::FirstRows& first = *plan_.first_rows;
  const uint64_t partners = partners_of_first_row();
  const uint64_t rows = expect_joined(first.source), passing = sources_[first.source].passing_rows;
  uint64_t needed = first.leading ? count : count / partners;
  if (needed > rows / 2) return false;
  // Where others lead to one row in a thousand, as many of the first ones find no partner.
  needed = std::max(needed, needed / 4 * (passing / std::max<uint64_t>(rows, 1)));
  const uint64_t work_for_first = work_for(first.source).one - kRowsPerLookup;
  return needed <=
         expect_work() / (std::max(first.leading ? partners : 1, kRowsPerLookupOfFew) + work_for_first);
}

// Long rows are fetched when they have passed, or before where the condition reads that much of them.
JoinReader::Work JoinReader::work_for(uint32_t number) const {
  const JoinSource& source = sources_[number];
  if (!is_table(number)) return {kRowsPerLookup, source.all_rows};
  const TableRead& read = *plan_.sources[number].read;
  if (const uint64_t test = work_to_test(queries_.txn, read); test != 0)
    return {kRowsPerLookup + test, source.all_rows * (1 + test)};
  const uint64_t fetch = work_to_fetch(queries_.txn, read.decoded());
  return {kRowsPerLookup + fetch, source.all_rows + source.passing_rows * fetch};
}

RanOver JoinReader::make_first_rows(uint64_t count, FirstRowsBy way) {
  const uint32_t number = plan_.first_rows->source;
  if (!sources_[number].is_to_be_made()) return RanOver::None;
  auto first = take_first_rows(
      queries_, from_item(select_, number),
      {.conditions = find_own_conditions(number), .order_by = plan_.first_rows->order_by}, count, way);
  if (!first) return RanOver::None;
  const RanOver ran_over =
      keep_telling_rows(first->rows, plan_.first_rows->leading, count, queries_.cancel());
  JoinSource& source = sources_[number];
  source.open = nullptr;
  source.made = {std::make_shared<const Relation>(*std::move(first))};
  estimate(number);
  return ran_over;
}

// Where a row fails, the other sources are read first: the join may end before it comes there, or their keys
// lead past that row.
bool JoinReader::keep_sources() {
  VORLANE_CHECK(!std::exchange(has_kept_sources_, true), "a join reads its sources once");
  for (uint32_t source = 0; source < sources_.size(); ++source)
    if (sources_[source].is_kept && ends_join(source)) return false;
  while (const auto next = choose_next()) {
    try {
      const JoinSource& source = sources_[*next];
      source.is_to_be_made() ? make(*next)
                             : keep(*next, source.made.streams() ? most_kept_bytes() : SIZE_MAX);
    } catch (const SqlError&) {
      if (std::exchange(sources_[*next].has_failed, true)) throw;
      if (!is_table(*next)) sources_[*next].open = open_source(queries_, from_item(select_, *next));
      continue;
    }
    if (ends_join(*next)) return false;
  }
  // The one that is left streams. None is left when the last two have equally many rows and one of them is
  // made as it is read: it asks the other for its keys, which keeps that as well. Then any may come first.
  const auto streaming = std::ranges::find(sources_, false, &JoinSource::is_kept);
  if (plan_.order == JoinPlan::Order::Any && streaming != sources_.end())
    first_ = static_cast<uint32_t>(streaming - sources_.begin());
  return true;
}

bool JoinReader::ends_join(uint32_t source) const {
  return sources_[source].passing_rows == 0 && plan_.sources[source].ends_join_if_empty;
}

std::vector<SourceRows> JoinReader::source_rows() const {
  std::vector<SourceRows> rows;
  for (const JoinSource& source : sources_)
    rows.push_back(
        {source.passing_rows, source.is_kept ? &source.kept_rows() : nullptr, source.is_too_large});
  return rows;
}

bool JoinReader::try_to_keep(uint32_t source) {
  if (!sources_[source].is_kept) keep(source, most_kept_bytes());
  return sources_[source].is_kept;
}

// A source that is still to be made has its turn behind those whose keys are worth telling it.
void JoinReader::estimate(uint32_t number) {
  const JoinPlan::Source& planned = plan_.sources[number];
  JoinSource& source = sources_[number];
  if (planned.kind == JoinItem::Lateral) return;
  if (source.is_to_be_made()) {
    source.all_rows = std::max(source.open->count_entries(), kLittleWork * kRowsPerLookup);
    source.passing_rows = expect_passing_rows(queries_, planned, source.all_rows / kRowsPerLookup);
  } else {
    source.all_rows =
        is_table(number) ? queries_.txn.open_tree(planned.table->name).entries : source.made.least_rows();
    source.passing_rows = expect_passing_rows(queries_, planned, source.all_rows);
  }
}

// One source streams through the join instead: the last that is left where the order is free, else the first,
// unless its keys narrow another one.
bool JoinReader::should_keep(uint32_t source) const {
  if (sources_[source].is_to_be_made()) return true;
  if (sources_[source].is_kept || is_too_large(source) || plan_.sources[source].kind == JoinItem::Lateral)
    return false;
  if (plan_.order == JoinPlan::Order::Any)
    return std::ranges::count(sources_, false, &JoinSource::is_kept) > 1;
  const auto helps = [&](const JoinPlan::Link& link) { return link.from == 0 && narrows(link); };
  const auto one_helps = [&](const JoinPlan::EitherLink& links) { return helps(links.front()); };
  // Its keys may lead to a large source by way of another one.
  const auto may_help = [&](const JoinSource& other) {
    return plan_.order == JoinPlan::Order::Restored &&
           sources_[0].passing_rows <= other.all_rows / kRowsPerLookup;
  };
  return source > 0 || (!sources_[0].has_failed &&
                        (std::ranges::any_of(sources_, may_help) || std::ranges::any_of(plan_.links, helps) ||
                         std::ranges::any_of(plan_.either_links, one_helps) ||
                         std::ranges::any_of(plan_.bounds, helps, &JoinPlan::Bound::link)));
}

// The source with the fewest expected rows; of equal ones the last.
std::optional<uint32_t> JoinReader::choose_next() const {
  std::optional<uint32_t> best;
  uint64_t fewest = UINT64_MAX;
  for (uint32_t source = 0; source < sources_.size(); ++source) {
    if (!should_keep(source)) continue;
    const uint64_t rows = sources_[source].has_failed ? UINT64_MAX : expect_rows(source);
    if (rows <= fewest) best = source;
    fewest = std::min(fewest, rows);
  }
  return best;
}

// The rows that a source is expected to have: of a table only those to which the kept sources lead.
uint64_t JoinReader::expect_rows(uint32_t source) const {
  uint64_t rows = sources_[source].passing_rows;
  if (sources_[source].is_to_be_made()) return std::max(rows, rows_that_narrow(source));
  if (sources_[source].is_kept || !is_table(source)) return rows;
  for (const JoinPlan::Link& link : plan_.links)
    if (link.to == source && sources_[link.from].is_kept && narrows(link) && leads_to_rows(plan_, link))
      rows = std::min(rows, expect_partners(link));
  return rows;
}

// To read a table under its condition takes less work than to make a source of which all is wanted, and that
// hears its keys then: so the table comes first.
uint64_t JoinReader::rows_that_narrow(uint32_t source) const {
  uint64_t rows = 0;
  if (plan_.sources[source].where) return rows;
  for (const JoinPlan::Link& link : plan_.links)
    if (link.to == source && is_table(link.from) && plan_.sources[link.from].where &&
        !sources_[link.from].is_kept && sources_[link.from].all_rows <= sources_[source].all_rows)
      rows = std::max(rows, sources_[link.from].passing_rows + 1);
  return rows;
}

// A key has one row. Else the table is taken to lose the same share of its rows as the other source has. But
// one of two tags may have three edges, or all: so once it is kept, its few keys are counted, and many may be
// no use.
uint64_t JoinReader::expect_partners(const JoinPlan::Link& link) const {
  const JoinSource &from = sources_[link.from], &to = sources_[link.to];
  if (leads_to_one_row(plan_, link)) return from.passing_rows;
  const auto share = [](const JoinSource& source) {
    return static_cast<double>(source.passing_rows) / std::max<uint64_t>(source.all_rows, 1);
  };
  double rows = share(from) * to.all_rows;
  if (from.is_kept) {
    const auto& keys = keys_of_kept(link);
    if (!keys) return to.passing_rows;
    if (keys->size() <= kSampledKeys) rows = count_partners(link, *keys).value_or(rows);
  }
  return static_cast<uint64_t>(rows * share(to));
}

// Whether it pays to read, or to make, only the rows with the keys of the other source.
bool JoinReader::narrows(const JoinPlan::Link& link) const {
  if (sources_[link.to].has_rows()) return false;
  if (sources_[link.to].has_failed) return true;
  const auto [one, all] = work_for(link.to);
  return expect_rows(link.from) <= all / one;
}

void JoinReader::make(uint32_t number) {
  WantedOutput wanted{.conditions = find_own_conditions(number)};
  const size_t own_conditions = wanted.conditions.size();
  add_keys(number, wanted.conditions);
  // Of the plan's `first_rows`, another run may want only some.
  const bool is_whole =
      wanted.conditions.size() == own_conditions && !(plan_.first_rows && plan_.first_rows->source == number);
  JoinSource& source = sources_[number];
  source.made = make_source(queries_, select_, number, std::move(source.open), std::move(wanted));
  if (is_whole && !source.made.streams()) whole_[number] = source.made.relation;
  source.all_rows = source.passing_rows = source.made.least_rows();
}

// What the query says of the rows of this source alone.
std::vector<Expr> JoinReader::find_own_conditions(uint32_t number) const {
  std::vector<Expr> conditions = plan_.sources[number].searches;
  if (const std::optional<Expr>& where = plan_.sources[number].where)
    for (const Expr* part : split_conjuncts(*where))
      if (auto condition = with_positions(*part, {}, queries_.context))
        conditions.push_back(*std::move(condition));
  return conditions;
}

// Adds the keys that rows of other sources have for this one, as far as those rows are there.
void JoinReader::add_keys(uint32_t number, std::vector<Expr>& conditions) {
  const bool wants_all = sources_[number].has_failed;
  const uint64_t most = wants_all ? UINT64_MAX : sources_[number].all_rows / kRowsPerLookup;
  for (const JoinPlan::Link& link : plan_.links) {
    if (link.to != number || !sources_[link.from].has_rows() ||
        (!wants_all && sources_[link.from].passing_rows > sources_[number].all_rows))
      continue;
    const auto keys = work_out_keys(link, batches_of(rows(link.from)));
    if (keys && (keys->size() <= most || ValueSet(*keys, queries_.cancel()).size() <= most))
      conditions.push_back(has_one_of(link.side, *keys, queries_.cancel()));
  }
}

ColumnRows JoinReader::make_for(const ColumnRows& left, uint32_t number,
                                std::span<const JoinPlan::Link* const> links) {
  std::vector<Expr> conditions;
  for (const JoinPlan::Link* link : links) {
    const JoinPlan::Source& from = plan_.sources[link->from];
    const BatchProducer rows_of_source = [&](const BatchSink& sink) {
      left.hand_to([&](Batch& joined) {
        const auto columns = std::span(joined.columns).subspan(from.first_column, from.columns.size());
        Batch of_source{joined.size, {columns.begin(), columns.end()}, joined.rows};
        return sink(of_source);
      });
    };
    if (const auto keys = work_out_keys(*link, rows_of_source))
      conditions.push_back(has_one_of(link->side, *keys, queries_.cancel()));
  }
  const JoinPlan::Source& source = plan_.sources[number];
  const StreamPtr stream = sources_[number].made.open_again(conditions);
  if (source.where) conditions.push_back(*source.where);
  if (conditions.empty()) conditions.push_back(LiteralExpr{Value::boolean(true)});
  const Expr wanted = conjoin(std::move(conditions));
  const RowEvaluator evaluate{queries_.context, source.scope};
  BatchFilter filter(wanted, evaluate);
  return keep_rows(source, [&](const BatchSink& sink) {
    stream->hand_to([&](Batch& batch) { return filter.pass(batch, sink); });
  });
}

// One that takes more than `most_bytes` is given up.
void JoinReader::keep(uint32_t number, size_t most_bytes) {
  const JoinPlan::Source& planned = plan_.sources[number];
  JoinSource& source = sources_[number];
  if (planned.table != nullptr || planned.where || source.made.streams()) {
    const BatchProducer read_all = [&](const BatchSink& sink) { read(number, sink); };
    ColumnRows rows = keep_columns(read_all, planned.columns.size(), planned.read_columns, most_bytes);
    source.is_too_large = rows.bytes() > most_bytes;
    source.passing_rows = rows.size();
    if (source.is_too_large) return;
    source.rows = std::move(rows);
  }
  source.is_kept = true;
  source.passing_rows = source.kept_rows().size();
}

const ColumnRows& JoinReader::rows(uint32_t source) {
  if (!sources_[source].is_kept) keep(source);
  return sources_[source].kept_rows();
}

void JoinReader::hand_to(uint32_t source, const BatchSink& sink) {
  VORLANE_CHECK(has_kept_sources_, "the sources of a join are read first");
  if (sources_[source].is_kept)
    rows(source).hand_to(sink);
  else
    read(source, sink);
}

void JoinReader::read(uint32_t number, const BatchSink& sink) {
  const JoinPlan::Source& source = plan_.sources[number];
  if (is_filtered(number))
    return search(number, [&](Batch& batch) {
      filter_->leave_out_rows(batch);
      return batch.rows.empty() || sink(batch);
    });
  if (source.table != nullptr) return search(number, sink);
  if (!source.where) return read_made(number, sink);
  const RowEvaluator evaluate{queries_.context, source.scope};
  BatchFilter filter(*source.where, evaluate);
  read_made(number, [&](Batch& batch) { return filter.pass(batch, sink); });
}

// A test spares work only for a table that is small beside another one. Else as many rows are tested behind
// the joins.
bool JoinReader::is_filtered(uint32_t source) const {
  if (filter_ == nullptr || filter_->source != source || !is_table(source)) return false;
  const auto largest = std::ranges::max_element(sources_, {}, &JoinSource::passing_rows);
  return sources_[source].passing_rows <= largest->passing_rows / kRowsPerLookup;
}

// All rows of a source that is no table. Where they are made as they are read, those that the kept sources
// cannot want may be missing.
void JoinReader::read_made(uint32_t number, const BatchSink& sink) {
  if (!sources_[number].made.streams()) {
    sources_[number].made.relation->rows.hand_to(sink);
    return;
  }
  std::vector<Expr> conditions;
  add_keys(number, conditions);
  sources_[number].made.open_again(std::move(conditions))->hand_to(sink);
}

// The rows of a table that the kept sources may want.
void JoinReader::search(uint32_t number, const BatchSink& sink) {
  std::vector<std::pair<const JoinPlan::Link*, std::span<const Value>>> wanted;
  for (const JoinPlan::Link& link : plan_.links)
    if (link.to == number && sources_[link.from].is_kept && narrows(link))
      if (const auto& keys = keys_of_kept(link)) wanted.emplace_back(&link, *keys);
  std::vector<Expr> others = find_bounds(number);
  add_either_keys(number, others);
  const auto find = [&](const BatchSink& found) {
    std::vector<Expr> conditions = others;
    for (const auto& [link, keys] : wanted)
      conditions.push_back(has_one_of(link->side, keys, queries_.cancel()));
    scan(number, std::move(conditions), found);
  };
  if (wanted.size() != 1 || !others.empty() || sides_ == nullptr) return find(sink);

  const auto& [link, keys] = wanted.front();
  const auto read_all = [&] {
    return keep_rows(plan_.sources[number], [&](const BatchSink& all) { scan(number, {}, all); });
  };
  sides_->hand_to({*link, keys, sources_[number].all_rows, leads_to_rows(plan_, *link), read_all, find},
                  sink);
}

// What the kept sources say of the first and the last row that they may want. None where most rows lie
// between these, or no tree leads to them.
std::vector<Expr> JoinReader::find_bounds(uint32_t number) const {
  std::vector<Expr> bounds;
  for (const auto& [link, op] : plan_.bounds) {
    if (link.to != number || !sources_[link.from].is_kept || !narrows(link)) continue;
    const auto keys = work_out_keys(link, batches_of(sources_[link.from].kept_rows()));
    if (!keys) return {};
    if (auto end = find_end(*keys, op, type_of(link)))
      bounds.push_back(binary(link.side, op, LiteralExpr{*std::move(end)}));
  }
  if (bounds.empty()) return bounds;
  const auto rows = count_rows(queries_, *plan_.sources[number].table, conjoin(bounds));
  if (!rows || *rows > sources_[number].all_rows / 2) bounds.clear();
  return bounds;
}

// A row has one of the keys in the column of one of the links.
void JoinReader::add_either_keys(uint32_t number, std::vector<Expr>& conditions) const {
  for (const JoinPlan::EitherLink& links : plan_.either_links) {
    const JoinPlan::Link& first = links.front();
    if (first.to != number || !sources_[first.from].is_kept || !narrows(first)) continue;
    std::vector<Expr> parts;
    for (const JoinPlan::Link& link : links)
      if (const auto& keys = keys_of_kept(link))
        parts.push_back(has_one_of(link.side, *keys, queries_.cancel()));
    if (parts.size() < links.size()) continue;
    Expr either = std::move(parts.front());
    for (Expr& part : std::span(parts).subspan(1))
      either = binary(std::move(either), BinOp::Or, std::move(part));
    conditions.push_back(std::move(either));
  }
}

ValueTag JoinReader::type_of(const JoinPlan::Link& link) const {
  const TreeKeys& keys = TreeKeys::of(*plan_.sources[link.to].table);
  return keys.column(static_cast<ColumnPosition>(link.column)).data_type.tag;
}

// The rows that meet these conditions beside the table's own.
void JoinReader::scan(uint32_t number, std::vector<Expr> conditions, const BatchSink& sink) {
  const JoinPlan::Source& source = plan_.sources[number];
  if (conditions.empty()) return read_rows(queries_.txn, *source.read, queries_.context, sink);
  if (source.where) conditions.insert(conditions.begin(), *source.where);
  const std::optional<Expr> where = conjoin(std::move(conditions));
  const TableRead read(*source.table, plan_.wanted_of(number, where), SuppliedRows::of(queries_.context));
  read_rows(queries_.txn, read, queries_.context, sink);
}

// The keys of rows of the other source, without NULL. Nothing when one of them fails.
std::optional<std::vector<Value>> JoinReader::work_out_keys(const JoinPlan::Link& link,
                                                            const BatchProducer& from) const {
  const RowEvaluator evaluate{queries_.context, plan_.sources[link.from].scope};
  BatchProjection project({&link.key, 1}, evaluate);
  std::vector<Value> keys;
  const BatchSink collect = [&](Batch& batch) {
    poll_cancel(queries_.cancel());
    for (const uint16_t place : batch.rows)
      if (!batch.columns.front().is_null(place)) keys.push_back(batch.columns.front().at(place));
    return true;
  };
  try {
    from([&](Batch& batch) { return project.pass(batch, collect); });
  } catch (const SqlError&) {
    return std::nullopt;
  }
  return keys;
}

// The values that the rows of a kept source want in the column of a table, worked out once. Nothing as well
// when these are of other types and may equal other keys, or are of little use.
const std::optional<std::vector<Value>>& JoinReader::keys_of_kept(const JoinPlan::Link& link) const {
  const auto [entry, is_new] = keys_of_kept_.try_emplace(&link);
  if (is_new) {
    auto keys = work_out_keys(link, batches_of(sources_[link.from].kept_rows()));
    if (keys && have_type_of(link, *keys) && !leave_most_rows(link, *keys)) entry->second = std::move(keys);
  }
  return entry->second;
}

bool JoinReader::have_type_of(const JoinPlan::Link& link, std::span<const Value> keys) const {
  const ValueTag type = type_of(link);
  return std::ranges::all_of(keys, [&](const Value& key) { return key.tag() == type; });
}

// As the keys of all customers do with their orders.
bool JoinReader::leave_most_rows(const JoinPlan::Link& link, std::span<const Value> keys) const {
  if (keys.size() <= kLittleWork || !leads_to_rows(plan_, link)) return false;
  // All orders of a customer have the same one.
  const ValueSet different(keys, queries_.cancel());
  if (different.size() <= kLittleWork) return false;
  std::vector<Value> sample;
  for (size_t i = 0; i < kSampledKeys; ++i)
    sample.push_back(different.members().at(i * different.size() / kSampledKeys));
  const uint64_t rows = count_partners(link, sample).value_or(0);
  return rows * different.size() / kSampledKeys > sources_[link.to].all_rows / 2;
}

// About how many rows of a table have one of these keys. Nothing: no tree tells.
std::optional<uint64_t> JoinReader::count_partners(const JoinPlan::Link& link,
                                                   std::span<const Value> keys) const {
  return count_rows(queries_, *plan_.sources[link.to].table, has_one_of(link.side, keys, queries_.cancel()));
}

}  // namespace vorlane
