#pragma once

#include "sql/executor/select/block.h"
#include "sql/planner/relation.h"

namespace vorlane {

// The result of a block over rows with these columns, whatever its FROM says.
inline Relation run_block(const SelectStmt& select, const std::vector<SourceColumn>& columns,
                          const BatchProducer& rows, const StatementContext& context) {
  const ColumnScope scope = scope_of(columns);
  SelectBlock block(select, columns, scope, context);
  Relation result(block.output());
  block.run(rows, append_to(result.rows));
  return result;
}

}  // namespace vorlane
