#pragma once

#include <optional>

#include "sql/executor/write/row_mutation.h"

namespace vorlane {

// What ON CONFLICT says, with its names resolved. It refers to the schema.
struct OnConflictPlan {
  // Which collisions it is about: all, those of the primary key, those in one UNIQUE index. An index that
  // stands in for the primary key is named beside it.
  bool any = false;
  bool primary_key = false;
  const IndexDef* index = nullptr;

  std::optional<SetClause> set;          // DO NOTHING when there is none
  std::optional<Expr> where;             // of DO UPDATE
  std::optional<DecodePlan> narrow_row;  // what these two read, where the table does without whole rows

  bool handles(const Collision& collision) const noexcept {
    return any || (collision.index == nullptr ? primary_key : collision.index == index);
  }
};

// Nothing for a statement without the clause. Fails with `Plan`, `ColumnNotFound` and
// `CannotUpdateGeneratedColumn`.
std::optional<OnConflictPlan> plan_on_conflict(const TableSchema& table,
                                               const std::optional<OnConflictClause>& clause);

// Carries out ON CONFLICT for the new rows of one INSERT. All that it is given outlives it.
class ConflictHandler {
 public:
  ConflictHandler(const QueryContext& queries, ChangedTable& table, const OnConflictPlan& plan)
      : table_(table), context_(queries.context), plan_(plan), mutation_(queries, table) {
    if (plan.set) update_triggers_ = Triggers(queries, table.schema(), *plan.set);
    updates_unseen_ = plan.narrow_row && table.updates_unseen(*plan.set, update_triggers_);
  }

  // Those of DO UPDATE. The statement triggers among them are for the INSERT to fire.
  Triggers& update_triggers() noexcept { return update_triggers_; }

  // From now on the results have the rows, too.
  void keep_rows() noexcept {
    mutation_.keep_rows();
    updates_unseen_ = false;
  }

  // Stores a row that collides with none. For any other the result is what was done instead, be it nothing.
  // Fails with `DuplicateKey` and `UniqueViolation` for a collision that the clause is not about.
  std::optional<MutationResult> insert(const Row& row, Triggers& insert_triggers);

  // At the end of the statement.
  void finish() { mutation_.check_orphans(); }

 private:
  MutationResult update(std::string key, std::span<const Value> excluded);

  ChangedTable& table_;
  const StatementContext& context_;
  const OnConflictPlan& plan_;
  RowMutation mutation_;
  Triggers update_triggers_;
  bool updates_unseen_;  // nobody wants the whole row that DO UPDATE makes
};

}  // namespace vorlane
