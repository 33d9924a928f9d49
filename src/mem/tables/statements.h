#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "sql/connection/connection.h"
#include "txn/txn.h"

namespace vorlane {

// What stands between the parentheses of IN. There must be an id.
std::string id_list(std::span<const int64_t> ids);

// The same, but a few ids are added to the parameters instead, so that their statement is parsed only once.
std::string bind_id_list(std::span<const int64_t> ids, std::vector<Value>& parameters);

// The condition for some atoms of a region; both are pieces of SQL. The rows come in the order of their ids.
std::string atoms_of_region(std::string_view region_id, std::string_view id_list);

// The first column of a query, which must hold integers.
std::vector<int64_t> query_ids(Connection& connection, std::string_view sql,
                               std::span<const Value> parameters = {});

// Runs an INSERT, UPDATE or DELETE and returns how many rows it changed.
uint64_t change_rows(Connection& connection, std::string_view sql, std::span<const Value> parameters = {});

// A column that holds ids.
struct IdColumn {
  std::string_view table;
  std::string_view name;
};

// Deletes the rows that have one of the ids there, if there are ids, and returns how many they were.
uint64_t delete_where_in(Connection& connection, IdColumn column, std::span<const int64_t> ids);

// Where a table stands in the connection's transaction.
TreeState table_state(Connection& connection, std::string_view table);

}  // namespace vorlane
