#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/planner/known_column.h"
#include "sql/planner/source_column.h"
#include "sql/tree/query.h"

namespace vorlane {

// A block, and what it knows of the rows that it reads.
struct BlockOverSource {
  const SelectStmt& select;
  const std::vector<SourceColumn>& columns;
  const ColumnScope& scope;
  std::span<const KnownColumn> known;
  SuppliedRows supplied;
};

// Whether a condition says the same of all values of the column that are equal. Not so where letter case does
// not count, or where 1 may stand beside 1.0, as in a column of no known type: only the 1 equals an INTERVAL
// of one day.
bool has_exact_equality(const SourceColumn& column) noexcept;

// The columns that have one value in all rows of a group, be it made by GROUP BY or by DISTINCT; ascending.
// Those are the ones that it names, and what follows from them:
//
//   SELECT b.id, b.day, c.name, COUNT(i.id)
//   FROM bill b JOIN client c ON c.id = b.client LEFT JOIN item i ON i.bill = b.id GROUP BY b.id
//
// A group has the rows of one bill, and so of one client. Whoever wants certain groups can say so of the rows
// before they are grouped, and an index on any column of the two tables leads to them.
std::vector<uint32_t> find_group_columns(const BlockOverSource& block);

// The same for rows that are equal in these columns.
std::vector<uint32_t> with_equal_columns(const BlockOverSource& block, std::span<const uint32_t> columns);

}  // namespace vorlane
