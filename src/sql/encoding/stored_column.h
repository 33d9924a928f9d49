#pragma once

#include <string_view>

#include "sql/encoding/row_layout.h"
#include "sql/schema/table_schema.h"

namespace vorlane {

// Finds one column in the stored rows of a table, without a look at the values of the others. It is a part of
// the key or has a slot in the row; VIRTUAL columns are stored nowhere.
class StoredColumn {
 public:
  StoredColumn(const TableSchema& table, ColumnPosition position);

  bool in_key() const noexcept { return in_key_; }

  // The value of a column in the key.
  Value read_key(std::string_view key) const;

  // What the row has of any other column.
  [[gnu::always_inline]] SlotContent find_in_row(std::string_view row) const {
    return SlotFinder(*layout_, row).find(index_);
  }

 private:
  bool in_key_;
  uint16_t index_;  // in the key or among the slots
  const RowLayout* layout_;
};

}  // namespace vorlane
