#pragma once

#include <span>
#include <string>

#include "sql/encoding/key_codec.h"
#include "sql/schema/table_schema.h"

namespace vorlane {

// Appends some columns of a row to a key. Those of the primary key make the key of the row in its table.
inline void encode_row_key(std::span<const Value> row, std::span<const ColumnPosition> columns,
                           std::string& key) {
  for (const ColumnPosition column : columns) encode_key_value(row[column], key);
}

// The same under a collation for each of them.
inline void encode_row_key_collated(std::span<const Value> row, std::span<const ColumnPosition> columns,
                                    std::span<const Collation> collations, std::string& key) {
  for (size_t i = 0; i < columns.size(); ++i) encode_key_value_collated(row[columns[i]], collations[i], key);
}

}  // namespace vorlane
