#include "sql/executor/write/insert.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "sql/encoding/row_key.h"
#include "sql/encoding/row_layout.h"
#include "sql/executor/query.h"
#include "sql/executor/write/fk_child.h"
#include "sql/executor/write/index_entries.h"
#include "sql/executor/write/insert_row.h"
#include "sql/executor/write/returning.h"
#include "sql/executor/write/row_constraints.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

TablePtr find_target(const Catalog& catalog, const std::string& name) {
  if (catalog.find_view(name) != nullptr) throw SqlError(SqlError::CannotModifyView, name);
  if (catalog.objects().matviews.contains(ascii_lower(name)))
    throw SqlError(SqlError::CannotModifyView,
                   fmt::format("materialized view '{}' is read-only — use REFRESH MATERIALIZED VIEW", name));
  TablePtr table = catalog.find_table(name);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, name);
  return table;
}

// One INSERT under way.
class Insertion {
 public:
  Insertion(WriteTxn& txn, const Catalog& catalog, const TableSchema& table, const InsertStmt& insert,
            const StatementContext& statement)
      : txn_(txn),
        table_(table),
        insert_(insert),
        statement_(statement),
        plan_(plan_insert(table, insert)),
        builder_(table, plan_, statement),
        constraints_(RowConstraints::of(table)),
        layout_(RowLayout::of(table)),
        foreign_keys_(foreign_key_checks(txn, catalog, table, statement)),
        rows_(txn.open_table(table.name)),
        indexes_(open_indexes(txn, table, statement)),
        row_(table.columns.size()) {}

  // A row of VALUES or of a query.
  template <class Values>
  void insert(Values& values) {
    poll_cancel(statement_.cancel);
    builder_.build(std::span(values), row_);
    constraints_.check_new_row(row_, statement_);
    for (ForeignKeyCheck& key : foreign_keys_) key.check_row(row_);
    store_row();
    ++count_;
    if (insert_.returning) keep_row();
  }

  size_t width() const noexcept { return plan_.targets.size(); }

  ExecutionResult take_result() const {
    if (!insert_.returning) return RowsAffected{count_};
    return build_returning_result(table_, *insert_.returning, returned_, statement_);
  }

 private:
  void store_row() {
    key_.clear();
    encode_row_key(row_, table_.primary_key, key_);
    if (key_.size() > WriteTxn::kMaxKey)
      throw SqlError(SqlError::KeyTooLarge, key_.size(), WriteTxn::kMaxKey);
    layout_.encode(row_, stored_row_);
    if (stored_row_.size() > OverflowRef::kMaxLength)
      throw SqlError(SqlError::RowTooLarge, stored_row_.size(), OverflowRef::kMaxLength);
    if (!txn_.insert_if_absent(rows_, key_, stored_row_)) throw SqlError(SqlError::DuplicateKey);
    insert_index_entries(indexes_, row_, key_);
  }

  void keep_row() {
    builder_.complete(row_);
    returned_.push_back({std::nullopt, row_});
  }

  WriteTxn& txn_;
  const TableSchema& table_;
  const InsertStmt& insert_;
  const StatementContext& statement_;

  const InsertPlan plan_;
  const RowBuilder builder_;
  const RowConstraints& constraints_;
  const RowLayout& layout_;
  std::vector<ForeignKeyCheck> foreign_keys_;
  OpenTable& rows_;
  std::vector<OpenIndex> indexes_;

  Row row_;  // the new one, and how it is stored
  std::string key_;
  std::string stored_row_;

  uint64_t count_ = 0;
  std::vector<ChangedRow> returned_;
};

}  // namespace

ExecutionResult execute_insert(WriteTxn& txn, const Catalog& catalog, const InsertStmt& insert,
                               const StatementContext& statement) {
  const TablePtr table = find_target(catalog, insert.table);
  if (insert.on_conflict) throw SqlError(SqlError::Unsupported, "ON CONFLICT");
  Insertion insertion(txn, catalog, *table, insert, statement);
  if (const auto* rows = std::get_if<std::vector<std::vector<Expr>>>(&insert.source)) {
    for (const std::vector<Expr>& values : *rows) insertion.insert(values);
    return insertion.take_result();
  }

  // The whole source comes first: it may be the table itself.
  QueryResult source = execute_query({txn, catalog, statement}, std::get<SelectQuery>(insert.source));
  if (source.columns.size() != insertion.width())
    throw SqlError(SqlError::InvalidValue,
                   fmt::format("INSERT ... SELECT column count mismatch: expected {}, got {}",
                               insertion.width(), source.columns.size()));
  for (Row& values : source.rows) insertion.insert(values);
  return insertion.take_result();
}

}  // namespace vorlane
