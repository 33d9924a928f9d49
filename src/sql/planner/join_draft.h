#pragma once

#include <cstdint>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/planner/join_plan.h"
#include "sql/tree/walk.h"

namespace vorlane {

// A JoinPlan in the making, with what the steps of `plan_join` know and ask. What it is given outlives it. A
// column is known by its position in a row of all sources, and a join has the number of the source that it
// adds.
struct JoinDraft {
  JoinDraft(const SelectStmt& select, std::vector<JoinItem> items, const StatementContext& context);

  const SelectStmt& select;
  const StatementContext& context;
  const SuppliedRows supplied;
  ColumnScope scope;                       // of all sources
  std::vector<uint32_t> source_of;         // by position
  std::vector<KnownColumn> known;          // by position; of what is no table's column nothing is known
  std::vector<std::vector<Expr>> filters;  // the conditions that have moved to each source
  JoinPlan plan;

  uint32_t count() const noexcept { return static_cast<uint32_t>(plan.sources.size()); }
  JoinType type_of(uint32_t join) const { return plan.sources[join].type; }
  bool is_lateral(uint32_t source) const { return plan.sources[source].kind == JoinItem::Lateral; }
  bool has_only_inner_joins() const;

  // Whether what leaves out rows that `join` makes can do so before all joins from `join` to the one behind
  // `earlier`.
  bool passes_down(uint32_t join, uint32_t earlier) const;
  // Whether it can do so when the source is read, if it looks at no other one.
  bool reaches(uint32_t source, uint32_t join) const;
  // Whether nothing can fail in the joins from `begin` to before `end`.
  bool are_safe(uint32_t begin, uint32_t end) const;

  bool has_unknown_name(const Expr& condition) const;
  // Whether all that it reads are columns of the sources.
  bool knows(const JoinCondition& condition) const;
  // Of an expression that knows its columns by position.
  bool reads(const Expr& expr, uint32_t source) const;
  // Fills in what the condition reads.
  void find_sources(JoinCondition& condition, const ColumnScope& names) const;

  // Adds the columns that a part of the block reads. In subqueries as well: a name there can mean a column of
  // this block.
  template <class Node>
  void add_read_columns(const Node& node, const ColumnScope& names, std::vector<uint32_t>& columns) const {
    any_expr(node, [&](const Expr& expr) {
      add_read_column(expr, names, columns);
      return false;
    });
  }

 private:
  void add_source(JoinItem item);
  void add_read_column(const Expr& expr, const ColumnScope& names, std::vector<uint32_t>& columns) const;
  void add_columns_of_aliased_table(const QualifiedColumnExpr& name, const ColumnScope& names,
                                    std::vector<uint32_t>& columns) const;
};

}  // namespace vorlane
