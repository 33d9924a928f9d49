#include "sql/executor/window/functions.h"

#include <fmt/format.h>

#include <algorithm>

#include "sql/executor/window/frame_functions.h"
#include "sql/tree/functions.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

void row_number(const WindowPartition& partition) {
  for (size_t position = 0; position < partition.size(); ++position) {
    partition.ticker.tick();
    partition.set_number(position, position + 1);
  }
}

void require_order(const WindowPartition& partition, const char* function) {
  if (!partition.has_order) throw SqlError(SqlError::WindowFunctionRequiresOrderBy, function);
}

void rank(const WindowPartition& partition) {
  require_order(partition, "RANK");
  PeerWalk peers(partition);
  for (size_t position = 0; position < partition.size(); ++position) {
    partition.ticker.tick();
    partition.set_number(position, peers.at(position).begin + 1);
  }
}

void dense_rank(const WindowPartition& partition) {
  require_order(partition, "DENSE_RANK");
  PeerWalk peers(partition);
  size_t rank = 0;
  for (size_t position = 0; position < partition.size(); ++position) {
    partition.ticker.tick();
    if (peers.at(position).begin == position) ++rank;
    partition.set_number(position, rank);
  }
}

// The first argument that is not NULL says how many buckets there are; the rows before it are in none.
void ntile(const WindowPartition& partition) {
  size_t first = 0;
  while (first < partition.size() && partition.is_null(first)) ++first;
  if (first == partition.size()) return;
  const Value wanted = partition.argument(first);
  if (wanted.tag() != ValueTag::Integer || wanted.as_integer() <= 0)
    throw invalid_value("NTILE argument must be a positive integer");

  const size_t buckets = std::min<uint64_t>(wanted.as_integer(), partition.size());
  const size_t small = partition.size() / buckets;
  const size_t large_buckets = partition.size() % buckets;  // they come first and have one row more
  const size_t in_large = large_buckets * (small + 1);
  for (size_t position = first; position < partition.size(); ++position) {
    partition.ticker.tick();
    const size_t row = position - first;
    const size_t bucket = row < in_large ? row / (small + 1) : large_buckets + (row - in_large) / small;
    partition.set_result(position, Value::integer(static_cast<int64_t>(bucket + 1)));
  }
}

// The value of the row that lies `direction` times the second argument away, else the third argument.
template <int direction>
void neighbour(const WindowPartition& partition) {
  const size_t arguments = partition.arguments.size();
  for (size_t position = 0; position < partition.size(); ++position) {
    partition.ticker.tick();
    int64_t distance = 1;
    if (arguments > 1) {
      const Value offset = partition.argument(position, 1);
      if (offset.is_null()) continue;
      if (offset.tag() != ValueTag::Integer) throw type_mismatch("INTEGER", offset);
      distance = std::clamp(offset.as_integer(), -Frame::kUnbounded, Frame::kUnbounded);
    }
    const int64_t target = static_cast<int64_t>(position) + direction * distance;
    if (target >= 0 && target < static_cast<int64_t>(partition.size()))
      partition.set_result(position, partition.argument(target));
    else if (arguments > 2)
      partition.set_result(position, partition.argument(position, 2));
  }
}

constexpr WindowFunction kFunctions[] = {
    {"ROW_NUMBER", false, row_number, true},
    {"RANK", false, rank, true},
    {"DENSE_RANK", false, dense_rank, true},
    {"NTILE", false, ntile},
    {"LAG", false, neighbour<-1>},
    {"LEAD", false, neighbour<1>},
    {"FIRST_VALUE", true, first_value_of_frame},
    {"LAST_VALUE", true, last_value_of_frame},
    {"COUNT", true, count_of_frame},
    {"SUM", true, sum_of_frame},
    {"AVG", true, average_of_frame},
    {"MIN", true, minimum_of_frame},
    {"MAX", true, maximum_of_frame},
};

}  // namespace

const WindowFunction& find_window_function(std::string_view name, size_t arguments) {
  const FunctionTraits* const traits = find_function(name, FunctionKind::Window);
  if (traits == nullptr) refuse(fmt::format("window function: {}", name));
  if (!traits->arity.admits(arguments))
    throw SqlError(SqlError::Parse, fmt::format("invalid number of arguments for {}", name));
  const auto* const function = std::ranges::find(kFunctions, name, &WindowFunction::name);
  VORLANE_CHECK(function != std::end(kFunctions), "a window function has no code");
  return *function;
}

}  // namespace vorlane
