#include "sql/value/value_set.h"

#include <algorithm>
#include <bit>

#include "base/cancel.h"
#include "base/filled_vector.h"
#include "base/scratch.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

constexpr size_t kMostBitsForMember = 64;

ValueSet::IntegerBits make_bits(std::span<const int64_t> members, const CancelFlag* cancel) {
  const auto [least, greatest] = std::ranges::minmax(members);
  const uint64_t span = static_cast<uint64_t>(greatest) - least;
  const uint64_t mask = std::bit_ceil(std::min<uint64_t>(span, members.size() * kMostBitsForMember) + 1) - 1;
  LargeVector<uint64_t> words = filled_vector<uint64_t>(mask / 64 + 1, cancel);
  CancelTicker ticker(cancel);
  for (const int64_t member : members) {
    ticker.tick();
    const uint64_t bit = (static_cast<uint64_t>(member) - least) & mask;
    words[bit / 64] |= uint64_t{1} << bit % 64;
  }
  return {least, span, mask, std::move(words)};
}

KeyTable under_collation(const ColumnRows& keys, Collation collation, const CancelFlag* cancel) {
  KeyTable table({collation}, KeyTable::Nan::EqualsNothing);
  keys.hand_to([&](Batch& batch) {
    table.add(batch, cancel);
    return true;
  });
  return table;
}

}  // namespace

ValueSet::ValueSet(std::span<const Value> values, const CancelFlag* cancel) {
  ColumnBuffer column;  // whole numbers are found faster when they come as such
  Scratch<Batch> batch;
  for (size_t first = 0; first < values.size(); first += kBatchSize) {
    batch->select_all(std::min(kBatchSize, values.size() - first));
    column.clear();
    column.append({Column::Values, ValueTag::Null, &values[first]}, batch->size);
    batch->columns.assign(1, column.view());
    add(*batch, cancel);
  }
}

void ValueSet::add(Batch& batch, const CancelFlag* cancel) {
  const Column column = batch.columns.front();
  has_null_ |= std::erase_if(batch.rows, [&](uint16_t place) { return column.is_null(place); }) > 0;
  if (!batch.rows.empty()) table_.add(batch, cancel);
}

const KeyTable& ValueSet::table(Collation collation, const CancelFlag* cancel) const {
  if (collation != Collation::NoCase && collation != Collation::Rtrim) return table_;
  MadeOnce<KeyTable>& made = collation == Collation::NoCase ? without_case_ : without_spaces_;
  made.once.run([&] { made.thing = under_collation(table_.keys(), collation, cancel); });
  return *made.thing;
}

bool ValueSet::contains(const Value& value, Collation collation, const CancelFlag* cancel) const {
  return (value.tag() == ValueTag::Text ? table(collation, cancel) : table_).contains(value);
}

const ValueSet::IntegerBits* ValueSet::integer_bits(const CancelFlag* cancel) const {
  if (members().type != ValueTag::Integer) return nullptr;
  bits_.once.run([&] { bits_.thing = make_bits({members().numbers(), size()}, cancel); });
  return &*bits_.thing;
}

bool ValueSet::operator==(const ValueSet& other) const {
  if (size() != other.size() || has_null_ != other.has_null_) return false;
  for (size_t i = 0; i < size(); ++i)
    if (!values_identical(members().at(i), other.members().at(i))) return false;
  return true;
}

}  // namespace vorlane
