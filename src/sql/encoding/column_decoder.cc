#include "sql/encoding/column_decoder.h"

#include <algorithm>

#include "sql/encoding/key_codec.h"
#include "sql/encoding/missing_column.h"

namespace vorlane {

ColumnDecoder::ColumnDecoder(const TableSchema& table, std::span<const DecodeTarget> targets)
    : table_(&table), layout_(&RowLayout::of(table)) {
  std::vector<std::pair<uint32_t, uint32_t>> slots;  // with their places
  key_places_.assign(table.primary_key.size(), kNowhere);
  for (const auto& [column, place, tests_null] : targets) {
    const auto key_part = std::ranges::find(table.primary_key, column);
    if (key_part != table.primary_key.end())
      key_places_[key_part - table.primary_key.begin()] = place;
    else if (tests_null)
      null_tests_.push_back({table.slot_of(column), place});
    else
      slots.emplace_back(table.slot_of(column), place);
  }
  while (!key_places_.empty() && key_places_.back() == kNowhere) key_places_.pop_back();

  std::ranges::sort(slots);
  for (const auto& [slot, place] : slots) {
    slots_.push_back(slot);
    slot_places_.push_back(place);
  }
}

void ColumnDecoder::decode(std::string_view key, std::string_view row, std::span<Value> values,
                           const StatementContext& context) const {
  decode_key(key, values);
  if (!slots_.empty()) decode_row(row, values, context);
  if (!null_tests_.empty()) test_nulls(row, values, context);
}

void ColumnDecoder::decode_key(std::string_view key, std::span<Value> values) const {
  for (const uint32_t place : key_places_) {
    if (place == kNowhere)
      skip_key_value(key);
    else
      values[place] = decode_key_value(key);
  }
}

void ColumnDecoder::decode_row(std::string_view row, std::span<Value> values,
                               const StatementContext& context) const {
  SlotFinder finder(*layout_, row);
  for (size_t i = 0; i < slots_.size(); ++i) {
    const SlotContent content = finder.find(slots_[i]);
    values[slot_places_[i]] =
        content.state != SlotContent::Missing ? content.decode() : missing_value(slots_[i], context);
  }
}

void ColumnDecoder::test_nulls(std::string_view row, std::span<Value> values,
                               const StatementContext& context) const {
  const StoredRow stored(row);
  for (const auto& [slot, place] : null_tests_) {
    const bool is_null =
        slot < stored.slots() ? stored.is_null(slot) : missing_value(slot, context).is_null();
    values[place] = is_null ? Value() : Value::boolean(true);
  }
}

Value ColumnDecoder::missing_value(uint32_t slot, const StatementContext& context) const {
  return missing_column_value(table_->columns[table_->slot_columns[slot]], table_->strict, context);
}

}  // namespace vorlane
