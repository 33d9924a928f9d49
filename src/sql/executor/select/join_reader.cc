#include "sql/executor/select/join_reader.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/eager.h"
#include "base/error.h"
#include "sql/eval/eval_batch.h"
#include "sql/executor/join/kept_sides.h"
#include "sql/executor/select/from.h"
#include "sql/executor/select/join_estimate.h"
#include "sql/executor/select/read_partners.h"
#include "sql/executor/select/source_name.h"
#include "sql/planner/costs.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_set.h"
#include "txn/turn.h"

namespace vorlane {

JoinReader::JoinReader(const QueryContext& queries, const SelectStmt& select, const JoinPlan& plan,
                       std::vector<JoinSource> sources, std::vector<RelationPtr>& whole, KeptSides* sides)
    : queries_(queries),
      select_(select),
      plan_(plan),
      whole_(whole),
      sides_(sides),
      sources_(queries, plan, std::move(sources), sides != nullptr ? &sides->reads() : nullptr),
      first_rows_(select, sources_, [this](uint32_t source) { make_and_keep(source); }) {
  for (uint32_t source = 0; source < sources_.size(); ++source) {
    const FromItem& item = from_item(select, source);
    if (sources_[source].is_to_be_made() && item.is_named())
      if (RelationPtr entry = find_source_entry(queries, item.name))
        sources_[source] = {.made = {std::move(entry)}};  // which need not wait for keys
    estimate_source(sources_, source);
    if (!plan.sources[source].only_repeats_rows) continue;  // without rows, it repeats none
    sources_[source].open = nullptr;
    sources_[source].is_kept = true;
    sources_.keep_only(source, ColumnRows(plan.sources[source].columns.size()));
  }
}

// Where a row fails, the other sources are read first: the join may end before it comes there, or their keys
// lead past that row.
bool JoinReader::keep_sources() {
  VORLANE_CHECK(!std::exchange(has_kept_sources_, true), "a join reads its sources once");
  test_kept_sources();
  while (const auto next = sources_.end_join() ? std::nullopt : choose_next()) {
    const bool are_several = std::ranges::count(sources_, true, &JoinSource::is_kept) > 1;
    if (are_several && leave_out_strangers_before(static_cast<double>(expect_rows(sources_, *next))))
      continue;
    try {
      const JoinSource& source = sources_[*next];
      source.is_to_be_made() ? make_or_wait(*next)
                             : keep(*next, source.made.streams() ? most_kept_bytes() : SIZE_MAX);
    } catch (const SqlError&) {
      if (std::exchange(sources_[*next].has_failed, true) && !leave_out_unwanted() && !leave_out_strangers(1))
        throw;
      if (!sources_.is_table(*next)) sources_[*next].open = open_source(queries_, select_, *next);
    }
  }
  // The one that is left streams. None is left when the last two have equally many rows and one of them is
  // made as it is read: it asks the other for its keys, which keeps that as well. Then any may come first.
  const auto streaming = std::ranges::find(sources_, false, &JoinSource::is_kept);
  if (plan_.order == JoinPlan::Order::Any && streaming != sources_.end())
    first_ = static_cast<uint32_t>(streaming - sources_.begin());
  test_kept_sources();
  if (sources_.size() > 2 && !sources_.end_join() && count_kept_rows() > kLittleWork)
    leave_out_strangers_before(expect_joined_rows(plan_, first_, source_rows(), queries_.context));
  return !sources_.end_join();
}

// Where so much work comes next that this takes nothing beside it, the kept sources lose the rows that have
// no partners there: 8 of 800 people are in a team that is there, and none of these 8 has done any work.
// False: they have lost none.
bool JoinReader::leave_out_strangers_before(double work) {
  constexpr uint64_t kMuchWork = unless_eager(1000, 0), kRowsPerPartner = unless_eager(64, 0);
  return work >= static_cast<double>(std::max(kMuchWork, kRowsPerPartner * count_kept_rows())) &&
         leave_out_strangers(0.5);  // to copy more partners takes longer than to join all rows
}

// There and back, so that each source hears of all others. One of which `most` of the rows have partners, or
// more, stays as it is.
bool JoinReader::leave_out_strangers(double most) {
  bool have_lost = false;
  for (uint32_t source = 0; source < sources_.size(); ++source) have_lost |= keep_partners(source, most);
  for (uint32_t source = sources_.size(); source-- > 0;) have_lost |= keep_partners(source, most);
  return have_lost;
}

uint64_t JoinReader::count_kept_rows() const {
  uint64_t rows = 0;
  for (const JoinSource& source : sources_)
    if (source.is_kept) rows += source.passing_rows;
  return rows;
}

bool JoinReader::keep_partners(uint32_t number, double most) {
  if (!sources_[number].is_kept) return false;
  const auto has_partners = find_partner_condition(number);
  if (!has_partners) return false;
  const RowEvaluator evaluate{queries_.context, plan_.sources[number].scope};
  BatchFilter filter(*has_partners, evaluate);
  const ColumnRows& all = rows(number);
  std::vector<uint32_t> partners;
  uint32_t first = 0;  // of the batch
  all.hand_to([&](Batch& batch) {
    filter.pass(batch, [&](const Batch& passing) {
      for (const uint16_t place : passing.rows) partners.push_back(first + place);
      return true;
    });
    first += batch.size;
    return true;
  });
  if (static_cast<double>(partners.size()) >= most * static_cast<double>(all.size())) return false;
  sources_.keep_only(number, all.take(partners));
  return true;
}

// What rows of a kept source must have to be of use to the other ones. Nothing: no key tells.
std::optional<Expr> JoinReader::find_partner_condition(uint32_t number) {
  const JoinPlan::Source& source = plan_.sources[number];
  std::vector<Expr> conditions;
  for (const JoinPlan::Link& link : plan_.links) {
    if (link.to != number || !sources_[link.from].is_kept ||
        std::ranges::count(source.read_columns, link.column) == 0)
      continue;
    const auto keys = sources_.work_out_keys(link, batches_of(rows(link.from)));
    if (keys && (!sources_.is_table(number) || sources_.have_type_of(link, *keys)))
      conditions.push_back(has_one_of(InputRefExpr{link.column, source.columns[link.column].collation}, *keys,
                                      queries_.cancel()));
  }
  return conditions.empty() ? std::nullopt : std::optional(conjoin(std::move(conditions)));
}

// The source with the fewest expected rows; of equal ones the last.
std::optional<uint32_t> JoinReader::choose_next() const {
  std::optional<uint32_t> best;
  uint64_t fewest = UINT64_MAX;
  for (uint32_t source = 0; source < sources_.size(); ++source) {
    if (!should_keep(source)) continue;
    const uint64_t rows = sources_[source].has_failed ? UINT64_MAX : expect_rows(sources_, source);
    if (rows <= fewest) best = source;
    fewest = std::min(fewest, rows);
  }
  return best;
}

// One source streams through the join instead: the last that is left where the order is free, else the first,
// unless its keys narrow another one, or its lack of rows may spare one that fails or whose rows are tested.
bool JoinReader::should_keep(uint32_t source) const {
  if (sources_[source].is_to_be_made()) return true;
  if (sources_[source].is_kept || is_too_large(source) || plan_.sources[source].kind == JoinItem::Lateral)
    return false;
  if (plan_.order == JoinPlan::Order::Any)
    return std::ranges::count(sources_, false, &JoinSource::is_kept) > 1;
  const auto helps = [&](const JoinPlan::Link& link) { return link.from == 0 && narrows(sources_, link); };
  const auto one_helps = [&](const JoinPlan::EitherLink& links) { return helps(links.front()); };
  // To keep it takes little beside a large source. Its keys may lead there by way of another one, or it has
  // no rows, and nobody wants what is still to be read.
  const auto is_small_beside = [&](uint64_t rows) {
    return sources_[0].passing_rows <= rows / kRowsPerLookup;
  };
  const auto may_help = [&](const JoinSource& other) {
    return plan_.order == JoinPlan::Order::Shorter ? is_small_beside(other.all_rows)
                                                   : !other.is_kept && is_small_beside(other.passing_rows);
  };
  const auto is_spared_test = [&](const JoinSource& other) {
    return has_filter(static_cast<uint32_t>(&other - &sources_[0])) &&
           sources_[0].passing_rows < other.passing_rows;
  };
  return source > 0 || (!sources_[0].has_failed &&
                        (std::ranges::any_of(sources_, &JoinSource::has_failed) ||
                         (plan_.sources[0].where && filter_ != nullptr && filter_->wants_all_rows() &&
                          std::ranges::any_of(sources_, is_spared_test)) ||
                         std::ranges::any_of(sources_, may_help) || std::ranges::any_of(plan_.links, helps) ||
                         std::ranges::any_of(plan_.either_links, one_helps) ||
                         std::ranges::any_of(plan_.bounds, helps, &JoinPlan::Bound::link)));
}

// A source may ask a subquery about each of its rows. When that has taken far longer than to read the small
// tables whose keys it would hear, these come first.
void JoinReader::make_or_wait(uint32_t number) {
  constexpr uint64_t kFarLonger = unless_eager(32, 2);
  JoinSource& source = sources_[number];
  const uint64_t few = source.all_rows / kRowsPerLookup;
  uint64_t work = 0;
  for (const JoinPlan::Link& link : plan_.links) {
    const JoinSource& from = sources_[link.from];
    if (link.to != number || !sources_.is_table(link.from) || from.is_kept || from.passing_rows > few)
      continue;
    const auto [one, all] = work_for(sources_, link.from);
    work += std::min(from.passing_rows * one, all);
  }
  const bool may_wait = work > 0 && source.passing_rows <= few && !source.has_failed &&
                        queries_.txn.limits.budget == nullptr;  // which both tries would charge
  if (!may_wait) return make(number);
  if (Turn(queries_.txn, kFarLonger * (kRowsPerQuery + work)).take([&] { make(number); })) return;
  source.open = open_source(queries_, select_, number);
  source.passing_rows = few + 1;
}

void JoinReader::make(uint32_t number) {
  WantedOutput wanted{.conditions = sources_.find_own_conditions(number)};
  const size_t own_conditions = wanted.conditions.size();
  add_keys(number, wanted.conditions);
  // Of the first rows of groups, another run may want only some.
  const bool is_whole =
      wanted.conditions.size() == own_conditions &&
      !(plan_.first_rows && plan_.first_rows->leading && plan_.first_rows->source == number);
  JoinSource& source = sources_[number];
  source.made = make_source(queries_, select_, number, std::move(source.open), std::move(wanted));
  if (is_whole && !source.made.streams()) whole_[number] = source.made.relation;
  source.all_rows = source.passing_rows = source.made.least_rows();
}

// Adds the keys that rows of other sources have for this one, as far as those rows are there.
void JoinReader::add_keys(uint32_t number, std::vector<Expr>& conditions) {
  const bool wants_all = sources_[number].has_failed;
  const uint64_t most = wants_all ? UINT64_MAX : sources_[number].all_rows / kRowsPerLookup;
  for (const JoinPlan::Link& link : plan_.links) {
    if (link.to != number || !sources_[link.from].has_rows() ||
        (!wants_all && sources_[link.from].passing_rows > sources_[number].all_rows))
      continue;
    const auto keys = sources_.work_out_keys(link, batches_of(rows(link.from)));
    if (keys && (keys->size() <= most || ValueSet(*keys, queries_.cancel()).size() <= most))
      conditions.push_back(has_one_of(link.side, *keys, queries_.cancel()));
  }
}

// Before it is sure that the join needs it.
void JoinReader::make_and_keep(uint32_t number) {
  try {
    if (sources_[number].is_to_be_made()) make(number);
    const bool may_stream = number == 0 || sources_[number].made.streams();
    keep(number, may_stream ? most_kept_bytes() : SIZE_MAX);
  } catch (const SqlError&) {
    if (!sources_.is_table(number)) sources_[number].open = open_source(queries_, select_, number);
    throw;
  }
}

// One that takes more than `most_bytes` is given up.
void JoinReader::keep(uint32_t number, size_t most_bytes) {
  const JoinPlan::Source& planned = plan_.sources[number];
  JoinSource& source = sources_[number];
  if (planned.table != nullptr || planned.where || source.made.streams()) {
    const BatchProducer read_all = [&](const BatchSink& sink) { read(number, sink); };
    ColumnRows rows = keep_rows(planned, read_all, most_bytes);
    source.is_too_large = rows.bytes() > most_bytes;
    source.passing_rows = rows.size();
    if (source.is_too_large) return;
    source.rows = std::move(rows);
  }
  source.is_kept = true;
  source.passing_rows = source.kept_rows().size();
  test_kept_rows(number);
}

void JoinReader::read(uint32_t number, const BatchSink& sink) {
  const JoinPlan::Source& source = plan_.sources[number];
  if (source.table != nullptr) return read_partners(sources_, number, sides_, sink);
  if (!source.where) return read_made(number, sink);
  const RowEvaluator evaluate{queries_.context, source.scope};
  BatchFilter filter(*source.where, evaluate);
  read_made(number, [&](Batch& batch) { return filter.pass(batch, sink); });
}

bool JoinReader::has_filter(uint32_t source) const noexcept {
  return filter_ != nullptr && filter_->has(source);
}

void JoinReader::test_kept_sources() {
  for (uint32_t source = 0; source < sources_.size() && !sources_.end_join(); ++source)
    if (sources_[source].is_kept) test_kept_rows(source);
}

void JoinReader::test_kept_rows(uint32_t source) {
  if (!has_filter(source) || sources_[source].is_tested) return;
  auto passing = filter_->test(source, sources_[source].kept_rows(), expect_work_behind());
  if (!passing) return;
  sources_.keep_only(source, *std::move(passing));
  sources_[source].is_tested = true;
}

// Where a row fails, the tests take as long as it takes to know who wants that. False: they leave out none.
bool JoinReader::leave_out_unwanted() {
  bool has_left_out = false;
  for (uint32_t source = 0; source < sources_.size(); ++source) {
    if (!sources_[source].is_kept || !has_filter(source) || std::exchange(sources_[source].is_tested, true))
      continue;
    auto passing = filter_->test(source, sources_[source].kept_rows(), INFINITY);
    if (!passing || passing->size() == sources_[source].kept_rows().size()) continue;
    sources_.keep_only(source, *std::move(passing));
    has_left_out = true;
  }
  return has_left_out;
}

// The same once rows stream, and others are joined already.
bool JoinReader::filter_leaves_none() const {
  for (uint32_t source = 0; source < sources_.size(); ++source) {
    if (!sources_[source].is_kept || !plan_.sources[source].ends_join_if_empty || !has_filter(source))
      continue;
    const auto passing = filter_->test(source, sources_[source].kept_rows(), INFINITY);
    if (passing && passing->empty()) return true;
  }
  return false;
}

// What the joins will do for kept rows. Before the others are there, only what it takes to read these is
// known, and perhaps one that is to be made has no rows. A LIMIT may end the joins soon, but not before all
// is read that they keep.
double JoinReader::expect_work_behind() const {
  if (std::ranges::any_of(sources_, &JoinSource::is_to_be_made) ||
      std::ranges::count(sources_, false, &JoinSource::is_kept) > 1)
    return static_cast<double>(expect_work());
  const auto last = std::ranges::find(sources_, false, &JoinSource::is_kept);
  const bool reads_all =
      filter_->wants_all_rows() ||
      (last != sources_.end() && should_keep(static_cast<uint32_t>(last - sources_.begin())));
  return reads_all ? expect_joined_rows(plan_, first_, source_rows(), queries_.context) : 0;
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

uint64_t JoinReader::expect_work() const { return expect_join_work(sources_); }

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

const ColumnRows& JoinReader::rows(uint32_t source) {
  if (!sources_[source].is_kept) keep(source);
  return sources_[source].kept_rows();
}

void JoinReader::hand_to(uint32_t source, const BatchSink& sink) {
  VORLANE_CHECK(has_kept_sources_, "the sources of a join are read first");
  const BatchProducer read = [&](const BatchSink& next) {
    if (sources_[source].is_kept)
      rows(source).hand_to(next);
    else
      this->read(source, next);
  };
  try {
    if (has_filter(source) && !sources_[source].is_tested)
      filter_->test_between(source, read, sink);
    else
      read(sink);
  } catch (const SqlError&) {
    if (!filter_leaves_none()) throw;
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
    if (const auto keys = sources_.work_out_keys(*link, rows_of_source))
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

}  // namespace vorlane
