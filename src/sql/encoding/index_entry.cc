#include "sql/encoding/index_entry.h"

#include <algorithm>

#include "base/ordered_set.h"
#include "sql/encoding/key_codec.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/eval.h"
#include "sql/schema/tree_names.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

std::vector<ColumnPosition> columns_of(const IndexKey& key, const TableSchema& table) {
  if (const auto* column = std::get_if<KeyColumn>(&key)) return {column->position};
  return expr_column_positions(std::get<StoredExpr>(key).expr, table);
}

std::vector<const GeneratedColumn*> clock_readers_among(std::span<const ColumnPosition> columns,
                                                        const TableSchema& table) {
  std::vector<const GeneratedColumn*> readers;
  for (const GeneratedColumn& generated : generated_columns(table))
    if (generated.column().is_virtual() && generated.may_read_clock() &&
        std::ranges::binary_search(columns, generated.column().position))
      readers.push_back(&generated);
  return readers;
}

// Their values in the row were computed with the clock. Without it they come out the same, or fail.
void refuse_now(std::span<const GeneratedColumn* const> readers, std::span<const Value> row,
                const StatementContext& context) {
  for (const GeneratedColumn* reader : readers) reader->compute(row, index_context(context));
}

struct IndexEncoders {
  explicit IndexEncoders(const TableSchema& table) {
    for (const IndexDef& index : table.indexes)
      if (has_entries(index.kind) && index.is_in_force()) list.emplace_back(table, index);
  }

  std::vector<IndexEncoder> list;
};

}  // namespace

StatementContext index_context(StatementContext context) noexcept {
  context.reads_now = false;
  return context;
}

IndexEncoder::IndexEncoder(const TableSchema& table, const IndexDef& index)
    : index_(index), scope_(table_scope(table)), tree_name_(index_tree_name(table.name, index.name)) {
  for (const IndexKey& key : index.keys) {
    const auto read = columns_of(key, table);
    key_columns_.insert(key_columns_.end(), read.begin(), read.end());
    if (const auto* column = std::get_if<KeyColumn>(&key)) {
      parts_.emplace_back(*column);
    } else {
      Expr expr = std::get<StoredExpr>(key).expr;
      bind_names(expr, scope_);
      parts_.emplace_back(std::move(expr));
    }
  }
  make_ordered_set(key_columns_);
  key_clock_readers_ = clock_readers_among(key_columns_, table);

  if (!index.predicate) return;
  predicate_ = index.predicate->expr;
  predicate_columns_ = expr_column_positions(*predicate_, table);
  predicate_clock_readers_ = clock_readers_among(predicate_columns_, table);
  bind_names(*predicate_, scope_);
}

bool IndexEncoder::reads_any(std::span<const ColumnPosition> columns) const noexcept {
  return std::ranges::any_of(columns, [this](ColumnPosition column) {
    return std::ranges::binary_search(key_columns_, column) ||
           std::ranges::binary_search(predicate_columns_, column);
  });
}

void IndexEncoder::add_columns_to(std::vector<ColumnPosition>& columns) const {
  columns.insert(columns.end(), key_columns_.begin(), key_columns_.end());
  columns.insert(columns.end(), predicate_columns_.begin(), predicate_columns_.end());
}

bool IndexEncoder::predicate_matches(std::span<const Value> row, const StatementContext& context) const {
  refuse_now(predicate_clock_readers_, row, context);
  if (predicate_ && !is_true(evaluate(*predicate_, row, context))) return false;
  refuse_now(key_clock_readers_, row, context);
  return true;
}

bool IndexEncoder::sees_change(std::span<const Value> old_row, std::span<const Value> new_row) const {
  const auto differs = [&](ColumnPosition column) {
    return !values_identical(old_row[column], new_row[column]);
  };
  // Where a text becomes 'now', what is computed from it may come out the same for a moment.
  const auto reads_change = [&](const GeneratedColumn* reader) {
    return std::ranges::any_of(reader->reads(), differs);
  };
  return std::ranges::any_of(key_columns_, differs) || std::ranges::any_of(predicate_columns_, differs) ||
         std::ranges::any_of(key_clock_readers_, reads_change) ||
         std::ranges::any_of(predicate_clock_readers_, reads_change);
}

void IndexEncoder::encode_entry(std::span<const Value> row, std::string_view row_key,
                                const StatementContext& context, IndexEntry& entry) const {
  bool has_null = false, has_null_column = false;
  entry.key.clear();
  for (const KeyPart& part : parts_) {
    if (const auto* column = std::get_if<KeyColumn>(&part)) {
      const Value& value = row[column->position];
      has_null_column |= value.is_null();
      encode_key_value_collated(value, column->collation, entry.key);
    } else {
      const Value value = evaluate(std::get<Expr>(part), row, context);
      has_null |= value.is_null();
      encode_key_value(value, entry.key);
    }
  }
  // Rows with a NULL among their keys never collide: the key of the row makes their entries different.
  entry.exclusive = index_.unique && !has_null && !has_null_column;
  if (!entry.exclusive) entry.key += row_key;
  entry.value = index_.unique && !has_null_column ? row_key : std::string_view();
}

Value IndexEncoder::evaluate(const Expr& expr, std::span<const Value> row,
                             const StatementContext& context) const {
  return eval_expr(expr, {.statement = index_context(context), .scope = scope_, .row = row});
}

const std::vector<IndexEncoder>& index_encoders(const TableSchema& table) {
  return table.attachments.get<IndexEncoders>(table).list;
}

std::string_view index_entry_row_key(const IndexDef& index, std::string_view key, std::string_view value) {
  if (!value.empty()) return value;
  for (size_t part = 0; part < index.keys.size(); ++part) skip_key_value(key);
  return key;
}

}  // namespace vorlane
