#include "sql/executor/subquery/subquery_results.h"

#include "sql/value/compare.h"

namespace vorlane {
namespace {

constexpr size_t kMostResults = 1 << 18;  // some 25 MB

}  // namespace

SubqueryResults::SubqueryResults(size_t values)
    : values_(std::vector(values, Collation::Binary), KeyTable::Nan::EqualsItsSign) {
  key_.select_all(1);
  key_.columns.resize(values);
}

SubqueryResults::Place* SubqueryResults::place_of(std::span<const Value> values) {
  if (values.empty()) return places_.empty() ? &places_.emplace_back() : &places_.front();
  // The table finds whole numbers without hashing, if they come as such.
  const int64_t number = values[0].tag() == ValueTag::Integer ? values[0].as_integer() : 0;
  for (size_t i = 0; i < values.size(); ++i) key_.columns[i] = {Column::Values, ValueTag::Null, &values[i]};
  if (values[0].tag() == ValueTag::Integer) key_.columns[0] = {Column::Numbers, ValueTag::Integer, &number};

  const uint32_t key = values_.add(key_).front();
  if (key == places_.size()) return &places_.emplace_back();
  for (size_t i = 0; i < values.size(); ++i)
    if (!values_identical(values_.keys().at(key, i), values[i])) return nullptr;
  return &places_[key];
}

SubqueryResults::Place* SubqueryResults::add_place(std::span<const Value> values) {
  const size_t known = places_.size();
  Place* const place = place_of(values);
  return places_.size() > known ? place : nullptr;
}

void SubqueryResults::make_room() {
  if (places_.size() < kMostResults) return;
  values_.clear();
  places_.clear();
}

}  // namespace vorlane
