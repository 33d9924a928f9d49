#include "sql/executor/scan/choose_read.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "base/sort.h"
#include "sql/encoding/index_entry.h"
#include "sql/executor/scan/first_keys.h"
#include "sql/executor/scan/long_rows.h"
#include "sql/executor/scan/path_rows.h"
#include "sql/executor/scan/posted_rows.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/planner/costs.h"
#include "sql/planner/indexed_search.h"
#include "txn/tree/find_leaf.h"

namespace vorlane {
namespace {

// Where no tree tells, one of so many rows is taken to satisfy the WHERE. If fewer do, another path is taken
// in the end.
constexpr uint64_t kRowsPerHit = 8;

// Whether all rows of the path are read before the first one comes.
bool is_sorted(const AccessPath& path) { return path.keeps_key_order || path.ordering_index != nullptr; }

bool is_search(const AccessPath& path) { return path.kind == AccessPath::InvertedScan; }

AccessPath list_rows(RowKeys keys) { return {.kind = AccessPath::ListedRows, .row_keys = std::move(keys)}; }

// Weighs the paths of a BoundRead. With an index on chat, and a million rows, these may be the least work:
//
//   WHERE chat = 77 AND id < 900000       of the index, what begins with 77 and goes on below 900000
//   WHERE chat = 77 AND id > 999990       the end of the table
//   WHERE id = 5 OR chat = 77             the keys of both parts, sorted
//   WHERE body <> '' ORDER BY chat LIMIT 3  the index from its beginning, unless too few rows there pass
class ReadChooser {
 public:
  ReadChooser(Txn& txn, const TableRead& read, const StatementContext& context, uint64_t limit,
              uint64_t work_behind)
      : txn_(txn),
        read_(read),
        table_(read.table()),
        context_(context),
        limit_(limit),
        work_behind_(work_behind),
        bound_(read.bind(context)) {
    // Who plans many runs pays for the lists each time.
    if (bound_.planner) txn.limits.add_pairs(bound_.planner->count_listed());
  }

  ChosenRead choose() && {
    if (bound_.ordered_path && reads_only_first_rows(*bound_.ordered_path))
      return follow(std::move(bound_.ordered_path->path));
    if (auto first_rows = bound_.ordered_path ? find_first_rows() : read_first_rows())
      return *std::move(first_rows);
    return choose_cheapest();
  }

  // The whole table is a way, too.
  uint64_t work_for_all() {
    return std::min(cheapest().work, txn_.open_tree(table_.name).entries * (1 + work_per_test()));
  }

  uint64_t count_entries() {
    const uint64_t first_rows = estimate_rows(txn_, table_, bound_.path);
    const uint64_t rows = first_rows > kLittleWork ? cheapest().most : first_rows;
    const bool are_hits = leads_to_hits_only(bound_.path) || read_.split() == nullptr;
    const uint64_t rows_per_hit = are_hits ? 1 : kRowsPerHit;
    const bool ends_at_limit = (bound_.comes_in_order || bound_.ordered_path) && limit_ < rows / rows_per_hit;
    return ends_at_limit ? limit_ * rows_per_hit : rows;
  }

 private:
  struct Candidate {
    PathUnion* parts;  // null: the first path
    uint64_t work;
    uint64_t most;  // rows that may satisfy the WHERE
  };

  ChosenRead choose_cheapest() {
    if (read_.may_read_less(bound_))
      if (PathUnion* parts = cheapest().parts) take(std::move(*parts));
    if (bound_.path.ordering_index != nullptr) bound_.path = list_in_index_order(std::move(bound_.path));
    return {.path = std::move(bound_.path),
            .direction = bound_.direction,
            .limit = bound_.comes_in_order ? limit_ : UINT64_MAX,
            .ordering_key_columns = bound_.ordering_key_columns,
            .reads_first_rows_only = bound_.comes_in_order,
            .has_ordering_tree = bound_.comes_in_order || bound_.ordered_path};
  }

  void take(PathUnion parts) {
    if (parts.size() == 1) {
      bound_.path = std::move(parts.front());
      return;
    }
    const IndexDef* const order = find_visible_order(bound_.path, table_);
    bound_.path = unite(std::move(parts));
    bound_.path.ordering_index = order;
  }

  // The other paths are found when somebody wants them first.
  std::vector<PathUnion>& other_paths() {
    if (other_paths_) return *other_paths_;
    const uint64_t rows = std::max<uint64_t>(estimate_rows(txn_, table_, bound_.path), 1);
    if (bound_.planner) bound_.planner->forget_longer_lists(rows);  // none is worth more keys
    return other_paths_.emplace(read_.find_other_paths(bound_));
  }

  uint64_t work_per_row(const AccessPath& path) {
    if (path.ordering_index != nullptr) return 2 * kRowsPerLookup;
    if (path.index == nullptr) return path.kind != AccessPath::PkLookup ? 1 : kRowsPerLookup;
    return path.is_covering && !path.keeps_key_order ? work_per_entry() : kRowsPerLookup;
  }

  // An entry takes no longer than a row where few of these fill a page, as the first one tells.
  uint64_t work_per_entry() const {
    constexpr size_t kFewRows = 8;
    const Page& leaf = find_leaf(txn_, txn_.open_tree(table_.name).root, "", [](const Page&, size_t) {});
    return leaf.num_cells() <= kFewRows ? 1 : kRowsPerEntry;
  }

  // What it takes to read these rows of a path, and to test those that it does not answer for: long ones are
  // fetched, and texts searched.
  uint64_t work_for(uint64_t rows, std::span<const AccessPath> parts) {
    const AccessPath& path = parts.front();
    const bool is_answered = !read_.has_search() || is_search(path) || path.inverted_index != nullptr ||
                             !path.answered.is_nothing();
    return rows * ((parts.size() == 1 ? work_per_row(path) : kRowsPerLookup) +
                   (is_answered ? 0 : kRowsPerText) + (leads_to_hits_only(path) ? 0 : work_per_test()));
  }

  uint64_t work_per_test() {
    if (!work_per_test_) work_per_test_ = work_to_test(txn_, read_);
    return *work_per_test_;
  }

  // The work for all that is read of a path, where the WHERE is true for no more than `most` rows. Keys that
  // must be sorted are all read. Others end with the limit, but if the rows that satisfy the WHERE are the
  // last ones, that is far away. No path counts on it where the first rows are looked for anyway.
  uint64_t work_on(std::span<const AccessPath> parts, uint64_t rows, uint64_t most) {
    const AccessPath& path = parts.front();
    const uint64_t sorted =
        is_search(path)
            ? kRowsPerSortedKey * count_sorted_postings(txn_, open_path_tree(txn_, table_, path), path.terms)
            : 0;
    if (!bound_.comes_in_order || limit_ >= most || path.ordering_index != nullptr)
      return sorted + work_for(rows, parts);
    if (parts.size() > 1 || is_sorted(path)) return rows + work_for(limit_, parts);
    const bool ends_soon = leads_to_hits_only(path) || !looks_for_first_rows_;
    return sorted + work_for(ends_soon ? rows / most * limit_ : rows, parts);
  }

  const Candidate& cheapest() {
    if (!cheapest_) cheapest_ = find_cheapest();
    return *cheapest_;
  }

  Candidate find_cheapest() {
    const std::span<const AccessPath> first(&bound_.path, 1);
    const uint64_t first_rows = estimate_rows(txn_, table_, bound_.path);
    // A few rows are read in the time of asking how long they are.
    if (first_rows <= kLittleWork / kRowsPerLookup) work_per_test_ = 0;
    if (work_for(first_rows, first) <= kLittleWork)
      return {nullptr, work_on(first, first_rows, first_rows), first_rows};
    uint64_t most = first_rows;
    std::vector<uint64_t> rows;
    for (const PathUnion& parts : other_paths()) {
      rows.push_back(0);
      for (const AccessPath& part : parts) rows.back() += estimate_rows(txn_, table_, part);
      most = std::min(most, std::max<uint64_t>(rows.back(), 1));
    }
    Candidate best{nullptr, work_on(first, first_rows, most), most};
    for (size_t i = 0; i < rows.size(); ++i)
      if (const uint64_t work = work_on(other_paths()[i], rows[i], most); work < best.work)
        best = {&other_paths()[i], work, most};
    return best;
  }

  AccessPath unite(PathUnion parts) const {
    AccessPath listed = list_rows({});
    RowKeys& keys = listed.row_keys;
    listed.answered = parts.front().answered;
    for (AccessPath& part : parts) {
      PathRows rows(txn_, table_, std::move(part), ScanDirection::Forward);
      rows.take_keys(keys);
      if (rows.answered().is_nothing()) listed.answered = {};
    }
    stable_sort_by_moving(keys, std::less(), context_.cancel);
    keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
    return listed;
  }

  // The rows are read once for the entries that they have in the index.
  AccessPath list_in_index_order(AccessPath path) const {
    const IndexEncoder& encoder = *std::ranges::find(index_encoders(table_), path.ordering_index,
                                                     [](const IndexEncoder& one) { return &one.index(); });
    std::vector<ColumnPosition> columns;
    encoder.add_columns_to(columns);
    const DecodePlan decoded(table_, std::move(columns));
    const StatementContext context = index_context(context_);

    std::vector<std::pair<std::string, std::string>> entries;  // each with the key of its row
    PathRows rows(txn_, table_, std::move(path), ScanDirection::Forward);
    for (IndexEntry entry; rows.next();) {
      const Row row = decoded.decode_row(rows.key(), rows.row(decoded.is_enough()), context);
      if (!encoder.predicate_matches(row, context)) continue;
      encoder.encode_entry(row, rows.key(), context, entry);
      entries.emplace_back(entry.key, rows.key());
    }
    stable_sort_by_moving(entries, std::less(), context_.cancel);
    AccessPath listed = list_rows({});
    for (auto& [entry, key] : entries) listed.row_keys.push_back(std::move(key));
    listed.answered = rows.answered();
    return listed;
  }

  // Whether no other path can come to its end sooner.
  bool reads_only_first_rows(const OrderedPath& ordered) {
    return ordered.ties == OrderedPath::InOrder && !read_.first_by().nulls_last &&
           (leads_to_hits_only(ordered.path) ||
            (ordered.path.index == bound_.path.index && lies_within_all_paths(ordered.path)));
  }

  // Whether no other path can lead to fewer rows.
  bool lies_within_all_paths(const AccessPath& path) {
    const auto is_around = [&](const PathUnion& parts) {
      return parts.size() == 1 && lies_within(path, parts.front(), table_);
    };
    return lies_within(path, bound_.path, table_) && std::ranges::all_of(other_paths(), is_around);
  }

  ChosenRead follow(AccessPath ordered) const {
    return {.path = std::move(ordered),
            .direction = read_.first_by().direction,
            .limit = limit_,
            .ordering_key_columns = table_.primary_key.size(),
            .reads_first_rows_only = true,
            .has_ordering_tree = true};
  }

  // Nobody knows where the rows lie that satisfy the WHERE, or how many are equal to the last one. So a try
  // gets half the work that doing without it takes. There is none where it would fail if they lay evenly, or
  // where to look up so many rows would take as long.
  uint64_t count_entries_to_try(const AccessPath& ordered) {
    const uint64_t most = cheapest().most, rows = estimate_rows(txn_, table_, ordered);
    const uint64_t work = work_for_all() + most * work_behind_;
    const uint64_t entries = work / 2 / work_for(1, {&ordered, 1});
    const uint64_t worthwhile = std::min(work / (kRowsPerLookup + work_behind_),
                                         entries * most / std::max({rows, most, uint64_t{1}}));
    return limit_ < worthwhile ? entries : 0;
  }

  // Reads the first rows where the path comes in order, but only because it is sorted, or with rows that fail
  // the WHERE.
  std::optional<ChosenRead> read_first_rows() {
    if (!bound_.comes_in_order || limit_ == UINT64_MAX || !bound_.planner ||
        (!is_sorted(bound_.path) && other_paths().empty()))
      return std::nullopt;
    AccessPath path = read_.find_unsorted_path(bound_);
    if (has_beginning(path.terms)) return std::nullopt;
    looks_for_first_rows_ = true;
    const uint64_t entries = count_entries_to_try(path);
    if (entries == 0) return std::nullopt;

    TableScan scan(txn_, read_,
                   {.path = std::move(path),
                    .direction = bound_.direction,
                    .limit = limit_,
                    .ordering_key_columns = bound_.ordering_key_columns},
                   context_);
    auto keys = scan.list_keys(entries);
    if (!keys) return std::nullopt;
    if (bound_.direction == ScanDirection::Backward) std::ranges::reverse(*keys);
    return read_only(list_rows(*std::move(keys)));
  }

  static ChosenRead read_only(AccessPath first_rows) {
    first_rows.answered = Answered::all();
    return {.path = std::move(first_rows), .reads_first_rows_only = true, .has_ordering_tree = true};
  }

  std::optional<ChosenRead> find_first_rows() {
    const uint64_t entries = count_entries_to_try(bound_.ordered_path->path);
    if (entries == 0) return std::nullopt;
    auto keys = find_first_keys(txn_, read_, *bound_.ordered_path, {limit_, entries}, context_);
    if (!keys) return std::nullopt;
    const IndexDef* const order = find_visible_order(bound_.path, table_);
    if (order == nullptr)
      stable_sort_by_moving(*keys, std::less(), context_.cancel);
    else if (read_.first_by().direction == ScanDirection::Backward)
      std::ranges::reverse(*keys);
    AccessPath listed = list_rows(*std::move(keys));
    if (order == nullptr || lies_like(bound_.ordered_path->path, *order)) return read_only(std::move(listed));
    listed.ordering_index = order;
    return read_only(list_in_index_order(std::move(listed)));
  }

  Txn& txn_;
  const TableRead& read_;
  const TableSchema& table_;
  const StatementContext& context_;
  const uint64_t limit_, work_behind_;
  BoundRead bound_;
  std::optional<std::vector<PathUnion>> other_paths_;
  std::optional<Candidate> cheapest_;
  std::optional<uint64_t> work_per_test_;
  bool looks_for_first_rows_ = false;
};

}  // namespace

ChosenRead choose_read(Txn& txn, const TableRead& read, const StatementContext& context, uint64_t limit,
                       uint64_t work_behind) {
  return ReadChooser(txn, read, context, limit, work_behind).choose();
}

uint64_t estimate_read(Txn& txn, const TableRead& read, const StatementContext& context, uint64_t limit) {
  return ReadChooser(txn, read, context, limit, 0).count_entries();
}

uint64_t estimate_read(Txn& txn, const TableSchema& table, const Expr* where,
                       const StatementContext& context) {
  const TableRead read(table, {.where = where, .columns = std::vector<ColumnPosition>()},
                       SuppliedRows::of(context));
  return estimate_read(txn, read, context, UINT64_MAX);
}

uint64_t work_to_read(Txn& txn, const TableSchema& table, const Expr* where,
                      const StatementContext& context) {
  const TableRead read(table, {.where = where, .columns = std::vector<ColumnPosition>()},
                       SuppliedRows::of(context));
  return ReadChooser(txn, read, context, UINT64_MAX, 0).work_for_all();
}

uint64_t work_to_test(Txn& txn, const TableRead& read) {
  const SplitDecodePlan* const split = read.split();
  return split != nullptr ? work_to_fetch(txn, split->tested) : 0;
}

uint64_t estimate_rows(Txn& txn, const TableSchema& table, const AccessPath& path) {
  if (path.kind == AccessPath::PkLookup || path.ranges.empty()) return path.ranges.size();
  const TreeInfo tree = open_path_tree(txn, table, path);
  if (is_search(path))
    return std::min(estimate_posted_rows(txn, tree, path.terms, path.ranges),
                    txn.open_tree(table.name).entries);
  return estimate_entries(txn, tree, path.ranges);
}

}  // namespace vorlane
