#include "sql/encoding/row_patch.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/byte_order.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

void set_bit(char& byte, size_t bit, bool on) {
  const auto mask = static_cast<char>(1 << bit);
  byte = static_cast<char>(on ? byte | mask : byte & ~mask);
}

void append_header(const StoredRow& stored, std::string_view row, size_t slots, std::string& out) {
  append_le<uint16_t>(out, static_cast<uint16_t>(slots | kCompactRow));
  out.append(row, 2, stored.first_cell() - 2);
  if (slots > stored.slots() && stored.slots() % 8 != 0)
    out.back() = static_cast<char>(out.back() | 0xFF << stored.slots() % 8);
  out.resize(2 + (slots + 7) / 8, '\xFF');
}

void append_stored_cell(const RowCell& cell, std::string& out) {
  out += static_cast<char>(cell.tag);
  if (!is_fixed_width(cell.tag)) append_le<uint32_t>(out, static_cast<uint32_t>(cell.payload.size()));
  out += cell.payload;
}

}  // namespace

void set_encoded_row_column(std::string_view row, size_t slot, const Value& value, std::string& changed) {
  const StoredRow stored(row);
  if (slot >= kMaxRowSlots)
    throw invalid_value(fmt::format("encoded row column index must be less than {}", kMaxRowSlots));

  const size_t slots = std::max(slot + 1, stored.slots());
  changed.clear();
  append_header(stored, row, slots, changed);
  set_bit(changed[2 + slot / 8], slot % 8, value.is_null());

  size_t offset = stored.first_cell();
  for (size_t i = 0; i < slots; ++i) {
    if (i < stored.slots() && !stored.is_null(i)) {
      const RowCell cell = stored.cell_at(offset);
      if (i != slot) append_stored_cell(cell, changed);
      offset = cell.next;
    }
    if (i == slot && !value.is_null()) append_cell(value, changed);
  }
}

bool try_overwrite_cell(std::string& row, const RowLayout& layout, size_t slot, const Value& value) {
  const SlotContent old = SlotFinder(layout, row).find(slot);
  if (value.is_null() || old.state != SlotContent::Present || old.tag != stored_tag(value.tag()) ||
      old.size != cell_payload_size(value))
    return false;
  write_cell_payload(value, row.data() + (old.data - row.data()));
  return true;
}

}  // namespace vorlane
