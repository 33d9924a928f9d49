#include "sql/planner/steady_way.h"

#include <algorithm>
#include <utility>

#include "sql/encoding/key_codec.h"

namespace vorlane {

// Whether a partial index has the rows may depend on the values.
bool SteadyWay::may_serve(const WhereParts& where) {
  const std::vector<IndexDef>& indexes = where.keys.table().indexes;
  const auto is_equality = [](const ColumnTest& test) {
    return test.op == BinOp::Eq && test.constant != nullptr;
  };
  const auto is_partial = [](const IndexDef& index) { return index.predicate.has_value(); };
  return !indexes.empty() && std::ranges::none_of(indexes, is_partial) &&
         where.tests.size() == where.conjuncts.size() && std::ranges::all_of(where.tests, is_equality);
}

std::optional<Row> SteadyWay::find_values(const WhereParts& where, const StatementContext& context) {
  Row values;
  values.reserve(where.tests.size());
  for (const ColumnTest& test : where.tests) {
    const TableColumn& column = where.keys.column(test.column);
    const auto value = constant_value(*test.constant, context);
    if (!value || value->tag() != column.data_type.tag) return std::nullopt;
    auto bound = find_key_bound(column, BinOp::Eq, *value);
    if (!bound) return std::nullopt;
    values.push_back(std::move(bound->value));
  }
  return values;
}

std::unique_ptr<const SteadyWay> SteadyWay::find(const BoundRead& bound, const WhereParts& where,
                                                 const ColumnOrder& first_by) {
  const AccessPath& first = bound.path;
  if (first.kind != AccessPath::IndexScan || first.keeps_key_order || first.ordering_index != nullptr ||
      !leads_to_hits_only(first))
    return nullptr;
  auto way = std::make_unique<SteadyWay>();
  BoundRead& read = way->read_;
  read.path = first;
  read.direction = bound.direction;
  read.comes_in_order = bound.comes_in_order;
  read.ordering_key_columns = bound.ordering_key_columns;
  if (const auto& ordered = bound.ordered_path) {
    // By another index there may be more to look up.
    if (ordered->path.index != first.index || ordered->ties != OrderedPath::InOrder || first_by.nulls_last)
      return nullptr;
    read.path = ordered->path;
    read.direction = first_by.direction;
    read.comes_in_order = true;
    read.ordering_key_columns = where.keys.table().primary_key.size();
  }

  const std::vector<ColumnPosition>& columns = where.keys.of_index(*first.index).columns;
  for (size_t part = 0; part < read.path.equal.size(); ++part)
    way->equal_.push_back(std::ranges::find(where.tests, columns[part], &ColumnTest::column) -
                          where.tests.begin());
  const size_t known = encode_key_tuple(std::exchange(read.path.equal, {})).size();
  const KeyRange range = std::exchange(read.path.ranges, {}).front();
  way->rest_ = {range.begin.substr(known), range.end.substr(known)};
  return way;
}

BoundRead SteadyWay::follow(std::span<const Value> values) const {
  BoundRead read = read_;
  for (const size_t value : equal_) read.path.equal.push_back(values[value]);
  const std::string key = encode_key_tuple(read.path.equal);
  read.path.ranges.push_back({key + rest_.begin, key + rest_.end});
  return read;
}

}  // namespace vorlane
