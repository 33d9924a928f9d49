#include "sql/planner/steady_way.h"

#include <algorithm>
#include <utility>

#include "sql/encoding/key_codec.h"

namespace vorlane {

// Whether a partial index has the rows may depend on the values.
bool SteadyWay::may_serve(const WhereParts& where) {
  const auto compares = [](const ColumnTest& test) { return test.constant != nullptr; };
  const auto is_partial = [](const IndexDef& index) { return index.predicate.has_value(); };
  return std::ranges::none_of(where.keys.table().indexes, is_partial) &&
         where.tests.size() == where.conjuncts.size() && std::ranges::all_of(where.tests, compares);
}

std::optional<SteadyWay::Values> SteadyWay::find_values(const WhereParts& where,
                                                        const StatementContext& context) {
  Values values;
  values.reserve(where.tests.size());
  for (const ColumnTest& test : where.tests) {
    const TableColumn& column = where.keys.column(test.column);
    const auto value = constant_value(*test.constant, context);
    if (!value || (value->tag() != column.data_type.tag && !test.constant->as<LiteralExpr>()))
      return std::nullopt;
    auto bound = find_key_bound(column, test.op, *value);
    if (!bound) return std::nullopt;
    values.push_back(*std::move(bound));
  }
  return values;
}

std::unique_ptr<const SteadyWay> SteadyWay::find(const BoundRead& bound, const WhereParts& where,
                                                 const Values& values, const ColumnOrder& first_by) {
  const auto& ordered = bound.ordered_path;
  const AccessPath& path = ordered ? ordered->path : bound.path;
  if (path.keeps_key_order || path.ordering_index != nullptr || !leads_to_hits_only(path)) return nullptr;
  auto way = std::make_unique<SteadyWay>();
  BoundRead& read = way->read_;
  read.path = path;
  read.direction = bound.direction;
  read.comes_in_order = bound.comes_in_order;
  read.ordering_key_columns = bound.ordering_key_columns;
  if (ordered) {
    if (ordered->ties != OrderedPath::InOrder || first_by.nulls_last) return nullptr;
    read.direction = first_by.direction;
    read.comes_in_order = true;
    read.ordering_key_columns = where.keys.table().primary_key.size();
  }

  const std::vector<KeyRange> ranges = std::exchange(read.path.ranges, {});
  const size_t equal = std::exchange(read.path.equal, {}).size();
  const std::span<const ColumnPosition> columns =
      path.index != nullptr ? where.keys.of_index(*path.index).entry_columns() : where.keys.primary();
  const auto numbers_of = [&](size_t part, std::vector<size_t>& numbers) {
    for (size_t test = 0; test < where.tests.size() && part < columns.size(); ++test)
      if (where.tests[test].column == columns[part]) numbers.push_back(test);
  };
  for (size_t part = 0; part < equal; ++part) numbers_of(part, way->equal_);
  numbers_of(equal, way->bounds_);
  if (ranges.size() != 1 || way->equal_.size() != equal) return nullptr;
  if (way->bounds_.empty()) {
    const size_t known = way->follow(values).path.ranges.front().begin.size();
    way->rest_ = {ranges.front().begin.substr(known), ranges.front().end.substr(known)};
  } else {
    way->bounded_type_ = where.keys.column(columns[equal]).data_type.tag;
  }
  return way->follow(values).path.ranges == ranges ? std::move(way) : nullptr;
}

BoundRead SteadyWay::follow(const Values& values) const {
  BoundRead read = read_;
  AccessPath& path = read.path;
  for (const size_t value : equal_) path.equal.push_back(values[value].value);
  const std::string key = encode_key_tuple(path.equal);
  path.bounds.clear();
  for (const size_t value : bounds_) path.bounds.push_back(values[value]);
  if (bounds_.empty())
    path.ranges.push_back({key + rest_.begin, key + rest_.end});
  else
    append_key_ranges(key, bounded_type_, path.bounds, path.ranges);
  return read;
}

}  // namespace vorlane
