#include "vector/indexed_column.h"

#include "sql/encoding/key_codec.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

struct IndexedColumns {
  explicit IndexedColumns(const TableSchema& table) {
    if (!has_row_ids(table)) return;
    for (const IndexDef& index : table.indexes) {
      const auto* kind = std::get_if<AnnKind>(&index.kind);
      const auto* key = index.keys.size() == 1 ? std::get_if<KeyColumn>(&index.keys.front()) : nullptr;
      if (kind != nullptr && key != nullptr)
        all.push_back({table, key->position, kind->metric, index.ann_filter_cols});
    }
  }

  std::vector<IndexedColumn> all;
};

}  // namespace

std::vector<ColumnPosition> IndexedColumn::columns() const {
  std::vector<ColumnPosition> all = filters;
  all.insert(all.begin(), position);
  return all;
}

IndexedColumn::Identity IndexedColumn::identity() const {
  Identity identity{.metric = metric};
  for (const ColumnPosition column : columns()) {
    identity.slots.push_back(table.is_key_column(column) ? kKeySlot : table.slot_of(column));
    identity.collations.push_back(table.columns[column].collation);
  }
  return identity;
}

bool has_row_ids(const TableSchema& table) noexcept {
  return table.primary_key.size() == 1 &&
         table.columns[table.primary_key.front()].data_type.tag == ValueTag::Integer;
}

std::string key_of_row(int64_t id) {
  std::string key;
  encode_key_integer(StoredTag::Integer, id, key);
  return key;
}

int64_t id_of_row(std::string_view key) {
  if (!key.starts_with(static_cast<char>(StoredTag::Integer))) throw invalid_value("not an integer key");
  key.remove_prefix(1);
  return decode_key_integer(key);
}

const std::vector<IndexedColumn>& indexed_columns(const TableSchema& table) {
  return table.attachments.get<IndexedColumns>(table).all;
}

const IndexedColumn* find_indexed_column(const TableSchema& table, ColumnPosition position,
                                         std::optional<Metric> metric) {
  for (const IndexedColumn& column : indexed_columns(table))
    if (column.position == position && column.metric == metric.value_or(column.metric)) return &column;
  return nullptr;
}

}  // namespace vorlane
