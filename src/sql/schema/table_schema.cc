#include "sql/schema/table_schema.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr size_t kMaxSlots = 65'536;
constexpr size_t kMaxStoredSlots = 32'767;  // the header of a stored row counts in 15 bits

void check_slots(size_t slots, std::span<const uint16_t> dropped) {
  if (slots > kMaxSlots) throw invalid_value("schema physical column position exceeds u16");
  const bool ascending =
      std::adjacent_find(dropped.begin(), dropped.end(), std::greater_equal<>()) == dropped.end();
  if (!ascending || (!dropped.empty() && dropped.back() >= slots))
    throw invalid_value("invalid dropped physical column positions");
}

void check_columns(size_t count) {
  if (count > kMaxColumns) throw invalid_value(fmt::format("schema exceeds {} logical columns", kMaxColumns));
}

}  // namespace

Collation TableColumn::comparison_collation() const noexcept {
  if (data_type.tag == ValueTag::Text) return collation;
  const bool by_length = data_type.tag == ValueTag::Interval && collation == Collation::IntervalLength;
  return by_length ? collation : Collation::Binary;
}

IndexDef IndexDef::for_columns(std::string name, std::span<const ColumnPosition> positions,
                               std::span<const Collation> collations, bool unique) {
  IndexDef index{.name = std::move(name), .unique = unique};
  const size_t count = collations.empty() ? positions.size() : std::min(positions.size(), collations.size());
  for (size_t i = 0; i < count; ++i)
    index.keys.push_back(KeyColumn{positions[i], collations.empty() ? Collation::Binary : collations[i]});
  return index;
}

bool IndexDef::is_plain() const noexcept {
  return !is_inverted(kind) && !predicate && std::all_of(keys.begin(), keys.end(), [](const IndexKey& key) {
    return std::holds_alternative<KeyColumn>(key);
  });
}

bool IndexDef::is_plain_over(std::span<const ColumnPosition> columns) const noexcept {
  return is_plain() && std::equal(keys.begin(), keys.end(), columns.begin(), columns.end(),
                                  [](const IndexKey& key, ColumnPosition position) {
                                    return std::get<KeyColumn>(key).position == position;
                                  });
}

std::vector<Collation> IndexDef::key_collations() const {
  std::vector<Collation> collations;
  for (const IndexKey& key : keys) collations.push_back(std::get<KeyColumn>(key).collation);
  return collations;
}

void TableSchema::compute_layout() {
  check_columns(columns.size());
  // Computed anew whenever it is read, the key of a row would name another one, or none, once the system has
  // other rules.
  for (const ColumnPosition position : primary_key)
    if (columns[position].is_virtual()) columns[position].generated_kind = GeneratedKind::Stored;

  value_columns.clear();
  for (size_t position = 0; position < columns.size(); ++position)
    if (!is_key_column(static_cast<ColumnPosition>(position)))
      value_columns.push_back(static_cast<ColumnPosition>(position));

  const size_t slots = value_columns.size() + dropped_slots.size();
  check_slots(slots, dropped_slots);
  slot_columns.assign(slots, kNoColumn);
  value_slots.clear();
  auto next_dropped = dropped_slots.begin();
  for (size_t slot = 0; slot < slots; ++slot) {
    if (next_dropped != dropped_slots.end() && *next_dropped == slot) {
      ++next_dropped;
      continue;
    }
    slot_columns[slot] = value_columns[value_slots.size()];
    value_slots.push_back(static_cast<uint16_t>(slot));
  }
  has_virtual_columns = std::any_of(columns.begin(), columns.end(),
                                    [](const TableColumn& column) { return column.is_virtual(); });
}

void TableSchema::check_physical_layout() const {
  check_columns(columns.size());
  size_t slots = dropped_slots.size();
  for (size_t position = 0; position < columns.size(); ++position)
    slots += !is_key_column(static_cast<ColumnPosition>(position));
  check_slots(slots, dropped_slots);
  if (slots > kMaxStoredSlots)
    throw invalid_value(fmt::format("encoded row exceeds {} physical columns", kMaxStoredSlots));
}

bool TableSchema::is_key_column(ColumnPosition position) const noexcept {
  return std::find(primary_key.begin(), primary_key.end(), position) != primary_key.end();
}

uint16_t TableSchema::slot_of(ColumnPosition position) const noexcept {
  const auto found = std::lower_bound(value_columns.begin(), value_columns.end(), position);
  return value_slots[found - value_columns.begin()];
}

std::optional<ColumnPosition> TableSchema::find_column(std::string_view column) const noexcept {
  for (size_t position = 0; position < columns.size(); ++position)
    if (equals_ignore_case(columns[position].name, column)) return static_cast<ColumnPosition>(position);
  return std::nullopt;
}

ColumnPosition TableSchema::resolve_column(std::string_view column) const {
  if (const auto position = find_column(column)) return *position;
  throw SqlError(SqlError::ColumnNotFound, column);
}

std::vector<ColumnPosition> TableSchema::resolve_columns(std::span<const std::string> names) const {
  std::vector<ColumnPosition> positions;
  for (const std::string& name : names) positions.push_back(resolve_column(name));
  return positions;
}

const IndexDef* TableSchema::find_index(std::string_view index) const {
  const std::string folded = ascii_lower(index);
  for (const IndexDef& candidate : indexes)
    if (candidate.name == folded) return &candidate;
  return nullptr;
}

}  // namespace vorlane
