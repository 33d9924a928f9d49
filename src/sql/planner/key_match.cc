#include "sql/planner/key_match.h"

#include <algorithm>
#include <functional>
#include <ranges>

#include "base/huge_pages.h"
#include "base/sort.h"
#include "sql/encoding/key_codec.h"

namespace vorlane {
namespace {

using Conditions = std::span<const ColumnCondition>;

// Numbers are sorted ten times as fast as the keys that are made of them.
void sort_if_integers(std::vector<Value>& values, const CancelFlag* cancel) {
  std::vector<int64_t> numbers;
  reserve_huge_pages(numbers, values.size());
  CancelTicker ticker(cancel);
  for (const Value& value : values) {
    ticker.tick();
    if (value.tag() != ValueTag::Integer) return;
    numbers.push_back(value.as_integer());
  }
  stable_sort(numbers, std::less(), cancel);
  for (size_t i = 0; i < numbers.size(); ++i) {
    ticker.tick();
    values[i] = Value::integer(numbers[i]);
  }
}

// The shortest list of which all members can be looked up, as keys have them. One value is a list, too. Of
// several equally short ones the last counts, as EXPLAIN shows it.
std::optional<std::vector<Value>> find_list(const TableColumn& column, Conditions conditions,
                                            const CancelFlag* cancel) {
  std::vector<const ColumnCondition*> lists;
  for (const ColumnCondition& condition : conditions | std::views::reverse)
    if (condition.column == column.position && condition.op == BinOp::Eq) lists.push_back(&condition);
  std::ranges::stable_sort(lists, {}, [](const ColumnCondition* list) { return list->values().size(); });
  CancelTicker ticker(cancel);
  for (const ColumnCondition* list : lists) {
    if (list->asks_for_null()) return std::vector<Value>(1);
    std::vector<Value> values;
    reserve_huge_pages(values, list->values().size());
    for (const Value& value : list->values()) {
      ticker.tick();
      if (auto bound = find_key_bound(column, BinOp::Eq, value)) values.push_back(std::move(bound->value));
    }
    if (values.size() == list->values().size()) return values;
  }
  return std::nullopt;
}

// Adds what the column can be. False when no condition tells, or that makes too many keys.
bool add_values(const TableColumn& column, Conditions conditions, KeyMatch& match, const CancelFlag* cancel) {
  auto list = find_list(column, conditions, cancel);
  if (!list) return false;
  if (list->size() == 1 && match.lists.empty()) {
    match.equal.push_back(std::move(list->front()));
    return true;
  }
  size_t keys = 1;
  for (const std::vector<Value>& earlier : match.lists) keys *= earlier.size();
  if (keys > 1 && list->size() > 1 && keys * list->size() > kMostCombinedKeys) return false;
  sort_if_integers(match.lists.emplace_back(*std::move(list)), cancel);
  return true;
}

void add_bounds(const TableColumn& column, Conditions conditions, KeyMatch& match) {
  match.bounded_type = column.data_type.tag;
  for (const ColumnCondition& condition : conditions) {
    if (condition.column != column.position || condition.op == BinOp::Eq) continue;
    if (condition.asks_for_null())
      match.bounds.push_back({condition.op, Value()});
    else if (auto bound = find_key_bound(column, condition.op, condition.values().front()))
      match.bounds.push_back(*std::move(bound));
  }
}

// Each beginning of a key that the lists make of this one, ascending.
std::vector<std::string> combine(std::string start, std::span<const std::vector<Value>> lists,
                                 const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  std::vector<std::string> prefixes{std::move(start)};
  for (const std::vector<Value>& list : lists) {
    std::vector<std::string> extended;
    reserve_huge_pages(extended, prefixes.size() * list.size());
    for (const std::string& prefix : prefixes)
      for (const Value& value : list) {
        ticker.tick();
        encode_key_value(value, extended.emplace_back(prefix));
      }
    prefixes = std::move(extended);
  }
  const auto less = [&](const std::string& a, const std::string& b) {
    ticker.tick();
    return a < b;
  };
  if (!std::ranges::is_sorted(prefixes, less)) stable_sort_by_moving(prefixes, std::less(), cancel);
  prefixes.erase(std::unique(prefixes.begin(), prefixes.end(), std::not_fn(less)), prefixes.end());
  return prefixes;
}

}  // namespace

std::vector<KeyRange> KeyMatch::ranges(const CancelFlag* cancel) const {
  if (!narrows()) return std::vector<KeyRange>(1);
  std::vector<KeyRange> found;
  const auto add = [&](std::string prefix) {
    if (bounds.empty())
      found.push_back(KeyRange::starting_with(std::move(prefix)));
    else
      append_key_ranges(prefix, bounded_type, bounds, found);
  };
  if (lists.empty()) {
    add(encode_key_tuple(equal));
    return found;
  }
  std::vector<std::string> prefixes = combine(encode_key_tuple(equal), lists, cancel);
  reserve_huge_pages(found, prefixes.size());
  CancelTicker ticker(cancel);
  for (std::string& prefix : prefixes) {
    ticker.tick();
    add(std::move(prefix));
  }
  return found;
}

KeyMatch match_key(const TreeKeys& keys, std::span<const ColumnPosition> key, Conditions conditions,
                   const CancelFlag* cancel) {
  KeyMatch match;
  for (size_t part = 0; part < key.size(); ++part) {
    const TableColumn& column = keys.column(key[part]);
    if (!add_values(column, conditions, match, cancel)) {
      add_bounds(column, conditions, match);
      break;
    }
    // The key of the row may repeat a column of an index.
    match.conditions += std::ranges::count(key.first(part), key[part]) == 0;
  }
  match.conditions += match.bounds.size();
  return match;
}

}  // namespace vorlane
