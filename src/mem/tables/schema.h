#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "mem/embedding_model.h"
#include "sql/connection/connection.h"

namespace vorlane {

// Whether all fixed tables, their counters and all indexes exist.
bool has_memory_schema(Connection& connection);

// Makes what is missing of them, within the caller's transaction.
void create_memory_schema(Connection& connection);

// Refuses tables and indexes that have the right names but cannot serve.
void check_memory_schema(const Connection& connection);

// All regions with the same dimension, metric and encryption share one table.
std::string atom_table_name(const EmbeddingModel& model, bool encrypted);
bool is_encrypted_atom_table(std::string_view name);
std::vector<std::string> encrypted_atom_tables(const Connection& connection);

// Makes that table with its indexes unless it exists, within the caller's transaction.
void ensure_atom_table(Connection& connection, const EmbeddingModel& model, bool encrypted);

// The value of a row of `memory_meta`.
std::optional<int64_t> read_meta_value(Connection& connection, std::string_view key);

inline constexpr std::string_view kNextRegionId = "next_region_id";
inline constexpr std::string_view kNextAtomId = "next_atom_id";

// Takes consecutive ids from one of these counters and returns the first. A rollback gives them back.
int64_t allocate_ids(Connection& connection, std::string_view counter, int64_t count);

}  // namespace vorlane
