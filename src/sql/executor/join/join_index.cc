#include "sql/executor/join/join_index.h"

#include <algorithm>
#include <iterator>
#include <numeric>
#include <ranges>
#include <utility>

#include "base/filled_vector.h"
#include "base/ordered_set.h"
#include "sql/eval/cast.h"
#include "sql/eval/comparison.h"
#include "sql/eval/membership.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// Kinds of values are the ConversionFamilies, and these.
constexpr uint16_t kHugeInteger = 1 << 8;  // several of them equal one REAL
constexpr uint16_t kArray = 1 << 9;        // `=` has its own rules for the elements

bool is_huge(int64_t number) noexcept { return number > kLargestExactReal || number < -kLargestExactReal; }

uint16_t kind_of(ValueTag type) noexcept { return type == ValueTag::Array ? kArray : family_of(type); }

uint16_t find_kinds(const Column& column, std::span<const uint16_t> rows) {
  uint16_t kinds = kind_of(column.type);
  if (column.type == ValueTag::Integer) {
    bool has_huge = false;
    for (const uint16_t place : rows) has_huge |= is_huge(column.numbers()[place]);
    if (has_huge) kinds |= kHugeInteger;
  } else if (column.form == Column::Values) {
    for (const uint16_t place : rows) {
      const Value& value = column.values()[place];
      kinds |= kind_of(value.tag());
      if (value.tag() == ValueTag::Integer && is_huge(value.as_integer())) kinds |= kHugeInteger;
    }
  }
  return kinds;
}

// The kinds among which a KeyTable does not find what equals a value of this type.
uint16_t kinds_missed_by(ValueTag type) noexcept {
  if (type == ValueTag::Array) return kArray;
  return convertible_families(type) | (type == ValueTag::Real ? kHugeInteger : 0);
}

uint16_t kinds_missed_by(const Column& column, std::span<const uint16_t> rows) {
  if (column.form != Column::Values) return kinds_missed_by(column.type);
  uint16_t kinds = 0;
  for (const uint16_t place : rows) kinds |= kinds_missed_by(column.values()[place].tag());
  return kinds;
}

// TRUE counts as 1, and the arrays have it so. Where the right side has numbers for truth values or the other
// way round, and not both, a key is found as soon as it is given the type of that side.
bool differs_in_type_only(const Column& column, uint16_t right_kinds) noexcept {
  if (column.form != Column::Numbers) return false;
  if (column.type == ValueTag::Boolean) return (right_kinds & kBooleanFamily) == 0;
  return column.type == ValueTag::Integer && right_kinds == kBooleanFamily;
}

// Of two values that are equal, one form is the same key.
void append_forms(const Value& value, ColumnBuffer& forms) {
  const ValueTag type = value.tag();
  if (type == ValueTag::Null) return;
  const bool is_whole = type == ValueTag::Integer || type == ValueTag::Boolean;
  forms.push_back(is_whole ? Value::real(static_cast<double>(value.as_integer())) : value);
  for (const ValueTag to : {ValueTag::Date, ValueTag::Time, ValueTag::Timestamp, ValueTag::Interval})
    if (type == ValueTag::Integer || type == ValueTag::Text ||
        (type == ValueTag::Date && to == ValueTag::Timestamp))
      if (auto converted = coerce_to(value, to)) forms.push_back(*std::move(converted));
}

Batch batch_of(const ColumnBuffer& column) {
  Batch batch{.columns = {column.view()}};
  batch.select_all(column.size());
  return batch;
}

std::vector<Collation> collations_of(std::span<const JoinKey> keys) {
  std::vector<Collation> collations;
  for (const JoinKey& key : keys) collations.push_back(key.collation);
  return collations;
}

}  // namespace

EntriesByKey::EntriesByKey(std::span<const uint32_t> key_of_entry, size_t keys, const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  begins_ = filled_vector<uint32_t>(keys + 1, cancel);
  for (const uint32_t key : key_of_entry) {
    ticker.tick();
    ++begins_[key];
  }
  // Each begins at its end, and is filled backward.
  std::partial_sum(begins_.begin(), begins_.end(), begins_.begin());
  entries_ = filled_vector<uint32_t>(key_of_entry.size(), cancel);
  for (auto entry = static_cast<uint32_t>(entries_.size()); entry-- > 0;) {
    ticker.tick();
    entries_[--begins_[key_of_entry[entry]]] = entry;
  }
}

JoinIndex::JoinIndex(BatchProducer right, std::vector<JoinKey> keys, const CancelFlag* cancel)
    : right_(std::move(right)),
      keys_(std::move(keys)),
      cancel_(cancel),
      table_(collations_of(keys_), KeyTable::Nan::EqualsNothing),
      kinds_(keys_.size()) {
  if (keys_.size() == 1) dense_ = DenseKeys::find(right_, keys_.front().right, cancel);
  LargeVector<uint32_t> key_of_row;  // empty while each key has the number of its row
  uint32_t rows = 0;
  Batch& right_keys = left_;
  right_([&](Batch& batch) {
    poll_cancel(cancel);
    take_keys(batch, &JoinKey::right, right_keys);
    for (size_t i = 0; i < keys_.size(); ++i) kinds_[i] |= find_kinds(right_keys.columns[i], batch.rows);
    const std::span<const uint32_t> numbers = number_right_keys(right_keys);
    const uint32_t first = std::exchange(rows, rows + static_cast<uint32_t>(numbers.size()));
    if (key_of_row.empty() && std::ranges::equal(numbers, std::views::iota(first, rows))) return true;
    while (key_of_row.size() < first) key_of_row.push_back(static_cast<uint32_t>(key_of_row.size()));
    key_of_row.insert(key_of_row.end(), numbers.begin(), numbers.end());
    return true;
  });
  if (!key_of_row.empty())
    rows_ = EntriesByKey(key_of_row, dense_ ? dense_->count() + 1 : table_.size(), cancel);
}

// NULL gets a number too, which no left row will.
std::span<const uint32_t> JoinIndex::number_right_keys(const Batch& keys) {
  if (!dense_) return table_.add(keys, cancel_);
  dense_->number(keys.columns.front(), keys.rows, dense_->count(), found_);
  return found_;
}

void JoinIndex::take_keys(const Batch& batch, uint32_t JoinKey::* side, Batch& keys) const {
  keys.size = batch.size;
  keys.rows = batch.rows;
  keys.columns.clear();
  for (const JoinKey& key : keys_) keys.columns.push_back(batch.columns[key.*side]);
}

void JoinIndex::look_up(const Batch& left) {
  take_keys(left, &JoinKey::left, left_);
  look_up_keys();
}

void JoinIndex::look_up(std::span<const Value> left) {
  left_.select_all(1);
  left_.columns.clear();
  numbers_.resize(keys_.size());
  for (size_t i = 0; i < keys_.size(); ++i) {
    const Value& value = left[keys_[i].left];
    const bool is_whole = form_of(value.tag()) == Column::Numbers;
    if (is_whole) numbers_[i] = value.as_integer();
    left_.columns.push_back(is_whole ? Column{Column::Numbers, value.tag(), &numbers_[i]}
                                     : Column{Column::Values, ValueTag::Null, &value});
  }
  look_up_keys();
}

void JoinIndex::look_up_keys() {
  converts_ = false;
  for (size_t i = 0; i < keys_.size(); ++i) {
    const Column& column = left_.columns[i];
    const bool misses =
        !differs_in_type_only(column, kinds_[i]) && (kinds_missed_by(column, left_.rows) & kinds_[i]) != 0;
    converts_ |= misses || ((kinds_[i] & kRealFamily) != 0 && (kinds_[i] & kHugeInteger) != 0);
  }
  if (converts_) return;
  for (size_t i = 0; i < keys_.size(); ++i)
    if (Column& column = left_.columns[i]; differs_in_type_only(column, kinds_[i]))
      column.type = column.type == ValueTag::Boolean ? ValueTag::Integer : ValueTag::Boolean;
  if (dense_) return dense_->number(left_.columns.front(), left_.rows, kNoRow, found_);
  table_.find(left_, found_);
  for (const Column& column : left_.columns) {
    if (column.form < Column::Values && column.nulls == nullptr) continue;
    for (size_t nth = 0; nth < left_.rows.size(); ++nth)
      if (column.is_null(left_.rows[nth])) found_[nth] = kNoRow;
  }
}

void JoinIndex::index_conversions() {
  Conversions made{ColumnRows(keys_.size()),
                   KeyTable({keys_.front().collation}, KeyTable::Nan::EqualsNothing)};
  Batch keys;
  right_([&](Batch& batch) {
    take_keys(batch, &JoinKey::right, keys);
    made.keys.append(keys);
    return true;
  });
  std::vector<uint32_t> form_of_entry;
  ColumnBuffer forms;
  CancelTicker ticker(cancel_);
  for (uint32_t row = 0; row < made.keys.size(); ++row) {
    ticker.tick();
    forms.clear();
    append_forms(made.keys.at(row, 0), forms);
    if (forms.size() == 0) continue;
    for (const uint32_t form : made.forms.add(batch_of(forms), cancel_)) {
      form_of_entry.push_back(form);
      made.row_of_entry.push_back(row);
    }
  }
  made.entries = EntriesByKey(form_of_entry, made.forms.size(), cancel_);
  conversions_.emplace(std::move(made));
}

std::span<const uint32_t> JoinIndex::find_converted(size_t nth) {
  if (!conversions_) index_conversions();
  const size_t place = left_.rows[nth];
  ColumnBuffer forms;
  append_forms(left_.columns.front().at(place), forms);
  std::vector<uint32_t> numbers;
  if (forms.size() > 0) conversions_->forms.find(batch_of(forms), numbers);

  found_.clear();
  CancelTicker ticker(cancel_);
  for (const uint32_t& form : numbers)
    for (const uint32_t entry : conversions_->entries[form]) {
      ticker.tick();
      const uint32_t row = conversions_->row_of_entry[entry];
      if (equals(row, place)) found_.push_back(row);
    }
  make_ordered_set(found_);
  return found_;
}

bool JoinIndex::equals(uint32_t row, size_t place) const {
  for (size_t i = 0; i < keys_.size(); ++i)
    if (!eval_equals_collated(left_.columns[i].at(place), conversions_->keys.at(row, i), keys_[i].collation))
      return false;
  return true;
}

JoinIndexes::JoinIndexes(const BatchProducer& right, std::vector<std::vector<JoinKey>> look_ups,
                         const CancelFlag* cancel) {
  indexes_.reserve(look_ups.size());
  for (std::vector<JoinKey>& keys : look_ups) indexes_.emplace_back(right, std::move(keys), cancel);
}

void JoinIndexes::look_up(const Batch& left) {
  for (JoinIndex& index : indexes_) index.look_up(left);
}

std::span<const uint32_t> JoinIndexes::find(std::span<const Value> left) {
  for (JoinIndex& index : indexes_) index.look_up(left);
  return partners(0);
}

std::span<const uint32_t> JoinIndexes::unite_partners(size_t nth) {
  united_.clear();
  for (JoinIndex& index : indexes_) {
    scratch_.clear();
    std::ranges::set_union(united_, index.partners(nth), std::back_inserter(scratch_));
    united_.swap(scratch_);
  }
  return united_;
}

size_t JoinIndexes::bytes() const noexcept {
  size_t bytes = 0;
  for (const JoinIndex& index : indexes_) bytes += index.bytes();
  return bytes;
}

}  // namespace vorlane
