#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "io/memory_io.h"
#include "sql/encoding/row_codec.h"
#include "sql/encoding/row_key.h"
#include "sql/executor/write/index_entries.h"
#include "sql/schema/tree_names.h"

namespace vorlane {

// A table with its indexes in a database of its own, and the rows that it holds in the order of their keys.
class StoredTable {
 public:
  explicit StoredTable(TableSchema table)
      : schema(std::move(table)), manager(TxnManager::create(std::make_unique<MemoryIo>(), {}, {}, 1, {})) {
    schema.compute_layout();
    txn = manager->begin_write();
    txn->create_table(schema.name);
    for (const IndexDef& index : schema.indexes) txn->create_table(index_tree_name(schema.name, index.name));
  }

  // A row with a known key changes nothing.
  void insert(const Row& row) {
    std::string key, stored;
    encode_row_key(row, schema.primary_key, key);
    Row values;
    for (const ColumnPosition column : schema.value_columns) values.push_back(row[column]);
    encode_row(values, stored);
    if (!txn->insert_if_absent(txn->open_table(schema.name), key, stored)) return;
    for (OpenIndex& index : open_indexes(*txn, schema, context))
      if (index.covers(row)) index.insert_entries(row, key);
    rows.emplace(key, row);
  }

  TableSchema schema;
  std::unique_ptr<TxnManager> manager;
  std::unique_ptr<WriteTxn> txn;
  std::map<std::string, Row> rows;
  const StatementContext context;
};

}  // namespace vorlane
