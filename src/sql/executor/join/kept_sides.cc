#include "sql/executor/join/kept_sides.h"

#include <tsl/robin_set.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

#include "base/hash.h"
#include "base/ordered_set.h"
#include "sql/executor/keep_columns.h"
#include "sql/executor/kept/hashed_rows.h"
#include "sql/executor/kept_parts.h"
#include "sql/executor/repeatable.h"
#include "sql/executor/row_stream.h"
#include "sql/planner/costs.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/sql_error.h"

namespace vorlane {

namespace {

// Whether its rows are the same in each run.
bool is_steady(const JoinPlan::Source& source) {
  return !any_child(source.where, expr_has_parameter) && !any_expr(source.where, varies_by_call);
}

size_t count_columns(const JoinPlan& plan, const KeptSides::Search& search) {
  return plan.sources[search.link.to].read_columns.size();
}

}  // namespace

struct KeptSides::Side final : KeptPart {
  Side(ColumnRows all, const JoinPlan::Link& link, Collation collation, const CancelFlag* cancel)
      : link(link), hashed(std::move(all), {{{0, link.column, collation}}}, cancel) {}

  // The rows that have one of the keys, ascending.
  std::vector<uint32_t> find(std::span<const Value> keys) {
    std::vector<uint32_t> found;
    tsl::robin_set<uint32_t, NumberHash> seen;  // the first rows of keys that have many
    const std::lock_guard lock(mutex);
    for (const Value& key : keys) {
      const std::span<const uint32_t> partners = hashed.find({&key, 1});
      if (partners.size() > 1 && keys.size() > 1 && !seen.insert(partners.front()).second) continue;
      found.insert(found.end(), partners.begin(), partners.end());
    }
    make_ordered_set(found);
    return found;
  }

  const JoinPlan::Link& link;
  std::mutex mutex;  // held for the look-ups of one run
  HashedRows hashed;
};

// Left behind by the first statement that searches a table without an index. The second one before the next
// commit hashes it, and leaves that to the others. Most statements never come again, and hashing costs as
// much as reading the table once more.
struct KeptSides::SeenSide final : KeptPart {
  SeenSide(std::shared_ptr<const JoinPlan> plan, const JoinPlan::Link& link)
      : plan(std::move(plan)), link(link) {}

  const std::shared_ptr<const JoinPlan> plan;  // so that no other link gets this address
  const JoinPlan::Link& link;
  std::atomic<bool> was_read{false};  // once is enough, whether there was room for it or not
};

KeptSides::KeptSides(const QueryContext& queries, const SelectStmt& select,
                     std::shared_ptr<const JoinPlan> plan, std::shared_ptr<KeyedReads> reads,
                     KeptParts* parts)
    : queries_(queries), select_(select), plan_(std::move(plan)), reads_(std::move(reads)), parts_(parts) {}

void KeptSides::hand_to(const Search& search, const BatchSink& sink) {
  while (states_.size() < plan_->links.size()) states_.emplace_back(queries_.txn);
  State& state = states_[&search.link - plan_->links.data()];
  if (state.side == nullptr && !state.is_refused) find_side(search, state);
  if (state.side != nullptr) {
    state.side->hashed.rows().hand_to(sink, state.side->find(search.keys));
  } else {
    const RunCosts::Run run(&state.costs, search.has_tree ? search.keys.size() * kRowsPerLookupOfFew : 0);
    search.find(sink);
  }
}

// A run that ends before the table does keeps nothing, and may be followed by one that reads all.
void KeptSides::hand_whole_to(uint32_t number, const BatchProducer& read, const BatchSink& sink) {
  if (whole_.empty()) whole_.resize(plan_->sources.size());
  Whole& whole = whole_[number];
  if (whole.rows) {
    queries_.txn.limits.add_pairs(whole.rows->size());  // these take their time, too
    whole.rows->hand_to(sink);
    return;
  }
  const JoinPlan::Source& source = plan_->sources[number];
  if (!std::exchange(whole.was_read, true) || whole.is_refused || !is_steady(source)) return read(sink);
  bool wants_more = true;
  ColumnRows rows = keep_columns(
      [&](const BatchSink& keep) {
        read([&](Batch& batch) {
          if (!whole.is_refused) whole.is_refused = !keep(batch);
          return wants_more = sink(batch);
        });
      },
      source.columns.size(), source.read_columns, most_kept_bytes());
  if (wants_more && !whole.is_refused) whole.rows = std::move(rows);
}

void KeptSides::find_side(const Search& search, State& state) const {
  if (state.costs.outweigh(search.most_work, count_columns(*plan_, search))) {
    state.side = read(search, queries_.cancel());
    state.is_refused = state.side == nullptr;
  } else if (state.costs.runs() == 0 && is_worth_a_part(search)) {
    state.side = recall_or_read(search);
  }
}

// Null where the rows are others in each run, or one fails that a search may never come to.
std::shared_ptr<KeptSides::Side> KeptSides::read(const Search& search, const CancelFlag* cancel) const {
  const JoinPlan::Source& source = plan_->sources[search.link.to];
  if (!is_steady(source)) return nullptr;
  try {
    return std::make_shared<Side>(search.read_all(), search.link,
                                  source.columns[search.link.column].collation, cancel);
  } catch (const SqlError&) {
    return nullptr;
  }
}

bool KeptSides::is_worth_a_part(const Search& search) const noexcept {
  return parts_ != nullptr && !search.has_tree && search.all_rows > kFewEntries &&
         search.all_rows * count_columns(*plan_, search) <= KeptSize::kMostValues;
}

std::shared_ptr<KeptSides::Side> KeptSides::recall_or_read(const Search& search) const {
  const auto is_of_link = [&](const auto& part) { return &part.link == &search.link; };
  if (auto side = parts_->find<Side>(is_of_link)) return side;
  const auto seen = parts_->find<SeenSide>(is_of_link);
  if (seen == nullptr) parts_->keep(std::make_shared<SeenSide>(plan_, search.link), {});
  if (seen == nullptr || seen->was_read || !is_repeatable(select_, queries_.catalog)) return nullptr;
  // It outlives the flag of this statement.
  auto side = read(search, nullptr);
  seen->was_read = true;
  if (side == nullptr) return nullptr;
  KeptSize size{.bytes = side->hashed.index_bytes()};
  size.add(side->hashed.rows());
  parts_->keep(side, size);
  return side;
}

}  // namespace vorlane
