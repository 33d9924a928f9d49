#include "sql/executor/select/join_estimate.h"

#include <algorithm>

#include "base/eager.h"
#include "sql/eval/eval.h"
#include "sql/executor/scan/choose_read.h"
#include "sql/executor/scan/long_rows.h"
#include "sql/planner/costs.h"
#include "sql/planner/equalities.h"

namespace vorlane {
namespace {

// Conditions of which no tree tells anything are taken to leave one of so many rows.
constexpr uint64_t kRowsPerPassingRow = unless_eager(4, 1);
// The same for `=`, where only that speaks for a source.
constexpr uint64_t kRowsPerEqualRow = unless_eager(64, 1);

// A source that is still to be made counts as so many rows at least. One that has no more is soon made.
constexpr uint64_t kFewestRows = kLittleWork * kRowsPerLookup;

// Whether a tree may tell how many rows satisfy the WHERE of a read.
bool may_be_counted(const TableRead& read) {
  const TableSchema& table = read.table();
  const auto is_tested = [&](ColumnPosition column) {
    return std::ranges::binary_search(read.split()->tested.columns(), column);
  };
  const auto may_serve = [&](const IndexDef& index) {
    return !index.is_plain() || is_tested(std::get<KeyColumn>(index.keys.front()).position);
  };
  return is_tested(table.primary_key.front()) || std::ranges::any_of(table.indexes, may_serve);
}

uint64_t expect_passing_rows(const QueryContext& queries, const JoinPlan::Source& source, uint64_t all_rows) {
  if (!source.where) return all_rows;
  if (source.table == nullptr || all_rows <= kLittleWork) return all_rows / kRowsPerPassingRow;
  if (source.read->bind_key(queries.context)) return 1;
  if (!may_be_counted(*source.read)) return all_rows / kRowsPerPassingRow;
  const uint64_t rows = estimate_read(queries.txn, *source.read, queries.context, UINT64_MAX);
  return rows < all_rows ? rows : all_rows / kRowsPerPassingRow;
}

// Whether few rows that are there have the keys of those that a link leads to.
bool tells_keys(const JoinSources& sources, const JoinPlan::Link& link) {
  return sources[link.from].has_rows() &&
         sources[link.from].passing_rows <= sources[link.to].all_rows / kRowsPerLookup;
}

bool hears_keys(const JoinSources& sources, uint32_t source) {
  return std::ranges::any_of(sources.plan().links, [&](const JoinPlan::Link& link) {
    return link.to == source && tells_keys(sources, link);
  });
}

// The same where these rows are not all that their source has: perhaps each row there refers to one of them.
bool hears_keys_of_some(const JoinSources& sources, uint32_t source) {
  return std::ranges::any_of(sources.plan().links, [&](const JoinPlan::Link& link) {
    const JoinSource& from = sources[link.from];
    return link.to == source && tells_keys(sources, link) &&
           (sources.plan().sources[link.from].where || from.passing_rows < from.all_rows);
  });
}

// Whether it wants one value of a column. What is computed may be the same in many rows.
bool says_what_equals(const JoinPlan::Source& source) {
  const auto names_column = [](const BinaryExpr* equality) {
    return plain_column(*equality->left) || plain_column(*equality->right);
  };
  return source.where && std::ranges::any_of(find_equalities(*source.where), names_column);
}

// To read a table under its condition takes less work than to make a source of which all is wanted, and that
// hears its keys then: so the table comes first. So does another one to be made, if that hears keys already,
// or says what something equals, as the view of a large table does for one tenant.
uint64_t rows_that_narrow(const JoinSources& sources, uint32_t source) {
  if (hears_keys_of_some(sources, source)) return 0;  // it need not wait
  const JoinPlan& plan = sources.plan();
  const uint64_t all_rows = sources[source].all_rows;
  const bool has_keys = hears_keys(sources, source), has_where = plan.sources[source].where.has_value();
  const auto is_narrow_table = [&](uint32_t from) {
    return !has_where && sources.is_table(from) && plan.sources[from].where && !sources[from].is_kept &&
           sources[from].all_rows <= all_rows;
  };
  const auto is_narrow_view = [&](uint32_t from) {
    if (has_keys || !sources[from].is_to_be_made() || (has_where && !plan.sources[from].where)) return false;
    return hears_keys(sources, from) ||
           (all_rows > kFewestRows && sources[from].all_rows / kRowsPerEqualRow <= all_rows &&
            says_what_equals(plan.sources[from]) && !says_what_equals(plan.sources[source]));
  };
  uint64_t rows = 0;
  for (const JoinPlan::Link& link : plan.links) {
    if (link.to != source) continue;
    if (is_narrow_table(link.from) || is_narrow_view(link.from))
      rows = std::max(rows, expect_rows(sources, link.from) + 1);
    // The keys of one may lead there by way of another: from a few jobs to their remarks, and to who wrote
    // these.
    if (has_keys || !sources.is_table(link.from) || sources[link.from].is_kept) continue;
    for (const JoinPlan::Link& before : plan.links)
      if (before.to == link.from && before.from != source && is_narrow_table(before.from) &&
          leads_to_rows(plan, before))
        rows = std::max(rows, expect_rows(sources, before.from) + 1);
  }
  return rows;
}

// A key has one row. Else the table is taken to lose the same share of its rows as the other source has. But
// one of two tags may have three edges, or all: so once it is kept, its few keys are counted, and many may be
// no use.
uint64_t expect_partners(const JoinSources& sources, const JoinPlan::Link& link) {
  const JoinSource &from = sources[link.from], &to = sources[link.to];
  if (leads_to_one_row(sources.plan(), link)) return from.passing_rows;
  const auto share = [](const JoinSource& source) {
    return static_cast<double>(source.passing_rows) / std::max<uint64_t>(source.all_rows, 1);
  };
  double rows = share(from) * to.all_rows;
  if (from.is_kept) {
    const auto& keys = sources.keys_of_kept(link);
    if (!keys) return to.passing_rows;
    if (keys->size() <= JoinSources::kSampledKeys) rows = sources.count_partners(link, *keys).value_or(rows);
  }
  return static_cast<uint64_t>(rows * share(to));
}

}  // namespace

// A source that is still to be made has its turn behind those whose keys are worth telling it.
void estimate_source(JoinSources& sources, uint32_t number) {
  const QueryContext& queries = sources.queries();
  const JoinPlan::Source& planned = sources.plan().sources[number];
  JoinSource& source = sources[number];
  if (planned.kind == JoinItem::Lateral) return;
  if (source.is_to_be_made()) {
    source.all_rows = std::max(source.open->count_entries(), kFewestRows);
    source.passing_rows = expect_passing_rows(queries, planned, source.all_rows / kRowsPerLookup);
  } else {
    source.all_rows = sources.is_table(number) ? queries.txn.open_tree(planned.table->name).entries
                                               : source.made.least_rows();
    source.passing_rows = expect_passing_rows(queries, planned, source.all_rows);
  }
}

uint64_t expect_rows(const JoinSources& sources, uint32_t source) {
  uint64_t rows = sources[source].passing_rows;
  if (sources[source].is_to_be_made()) return std::max(rows, rows_that_narrow(sources, source));
  if (sources[source].is_kept || !sources.is_table(source)) return rows;
  for (const JoinPlan::Link& link : sources.plan().links)
    if (link.to == source && sources[link.from].is_kept && narrows(sources, link) &&
        leads_to_rows(sources.plan(), link))
      rows = std::min(rows, expect_partners(sources, link));
  return rows;
}

bool narrows(const JoinSources& sources, const JoinPlan::Link& link) {
  const JoinSource& to = sources[link.to];
  if (to.has_rows()) return false;
  if (to.has_failed) return true;
  const uint64_t rows = expect_rows(sources, link.from);
  // However long it takes to fetch one.
  if (rows <= std::min(to.passing_rows, to.all_rows / kRowsPerLookup)) return true;
  const auto [one, all] = work_for(sources, link.to);
  if (rows <= all / one) return true;
  // What is still to be made takes long for each of its rows, and hears fewer keys then.
  return sources.is_table(link.to) && sources[link.from].is_kept &&
         sources[link.from].passing_rows <= sources[link.to].all_rows / 2 &&
         std::ranges::any_of(sources, &JoinSource::is_to_be_made);
}

// Long rows are fetched when they have passed, or before where the condition reads that much of them.
SourceWork work_for(const JoinSources& sources, uint32_t number) {
  const JoinSource& source = sources[number];
  if (!sources.is_table(number)) return {kRowsPerLookup, source.all_rows};
  Txn& txn = sources.queries().txn;
  const TableRead& read = *sources.plan().sources[number].read;
  if (const uint64_t test = work_to_test(txn, read); test != 0)
    return {kRowsPerLookup + test, source.all_rows * (1 + test)};
  const uint64_t fetch = work_to_fetch(txn, read.decoded());
  return {kRowsPerLookup + fetch, source.all_rows + source.passing_rows * fetch};
}

uint64_t expect_joined(const JoinSources& sources, uint32_t source) {
  uint64_t rows = sources[source].passing_rows;
  for (const JoinPlan::Link& link : sources.plan().links)
    if (link.to == source && sources.is_table(source) && leads_to_rows(sources.plan(), link))
      rows = std::min(rows, expect_partners(sources, link));
  return rows;
}

uint64_t expect_join_work(const JoinSources& sources) {
  const JoinPlan& plan = sources.plan();
  uint64_t work = 0;
  for (uint32_t source = 0; source < sources.size(); ++source) {
    const auto [one, all] = work_for(sources, source);
    work += plan.sources[source].kind == JoinItem::Lateral
                ? sources[plan.first_rows->source].passing_rows * kRowsPerSearch
                : std::min(expect_joined(sources, source) * one, all);
  }
  return work;
}

std::vector<uint64_t> estimate_reads(const QueryContext& queries, const JoinPlan& plan, uint64_t limit) {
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
  return read;
}

}  // namespace vorlane
