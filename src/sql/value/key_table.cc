#include "sql/value/key_table.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <optional>
#include <utility>

#include "base/ascii.h"
#include "base/eager.h"
#include "base/filled_vector.h"
#include "base/hash.h"
#include "base/scratch.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

constexpr size_t kPrefetchAhead = 16;

// Each value goes into the hash of its row as one word, the same in every form of a column. That of NULL is
// 0, like those of what stands in its place in an array.

uint64_t word_of_integer(int64_t number) noexcept {
  return std::bit_cast<uint64_t>(static_cast<double>(number));
}

uint64_t word_of_real(double number) noexcept {
  return number == 0 || std::isnan(number) ? 0 : std::bit_cast<uint64_t>(number);
}

// All bytes of a text of up to 8, in a word that no other text of its length has.
inline uint64_t short_text_bits(std::string_view text) noexcept {
  const size_t size = text.size();
  if (size >= 4) {
    uint32_t front, back;
    std::memcpy(&front, text.data(), 4);
    std::memcpy(&back, text.data() + size - 4, 4);
    return uint64_t{front} << 32 | back;
  }
  const auto byte = [&](size_t i) { return uint64_t{static_cast<uint8_t>(text[i])}; };
  return size == 0 ? 0 : byte(0) << 16 | byte(size / 2) << 8 | byte(size - 1);
}

uint64_t word_of_bytes(std::string_view text) noexcept {
  return text.size() <= 8 ? short_text_bits(text) + text.size() : hash_bytes(text);
}

bool same_bytes(std::string_view a, std::string_view b) noexcept {
  return a.size() == b.size() && (a.size() <= 8 ? short_text_bits(a) == short_text_bits(b) : a == b);
}

uint64_t word_of_text(Collation collation, std::string_view text) noexcept {
  if (collation == Collation::Rtrim) return word_of_bytes(text.substr(0, text.find_last_not_of(' ') + 1));
  if (collation != Collation::NoCase) return word_of_bytes(text);
  uint64_t word = 0;
  for (const char byte : text) word = word * 0x100000001B3 + static_cast<uint8_t>(to_ascii_lower(byte));
  return word;
}

uint64_t word_of_value(Collation collation, const Value& value) {
  switch (form_of(value.tag())) {
    case Column::Numbers:
      return word_of_integer(value.as_integer());
    case Column::Reals:
      return word_of_real(value.as_real());
    case Column::Texts:
      return word_of_text(collation, value.as_text());
    case Column::Values:
      return hash_value(collation_key_value(collation, value));
    default:
      return 0;
  }
}

uint32_t add_to_hash(uint32_t hash, uint64_t word) noexcept { return combine_hash(hash, word) >> 32; }

void add_to_hashes(const Column& column, Collation collation, std::span<const uint16_t> rows,
                   uint32_t* hashes) {
  const auto add = [&](auto word_at) {
    for (size_t i = 0; i < rows.size(); ++i) hashes[i] = add_to_hash(hashes[i], word_at(rows[i]));
  };
  switch (column.form) {
    case Column::Numbers:
      return add([numbers = column.numbers()](size_t row) { return word_of_integer(numbers[row]); });
    case Column::Reals:
      return add([reals = column.reals()](size_t row) { return word_of_real(reals[row]); });
    case Column::Texts:
      if (collation == Collation::Binary)
        return add([texts = column.texts()](size_t row) { return word_of_bytes(texts[row]); });
      return add([&](size_t row) { return word_of_text(collation, column.texts()[row]); });
    case Column::Values:
      return add([&](size_t row) { return word_of_value(collation, column.values()[row]); });
    case Column::Nulls:
      return add([](size_t) { return uint64_t{0}; });
  }
}

// An INTERVAL, or an array that holds one at any depth. It can equal intervals that hash otherwise.
bool contains_interval(const Value& value) noexcept {
  if (value.tag() != ValueTag::Array) return value.tag() == ValueTag::Interval;
  return std::ranges::any_of(value.as_array(), contains_interval);
}

bool contains_nan(const Value& value) noexcept {
  if (value.tag() == ValueTag::Array) return std::ranges::any_of(value.as_array(), contains_nan);
  return value.tag() == ValueTag::Real && std::isnan(value.as_real());
}

bool same_values(const Value& a, const Value& b, Collation collation, KeyTable::Nan nan) {
  if (nan == KeyTable::Nan::EqualsItsSign || a.tag() == ValueTag::Text)
    return compare_values_collated(collation, a, b) == 0;
  if (!contains_interval(a)) return values_equal(a, b);
  return values_equal(collation_key_value(collation, a), collation_key_value(collation, b));
}

// The smallest and the largest of some whole numbers.
struct Range {
  int64_t low = std::numeric_limits<int64_t>::max();
  int64_t high = std::numeric_limits<int64_t>::min();

  void include(const Column& column, size_t row) noexcept {
    if (column.is_null(row)) return;
    low = std::min(low, column.numbers()[row]);
    high = std::max(high, column.numbers()[row]);
  }
  // Whether there are any, and no REAL equals two of them.
  bool is_exact() const noexcept {
    constexpr int64_t kExact = int64_t{1} << 52;
    return low <= high && low > -kExact && high < kExact;
  }
};

uint64_t distance(int64_t from, int64_t to) noexcept {
  return static_cast<uint64_t>(to) - static_cast<uint64_t>(from);
}

// The whole number of this type that a value equals.
std::optional<int64_t> as_whole_number(const Value& value, ValueTag type) noexcept {
  if (value.tag() == type) return value.as_integer();
  if (type != ValueTag::Integer || value.tag() != ValueTag::Real) return std::nullopt;
  const double real = value.as_real();
  if (real != std::trunc(real) || std::abs(real) >= 0x1p63) return std::nullopt;
  return static_cast<int64_t>(real);
}

size_t slots_for(size_t keys) noexcept { return keys + keys / 2 + 1; }

}  // namespace

Value collation_key_value(Collation collation, const Value& value) {
  if (value.tag() == ValueTag::Interval) return normalize_for_collation(Collation::IntervalLength, value);
  if (value.tag() != ValueTag::Array) return normalize_for_collation(collation, value);
  if (!contains_interval(value)) return value;
  std::vector<Value> elements;
  for (const Value& element : value.as_array())
    elements.push_back(collation_key_value(Collation::Binary, element));
  return Value::array(std::move(elements));
}

// Tells whether a row of one batch has the key of a row of some columns. How is decided once for each column.
class KeyTable::Comparer {
 public:
  template <class OtherColumn>
  Comparer(const KeyTable& table, Types types, const Batch& batch, OtherColumn other_column)
      : nan_(table.nan_), types_(types) {
    pairs_->clear();
    for (size_t i = 0; i < table.collations_.size(); ++i) {
      const Column &own = batch.columns[i], other = other_column(i);
      const bool is_plain = own.form == other.form && own.type == other.type && own.nulls == nullptr &&
                            other.nulls == nullptr &&
                            (own.form != Column::Texts || table.collations_[i] == Collation::Binary);
      pairs_->push_back({own, other, table.collations_[i], is_plain ? own.form : Column::Values});
    }
    all_ = *pairs_;
  }

  [[gnu::always_inline]] bool operator()(size_t row, size_t other_row) const {
    for (const Pair& pair : all_) {
      const bool is_same =
          pair.form == Column::Numbers ? pair.own.numbers()[row] == pair.other.numbers()[other_row]
          : pair.form == Column::Texts ? same_bytes(pair.own.texts()[row], pair.other.texts()[other_row])
                                       : same_in_any_form(pair, row, other_row);
      if (!is_same) return false;
    }
    return true;
  }

  // False for one with a NaN that equals nothing.
  bool equals_itself(size_t row) const {
    return nan_ == Nan::EqualsItsSign || std::ranges::none_of(all_, [row](const Pair& pair) {
             return (pair.own.form == Column::Reals || pair.own.form == Column::Values) &&
                    contains_nan(pair.own.at(row));
           });
  }

 private:
  struct Pair {
    Column own, other;
    Collation collation;
    Column::Form form;  // of both, where their arrays tell all; else Values
  };

  bool same_in_any_form(const Pair& pair, size_t row, size_t other_row) const {
    const auto& [own, other, collation, form] = pair;
    const bool is_null = own.is_null(row), other_is_null = other.is_null(other_row);
    if (is_null || other_is_null) return is_null == other_is_null;
    if (own.form == other.form && own.type == other.type) {
      if (own.form == Column::Numbers) return own.numbers()[row] == other.numbers()[other_row];
      if (own.form == Column::Reals && own.reals()[row] == other.reals()[other_row]) return true;
      if (own.form == Column::Texts)
        return compare_text_collated(collation, own.texts()[row], other.texts()[other_row]) == 0;
    }
    const Value value = own.at(row), other_value = other.at(other_row);
    if (types_ == Types::StayApart && value.tag() != other_value.tag()) return false;
    return same_values(value, other_value, collation, nan_);
  }

  const Nan nan_;
  const Types types_;
  Scratch<std::vector<Pair>> pairs_;
  std::span<const Pair> all_;
};

KeyTable::KeyTable(std::vector<Collation> collations, Nan nan, Types types)
    : collations_(std::move(collations)), nan_(nan), types_(types), keys_(collations_.size()) {}

std::span<const uint32_t> KeyTable::add(const Batch& batch, const CancelFlag* cancel) {
  poll_cancel(cancel);
  if (!has_room_for(batch) && !index_by_offset(batch, cancel))
    index_by_hash(size() + batch.rows.size(), cancel);
  new_.rows.clear();
  if (by_offset_.empty())
    add_by_hash(batch);
  else
    add_by_offset(batch);
  if (new_.rows.empty()) return numbers_;
  new_.size = batch.size;
  new_.columns.assign(batch.columns.begin(), batch.columns.begin() + std::ssize(collations_));
  keys_.append(new_);
  return numbers_;
}

void KeyTable::find(const Batch& batch, std::vector<uint32_t>& numbers) const {
  if (keys_.empty()) return numbers.assign(batch.rows.size(), kNoRow);
  if (by_offset_.empty()) return find_by_hash(batch, numbers);
  numbers.resize(batch.rows.size());
  const Column column = batch.columns[0];
  for (size_t i = 0; i < numbers.size(); ++i) numbers[i] = find_by_offset(column, batch.rows[i]);
}

bool KeyTable::contains(const Value& key) const {
  const Column column{Column::Values, ValueTag::Null, &key};
  if (!by_offset_.empty()) return find_by_offset(column, 0) != kNoRow;
  if (keys_.empty()) return false;
  const Column kept = keys_.column(0);
  const Collation collation = collations_.front();
  const uint32_t hash = add_to_hash(0, word_of_value(collation, key));
  for (size_t at = home_of(hash); slots_[at].number != kNoRow; at = (at + 1) & (slots_.size() - 1))
    if (slots_[at].hash == hash && same_values(key, kept.at(slots_[at].number), collation, nan_)) return true;
  return false;
}

size_t KeyTable::bytes() const noexcept {
  return keys_.bytes() + by_offset_.capacity() * sizeof(uint32_t) + slots_.capacity() * sizeof(Slot);
}

ColumnRows KeyTable::take_keys() {
  by_offset_ = LargeVector<uint32_t>();
  slots_ = LargeVector<Slot>();
  return std::exchange(keys_, ColumnRows(collations_.size()));
}

void KeyTable::clear() noexcept {
  keys_.clear();
  by_offset_.clear();
  slots_.clear();
}

bool KeyTable::has_room_for(const Batch& batch) const noexcept {
  if (by_offset_.empty()) return slots_for(size() + batch.rows.size()) <= slots_.size();
  const Column column = batch.columns[0];
  if (column.form != Column::Numbers || column.type != type_) return column.form == Column::Nulls;
  uint64_t farthest = 0;
  for (const uint16_t row : batch.rows)
    if (!column.is_null(row)) farthest = std::max(farthest, distance(lowest_, column.numbers()[row]));
  return farthest < by_offset_.size() - 1;
}

// For the keys that are there and those of the batch. False: they do not suit.
bool KeyTable::index_by_offset(const Batch& batch, const CancelFlag* cancel) {
  if (collations_.size() != 1) return false;
  const Column coming = batch.columns[0], kept = keys_.column(0);
  if (coming.form != Column::Numbers) return false;
  if (kept.form != Column::Nulls && (kept.form != Column::Numbers || kept.type != coming.type)) return false;

  Range range;
  for (const uint16_t row : batch.rows) range.include(coming, row);
  CancelTicker ticker(cancel);
  for (size_t row = 0; row < size(); ++row) {
    ticker.tick();
    range.include(kept, row);
  }
  if (!range.is_exact()) return false;
  // A small array may be nearly empty: more keys are likely to come, and it costs less than hashing them. But
  // few are hashed sooner than it is filled.
  constexpr uint64_t kSmall = unless_eager(1 << 18, 64);
  const uint64_t width = distance(range.low, range.high) + 1, count = size() + batch.rows.size();
  if (width > std::max(8 * count, std::min({16 * count * count, 1024 * count, kSmall}))) return false;

  // Room for what follows: keys that ascend or descend must not have it made again and again.
  const uint64_t below = !by_offset_.empty() && range.low < lowest_ ? width : width / 8;
  const uint64_t above = by_offset_.empty() ? width / 8 : width;
  slots_ = LargeVector<Slot>();
  by_offset_ = LargeVector<uint32_t>();
  by_offset_ = filled_vector<uint32_t>(below + width + above + 1, cancel);
  lowest_ = range.low - static_cast<int64_t>(below);
  type_ = coming.type;
  for (uint32_t row = 0; row < size(); ++row) {
    ticker.tick();
    (kept.is_null(row) ? by_offset_.back() : by_offset_[distance(lowest_, kept.numbers()[row])]) = row + 1;
  }
  return true;
}

// For so many keys.
void KeyTable::index_by_hash(size_t count, const CancelFlag* cancel) {
  const LargeVector<Slot> old =
      std::exchange(slots_, filled_vector<Slot>(std::bit_ceil(slots_for(count)), cancel));
  CancelTicker ticker(cancel);
  for (const Slot slot : old) {
    ticker.tick();
    if (slot.number != kNoRow) place(slot);
  }
  if (by_offset_.empty()) return;
  by_offset_ = LargeVector<uint32_t>();
  uint32_t number = 0;
  keys_.hand_to([&](Batch& keys) {
    ticker.poll();
    hash_rows(keys, numbers_);
    for (const uint32_t hash : numbers_) place({hash, number++});
    return true;
  });
}

void KeyTable::place(Slot slot) noexcept {
  size_t at = home_of(slot.hash);
  while (slots_[at].number != kNoRow) at = (at + 1) & (slots_.size() - 1);
  slots_[at] = slot;
}

void KeyTable::hash_rows(const Batch& batch, std::vector<uint32_t>& hashes) const {
  hashes.assign(batch.rows.size(), 0);
  for (size_t i = 0; i < collations_.size(); ++i)
    add_to_hashes(batch.columns[i], collations_[i], batch.rows, hashes.data());
}

void KeyTable::add_by_offset(const Batch& batch) {
  const Column column = batch.columns[0];
  const std::span<const uint16_t> rows = batch.rows;
  numbers_.resize(rows.size());
  const std::span<uint32_t> index = by_offset_, numbers = numbers_;
  const int64_t lowest = lowest_;
  const bool has_nulls = column.form == Column::Nulls || column.nulls != nullptr;
  auto next = static_cast<uint32_t>(size());
  for (size_t i = 0; i < rows.size(); ++i) {
    const uint16_t row = rows[i];
    uint32_t& place =
        has_nulls && column.is_null(row) ? index.back() : index[distance(lowest, column.numbers()[row])];
    if (place == 0) {
      place = ++next;
      new_.rows.push_back(row);
    }
    numbers[i] = place - 1;
  }
}

// Each number takes the place of its hash. The keys that are new stay in the batch until all rows are
// through.
void KeyTable::add_by_hash(const Batch& batch) {
  hash_rows(batch, numbers_);
  const Comparer is_kept(*this, types_, batch, [&](size_t i) { return keys_.column(i); });
  const Comparer is_in_batch(*this, types_, batch, [&](size_t i) { return batch.columns[i]; });
  const size_t kept = size(), mask = slots_.size() - 1, count = numbers_.size();
  for (size_t i = 0; i < count; ++i) {
    if (i + kPrefetchAhead < count) __builtin_prefetch(&slots_[home_of(numbers_[i + kPrefetchAhead])]);
    const uint16_t row = batch.rows[i];
    const uint32_t hash = numbers_[i];
    size_t at = home_of(hash);
    for (; slots_[at].number != kNoRow; at = (at + 1) & mask) {
      if (slots_[at].hash != hash) continue;
      const uint32_t number = slots_[at].number;
      if (number < kept ? is_kept(row, number) : is_in_batch(row, new_.rows[number - kept])) break;
    }
    numbers_[i] = slots_[at].number;
    if (numbers_[i] != kNoRow) continue;
    numbers_[i] = static_cast<uint32_t>(kept + new_.rows.size());
    new_.rows.push_back(row);
    if (is_kept.equals_itself(row)) slots_[at] = {hash, numbers_[i]};
  }
}

inline uint32_t KeyTable::find_by_offset(const Column& column, size_t row) const noexcept {
  if (column.is_null(row)) return by_offset_.back() - 1;
  const std::optional<int64_t> key = column.form == Column::Numbers && column.type == type_
                                         ? column.numbers()[row]
                                     : column.form == Column::Texts ? std::nullopt
                                                                    : as_whole_number(column.at(row), type_);
  if (!key || distance(lowest_, *key) >= by_offset_.size() - 1) return kNoRow;
  return by_offset_[distance(lowest_, *key)] - 1;
}

void KeyTable::find_by_hash(const Batch& batch, std::vector<uint32_t>& numbers) const {
  hash_rows(batch, numbers);
  const Comparer is_kept(*this, Types::Meet, batch, [&](size_t i) { return keys_.column(i); });
  const size_t mask = slots_.size() - 1, count = numbers.size();
  for (size_t i = 0; i < count; ++i) {
    if (i + kPrefetchAhead < count) __builtin_prefetch(&slots_[home_of(numbers[i + kPrefetchAhead])]);
    size_t at = home_of(numbers[i]);
    while (slots_[at].number != kNoRow &&
           !(slots_[at].hash == numbers[i] && is_kept(batch.rows[i], slots_[at].number)))
      at = (at + 1) & mask;
    numbers[i] = slots_[at].number;
  }
}

}  // namespace vorlane
