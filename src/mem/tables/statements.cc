#include "mem/tables/statements.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "mem/tables/stored_row.h"

namespace vorlane {

std::string id_list(std::span<const int64_t> ids) { return fmt::to_string(fmt::join(ids, ", ")); }

std::string bind_id_list(std::span<const int64_t> ids, std::vector<Value>& parameters) {
  constexpr size_t kMostParameters = 8;
  if (ids.size() > kMostParameters) return id_list(ids);
  std::string list;
  for (const int64_t id : ids) {
    parameters.push_back(Value::integer(id));
    list += fmt::format("{}${}", list.empty() ? "" : ", ", parameters.size());
  }
  return list;
}

// With `=` they would be given the order of the index on (region_id, kind), for which each is read twice.
std::string atoms_of_region(std::string_view region_id, std::string_view id_list) {
  return fmt::format("region_id IN ({}) AND id IN ({})", region_id, id_list);
}

std::vector<int64_t> query_ids(Connection& connection, std::string_view sql,
                               std::span<const Value> parameters) {
  std::vector<int64_t> ids;
  for (const Row& row : connection.query_rows(sql, parameters)) ids.push_back(expect_integer_value(row[0]));
  return ids;
}

uint64_t change_rows(Connection& connection, std::string_view sql, std::span<const Value> parameters) {
  return std::get<RowsAffected>(connection.execute(sql, parameters)).count;
}

uint64_t delete_where_in(Connection& connection, IdColumn column, std::span<const int64_t> ids) {
  if (ids.empty()) return 0;
  return change_rows(connection,
                     fmt::format("DELETE FROM {} WHERE {} IN ({})", column.table, column.name, id_list(ids)));
}

TreeState table_state(Connection& connection, std::string_view table) {
  const std::optional<TreeInfo> tree = connection.txn().find_tree(table);
  return tree ? TreeState{tree->root, tree->root_txn} : TreeState();
}

}  // namespace vorlane
