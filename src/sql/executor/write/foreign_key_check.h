#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "sql/schema/catalog.h"
#include "sql/schema/foreign_key.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

// Sees to it that the rows of a table have the parents that one of its foreign keys names. It is made for one
// statement, and all that it is given outlives it.
class ForeignKeyCheck {
 public:
  ForeignKeyCheck(WriteTxn& txn, const Catalog& catalog, const TableSchema& child, const TableForeignKey& key,
                  const StatementContext& context) noexcept
      : txn_(txn), catalog_(catalog), child_(child), key_(key), context_(context) {}

  // For a row that is about to be written, or was. Nothing is wrong with one that has a NULL in the key, nor
  // with one that is its own parent. A key that is INITIALLY DEFERRED is only noted: drain_deferred_fk_checks
  // looks at the row again. Fails with `ForeignKeyViolation`.
  void check_row(std::span<const Value> row);

  // The same at once for a row that is stored, whatever the key says.
  void check_stored_row(std::span<const Value> row);

 private:
  // Where the parent's rows are found by the columns to which the key refers.
  struct Parent {
    const TableSchema* table;
    ResolvedForeignKey referred;
    OpenTable* rows;
    OpenTable* entries;                 // of the backing index, or the rows themselves
    std::vector<Collation> collations;  // of the keys there
    bool is_exact;                      // an equal key there means equal columns
  };

  bool has_null(std::span<const Value> row) const noexcept;
  void defer(std::span<const Value> row);
  const Parent& resolved_parent();
  bool is_own_parent(std::span<const Value> row);
  bool has_parent(std::span<const Value> row);
  bool equals_parent_row(std::span<const Value> row, std::string_view parent_key) const;

  WriteTxn& txn_;
  const Catalog& catalog_;
  const TableSchema& child_;
  const TableForeignKey& key_;
  const StatementContext& context_;
  std::optional<Parent> parent_;  // once a row has needed it

  std::string searched_key_;
  std::string found_;
};

// One for each foreign key of a table, in their order.
std::vector<ForeignKeyCheck> foreign_key_checks(WriteTxn& txn, const Catalog& catalog,
                                                const TableSchema& table, const StatementContext& context);

// What has to be done before a transaction is committed: the deferred checks, on the rows and the foreign
// keys that are left by now. When one fails, the transaction must be rolled back.
void drain_deferred_fk_checks(WriteTxn& txn, const Catalog& catalog, const StatementContext& context);

}  // namespace vorlane
