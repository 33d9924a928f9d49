#pragma once

#include <gtest/gtest.h>

#include <set>
#include <string>
#include <utility>
#include <vector>

#include "sql/encoding/decode_plan.h"
#include "sql/executor/write/index_entries.h"
#include "txn/tree/cursor.h"

namespace vorlane {

// The rows of a table in the order of their keys, once it is certain that every index has the entries that
// belong to them, and no others.
inline std::vector<Row> read_checked_table(Txn& txn, const TableSchema& table) {
  const StatementContext context;
  using Entries = std::set<std::pair<std::string, std::string>>;
  std::vector<Entries> expected(table.indexes.size());
  std::vector<Row> rows;
  {
    Cursor cursor(txn, txn.find_tree(table.name)->root);
    for (bool more = cursor.seek(""); more; more = cursor.next()) {
      rows.push_back(DecodePlan::of_whole_row(table).decode_row(cursor.key(), cursor.value(), context));
      for (size_t i = 0; const IndexEncoder& index : index_encoders(table)) {
        Entries& entries = expected[i++];
        if (index.predicate_matches(rows.back(), context))
          for_each_index_entry(index, rows.back(), cursor.key(), context,
                               [&](const IndexEntry& entry) { entries.emplace(entry.key, entry.value); });
      }
    }
  }
  for (size_t i = 0; const IndexEncoder& index : index_encoders(table)) {
    Entries found;
    Cursor cursor(txn, txn.find_tree(index.tree_name())->root);
    for (bool more = cursor.seek(""); more; more = cursor.next()) found.emplace(cursor.key(), cursor.value());
    EXPECT_EQ(found, expected[i++]) << index.tree_name();
  }
  return rows;
}

}  // namespace vorlane
