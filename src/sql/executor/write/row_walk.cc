#include "sql/executor/write/row_walk.h"

#include <string>
#include <vector>

#include "base/eager.h"
#include "sql/encoding/decode_plan.h"
#include "txn/tree/cursor.h"

namespace vorlane {
namespace {

constexpr size_t kRowsAhead = unless_eager(256, 2);

struct KeyedRow {
  std::string key;
  Row row;
};

std::vector<KeyedRow> read_ahead(Txn& txn, const TableSchema& table, std::string_view from,
                                 const StatementContext& context) {
  const DecodePlan& whole_row = DecodePlan::of_whole_row(table);
  std::vector<KeyedRow> rows;
  Cursor cursor(txn, txn.open_tree(table.name).root);
  for (bool more = cursor.seek(from); more && rows.size() < kRowsAhead; more = cursor.next())
    rows.push_back({std::string(cursor.key()), whole_row.decode_row(cursor.key(), cursor.value(), context)});
  return rows;
}

}  // namespace

void walk_rows(Txn& txn, const TableSchema& table, const StatementContext& context,
               const std::function<void(std::string_view, Row&)>& visit) {
  for (std::string from;;) {
    txn.check();
    std::vector<KeyedRow> rows = read_ahead(txn, table, from, context);
    for (auto& [key, row] : rows) visit(key, row);
    if (rows.size() < kRowsAhead) return;
    from = rows.back().key + '\0';
  }
}

}  // namespace vorlane
