#pragma once

#include <optional>

#include "sql/eval/row_evaluator.h"
#include "sql/executor/packed_rows.h"
#include "sql/planner/relation.h"
#include "sql/tree/query.h"

namespace vorlane {

// What two lists of rows make when they are joined.
struct JoinSpec {
  JoinType type = JoinType::Inner;
  std::vector<uint32_t> columns;  // of the joined rows: positions in a left row with a right row behind it
};

// The joined rows come in the order of the left side, for each of its rows in the order of the right side;
// right rows without a partner, where the type keeps them, come last. The condition is evaluated over a left
// row with a right row behind it.
void join_rows(const PackedRows& left, const PackedRows& right, const JoinSpec& spec,
               const std::optional<Expr>& on, const RowEvaluator& evaluate, const RowSink& sink);

// Joins two relations whose columns have different full names, with all their columns. `slots` answers for
// subqueries in the condition and may be null.
Relation join_relations(Relation left, Relation right, JoinType type, const std::optional<Expr>& on,
                        const StatementContext& context, InputSlotSource* slots = nullptr);

}  // namespace vorlane
