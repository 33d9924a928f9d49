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
#include "base/worker_pool.h"
#include "sql/eval/operators.h"
#include "sql/executor/row_evaluator.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/schema/table_scope.h"
#include "sql/value/sql_error.h"
#include "txn/read_txn.h"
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
  std::vector<std::string> take(const CancelFlag* cancel) && {
    std::vector<std::string> keys(heap_.size());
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
    std::vector<Row> rows;
    Cursor cursor(txn_, tree.root);
    for (const std::string& key : find_keys(tree, count).take(context_.cancel)) {
      VORLANE_CHECK(cursor.seek(key), "a row that was measured is there");
      reader.decode(key, cursor.value(), rows.emplace_back(), context_);
    }
    return rows;
  }

 private:
  const TableSchema& table() const noexcept { return read_.table(); }

  BestKeys find_keys(const TreeInfo& tree, uint64_t count) const {
    AccessPath path = read_.bind(context_).path;
    if (path.kind != AccessPath::FullScan) {
      PathRows rows(txn_, table(), std::move(path), ScanDirection::Forward);
      return measure(rows, count);
    }
    BestKeys best(count);
    std::mutex mutex;
    TreePieces(txn_, tree).read([&](size_t, TreePieces::Entries& rows) {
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
      if (!filter_.passes(rows.key(), filter_.tests_row() ? rows.row() : "", values, context_)) continue;
      operands_.decode_row(rows.key(), rows.row(), values, context_);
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
        root_(txn.open_tree(plan.read.table().name).root),
        order_(*plan.nearest),
        query_(search.query),
        count_(count),
        context_(context),
        index_(ColumnVectors::of(*context.database).find(txn, search.column, context)),
        search_{.query = query_.as_vector(),
                .filters = find_column_filters(search.column, plan.select, context),
                .cancel = context.cancel},
        reader_(plan.read.filtering_reader(context)) {}

  // Nothing when measuring every row is the better way, or the only one.
  std::optional<std::vector<Row>> find() && {
    if (index_->size() != 0 || index_->has_unfit_rows()) check_query();
    if (index_->has_unfit_rows()) return std::nullopt;

    const uint64_t wanted = std::min<uint64_t>(count_, index_->size());
    search_.k = as_sorting() ? wanted + wanted / kRowsPerSpare + kFewestSpares : wanted;
    while (!take_neighbours()) {
      search_.k *= 2;
      if (search_.k > index_->size() / kRowsPerLookup) return std::nullopt;
    }
    if (as_sorting() && with_distance_ < count_) take_rows_without_vector();
    return take_best();
  }

 private:
  // To know that no other row is as near as the last one, it takes a few more.
  static constexpr uint64_t kFewestSpares = 8;
  static constexpr uint64_t kRowsPerSpare = 16;

  static constexpr size_t kRowsPerTask = 128;

  struct Found {
    Rank rank;
    int64_t id;
    Row row;
  };

  bool as_sorting() const noexcept { return order_.nulls == NearestOrder::LastById; }

  void check_query() const {
    try {
      check_vector_values(search_.query, search_.query.size(), "query");
    } catch (const FennoxError& error) {
      throw SqlError(SqlError::InvalidValue, fmt::format("ANN search failed: {}", error.what()));
    }
  }

  // False when it takes more neighbours than these.
  bool take_neighbours() {
    const std::vector<Neighbour> neighbours = index_->search(search_);
    for (std::span rest(neighbours); !rest.empty();) {
      const uint64_t missing = count_ - std::min(with_distance_, count_);
      if (missing == 0 && (!as_sorting() || is_beyond_found(rest.front().distance))) return true;
      const size_t count = std::clamp<uint64_t>(missing, 1, rest.size());
      take(rest.first(count));
      rest = rest.subspan(count);
    }
    return (with_distance_ >= count_ && !as_sorting()) || neighbours.size() < search_.k ||
           neighbours.size() == index_->size();
  }

  // The distances of an index are those of SQL but for rounding.
  bool is_beyond_found(double distance) const noexcept {
    return distance > farthest_ + 1e-5 * std::abs(farthest_) + 1e-6;
  }

  void take(std::span<const Neighbour> neighbours) {
    std::vector<Neighbour> untested;
    for (const Neighbour& neighbour : neighbours)
      if (tested_.insert(neighbour.row).second) untested.push_back(neighbour);
    std::vector<std::optional<Row>> rows = fetch_all(untested);
    for (size_t i = 0; i < rows.size(); ++i)
      if (rows[i]) keep(untested[i], *std::move(rows[i]));
  }

  // On all cores, but not under a read budget: what that allows must not depend on how the threads meet.
  std::vector<std::optional<Row>> fetch_all(std::span<const Neighbour> neighbours) {
    const size_t tasks = txn_.limits.budget ? 1 : std::max<size_t>(neighbours.size() / kRowsPerTask, 1);
    std::vector<std::unique_ptr<ReadTxn>> readers;  // the transaction itself serves the first task
    while (readers.size() + 1 < tasks) readers.push_back(txn_.reader());
    std::vector<std::optional<Row>> rows(neighbours.size());
    parallel_for(tasks, [&](size_t task) {
      Cursor cursor(task == 0 ? txn_ : *readers[task - 1], root_);
      for (size_t i = task; i < rows.size(); i += tasks) rows[i] = fetch(cursor, neighbours[i].row);
    });
    return rows;
  }

  void keep(const Neighbour& neighbour, Row row) {
    const Value distance = as_sorting() ? eval_vector_distance(row[order_.column], query_, order_.metric)
                                        : Value::real(neighbour.distance);
    if (!distance.is_null() && ++with_distance_ <= count_)
      farthest_ = std::max(farthest_, distance.as_real());
    found_.push_back(
        {distance.is_null() ? kLastRank : rank_of(distance.as_real()), neighbour.row, std::move(row)});
  }

  void take_rows_without_vector() {
    uint64_t missing = count_ - with_distance_;
    Cursor cursor(txn_, root_);
    for (const int64_t id : index_->rows_without_vector()) {
      std::optional<Row> row = fetch(cursor, id);
      if (!row) continue;
      found_.push_back({kLastRank, id, *std::move(row)});
      if (--missing == 0) return;
    }
  }

  // Nothing unless the row satisfies the WHERE.
  std::optional<Row> fetch(Cursor& cursor, int64_t id) const {
    const std::string key = key_of_row(id);
    Row row;
    if (cursor.seek(key) && cursor.key() == key && reader_.read(key, cursor.value(), row, context_))
      return row;
    return std::nullopt;
  }

  std::vector<Row> take_best() {
    std::ranges::sort(found_, {}, [](const Found& found) { return std::pair(found.rank, found.id); });
    std::vector<Row> rows(std::min<uint64_t>(count_, found_.size()));
    for (size_t i = 0; i < rows.size(); ++i) rows[i] = std::move(found_[i].row);
    return rows;
  }

  Txn& txn_;
  const PageId root_;
  const NearestOrder& order_;
  const Value& query_;
  const uint64_t count_;
  const StatementContext& context_;
  const std::shared_ptr<const ColumnIndex> index_;
  ColumnSearch search_;
  const RowReader reader_;

  tsl::robin_set<int64_t, NumberHash> tested_;
  std::vector<Found> found_;
  uint64_t with_distance_ = 0;                                  // so many of them have one,
  double farthest_ = -std::numeric_limits<double>::infinity();  // and the first count_ of these no greater
};

// Under cosine no row has a distance to a vector of zeros.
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
  if (is_only_by_id(order, search->query)) return first_rows_by_id(txn, plan, count, context);
  if (auto rows = IndexedSearch(txn, plan, *search, count, context).find()) return *std::move(rows);
  return ExactSearch(txn, plan, NullRanks::of_index(order.nulls), context).find(count);
}

}  // namespace vorlane
