#include "sql/planner/key_match.h"

#include <algorithm>

#include "sql/encoding/key_codec.h"

namespace vorlane {
namespace {

using Conditions = std::span<const ColumnCondition>;

// Lists for several columns of a key multiply. Beyond this many keys the columns behind are read in full.
constexpr size_t kMostCombinedKeys = 1000;

class KeyMatcher {
 public:
  KeyMatcher(const TableSchema& table, Conditions conditions) : table_(table), conditions_(conditions) {}

  KeyMatch match(std::span<const KeyColumn> key) const {
    KeyMatch match;
    std::vector<std::string> prefixes(1);
    for (const KeyColumn& part : key) {
      const TableColumn& column = table_.columns[part.position];
      if (part.collation != column.collation) break;
      const auto values = find_values(column);
      if (!values || !extend(prefixes, *values)) {
        match.bounds = find_bounds(column);
        break;
      }
      if (values->size() == 1 && match.equal.size() == match.columns) match.equal.push_back(values->front());
      ++match.columns;
    }
    match.conditions = count_conditions(key, match);
    if (match.narrows()) match.ranges = make_ranges(std::move(prefixes), key, match);
    return match;
  }

 private:
  // The key of the row may repeat a column of an index.
  static size_t count_conditions(std::span<const KeyColumn> key, const KeyMatch& match) {
    size_t count = match.bounds.size();
    for (size_t part = 0; part < match.columns; ++part)
      count += std::ranges::count(key.first(part), key[part].position, &KeyColumn::position) == 0;
    return count;
  }

  // What the column can be: one value, the last that a comparison names, or those of the first list. Nothing
  // when no condition tells.
  std::optional<std::vector<Value>> find_values(const TableColumn& column) const {
    std::optional<std::vector<Value>> found;
    for (const ColumnCondition& condition : conditions_) {
      if (condition.column != column.position || condition.op != BinOp::Eq) continue;
      if (found && condition.values.size() != 1) break;
      std::vector<Value> values;
      for (const Value& value : condition.values)
        if (auto bound = find_key_bound(column, BinOp::Eq, value)) values.push_back(std::move(bound->value));
      if (values.size() == condition.values.size()) found = std::move(values);
    }
    return found;
  }

  std::vector<KeyBound> find_bounds(const TableColumn& column) const {
    std::vector<KeyBound> bounds;
    for (const ColumnCondition& condition : conditions_) {
      if (condition.column != column.position || condition.op == BinOp::Eq) continue;
      if (auto bound = find_key_bound(column, condition.op, condition.values.front()))
        bounds.push_back(*std::move(bound));
    }
    return bounds;
  }

  static bool extend(std::vector<std::string>& prefixes, const std::vector<Value>& values) {
    if (values.size() == 1) {
      for (std::string& prefix : prefixes) encode_key_value(values.front(), prefix);
      return true;
    }
    if (prefixes.size() > 1 && prefixes.size() * values.size() > kMostCombinedKeys) return false;
    std::vector<std::string> extended;
    extended.reserve(prefixes.size() * values.size());
    for (const std::string& prefix : prefixes)
      for (const Value& value : values) encode_key_value(value, extended.emplace_back(prefix));
    prefixes = std::move(extended);
    return true;
  }

  std::vector<KeyRange> make_ranges(std::vector<std::string> prefixes, std::span<const KeyColumn> key,
                                    const KeyMatch& match) const {
    if (prefixes.size() > 1) {
      std::ranges::sort(prefixes);
      prefixes.erase(std::unique(prefixes.begin(), prefixes.end()), prefixes.end());
    }
    std::vector<KeyRange> ranges;
    ranges.reserve(prefixes.size());
    for (std::string& prefix : prefixes) {
      if (match.bounds.empty()) {
        ranges.push_back(KeyRange::starting_with(std::move(prefix)));
      } else {
        const ValueTag type = table_.columns[key[match.columns].position].data_type.tag;
        append_key_ranges(prefix, type, match.bounds, ranges);
      }
    }
    return ranges;
  }

  const TableSchema& table_;
  const Conditions conditions_;
};

}  // namespace

KeyMatch match_key(const TableSchema& table, std::span<const KeyColumn> key,
                   std::span<const ColumnCondition> conditions) {
  return KeyMatcher(table, conditions).match(key);
}

}  // namespace vorlane
