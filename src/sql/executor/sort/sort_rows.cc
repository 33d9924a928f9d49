#include "sql/executor/sort/sort_rows.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>

#include "base/sort.h"
#include "base/text_rank.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

std::weak_ordering compare_by_key(const SortKey& key, const Value& a, const Value& b) noexcept {
  if (a.is_null() || b.is_null()) {
    if (a.is_null() && b.is_null()) return std::weak_ordering::equivalent;
    return a.is_null() == key.nulls_first ? std::weak_ordering::less : std::weak_ordering::greater;
  }
  const std::weak_ordering order = compare_values_collated(key.collation, a, b);
  return key.descending ? 0 <=> order : order;
}

// The order of a single key as numbers, so that sorting compares no values. Texts and blobs are compared by
// their first bytes; where those are equal the values must tell.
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

uint64_t rank_of(const Value& value) noexcept {
  if (value.tag() == ValueTag::Real) return rank_of_real(value.as_real());
  if (value.tag() == ValueTag::Text) return text_rank(value.as_text());
  const int64_t number = value.tag() == ValueTag::Date ? value.as_date() : value.as_integer();
  return static_cast<uint64_t>(number) ^ kSign;
}

// Nothing when the values are not all of one kind that has ranks.
std::optional<std::vector<RankedRow>> rank_rows(const SortValues& values) {
  const SortKey& key = values.keys()[0];
  std::vector<RankedRow> ranked;
  ranked.reserve(values.rows());
  ValueTag tag = ValueTag::Null;
  for (uint32_t row = 0; row < values.rows(); ++row) {
    const Value& value = values.of_row(row)[0];
    if (value.is_null()) {
      ranked.push_back({0, row, static_cast<uint8_t>(key.nulls_first ? 0 : 2)});
      continue;
    }
    if (tag == ValueTag::Null) tag = value.tag();
    const bool has_rank =
        has_exact_rank(tag) || (tag == ValueTag::Text && key.collation == Collation::Binary);
    if (value.tag() != tag || !has_rank) return std::nullopt;
    const uint64_t rank = rank_of(value);
    ranked.push_back({key.descending ? ~rank : rank, row, 1});
  }
  return ranked;
}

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

}  // namespace

SortValues SortValues::take(std::span<const uint32_t> rows) {
  SortValues taken(keys_, rows.size());
  for (const uint32_t row : rows)
    for (Value& value : of_row(row)) taken.push_back(std::move(value));
  return taken;
}

bool SortValues::less(size_t a, size_t b) const noexcept {
  const auto values_a = of_row(a), values_b = of_row(b);
  for (size_t i = 0; i < keys_.size(); ++i)
    if (const auto order = compare_by_key(keys_[i], values_a[i], values_b[i]); order != 0) return order < 0;
  return false;
}

bool SortValues::equal(size_t a, size_t b, size_t begin, size_t end) const noexcept {
  const auto values_a = of_row(a), values_b = of_row(b);
  for (size_t i = begin; i < end; ++i)
    if (compare_values_collated(keys_[i].collation, values_a[i], values_b[i]) != 0) return false;
  return true;
}

std::vector<uint32_t> sorted_rows(const SortValues& values, uint64_t limit, const CancelFlag* cancel) {
  const auto less = [&](uint32_t a, uint32_t b) { return values.less(a, b); };
  std::vector<uint32_t> order;
  if (values.keys().size() == 1) {
    if (auto ranked = rank_rows(values)) {
      const auto ranks_less = [&](const RankedRow& a, const RankedRow& b) {
        if (a.group != b.group) return a.group < b.group;
        if (a.rank != b.rank) return a.rank < b.rank;
        return a.group == 1 && values.of_row(a.row)[0].tag() == ValueTag::Text && less(a.row, b.row);
      };
      sort_first(*ranked, limit, ranks_less, cancel);
      order.reserve(ranked->size());
      for (const RankedRow& row : *ranked) order.push_back(row.row);
      return order;
    }
  }
  order.resize(values.rows());
  for (uint32_t row = 0; row < order.size(); ++row) order[row] = row;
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
