#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "sql/encoding/generated_column.h"
#include "sql/schema/table_scope.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// What a B-tree index says about one row. The bytes stand in docs/file-format.md.
struct IndexEntry {
  std::string key;
  std::string_view value;  // the key of the row, or nothing where the entry's key ends with it
  bool exclusive = false;  // another row with the same entry key violates the index
};

// The context in which all is computed that an index entry comes from. The entry must be the same whenever
// it is made, so the text 'now' is not the clock there.
StatementContext index_context(StatementContext context) noexcept;

// An index of a table, ready to be maintained row by row: the names in its expressions are positions. Rows
// are as wide as the table, with VIRTUAL columns computed.
class IndexEncoder {
 public:
  IndexEncoder(const TableSchema& table, const IndexDef& index);

  const IndexDef& index() const noexcept { return index_; }
  const std::string& tree_name() const noexcept { return tree_name_; }

  // The columns that the keys read, ascending.
  const std::vector<ColumnPosition>& key_columns() const noexcept { return key_columns_; }
  bool reads_any(std::span<const ColumnPosition> columns) const noexcept;
  // Appends these and those that the predicate reads. Some may occur twice.
  void add_columns_to(std::vector<ColumnPosition>& columns) const;

  // Whether a change of a row, which keeps its key, could matter to the index.
  bool sees_change(std::span<const Value> old_row, std::span<const Value> new_row) const;

  // Whether the index has an entry for the row; only a partial one leaves rows out. This and the next fail
  // with what the index's expressions fail with; this one also when the index would depend on a 'now' that a
  // VIRTUAL column has read as the clock.
  bool predicate_matches(std::span<const Value> row, const StatementContext& context) const;

  // Fills in the entry of a B-tree index. `row_key` is the key under which the row is stored; the entry
  // borrows it.
  void encode_entry(std::span<const Value> row, std::string_view row_key, const StatementContext& context,
                    IndexEntry& entry) const;

 private:
  using KeyPart = std::variant<KeyColumn, Expr>;

  Value evaluate(const Expr& expr, std::span<const Value> row, const StatementContext& context) const;

  const IndexDef& index_;
  const ColumnScope& scope_;  // of the table
  std::string tree_name_;
  std::vector<KeyPart> parts_;
  std::optional<Expr> predicate_;
  std::vector<ColumnPosition> key_columns_;
  std::vector<ColumnPosition> predicate_columns_;
  // The VIRTUAL ones among them that may read the clock.
  std::vector<const GeneratedColumn*> key_clock_readers_;
  std::vector<const GeneratedColumn*> predicate_clock_readers_;
};

// Those of a table's indexes that are in force and have entries, in their order. Made once and kept with the
// schema.
const std::vector<IndexEncoder>& index_encoders(const TableSchema& table);

// The key of the row to which an entry belongs; it lies in one of the arguments.
std::string_view index_entry_row_key(const IndexDef& index, std::string_view key, std::string_view value);

}  // namespace vorlane
