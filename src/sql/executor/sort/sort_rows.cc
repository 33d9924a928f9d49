#include "sql/executor/sort/sort_rows.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>
#include <optional>

#include "base/sort.h"
#include "base/text_rank.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

// The order of a single key as numbers, so that sorting compares no values. Texts are compared by their first
// bytes behind the beginning that all of them share; where those are equal the values must tell.
struct RankedRow {
  uint64_t rank;
  uint32_t row;
  uint8_t group;  // NULLs stand before or behind all others
};

constexpr uint64_t kSign = uint64_t{1} << 63;

uint64_t rank_of_real(double value) noexcept {
  if (std::isnan(value)) return std::signbit(value) ? 0 : UINT64_MAX;
  const auto bits = std::bit_cast<uint64_t>(value == 0 ? 0.0 : value);
  return (bits & kSign) != 0 ? ~bits : bits | kSign;
}

bool has_exact_rank(ValueTag tag) noexcept {
  switch (tag) {
    case ValueTag::Integer:
    case ValueTag::Real:
    case ValueTag::Boolean:
    case ValueTag::Time:
    case ValueTag::Date:
    case ValueTag::Timestamp:
      return true;
    default:
      return false;
  }
}

// How many bytes all texts among the values of a key begin with.
size_t common_beginning(const SortView& values, size_t key) noexcept {
  std::optional<std::string_view> common;
  for (size_t row = 0; row < values.rows() && common != ""; ++row) {
    const Value& value = values.value(row, key);
    if (value.is_null()) continue;
    if (value.tag() != ValueTag::Text) return 0;
    const std::string_view text = value.as_text();
    common = text.substr(0, std::ranges::mismatch(text, common.value_or(text)).in1 - text.begin());
  }
  return common.value_or("").size();
}

uint64_t rank_of(const Value& value, size_t common_bytes) noexcept {
  if (value.tag() == ValueTag::Real) return rank_of_real(value.as_real());
  if (value.tag() == ValueTag::Text) return text_rank(value.as_text().view().substr(common_bytes));
  const int64_t number = value.tag() == ValueTag::Date ? value.as_date() : value.as_integer();
  return static_cast<uint64_t>(number) ^ kSign;
}

// Rows with their ranks by one key.
struct RankedRows {
  std::vector<RankedRow> rows;
  bool exact = true;  // rows of the same rank are equal

  // In this order. Nothing when the values are not all of one kind that has ranks.
  static std::optional<RankedRows> of(const SortView& values, size_t key_number,
                                      std::span<const uint32_t> order) {
    const SortKey& key = values.keys()[key_number];
    RankedRows ranked;
    ranked.rows.reserve(order.size());
    const size_t common_bytes = common_beginning(values, key_number);
    ValueTag tag = ValueTag::Null;
    for (const uint32_t row : order) {
      const Value& value = values.value(row, key_number);
      if (value.is_null()) {
        ranked.rows.push_back({0, row, static_cast<uint8_t>(key.nulls_first ? 0 : 2)});
        continue;
      }
      if (tag == ValueTag::Null) tag = value.tag();
      ranked.exact = has_exact_rank(tag);
      const bool has_rank = ranked.exact || (tag == ValueTag::Text && key.collation == Collation::Binary);
      if (value.tag() != tag || !has_rank) return std::nullopt;
      const uint64_t rank = rank_of(value, common_bytes);
      ranked.rows.push_back({key.descending ? ~rank : rank, row, 1});
    }
    return ranked;
  }
};

// Sorts the items and keeps the first `limit`. A small limit never sorts more than a few times as many items
// at once.
template <class T, class Less>
void sort_first(std::vector<T>& items, uint64_t limit, Less less, const CancelFlag* cancel) {
  constexpr size_t kBatch = 4096;
  if (limit > items.size() / 4 || items.size() <= kBatch) {
    stable_sort(items, less, cancel);
    items.resize(std::min<uint64_t>(limit, items.size()));
    return;
  }
  CancelTicker ticker(cancel);
  const size_t room = std::max<size_t>(kBatch, 2 * limit);
  std::vector<T> best;
  best.reserve(room);
  std::optional<T> last;  // of the first `limit` so far: what does not come before it cannot get in
  const auto cut = [&] {
    stable_sort(best, less, cancel);
    best.resize(std::min<uint64_t>(limit, best.size()));
    if (best.size() == limit && limit > 0) last = best.back();
  };
  for (const T& item : items) {
    ticker.tick();
    if (last && !less(item, *last)) continue;
    if (best.size() == room) {
      cut();
      if (last && !less(item, *last)) continue;
    }
    best.push_back(item);
  }
  cut();
  items = std::move(best);
}

// Sorts by one key after the other, the last one first: each keeps the order of the rows that it holds equal.
// Nothing when some key has no ranks.
std::optional<std::vector<uint32_t>> sorted_by_ranks(const SortView& values, std::vector<uint32_t> order,
                                                     uint64_t limit, const CancelFlag* cancel) {
  for (size_t key = values.keys().size(); key-- > 0;) {
    auto ranked = RankedRows::of(values, key, order);
    if (!ranked) return std::nullopt;
    const auto less = [&, exact = ranked->exact](const RankedRow& a, const RankedRow& b) {
      if (a.group != b.group) return a.group < b.group;
      if (a.rank != b.rank) return a.rank < b.rank;
      return !exact && a.group == 1 &&
             compare_by_key(values.keys()[key], values.value(a.row, key), values.value(b.row, key)) < 0;
    };
    if (limit >= order.size() && std::ranges::is_sorted(ranked->rows, less)) continue;
    sort_first(ranked->rows, limit, less, cancel);
    order.clear();
    for (const RankedRow& row : ranked->rows) order.push_back(row.row);
  }
  return order;
}

}  // namespace

std::weak_ordering compare_by_key(const SortKey& key, const Value& a, const Value& b) noexcept {
  if (a.is_null() || b.is_null()) {
    if (a.is_null() && b.is_null()) return std::weak_ordering::equivalent;
    return a.is_null() == key.nulls_first ? std::weak_ordering::less : std::weak_ordering::greater;
  }
  const std::weak_ordering order = compare_values_collated(key.collation, a, b);
  return key.descending ? 0 <=> order : order;
}

SortValues SortValues::take(std::span<const uint32_t> rows) {
  SortValues taken(keys_, rows.size());
  for (const uint32_t row : rows)
    for (Value& value : of_row(row)) taken.push_back(std::move(value));
  return taken;
}

bool SortView::less(size_t a, size_t b) const noexcept {
  for (size_t i = 0; i < keys_.size(); ++i)
    if (const auto order = compare_by_key(keys_[i], value(a, i), value(b, i)); order != 0) return order < 0;
  return false;
}

bool SortView::equal(size_t a, size_t b, size_t begin, size_t end) const noexcept {
  for (size_t i = begin; i < end; ++i)
    if (compare_values_collated(keys_[i].collation, value(a, i), value(b, i)) != 0) return false;
  return true;
}

std::vector<uint32_t> sorted_rows(const SortView& values, uint64_t limit, const CancelFlag* cancel) {
  std::vector<uint32_t> order(values.rows());
  std::iota(order.begin(), order.end(), 0U);
  // Only the last sort may drop rows.
  if (values.keys().size() == 1 || limit >= order.size())
    if (auto sorted = sorted_by_ranks(values, order, limit, cancel)) return std::move(*sorted);
  const auto less = [&](uint32_t a, uint32_t b) { return values.less(a, b); };
  sort_first(order, limit, less, cancel);
  return order;
}

std::vector<Row> take_rows(std::vector<Row> rows, std::span<const uint32_t> order) {
  std::vector<Row> taken;
  taken.reserve(order.size());
  for (const uint32_t row : order) taken.push_back(std::move(rows[row]));
  return taken;
}

}  // namespace vorlane
