#include "sql/encoding/stored_column.h"

#include <algorithm>

#include "sql/encoding/key_codec.h"

namespace vorlane {

StoredColumn::StoredColumn(const TableSchema& table, ColumnPosition position)
    : layout_(&RowLayout::of(table)) {
  const auto& key = table.primary_key;
  const auto key_part = std::find(key.begin(), key.end(), position);
  in_key_ = key_part != key.end();
  index_ = in_key_ ? static_cast<uint16_t>(key_part - key.begin()) : table.slot_of(position);
}

Value StoredColumn::read_key(std::string_view key) const {
  for (uint32_t part = 0; part < index_; ++part) skip_key_value(key);
  return decode_key_value(key);
}

}  // namespace vorlane
