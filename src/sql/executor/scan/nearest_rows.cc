#include "sql/executor/scan/nearest_rows.h"

#include <fmt/format.h>
#include <tsl/robin_set.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <mutex>
#include <utility>

#include "ann/error.h"
#include "ann/points.h"
#include "base/eager.h"
#include "sql/eval/operators.h"
#include "sql/eval/row_evaluator.h"
#include "sql/executor/scan/choose_read.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/costs.h"
#include "sql/schema/table_scope.h"
#include "sql/value/sql_error.h"
#include "vector/column_index.h"
#include "vector/column_vectors.h"
#include "vector/tree_pieces.h"

namespace vorlane {
namespace {

// The place of a row in the order, but for its key: integers that sort as floats do in their total order.
using Rank = int64_t;

constexpr Rank kLastRank = std::numeric_limits<Rank>::max();

constexpr Rank rank_of(double distance) noexcept {
  const auto bits = std::bit_cast<int64_t>(distance);
  return bits < 0 ? bits ^ kLastRank : bits;
}

// What becomes of a row without a distance.
struct NullRanks {
  static NullRanks of_sorting(NearestOrder::Nulls nulls) noexcept {
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    const Rank rank = nulls == NearestOrder::LastById ? kLastRank
                      : nulls == NearestOrder::Last   ? rank_of(kInfinity)
                                                      : rank_of(-kInfinity);
    return {rank, rank};
  }
  static NullRanks of_index(NearestOrder::Nulls nulls) noexcept {
    return nulls == NearestOrder::LastById ? of_sorting(nulls) : NullRanks{std::nullopt, rank_of(1)};
  }

  std::optional<Rank> without_vector;  // nothing: it is left out
  Rank with_vector;                    // such as one of zeros under cosine
};

// The keys of the best rows among those that it is offered.
class BestKeys {
 public:
  explicit BestKeys(uint64_t count) noexcept : count_(count) {}

  void offer(Rank rank, std::string_view key) {
    if (heap_.size() == count_) {
      const auto& [worst_rank, worst_key] = heap_.front();
      if (rank != worst_rank ? rank > worst_rank : key > worst_key) return;
      std::ranges::pop_heap(heap_);
      heap_.pop_back();
    }
    heap_.emplace_back(rank, key);
    std::ranges::push_heap(heap_);
  }

  void offer_all(const BestKeys& other) {
    for (const auto& [rank, key] : other.heap_) offer(rank, key);
  }

  // The best first.
  RowKeys take(const CancelFlag* cancel) && {
    RowKeys keys(heap_.size());
    for (CancelTicker ticker(cancel); !heap_.empty(); heap_.pop_back()) {
      ticker.tick();
      std::ranges::pop_heap(heap_);
      keys[heap_.size() - 1] = std::move(heap_.back().second);
    }
    return keys;
  }

 private:
  uint64_t count_;
  std::vector<std::pair<Rank, std::string>> heap_;  // the worst on top
};

// Measures every row that satisfies the WHERE.
class ExactSearch {
 public:
  ExactSearch(Txn& txn, const TableSelect& plan, NullRanks nulls, const StatementContext& context)
      : txn_(txn),
        read_(plan.read),
        order_(*plan.nearest),
        nulls_(nulls),
        context_(context),
        evaluate_{context, table_scope(table())},
        query_(constant_value(order_.target, context)),
        target_(query_ ? Expr() : evaluate_.bind(order_.target)),
        operands_(table(), expr_column_positions(order_.distance, table())),
        filter_(read_.filtering_reader(context)) {}

  std::vector<Row> find(uint64_t count) const {
    const TreeInfo tree = txn_.open_tree(table().name);
    const RowReader reader = read_.reader();
    const RowKeys keys = find_keys(tree, count).take(context_.cancel);
    std::vector<Row> rows(keys.size());
    KeyPieces(txn_, tree, keys).read([&](size_t, KeyPieces::Entries& best) {
      const IsEnough is_enough = reader.is_enough();
      while (best.next()) reader.decode(best.key(), best.row(is_enough), rows[best.position()], context_);
    });
    // In a damaged tree a scan may meet keys that a search does not find.
    if (std::ranges::any_of(rows, &Row::empty)) throw StorageError(StorageError::DatabaseCorrupted);
    return rows;
  }

 private:
  const TableSchema& table() const noexcept { return read_.table(); }

  BestKeys find_keys(const TreeInfo& tree, uint64_t count) const {
    AccessPath path = choose_read(txn_, read_, context_, UINT64_MAX).path;
    if (path.kind == AccessPath::FullScan) return measure_pieces(TreePieces(txn_, tree), count);
    if (path.kind == AccessPath::IndexScan)
      return measure_pieces(KeyPieces(txn_, tree, keys_on_index_path(std::move(path))), count);
    PathRows rows(txn_, table(), std::move(path), ScanDirection::Forward);
    return measure(rows, count);
  }

  RowKeys keys_on_index_path(AccessPath path) const {
    path.keeps_key_order = false;
    RowKeys keys;
    PathRows(txn_, table(), std::move(path), ScanDirection::Forward).take_keys(keys);
    return keys;
  }

  template <class Pieces>
  BestKeys measure_pieces(const Pieces& pieces, uint64_t count) const {
    BestKeys best(count);
    std::mutex mutex;
    pieces.read([&](size_t, Pieces::Entries& rows) {
      const BestKeys of_piece = measure(rows, count);
      const std::lock_guard lock(mutex);
      best.offer_all(of_piece);
    });
    return best;
  }

  template <class Rows>
  BestKeys measure(Rows& rows, uint64_t count) const {
    BestKeys best(count);
    Row values(table().columns.size());
    while (rows.next()) {
      const auto tested = filter_.tests_row() ? rows.row(filter_.is_enough_to_test()) : "";
      if (!filter_.passes(rows.key(), tested, values, context_)) continue;
      operands_.decode_row(rows.key(), rows.row(operands_.is_enough()), values, context_);
      if (const std::optional<Rank> rank = rank_row(values)) best.offer(*rank, rows.key());
    }
    return best;
  }

  std::optional<Rank> rank_row(const Row& values) const {
    const Value& vector = values[order_.column];
    const Value distance = query_ ? eval_vector_distance(vector, *query_, order_.metric)
                                  : eval_vector_distance(vector, evaluate_(target_, values), order_.metric);
    if (!distance.is_null()) return rank_of(distance.as_real());
    return vector.is_null() ? nulls_.without_vector : nulls_.with_vector;
  }

  Txn& txn_;
  const TableRead& read_;
  const NearestOrder& order_;
  const NullRanks nulls_;
  const StatementContext& context_;
  const RowEvaluator evaluate_;
  const std::optional<Value> query_;  // the target where it is the same for all rows,
  const Expr target_;                 // else how it is computed
  const DecodePlan operands_;
  const RowReader filter_;
};

// Fetches the rows that an index names, the nearest first, and asks for more while too few satisfy the WHERE.
class IndexedSearch {
 public:
  IndexedSearch(Txn& txn, const TableSelect& plan, const IndexSearch& search, uint64_t count,
                const StatementContext& context)
      : txn_(txn),
        tree_(txn.open_tree(plan.read.table().name)),
        order_(*plan.nearest),
        query_(search.query),
        count_(count),
        context_(context),
        read_(plan.read),
        index_(ColumnVectors::of(*context.database).find(txn, search.column, context)),
        search_{.query = query_.as_vector(),
                .filters = find_column_filters(search.column, plan.select, context),
                .cancel = context.cancel},
        reader_(plan.read.filtering_reader(context)) {}

  // False where some vector has a value that no index takes.
  bool knows_all_rows() const noexcept { return !index_->has_unfit_rows(); }

  // Nothing when measuring every row is the better way, or the only one.
  std::optional<std::vector<Row>> find() && {
    if (index_->size() != 0 || !knows_all_rows()) check_query();
    if (!knows_all_rows()) return std::nullopt;

    const std::optional<uint64_t> to_reach_path = count_neighbours_to_reach_path();
    if (!to_reach_path) return std::nullopt;
    const uint64_t wanted = std::min<uint64_t>(count_, index_->size());
    search_.k =
        std::max(*to_reach_path, as_sorting() ? wanted + wanted / kRowsPerSpare + kFewestSpares : wanted);
    while (!take_neighbours()) {
      search_.k = std::max(2 * search_.k, expect_lookups());
      if (search_.k > index_->size() / kLongRowsPerLookup) return std::nullopt;
    }
    if (as_sorting() && with_distance_ < count_) take_rows_without_vector();
    return take_best();
  }

 private:
  // To know that no other row is as near as the last one, it takes a few more.
  static constexpr uint64_t kFewestSpares = unless_eager(8, 1);
  static constexpr uint64_t kRowsPerSpare = 16;

  struct Found {
    int64_t id = 0;
    std::optional<double> distance;
    std::optional<Row> row;  // nothing: it is not read yet, or does not satisfy the WHERE

    std::pair<Rank, int64_t> place() const noexcept {
      return {distance ? rank_of(*distance) : kLastRank, id};
    }
  };

  bool as_sorting() const noexcept { return order_.nulls == NearestOrder::LastById; }

  void check_query() const {
    try {
      check_vector_values(search_.query, search_.query.size(), "query");
    } catch (const FennoxError& error) {
      throw invalid_value(fmt::format("ANN search failed: {}", error.what()));
    }
  }

  // How many neighbours it takes until `count_` of them satisfy the WHERE, judging by how many rows the path
  // of the WHERE has. Nothing when it is less work to measure all rows on that path.
  std::optional<uint64_t> count_neighbours_to_reach_path() const {
    const uint64_t rows = estimate_read(txn_, read_, context_, UINT64_MAX);
    const uint64_t all = index_->count(search_.filters);
    const uint64_t neighbours = rows <= count_ ? all : all * count_ / rows;
    const bool are_few = rows <= tree_.entries / kRowsPerLookup &&
                         rows + std::min(rows, count_) < neighbours + all / kVectorsPerLookup;
    return are_few ? std::nullopt : std::optional(neighbours);
  }

  // How many rows it takes if the WHERE goes on to refuse as it has so far.
  uint64_t expect_lookups() const noexcept {
    return tested_.size() * std::min<uint64_t>(count_, index_->size()) / (with_distance_ + 1);
  }

  // False when it takes more neighbours than these. As many as are missing are read at once.
  bool take_neighbours() {
    const std::vector<Neighbour> neighbours = index_->search(search_);
    std::vector<Found> next;
    for (const Neighbour& neighbour : neighbours) {
      if (with_distance_ >= count_ && (!as_sorting() || is_beyond_found(neighbour.distance))) return true;
      if (!tested_.insert(neighbour.row).second) continue;
      next.push_back({neighbour.row, neighbour.distance});
      if (with_distance_ + next.size() >= count_) take(std::exchange(next, {}));
    }
    take(std::move(next));
    return (with_distance_ >= count_ && !as_sorting()) || neighbours.size() < search_.k ||
           neighbours.size() == index_->size();
  }

  // The distances of an index are those of SQL but for rounding.
  bool is_beyond_found(double distance) const noexcept {
    return distance > farthest_ + 1e-5 * std::abs(farthest_) + 1e-6;
  }

  void take_rows_without_vector() {
    const uint64_t enough = found_.size() + std::min<uint64_t>(count_ - with_distance_, tree_.entries);
    for (const int64_t id : index_->rows_without_vector()) {
      take({{.id = id}});
      if (found_.size() == enough) return;
    }
  }

  // Keeps those that satisfy the WHERE.
  void take(std::vector<Found> named) {
    std::ranges::sort(named, {}, &Found::id);
    read_rows(named);
    for (Found& found : named) {
      if (!found.row) continue;
      if (found.distance && ++with_distance_ <= count_) farthest_ = std::max(farthest_, *found.distance);
      found_.push_back(std::move(found));
    }
  }

  void read_rows(std::vector<Found>& named) const {
    RowKeys keys;
    for (const Found& found : named) keys.push_back(key_of_row(found.id));
    const IsEnough is_enough = reader_.is_enough();
    KeyPieces(txn_, tree_, keys).read([&](size_t, KeyPieces::Entries& rows) {
      for (Row row; rows.next();) {
        if (!reader_.read(rows.key(), rows.row(is_enough), row, context_)) continue;
        Found& found = named[rows.position()];
        if (as_sorting()) found.distance = distance_of(row);
        found.row = std::exchange(row, {});
      }
    });
  }

  std::optional<double> distance_of(const Row& row) const {
    const Value distance = eval_vector_distance(row[order_.column], query_, order_.metric);
    return distance.is_null() ? std::nullopt : std::optional(distance.as_real());
  }

  std::vector<Row> take_best() {
    std::ranges::sort(found_, {}, &Found::place);
    std::vector<Row> rows(std::min<uint64_t>(count_, found_.size()));
    for (size_t i = 0; i < rows.size(); ++i) rows[i] = *std::move(found_[i].row);
    return rows;
  }

  Txn& txn_;
  const TreeInfo tree_;
  const NearestOrder& order_;
  const Value& query_;
  const uint64_t count_;
  const StatementContext& context_;
  const TableRead& read_;
  const std::shared_ptr<const ColumnIndex> index_;
  ColumnSearch search_;
  const RowReader reader_;

  tsl::robin_set<int64_t, NumberHash> tested_;
  std::vector<Found> found_;
  uint64_t with_distance_ = 0;                                  // so many of them have one,
  double farthest_ = -std::numeric_limits<double>::infinity();  // and the first count_ of these no greater
};

// Under cosine no finite vector has a distance to one of zeros.
bool is_only_by_id(const NearestOrder& order, const Value& query) {
  return order.nulls == NearestOrder::LastById && order.metric == Metric::Cosine &&
         std::ranges::all_of(query.as_vector(), [](float value) { return value == 0; });
}

std::vector<Row> first_rows_by_id(Txn& txn, const TableSelect& plan, uint64_t count,
                                  const StatementContext& context) {
  const std::optional<Expr>& where = plan.select.where_clause;
  const TableRead read(
      plan.read.table(),
      {.where = where ? &*where : nullptr, .columns = plan.columns, .order = RowOrder::OfKey},
      SuppliedRows::of(context));
  std::vector<Row> rows;
  for (TableScan scan(txn, read, context, count); scan.next();) rows.push_back(std::move(scan.decode()));
  return rows;
}

}  // namespace

std::vector<Row> find_nearest_rows(Txn& txn, const TableSelect& plan, uint64_t count,
                                   const StatementContext& context) {
  const NearestOrder& order = *plan.nearest;
  const bool can_use_index = txn.is_committed() && context.database != nullptr;
  const std::optional<IndexSearch> search =
      can_use_index ? plan_index_search(plan.read.table(), plan.select, order, context) : std::nullopt;
  if (!search) return ExactSearch(txn, plan, NullRanks::of_sorting(order.nulls), context).find(count);
  IndexedSearch indexed(txn, plan, *search, count, context);
  if (is_only_by_id(order, search->query) && indexed.knows_all_rows())
    return first_rows_by_id(txn, plan, count, context);
  if (auto rows = std::move(indexed).find()) return *std::move(rows);
  return ExactSearch(txn, plan, NullRanks::of_index(order.nulls), context).find(count);
}

}  // namespace vorlane
