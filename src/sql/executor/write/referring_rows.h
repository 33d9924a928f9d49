#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "sql/schema/foreign_key.h"
#include "sql/schema/referencing_keys.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

// Finds the rows that refer to a row of the parent table by one foreign key. It is made for one statement,
// and all that it is given outlives it.
class ReferringRows {
 public:
  ReferringRows(WriteTxn& txn, const TableSchema& parent, const ReferencingKey& reference,
                const StatementContext& context) noexcept
      : txn_(txn), parent_(parent), child_(*reference.child), key_(*reference.key), context_(context) {}

  const TableSchema& child() const noexcept { return child_; }
  const TableForeignKey& key() const noexcept { return key_; }

  // What the key says of a parent that changes into this row. A deleted one has none.
  ReferentialAction action(const Row* new_row) const noexcept {
    return new_row != nullptr ? key_.on_update : key_.on_delete;
  }

  // The columns of the parent to which the key refers.
  const ResolvedForeignKey& referred();

  // Whether a change takes away from the parent what others may refer to: the columns differ under their
  // collations. Nobody refers to a row with a NULL there. A deleted row has no new one.
  bool lose_parent(std::span<const Value> old_row, const Row* new_row);

  // The keys of the rows that refer to such a row of the parent, be it still there or not; no more than
  // `limit`. Fails with `ForeignKeyViolation` when the child has no index for them.
  std::vector<std::string> find(std::span<const Value> parent_row, size_t limit = SIZE_MAX);

 private:
  // Where the rows of the child are found by the columns of the key.
  struct ChildIndex {
    OpenTable* entries;
    OpenTable* rows;
    std::vector<Collation> collations;  // of its keys
    bool unique;
    bool is_exact;  // an equal key there means equal columns
  };

  const ChildIndex& child_index();
  bool refers(std::string_view child_key, std::string_view referred_key);

  WriteTxn& txn_;
  const TableSchema& parent_;
  const TableSchema& child_;
  const TableForeignKey& key_;
  const StatementContext& context_;

  // Once a change has needed them.
  std::optional<ResolvedForeignKey> referred_;
  std::optional<ChildIndex> child_index_;
};

}  // namespace vorlane
