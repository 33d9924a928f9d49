#pragma once

#include "sql/schema/table_schema.h"

namespace vorlane {

// What a plan knows of a value in a row: which column of a table it is, or at least the type.
struct KnownColumn {
  const TableSchema* table = nullptr;  // null: it may be made of anything
  ColumnPosition position = 0;
  uint32_t source = 0;  // that the table is in FROM, where it may stand several times

  ValueTag made_type = ValueTag::Null;  // where there is no table

  // What it is beside NULL, or ValueTag::Null for anything.
  ValueTag type() const noexcept {
    if (table == nullptr) return made_type;
    const TableColumn& column = table->columns[position];
    return column.is_virtual() ? ValueTag::Null : column.data_type.tag;
  }
};

}  // namespace vorlane
