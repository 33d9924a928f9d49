#pragma once

#include <optional>

#include "sql/executor/write/row_mutation.h"
#include "sql/executor/write/table_rows.h"

namespace vorlane {

// What ON CONFLICT says, with its names resolved. It refers to the schema.
struct OnConflictPlan {
  // Which collisions it is about: all, those of the primary key, those in one UNIQUE index. An index that
  // stands in for the primary key is named beside it.
  bool any = false;
  bool primary_key = false;
  const IndexDef* index = nullptr;

  std::optional<SetClause> set;  // DO NOTHING when there is none
  std::optional<Expr> where;     // of DO UPDATE

  bool handles(const TableRows::Collision& collision) const noexcept {
    return any || (collision.index == nullptr ? primary_key : collision.index == index);
  }
};

// Fails with `Plan`, `ColumnNotFound` and `CannotUpdateGeneratedColumn`.
OnConflictPlan plan_on_conflict(const TableSchema& table, const OnConflictClause& clause);

// Carries out ON CONFLICT for the new rows of one INSERT.
class ConflictHandler {
 public:
  ConflictHandler(WriteTxn& txn, const Catalog& catalog, const TableSchema& table,
                  const OnConflictClause& clause, const StatementContext& context);

  // From now on the results have the rows, too.
  void keep_rows() noexcept { mutation_.keep_rows(); }

  // What was done instead of storing the row, be it nothing. Without a result it collides with none and is
  // still to be stored. Fails with `DuplicateKey` and `UniqueViolation` for a collision that the clause is
  // not about.
  std::optional<MutationResult> handle(TableRows& rows, std::span<const Value> row);

  // At the end of the statement.
  void finish() { mutation_.check_orphans(); }

 private:
  MutationResult update(TableRows& rows, std::string key, std::span<const Value> excluded);

  const TableSchema& table_;
  const StatementContext& context_;
  const OnConflictPlan plan_;
  RowMutation mutation_;
};

}  // namespace vorlane
