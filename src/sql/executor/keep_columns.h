#pragma once

#include <vector>

#include "sql/value/column_rows.h"

namespace vorlane {

// All rows that `produce` gives, `width` columns wide. Only those at `positions` are copied; the others are
// NULL. It ends as soon as they take more than so many bytes.
template <class Position>
ColumnRows keep_columns(const BatchProducer& produce, size_t width, const std::vector<Position>& positions,
                        size_t most_bytes = SIZE_MAX) {
  std::vector<ColumnBuffer> columns(width);
  size_t size = 0;
  produce([&](Batch& batch) {
    for (const Position position : positions) columns[position].append(batch.columns[position], batch.rows);
    size += batch.rows.size();
    if (most_bytes == SIZE_MAX) return true;
    size_t bytes = 0;
    for (const Position position : positions) bytes += columns[position].bytes();
    return bytes <= most_bytes;
  });
  for (ColumnBuffer& column : columns) column.append_nulls(size - column.size());
  return {std::move(columns), size};
}

}  // namespace vorlane
