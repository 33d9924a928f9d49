#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "sql/executor/run_block.h"
#include "sql/parser/parse.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// Every window function is worked out again for each row alone, by what its definition says of all others.

enum Column : uint8_t { kPartition, kKey, kWhole, kReal, kMixed };
const std::vector<SourceColumn> kColumns = {
    {"p"}, {"k"}, {"whole", ValueTag::Integer}, {"real", ValueTag::Real}, {"mixed"}};

std::vector<Row> example_rows() {
  std::mt19937 random(1);
  const auto below = [&](int limit) { return static_cast<int64_t>(random() % limit); };
  const auto or_null = [&](Value value) { return below(5) == 0 ? Value() : value; };
  std::vector<Row> rows;
  for (int i = 0; i < 200; ++i) {
    // Floats do not tell the largest integers apart.
    const Value mixed = below(2) == 0 ? Value::integer((int64_t{1} << 53) + below(3))
                                      : Value::real(static_cast<double>(int64_t{1} << 53));
    rows.push_back({or_null(Value::integer(below(4))), or_null(Value::integer(below(20))),
                    or_null(Value::integer(below(100) - 50)),
                    or_null(Value::real(static_cast<double>(below(100)) / 10)), or_null(mixed)});
  }
  return rows;
}

Relation select(const std::string& sql, std::vector<Row> rows) {
  const StatementContext context;
  const Statement statement = parse_sql(sql, TextOrigin::User);
  const SelectStmt& block = *statement.as<SelectQuery>()->body.as<SelectStmt>();
  return run_block(block, kColumns, batches_of(ColumnRows(kColumns.size(), std::move(rows))), context);
}

struct Window {
  const char* sql;
  bool partitioned;
  int order;  // of the key: 1 ascending, -1 descending, 0 none
};

constexpr Window kWindows[] = {{"PARTITION BY p ORDER BY k", true, 1},
                               {"ORDER BY k DESC", false, -1},
                               {"PARTITION BY p", true, 0},
                               {"", false, 0}};

struct Bound {
  const char* sql;
  int distance;
};

constexpr int kFar = 1000;
constexpr Bound kBounds[] = {{"UNBOUNDED PRECEDING", -kFar},
                             {"3 PRECEDING", -3},
                             {"1 PRECEDING", -1},
                             {"CURRENT ROW", 0},
                             {"1 FOLLOWING", 1},
                             {"4 FOLLOWING", 4},
                             {"UNBOUNDED FOLLOWING", kFar}};

struct FrameForm {
  std::string sql;
  bool range;
  int start, end;
};

std::vector<FrameForm> all_frames(const Window& window) {
  std::vector<FrameForm> frames = {{"", true, -kFar, window.order == 0 ? kFar : 0}};
  for (const Bound& start : kBounds)
    for (const Bound& end : kBounds) {
      if (start.distance == kFar || end.distance == -kFar || start.distance > end.distance) continue;
      const std::string sql = fmt::format(" BETWEEN {} AND {}", start.sql, end.sql);
      frames.push_back({" ROWS" + sql, false, start.distance, end.distance});
      const auto has_offset = [](int distance) { return distance != 0 && std::abs(distance) != kFar; };
      if (!has_offset(start.distance) && !has_offset(end.distance))
        frames.push_back({" RANGE" + sql, true, start.distance, end.distance});
    }
  return frames;
}

// The rows of one partition in the window's order.
struct Partition {
  const Window& window;
  std::vector<Row> rows;

  Partition(const Window& window, const std::vector<Row>& all, const Row& member) : window(window) {
    for (const Row& row : all)
      if (!window.partitioned || values_equal(row[kPartition], member[kPartition])) rows.push_back(row);
    std::stable_sort(rows.begin(), rows.end(), [&](const Row& a, const Row& b) {
      return window.order != 0 && order_of(a, b) == -window.order;
    });
  }

  static int order_of(const Row& a, const Row& b) {
    const auto order = compare_values(a[kKey], b[kKey]);
    return order < 0 ? -1 : order > 0 ? 1 : 0;
  }
  bool peers(int a, int b) const { return window.order == 0 || order_of(rows[a], rows[b]) == 0; }

  std::vector<Row> frame_of(int position, const FrameForm& frame) const {
    std::vector<Row> seen;
    for (int i = 0; i < static_cast<int>(rows.size()); ++i) {
      const int distance = frame.range && peers(i, position) ? 0 : i - position;
      if (distance >= frame.start && distance <= frame.end) seen.push_back(rows[i]);
    }
    return seen;
  }
};

Value sum(const std::vector<Row>& rows, Column column, bool average) {
  int64_t whole = 0;
  double real = 0, count = 0;
  bool has_real = false;
  for (const Row& row : rows) {
    const Value& value = row[column];
    if (value.is_null()) continue;
    ++count;
    has_real |= value.tag() == ValueTag::Real;
    (value.tag() == ValueTag::Real ? real += value.as_real() : whole += value.as_integer());
  }
  if (count == 0) return Value();
  if (average) return Value::real((static_cast<double>(whole) + real) / count);
  return has_real ? Value::real(static_cast<double>(whole) + real) : Value::integer(whole);
}

Value extreme(const std::vector<Row>& rows, Column column, int side) {
  Value best;
  for (const Row& row : rows) {
    if (row[column].is_null()) continue;
    const auto order = compare_values(row[column], best);
    if (best.is_null() || (side < 0 ? order < 0 : order > 0)) best = row[column];
  }
  return best;
}

Value count(const std::vector<Row>& rows, Column column) {
  return Value::integer(std::ranges::count_if(rows, [&](const Row& row) { return !row[column].is_null(); }));
}

struct FrameFunction {
  const char* call;
  Value (*compute)(const std::vector<Row>& frame, Column column);
};

constexpr FrameFunction kFrameFunctions[] = {
    {"COUNT(*)", [](const auto& frame, Column) { return Value::integer(frame.size()); }},
    {"COUNT({})", count},
    {"SUM({})", [](const auto& frame, Column column) { return sum(frame, column, false); }},
    {"AVG({})", [](const auto& frame, Column column) { return sum(frame, column, true); }},
    {"MIN({})", [](const auto& frame, Column column) { return extreme(frame, column, -1); }},
    {"MAX({})", [](const auto& frame, Column column) { return extreme(frame, column, 1); }},
    {"FIRST_VALUE({})",
     [](const auto& frame, Column column) { return frame.empty() ? Value() : frame.front()[column]; }},
    {"LAST_VALUE({})",
     [](const auto& frame, Column column) { return frame.empty() ? Value() : frame.back()[column]; }},
};

// A row's partition, and its place there; equal rows stand in the order in which they came.
struct Place {
  Partition partition;
  int position = 0;

  Place(const Window& window, const std::vector<Row>& all, size_t row) : partition(window, all, all[row]) {
    for (size_t i = 0; i < all.size(); ++i) {
      if (window.partitioned && !values_equal(all[i][kPartition], all[row][kPartition])) continue;
      const int order = window.order * Partition::order_of(all[i], all[row]);
      position += order < 0 || (order == 0 && i < row);
    }
  }
};

std::vector<Place> places_of(const Window& window, const std::vector<Row>& rows) {
  std::vector<Place> places;
  for (size_t row = 0; row < rows.size(); ++row) places.emplace_back(window, rows, row);
  return places;
}

TEST(Windows, SeeTheRowsOfTheirFrame) {
  const std::vector<Row> rows = example_rows();
  for (const Window& window : kWindows) {
    const std::vector<Place> places = places_of(window, rows);
    for (const FrameForm& frame : all_frames(window)) {
      const std::string over = fmt::format(" OVER ({}{})", window.sql, frame.sql);
      std::string sql;
      for (const Column column : {kWhole, kReal, kMixed})
        for (const FrameFunction& function : kFrameFunctions)
          sql += (sql.empty() ? "SELECT " : ", ") +
                 fmt::format(fmt::runtime(function.call), kColumns[column].name) + over;
      const std::vector<Row> result = select(sql + " FROM t", rows).rows.to_rows();
      for (size_t row = 0; row < rows.size(); ++row) {
        const std::vector<Row> seen = places[row].partition.frame_of(places[row].position, frame);
        auto value = result[row].begin();
        for (const Column column : {kWhole, kReal, kMixed})
          for (const FrameFunction& function : kFrameFunctions)
            ASSERT_TRUE(values_identical(*value++, function.compute(seen, column)))
                << function.call << over << " of " << kColumns[column].name << ", row " << row;
      }
    }
  }
}

TEST(Windows, NumberRowsAndReadNeighbours) {
  const std::vector<Row> rows = example_rows();
  for (const Window& window : kWindows) {
    if (window.order == 0) continue;
    const std::string over = fmt::format(" OVER ({})", window.sql);
    std::string sql;
    for (const char* call :
         {"ROW_NUMBER()", "RANK()", "DENSE_RANK()", "NTILE(7)", "LAG(whole)", "LEAD(whole, k, -1)"})
      sql += (sql.empty() ? "SELECT " : ", ") + (call + over);
    const std::vector<Row> result = select(sql + " FROM t", rows).rows.to_rows();
    for (size_t row = 0; row < rows.size(); ++row) {
      const auto& [partition, position] = Place(window, rows, row);
      const int size = static_cast<int>(partition.rows.size());
      int rank = 1, dense_rank = 1;
      for (int i = 1; i <= position; ++i)
        if (!partition.peers(i - 1, i)) rank = i + 1, ++dense_rank;
      int bucket = 0;
      for (int last = -1; last < position; ++bucket) last += size / 7 + (bucket < size % 7);
      const Value lag = position == 0 ? Value() : partition.rows[position - 1][kWhole];
      const Value& distance = rows[row][kKey];
      Value lead;
      if (!distance.is_null()) {
        const int64_t target = position + distance.as_integer();
        lead = target < size ? partition.rows[target][kWhole] : Value::integer(-1);
      }
      const Row expected = {Value::integer(position + 1),
                            Value::integer(rank),
                            Value::integer(dense_rank),
                            Value::integer(bucket),
                            lag,
                            lead};
      EXPECT_TRUE(rows_equal(result[row], expected)) << window.sql << ", row " << row;
    }
  }
}

}  // namespace
}  // namespace vorlane
