#include "sql/executor/select/join_reader.h"

#include <algorithm>
#include <iterator>
#include <numeric>
#include <utility>

#include "base/ascii.h"
#include "sql/eval/eval_batch.h"
#include "sql/eval/membership.h"
#include "sql/executor/join/kept_sides.h"
#include "sql/executor/keep_columns.h"
#include "sql/executor/kept_parts.h"
#include "sql/executor/scan/read_rows.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/planner/costs.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/wanted_rows.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_set.h"

namespace vorlane {
namespace {

// So many rows are read, or looked up, without asking whether that is the least work.
constexpr uint64_t kCheapRows = 100;

// Conditions of which no tree tells anything are taken to leave one of so many rows.
constexpr uint64_t kRowsPerPassingRow = 4;

// Of so many keys the rows are counted, to tell those of all.
constexpr size_t kSampledKeys = 8;

// Nothing: no tree tells.
std::optional<uint64_t> count_rows(const QueryContext& queries, const TableSchema& table, const Expr& where) {
  const AccessPath path = plan_table_access(table, &where, queries.context);
  if (leads_to_all_rows(path)) return std::nullopt;
  return estimate_rows(queries.txn, table, path);
}

uint64_t expect_rows(const QueryContext& queries, const JoinPlan::Source& source, uint64_t all_rows) {
  if (!source.where) return all_rows;
  const bool asks_trees = source.table != nullptr && all_rows > kCheapRows;
  if (asks_trees && source.read->bind_key(queries.context)) return 1;
  return (asks_trees ? count_rows(queries, *source.table, *source.where) : std::nullopt)
      .value_or(all_rows / kRowsPerPassingRow);
}

Expr has_one_of(Expr column, std::span<const Value> keys, const CancelFlag* cancel) {
  if (keys.size() == 1) return binary(std::move(column), BinOp::Eq, LiteralExpr{keys.front()});
  return make_in_set(std::move(column), std::make_shared<ValueSet>(keys, cancel), false, Collation::Binary);
}
Expr has_one_of(const TableColumn& column, std::span<const Value> keys, const CancelFlag* cancel) {
  return has_one_of(ColumnExpr{ascii_lower(column.name)}, keys, cancel);
}

// The columns that are read of a source; the others stay NULL.
ColumnRows keep_rows(const JoinPlan::Source& source, const BatchProducer& produce) {
  return keep_columns(produce, source.columns.size(), source.read_columns);
}

}  // namespace

JoinReader::JoinReader(const QueryContext& queries, const JoinPlan& plan, std::span<const MadeSource> made,
                       KeptSides* sides)
    : queries_(queries),
      plan_(plan),
      made_(made),
      sides_(sides),
      states_(made.size()),
      counts_(made.size()) {}

bool JoinReader::reads_few_entries(uint64_t limit) const {
  std::vector<bool> reads_few;
  for (const JoinPlan::Source& source : plan_.sources)
    reads_few.push_back(source.table != nullptr &&
                        estimate_read(queries_.txn, *source.read, queries_.context,
                                      reads_few.empty() && plan_.limited_by ? limit : UINT64_MAX) <=
                            kFewEntries);
  // From the few rows of one table, keys lead on to those of others.
  for (size_t round = 0; round < plan_.links.size(); ++round)
    for (const JoinPlan::Link& link : plan_.links)
      if (reads_few[link.from] && is_table(link.to) && leads_to_rows(link)) reads_few[link.to] = true;
  return std::ranges::count(reads_few, false) == 0;
}

WantedOutput JoinReader::find_wanted(uint32_t number, uint64_t entries) {
  WantedOutput wanted;
  if (const std::optional<Expr>& where = plan_.sources[number].where)
    for (const Expr* part : split_conjuncts(*where))
      if (auto condition = with_positions(*part, {}, queries_.context))
        wanted.conditions.push_back(*std::move(condition));
  const uint64_t few = std::max(kCheapRows, entries / kRowsPerLookup);
  for (const JoinPlan::Link& link : plan_.links)
    if (link.to == number && may_have_few_keys(link.from, few)) add_keys(link, few, wanted.conditions);
  return wanted;
}

// A table must have few rows, since nobody has read it. What has been made by now may have the same keys in
// more.
bool JoinReader::may_have_few_keys(uint32_t number, uint64_t few) {
  if (!is_table(number) && (made_[number].relation == nullptr || made_[number].streams())) return false;
  estimate(number);
  if (is_table(number) && counts_[number] > kCheapRows)
    keep_few_partners(number, std::min(few, counts_[number] / kRowsPerLookup));
  return counts_[number] <= (is_table(number) ? few : few * kRowsPerLookup);
}

// Where keys of a few rows of other tables lead to a few of this one, these are kept.
//
//   FROM item i JOIN product p ON p.id = i.product JOIN order_view o ON o.id = i.orders WHERE p.id = 7
void JoinReader::keep_few_partners(uint32_t number, uint64_t few) {
  if (states_[number].is_kept || std::exchange(states_[number].has_been_asked, true)) return;
  for (const JoinPlan::Link& link : plan_.links) {
    if (link.to != number || !is_table(link.from) || !leads_to_rows(link) ||
        !may_have_few_keys(link.from, few) || !narrows(link) || expect_partners(link) > few)
      continue;
    rows(link.from);
    keep(number);
    return;
  }
}

// Tells a source that is no table which rows are wanted by another one, which is kept from then on. If
// reading that one fails, nobody hears of it yet: the join may end before it comes there.
void JoinReader::add_keys(const JoinPlan::Link& link, uint64_t most, std::vector<Expr>& conditions) {
  const auto keys = find_keys(link, [&](const BatchSink& sink) { rows(link.from).hand_to(sink); });
  if (keys && (keys->size() <= most || ValueSet(*keys, queries_.cancel()).size() <= most))
    conditions.push_back(has_partner(link, *keys));
}

// Of a table whose rows are looked up one by one, a try may read no more than a small part: the join may keep
// one row in a thousand. What is still to be made takes more work than any table.
bool JoinReader::keep_first_rows(uint64_t limit) {
  const uint32_t number = plan_.first_rows->source;
  const TableRead& read = *plan_.first_rows->read;
  State& state = states_[number];
  estimate(number);
  const bool has_tables_only =
      std::ranges::count(plan_.sources, JoinItem::Table, &JoinItem::kind) == std::ssize(plan_.sources);
  const uint64_t most = has_tables_only && counts_[number] <= kCheapRows
                            ? 0
                            : std::min(counts_[number] / 2, state.all_rows / kRowsPerLookupOfFew);
  if (limit > most) return false;
  ChosenRead chosen = choose_read(queries_.txn, read, queries_.context, limit);
  if (!chosen.reads_first_rows_only) return false;
  TableScan scan(queries_.txn, read, std::move(chosen), queries_.context);
  ColumnRows rows = keep_rows(plan_.sources[number], [&scan](const BatchSink& sink) { scan.hand_to(sink); });
  if (scan.is_backward()) {
    std::vector<uint32_t> turned(rows.size());
    std::iota(turned.rbegin(), turned.rend(), 0U);
    rows = rows.take(turned);
  }
  counts_[number] = rows.size();
  state.rows = std::move(rows);
  state.is_kept = true;
  return true;
}

bool JoinReader::keep_sources() {
  if (!plan_.links.empty() || plan_.order != JoinPlan::Order::Written)
    for (uint32_t source = 0; source < states_.size(); ++source) estimate(source);
  while (const auto next = choose_next()) {
    keep(*next, made_[*next].streams() ? most_kept_bytes() : SIZE_MAX);
    if (counts_[*next] == 0 && plan_.sources[*next].ends_join_if_empty) return false;
  }
  if (plan_.order != JoinPlan::Order::Written)
    first_ = static_cast<uint32_t>(std::ranges::find(states_, false, &State::is_kept) - states_.begin());
  return true;
}

void JoinReader::estimate(uint32_t number) {
  const JoinPlan::Source& source = plan_.sources[number];
  State& state = states_[number];
  if (source.kind == JoinItem::Lateral || state.is_kept || state.is_estimated) return;
  state.is_estimated = is_table(number);  // another may be made anew
  state.all_rows =
      is_table(number) ? queries_.txn.open_tree(source.table->name).entries : made_[number].least_rows();
  counts_[number] = expect_rows(queries_, source, state.all_rows);
}

// A table with conditions of its own in an inner join is read first after all. `c.city = 'Lyon'` may leave 12
// customers: their keys lead to their orders, while one order after the other would mostly lead to customers
// from elsewhere.
void JoinReader::let_tables_wait() {
  for (const JoinPlan::Link& link : plan_.links) {
    const JoinPlan::Source& source = plan_.sources[link.to];
    estimate(link.to);
    if (is_table(link.to) && !states_[link.to].is_kept && link.from < link.to &&
        states_[link.to].all_rows > kCheapRows && leads_to_rows(link) &&
        !keeps_unmatched_right_rows(source.type) && (!source.where || source.type == JoinType::Left))
      states_[link.to].waits_for = &link;
  }
}

std::optional<ColumnRows> JoinReader::look_up(uint32_t number, const Batch& left) {
  State& state = states_[number];
  state.look_ups += left.rows.size();
  if (state.look_ups > state.all_rows / kRowsPerLookupOfFew) return std::nullopt;
  const auto keys = find_keys_in_left(*state.waits_for, left);
  if (!keys) return std::nullopt;
  ColumnRows rows = keep_rows(plan_.sources[number], [&](const BatchSink& sink) {
    scan(number, {has_one_of(column_of(*state.waits_for), *keys, queries_.cancel())}, sink);
  });
  state.look_ups += rows.size();
  return rows;
}

ColumnRows JoinReader::make_for(const ColumnRows& left, uint32_t number,
                                std::span<const JoinPlan::Link* const> links) {
  std::vector<Expr> conditions;
  for (const JoinPlan::Link* link : links) {
    std::vector<Value> keys;
    const bool has_keys = left.hand_to([&](Batch& batch) {
      auto some = find_keys_in_left(*link, batch);
      if (some) std::ranges::move(*some, std::back_inserter(keys));
      return some.has_value();
    });
    if (has_keys) conditions.push_back(has_partner(*link, keys));
  }
  const JoinPlan::Source& source = plan_.sources[number];
  const StreamPtr stream = made_[number].open_again(conditions);
  if (source.where) conditions.push_back(*source.where);
  if (conditions.empty()) conditions.push_back(LiteralExpr{Value::boolean(true)});
  const Expr wanted = conjoin(std::move(conditions));
  const RowEvaluator evaluate{queries_.context, source.scope};
  BatchFilter filter(wanted, evaluate);
  return keep_rows(source, [&](const BatchSink& sink) {
    stream->hand_to([&](Batch& batch) { return filter.pass(batch, sink); });
  });
}

bool JoinReader::narrows(const JoinPlan::Link& link) const {
  return is_table(link.to) && !states_[link.to].is_kept &&
         counts_[link.from] <= states_[link.to].all_rows / kRowsPerLookup;
}

// Whether rows with a known value in the column can be found without reading the table.
bool JoinReader::leads_to_rows(const JoinPlan::Link& link) const {
  const TableSchema& table = *plan_.sources[link.to].table;
  const IndexKey key = KeyColumn{static_cast<ColumnPosition>(link.column), Collation::Binary};
  const auto is_led = [&](const IndexDef& index) { return index.is_plain() && index.keys.front() == key; };
  return table.primary_key.front() == link.column || std::ranges::any_of(table.indexes, is_led);
}

// Where the order is free, the one that is left over streams. Else the first one does, unless its keys help.
bool JoinReader::should_keep(uint32_t source) const {
  if (states_[source].is_kept || waits(source) || is_too_large(source) ||
      plan_.sources[source].kind == JoinItem::Lateral)
    return false;
  if (plan_.order != JoinPlan::Order::Written) return std::ranges::count(states_, false, &State::is_kept) > 1;
  return source > 0 || std::ranges::any_of(plan_.links, [&](const JoinPlan::Link& link) {
           return link.from == 0 && !waits(link.to) && narrows(link);
         });
}

// That with the fewest expected rows; of equals the last one.
std::optional<uint32_t> JoinReader::choose_next() const {
  std::optional<uint32_t> best;
  uint64_t fewest = UINT64_MAX;
  for (uint32_t source = 0; source < states_.size(); ++source) {
    if (!should_keep(source)) continue;
    uint64_t rows = counts_[source];
    for (const JoinPlan::Link& link : plan_.links)
      if (link.to == source && states_[link.from].is_kept && narrows(link) && leads_to_rows(link))
        rows = std::min(rows, expect_partners(link));
    if (rows <= fewest) best = source;
    fewest = std::min(fewest, rows);
  }
  return best;
}

// A key has one row. Else the table is taken to lose the same share of its rows as the other source has.
uint64_t JoinReader::expect_partners(const JoinPlan::Link& link) const {
  const auto& key = plan_.sources[link.to].table->primary_key;
  if (key.size() == 1 && key.front() == link.column) return counts_[link.from];
  return counts_[link.to] / std::max<uint64_t>(states_[link.from].all_rows, 1) * counts_[link.from];
}

// One that takes more than `most_bytes` is given up.
void JoinReader::keep(uint32_t number, size_t most_bytes) {
  const JoinPlan::Source& source = plan_.sources[number];
  State& state = states_[number];
  if (source.table != nullptr || source.where || made_[number].streams()) {
    const BatchProducer read_all = [&](const BatchSink& sink) { read(number, sink); };
    ColumnRows rows = keep_columns(read_all, source.columns.size(), source.read_columns, most_bytes);
    state.is_too_large = rows.bytes() > most_bytes;
    counts_[number] = rows.size();
    if (state.is_too_large) return;
    state.rows = std::move(rows);
  }
  state.is_kept = true;
  counts_[number] = rows(number).size();
}

const ColumnRows& JoinReader::rows(uint32_t source) {
  if (!states_[source].is_kept) keep(source);
  return states_[source].rows ? *states_[source].rows : made_[source].relation->rows;
}

void JoinReader::hand_first_to(const BatchSink& sink) {
  if (states_[first_].is_kept)
    rows(first_).hand_to(sink);
  else
    read(first_, sink);
}

void JoinReader::read(uint32_t number, const BatchSink& sink) {
  const JoinPlan::Source& source = plan_.sources[number];
  if (source.table != nullptr) return search(number, sink);
  if (!source.where) return read_made(number, sink);
  const RowEvaluator evaluate{queries_.context, source.scope};
  BatchFilter filter(*source.where, evaluate);
  read_made(number, [&](Batch& batch) { return filter.pass(batch, sink); });
}

// All rows of a source that is no table. Where they are made as they are read, those that the kept sources
// cannot want may be missing.
void JoinReader::read_made(uint32_t number, const BatchSink& sink) {
  if (!made_[number].streams()) {
    made_[number].relation->rows.hand_to(sink);
    return;
  }
  constexpr uint64_t kManyRows = 1 << 20;
  std::vector<Expr> conditions;
  for (const JoinPlan::Link& link : plan_.links)
    if (link.to == number && states_[link.from].is_kept && counts_[link.from] <= kManyRows)
      add_keys(link, made_[number].least_rows() / kRowsPerLookup, conditions);
  made_[number].open_again(std::move(conditions))->hand_to(sink);
}

// The rows of a table that the kept sources may want.
void JoinReader::search(uint32_t number, const BatchSink& sink) {
  std::vector<std::pair<const JoinPlan::Link*, std::vector<Value>>> wanted;
  for (const JoinPlan::Link& link : plan_.links)
    if (link.to == number && states_[link.from].is_kept && narrows(link))
      if (auto keys = find_keys(link, batches_of(rows(link.from))))
        wanted.emplace_back(&link, *std::move(keys));
  const auto find = [&](const BatchSink& found) {
    std::vector<Expr> conditions;
    for (const auto& [link, keys] : wanted)
      conditions.push_back(has_one_of(column_of(*link), keys, queries_.cancel()));
    scan(number, std::move(conditions), found);
  };
  if (wanted.size() != 1 || sides_ == nullptr || (number == 0 && plan_.limited_by)) return find(sink);

  const auto& [link, keys] = wanted.front();
  const auto read_all = [&] {
    return keep_rows(plan_.sources[number], [&](const BatchSink& all) { scan(number, {}, all); });
  };
  sides_->hand_to({*link, keys, states_[number].all_rows, leads_to_rows(*link), read_all, find}, sink);
}

const TableColumn& JoinReader::column_of(const JoinPlan::Link& link) const {
  return plan_.sources[link.to].table->columns[link.column];
}

// The rows that meet these conditions beside the table's own.
void JoinReader::scan(uint32_t number, std::vector<Expr> conditions, const BatchSink& sink) {
  const JoinPlan::Source& source = plan_.sources[number];
  if (conditions.empty()) return scan(*source.read, sink);
  if (source.where) conditions.insert(conditions.begin(), *source.where);
  const std::optional<Expr> where = conjoin(std::move(conditions));
  scan(TableRead(*source.table, plan_.wanted_of(number, where), SuppliedRows::of(queries_.context)), sink);
}

void JoinReader::scan(const TableRead& read, const BatchSink& sink) {
  if (read.first_by().columns.empty()) return read_rows(queries_.txn, read, queries_.context, sink);
  ChosenRead chosen = choose_read(queries_.txn, read, queries_.context, UINT64_MAX);
  first_is_ordered_ = chosen.reads_first_rows_only;
  TableScan(queries_.txn, read, std::move(chosen), queries_.context).hand_to(sink);
}

// The values that rows of the other source want in the column. Nothing when these are of other types and may
// equal other keys of a table, one of them fails, or they are of little use.
std::optional<std::vector<Value>> JoinReader::find_keys(const JoinPlan::Link& link,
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
  return is_table(link.to) && !suit_table(link, keys) ? std::nullopt : std::optional(std::move(keys));
}

std::optional<std::vector<Value>> JoinReader::find_keys_in_left(const JoinPlan::Link& link,
                                                                const Batch& left) const {
  const JoinPlan::Source& from = plan_.sources[link.from];
  const auto columns = std::span(left.columns).subspan(from.first_column, from.columns.size());
  Batch batch{left.size, {columns.begin(), columns.end()}, left.rows};
  return find_keys(link, [&](const BatchSink& sink) { sink(batch); });
}

// What a row of a made source must meet.
Expr JoinReader::has_partner(const JoinPlan::Link& link, std::span<const Value> keys) const {
  return has_one_of(InputRefExpr{link.column, Collation::Binary}, keys, queries_.cancel());
}

bool JoinReader::suit_table(const JoinPlan::Link& link, std::span<const Value> keys) const {
  const ValueTag type = column_of(link).data_type.tag;
  return std::ranges::all_of(keys, [&](const Value& key) { return key.tag() == type; }) &&
         (keys.size() <= kCheapRows || !leads_to_rows(link) || !leave_most_rows(link, keys));
}

// As the keys of all customers do with their orders.
bool JoinReader::leave_most_rows(const JoinPlan::Link& link, std::span<const Value> keys) const {
  const TableSchema& table = *plan_.sources[link.to].table;
  std::vector<Value> sample;
  for (size_t i = 0; i < kSampledKeys; ++i) sample.push_back(keys[i * keys.size() / kSampledKeys]);
  const uint64_t rows =
      count_rows(queries_, table, has_one_of(table.columns[link.column], sample, queries_.cancel()))
          .value_or(0);
  return rows * keys.size() / kSampledKeys > states_[link.to].all_rows / 2;
}

}  // namespace vorlane
