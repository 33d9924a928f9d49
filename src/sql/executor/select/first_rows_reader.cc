#include "sql/executor/select/first_rows_reader.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/eager.h"
#include "sql/executor/scan/choose_read.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/join_estimate.h"
#include "sql/executor/select/read_partners.h"
#include "sql/executor/select/row_window.h"
#include "sql/executor/sort/row_sorter.h"
#include "sql/planner/costs.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// Where all of a source are read to sort out its first rows, the joins must take so many times the work.
constexpr uint64_t kWorthSorting = unless_eager(16, 1);

// The rows of another source whose keys may lead to so many first ones.
uint64_t most_leading_rows(uint64_t count) { return std::min(count, kLittleWork) * kRowsPerLookup; }

}  // namespace

bool FirstRowsReader::saves_work(uint64_t count) {
  const uint32_t source = plan_.first_rows->source;
  if (!sources_.is_table(source)) {
    keep_small_sources(count);
    return true;
  }
  constexpr uint64_t kFewest = 4;  // the first one may have no partner
  count = first_rows_for(std::max(count, kFewest));
  // Before all rows are joined, more of the sources that this reads anyway may tell which are the first.
  if (plan_.first_rows->order)
    return narrow_first_rows(count) || sources_.end_join() || is_less_work(count) ||
           narrow_first_rows(4 * count) || sources_.end_join();
  const uint64_t work = work_for(sources_, source).all;
  if (work > expect_join_work(sources_) / kWorthSorting || !keep_small_sources(work / kRowsPerLookup))
    return false;
  // What takes no longer to read than these rows may have told that the joins want few of any source.
  return sources_.end_join() || (work < expect_join_work(sources_) && is_less_work(count));
}

// Small sources may tell which of the first rows have a partner. Whom many follow has written more than
// others, so no mean says how far away these are; but with the keys as a condition, `choose_read` does.
bool FirstRowsReader::narrow_first_rows(uint64_t count) {
  const JoinPlan::FirstRows& first = *plan_.first_rows;
  if (first.order->columns.empty()) return false;  // a row that LIMIT does not reach may fail
  if (!keep_small_sources(count)) return false;
  std::vector<Expr> conditions;
  bool leads_there = false;
  for (const JoinPlan::Link& link : plan_.links) {
    const JoinSource& from = sources_[link.from];
    if (link.to != first.source || !from.is_kept || from.passing_rows > most_leading_rows(count)) continue;
    const auto keys = sources_.work_out_keys(link, batches_of(from.kept_rows()));
    if (!keys || !sources_.have_type_of(link, *keys)) continue;
    conditions.push_back(has_one_of(link.side, *keys, queries_.cancel()));
    leads_there |= leads_to_rows(plan_, link);
  }
  if (!leads_there) return false;
  std::ranges::move(find_bounds(sources_, first.source), std::back_inserter(conditions));
  const JoinPlan::Source& source = plan_.sources[first.source];
  if (source.where) conditions.insert(conditions.begin(), *source.where);
  where_ = conjoin(std::move(conditions));
  WantedRows wanted = plan_.wanted_of(first.source, where_);
  wanted.first_by = *first.order;
  read_.emplace(*source.table, std::move(wanted), SuppliedRows::of(queries_.context));
  return true;
}

// Those without whose rows there is no joined one, if their conditions make them small or their keys want few
// rows: one client, then his orders. The smallest comes first, so that it narrows the others. Of what is to
// be made, each row may ask a subquery. No tree may tell that only one client has this name. But where that
// leaves out most of the first rows, ever more are tried, until it takes less to read all clients.
bool FirstRowsReader::keep_small_sources(uint64_t count) {
  // To look up partners of so many first rows takes several times as long.
  const uint64_t most_rows = count * kRowsPerLookup / 4;
  std::vector<uint64_t> rows(sources_.size(), UINT64_MAX);  // of what is not kept
  for (uint32_t number = 0; number < sources_.size(); ++number) {
    const JoinPlan::Source& planned = plan_.sources[number];
    const JoinSource& source = sources_[number];
    if (number == plan_.first_rows->source || !planned.ends_join_if_empty ||
        planned.kind == JoinItem::Lateral)
      continue;
    if (source.is_to_be_made())
      rows[number] = source.open->count_entries() * kRowsPerLookup;
    else if (!sources_.is_table(number))
      rows[number] = source.passing_rows;
    else if (planned.where)
      rows[number] =
          std::max(source.passing_rows, source.all_rows * work_to_test(queries_.txn, *planned.read));
  }
  while (true) {
    const auto fewest = std::ranges::min_element(rows);
    if (*fewest > most_rows) return true;
    const auto source = static_cast<uint32_t>(fewest - rows.begin());
    try {
      if (!sources_[source].is_kept) keep_(source);
    } catch (const SqlError&) {
      return false;  // the join may end before it comes to that row
    }
    if (sources_.end_join() || !sources_[source].is_kept) return true;  // it may be too large
    *fewest = UINT64_MAX;
    for (const JoinPlan::Link& link : plan_.links)
      if (link.from == source && link.to != plan_.first_rows->source && sources_.is_table(link.to) &&
          narrows(sources_, link) && leads_to_rows(plan_, link))
        if (const auto& keys = sources_.keys_of_kept(link)) {
          const auto partners = sources_.count_partners(link, *keys);
          if (partners && *partners <= most_leading_rows(count))
            rows[link.to] = std::min(rows[link.to], *partners);
        }
  }
}

// The first rows are looked up in the other tables one by one.
bool FirstRowsReader::is_less_work(uint64_t count) const {
  const JoinPlan::FirstRows& first = *plan_.first_rows;
  const uint64_t rows = expect_joined(sources_, first.source), passing = sources_[first.source].passing_rows;
  if (count > rows / 2) return false;
  // Where others lead to one row in a thousand, as many of the first ones find no partner.
  const uint64_t wanted =
      std::min(count / 4, RowWindow(select_.offset, select_.limit, queries_.context).end());
  const uint64_t needed = std::max(count, wanted * (passing / std::max<uint64_t>(rows, 1)));
  const uint64_t work_for_first = work_for(sources_, first.source).one - kRowsPerLookup;
  return needed <=
         expect_join_work(sources_) /
             (std::max(first.leading ? partners_of_first_row() : 1, kRowsPerLookupOfFew) + work_for_first);
}

// A customer may have a thousand orders: then one of them fills the page.
uint64_t FirstRowsReader::partners_of_first_row() const {
  const uint32_t number = plan_.first_rows->source;
  uint64_t partners = 1;
  for (const JoinPlan::Link& link : plan_.links)
    if (link.from == number && sources_.is_table(link.to) && leads_to_rows(plan_, link) &&
        !leads_to_one_row(plan_, link))
      partners = std::max(partners,
                          sources_[link.to].passing_rows / std::max<uint64_t>(sources_[number].all_rows, 1));
  return partners;
}

// For so many joined rows.
uint64_t FirstRowsReader::first_rows_for(uint64_t count) const {
  return plan_.first_rows->leading ? count : std::max<uint64_t>(count / partners_of_first_row(), 1);
}

RanOver FirstRowsReader::keep_first_rows(uint64_t count, FirstRowsBy way) {
  if (sources_.end_join()) return RanOver::AllRows;
  const JoinPlan::FirstRows& first = *plan_.first_rows;
  const bool is_table = sources_.is_table(first.source);
  RanOver ran_over = is_table ? read_first_rows(first_rows_for(count), way) : make_first_rows(count, way);
  if (ran_over == RanOver::None && (way == FirstRowsBy::AnyWay || (is_table && !first.order)))
    ran_over = sort_out_first_rows(count, way);
  if (ran_over != RanOver::None) sort_leading_rows();
  return ran_over;
}

// Then the joins need not make all pairs of them to fill a page.
void FirstRowsReader::sort_leading_rows() {
  const JoinPlan::FirstRows& first = *plan_.first_rows;
  if (first.source > 0 || first.leading || first.order_by.empty() || !sources_[0].is_kept) return;
  const ColumnRows& rows = sources_[0].kept_rows();
  const std::vector<SortBy> sort_by = as_sort_by(first.order_by);
  sources_.keep_only(
      0, rows.take(sorted_rows(sort_columns(rows, sort_by), rows.size(), UINT64_MAX, queries_.cancel())));
}

RanOver FirstRowsReader::read_first_rows(uint64_t count, FirstRowsBy way) {
  const JoinPlan::FirstRows& first = *plan_.first_rows;
  if (!first.order) return RanOver::None;
  const TableRead& read = read_ ? *read_ : *first.read;
  const uint64_t work_behind = way == FirstRowsBy::AnyWay ? kMoreThanAnyRead : read_ ? 1 : 0;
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

RanOver FirstRowsReader::make_first_rows(uint64_t count, FirstRowsBy way) {
  const JoinPlan::FirstRows& first_rows = *plan_.first_rows;
  const uint32_t number = first_rows.source;
  if (!sources_[number].is_to_be_made()) return RanOver::None;
  WantedOutput wanted{.conditions = sources_.find_own_conditions(number), .order_by = first_rows.order_by};
  for (const JoinPlan::Link& link : plan_.links)
    if (const JoinSource& from = sources_[link.from];
        link.to == number && from.is_kept &&
        from.passing_rows <= std::max(from.all_rows / kRowsPerLookup, kLittleWork))
      if (const auto keys = sources_.work_out_keys(link, batches_of(from.kept_rows())))
        wanted.conditions.push_back(has_one_of(link.side, *keys, queries_.cancel()));
  auto first = take_first_rows(queries_, select_, number, std::move(wanted), count, way);
  if (!first) return RanOver::None;
  const RanOver ran_over = keep_telling_rows(first->rows, first_rows.leading, count, queries_.cancel());
  if (ran_over == RanOver::FirstRows && !first_rows.leading && !decides_alone())
    leave_out_last(first->rows, as_sort_by(first_rows.order_by), count, queries_.cancel());
  JoinSource& source = sources_[number];
  source.open = nullptr;
  source.made = {std::make_shared<const Relation>(*std::move(first))};
  estimate_source(sources_, number);
  return ran_over;
}

// Whether equal rows stay in their own order. Else rows of sources before it, or what else ORDER BY says,
// decide between them.
bool FirstRowsReader::decides_alone() const {
  return plan_.first_rows->source == 0 && plan_.first_rows->decides;
}

// Where neither keys nor a tree lead to them, all are read. That pays where the joins make many rows of each.
RanOver FirstRowsReader::sort_out_first_rows(uint64_t count, FirstRowsBy way) {
  const JoinPlan::FirstRows& first = *plan_.first_rows;
  if (first.order_by.empty() || first.leading) return RanOver::None;
  JoinSource& source = sources_[first.source];
  try {
    keep_(first.source);
  } catch (const SqlError&) {
    return RanOver::None;  // LIMIT may be reached before that row
  }
  if (!source.is_kept) return RanOver::None;
  const ColumnRows& all = source.kept_rows();
  count = first_rows_for(count);
  if (all.size() <= count) return RanOver::AllRows;
  const std::vector<SortBy> sort_by = as_sort_by(first.order_by);
  const std::vector<SortColumn> keys = sort_columns(all, sort_by);
  const uint32_t last = sorted_rows(keys, all.size(), count, queries_.cancel()).back();
  const auto may_be_first = [&](uint32_t row) {
    const auto order = compare_rows(keys, row, keys, last);
    return order < 0 || (order == 0 && (!decides_alone() || row <= last));
  };
  std::vector<uint32_t> rows;
  for (uint32_t row = 0; row < all.size(); ++row)
    if (may_be_first(row)) rows.push_back(row);
  // Where most are equal in this order, it leaves out too few.
  const bool saves_much = way == FirstRowsBy::AnyWay && rows.size() <= all.size() / 4;
  if (rows.size() / 2 > count && !saves_much) {
    // Before all are joined, other sources may tell that few of them are wanted.
    if (sources_.is_table(first.source)) {
      sources_.forget(first.source);
      estimate_source(sources_, first.source);
    }
    return RanOver::None;
  }
  sources_.keep_only(first.source, all.take(rows));
  return RanOver::FirstRows;
}

bool FirstRowsReader::gives_order() const {
  const JoinPlan::FirstRows& first = *plan_.first_rows;
  if (first.order_by.empty()) return first.decides;
  if (first.sorted_keys == 0) return false;
  if (!sources_[first.source].has_rows()) return false;
  const ColumnRows& rows = sources_[first.source].kept_rows();
  const std::vector<SortBy> sort_by = as_sort_by(first.order_by);
  const std::vector<SortColumn> keys = sort_columns(rows, sort_by);
  for (uint32_t row = 1; row < rows.size(); ++row)
    if (const auto order = compare_rows(keys, row - 1, keys, row);
        order > 0 || (order < 0 && first.source > 0))
      return false;
  return true;
}

}  // namespace vorlane
