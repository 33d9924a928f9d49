#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ann/metric.h"
#include "sql/schema/table_schema.h"

namespace vorlane {

// A VECTOR column as one ANN index sees it. It refers to the table.
struct IndexedColumn {
  // What tells the index from all others that the table has or had, whatever columns were dropped or renamed.
  struct Identity {
    Metric metric;
    std::vector<uint32_t> slots;        // of the column, then of the filters; kKeySlot for the key
    std::vector<Collation> collations;  // of the same

    bool operator==(const Identity&) const = default;
  };
  static constexpr uint32_t kKeySlot = UINT32_MAX;

  uint16_t dim() const noexcept { return table.columns[position].data_type.dimension; }
  std::vector<ColumnPosition> columns() const;  // the column, then the filters
  Identity identity() const;

  const TableSchema& table;
  ColumnPosition position;
  Metric metric;
  const std::vector<ColumnPosition>& filters;
};

// Only then can an index name the rows of the table: by the one INTEGER that is their key.
bool has_row_ids(const TableSchema& table) noexcept;
std::string key_of_row(int64_t id);
int64_t id_of_row(std::string_view key);

// One for each ANN index, in their order. None unless the table has row ids.
const std::vector<IndexedColumn>& indexed_columns(const TableSchema& table);

// The first one, under any metric if none is given. Null when there is none.
const IndexedColumn* find_indexed_column(const TableSchema& table, ColumnPosition position,
                                         std::optional<Metric> metric);

}  // namespace vorlane
