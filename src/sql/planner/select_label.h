#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "sql/schema/table_schema.h"
#include "sql/tree/query.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// The shapes of a block over one table that EXPLAIN calls by a name of their own. People and scripts read
// these names, so a block keeps its label when the executor learns a better way to run it.
enum class SelectLabel : uint8_t {
  CountFromCatalog,
  StreamAggregate,
  StreamGroupBy,
  AnnTopk,
  VectorTopk,
  TopkScan
};

std::string_view label_text(SelectLabel label) noexcept;

// Whether the block has the shape of CountFromCatalog.
bool counts_all_rows(const SelectStmt& select);

// What a block of the shape of TopkScan is sorted by; null for any other.
const TableColumn* find_top_column(const SelectStmt& select, const TableSchema& table,
                                   const StatementContext& context);

// For a block without joins. Fails as running it would when ORDER BY names no column of the result, and when
// the LIMIT or OFFSET that its label depends on is no INTEGER.
std::optional<SelectLabel> find_select_label(const SelectStmt& select, const TableSchema& table,
                                             const StatementContext& context);

}  // namespace vorlane
